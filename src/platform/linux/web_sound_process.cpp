#include "platform/linux/web_sound_process.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "platform/process.h"
#include "platform/window_tools.h"

namespace zuno {

namespace {

// Not always a child: with its sandbox the web engine starts its processes through another one.
bool is_ours(int process) {
  while (process > 1 && process != getpid()) process = parent_process(process);
  return process == getpid();
}

}  // namespace

void end_web_sound_process() {
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator("/proc", ignored)) {
    const int process = std::atoi(entry.path().filename().c_str());
    if (process <= 0) continue;
    std::ifstream file(entry.path() / "cmdline");
    const std::string command{std::istreambuf_iterator<char>(file), {}};
    if (command.find("audio.mojom.AudioService") != std::string::npos && is_ours(process)) kill_process(process);
  }
}

}  // namespace zuno
