#include "platform/linux/web_sound_process.h"

#include <fmt/format.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>

#include "platform/window_tools.h"

namespace zuno {

namespace {

int parent_of(int process) {
  std::ifstream file(fmt::format("/proc/{}/stat", process));
  std::string text;
  std::getline(file, text);
  int parent = 0;
  char state = 0;
  std::istringstream(text.substr(text.rfind(')') + 1)) >> state >> parent;  // the name before it may hold anything
  return parent;
}

// Not always a child: with its sandbox the web engine starts its processes through another one.
bool is_ours(int process) {
  while (process > 1 && process != getpid()) process = parent_of(process);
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
