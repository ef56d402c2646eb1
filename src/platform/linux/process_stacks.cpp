/*
 * Collects the call stacks of a running process's threads through libdwfl and /proc. It attaches
 * to the process once, lists the thread ids, then takes one thread at a time and turns its frame
 * addresses into places while the modules are still held.
 */
#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "platform/linux/code_places.h"

namespace zuno {

namespace {

std::string first_line(const std::filesystem::path& path) {
  std::ifstream file(path);
  std::string line;
  std::getline(file, line);
  return line;
}

// Attaching to a thread that waits in the kernel would wait with it.
bool waits_in_kernel(const std::filesystem::path& task) {
  const std::string stat = first_line(task / "stat");
  // The name in parentheses may itself hold spaces or ')', so the last ')' counts: "42 (a) D) S 1"
  // gives " S", not " D".
  const auto name_end = stat.rfind(')');
  return name_end != std::string::npos && stat.substr(name_end + 1, 2) == " D";
}

}  // namespace

Result<ProcessStacks> dump_process_stacks(int process) {
  const Modules modules = TRY(modules_of(process));
  if (const int problem = dwfl_linux_proc_attach(modules.get(), process, false); problem != 0) {
    return problem > 0 ? std::unexpected(system_error(problem)) : fail(dwfl_errmsg(-1));
  }
  std::vector<int> ids;
  const std::filesystem::path tasks = fmt::format("/proc/{}/task", process);
  std::error_code problem;
  for (const auto& entry : std::filesystem::directory_iterator(tasks, problem)) {
    ids.push_back(std::atoi(entry.path().filename().c_str()));
  }
  // False sorts before true, so the main thread leads: with process 100, the ids 90, 100, 101
  // become 100, 90, 101.
  std::ranges::sort(ids, {}, [process](int id) { return std::pair(id != process, id); });

  ProcessStacks stacks{.thread_count = ids.size(), .threads = {}};
  for (const int id : ids) {
    const std::filesystem::path task = tasks / std::to_string(id);
    ThreadStack thread{.id = id, .name = first_line(task / "comm"), .frames = {}, .waits = {}};
    FrameList frames{.most = 48, .addresses = {}};
    if (waits_in_kernel(task)) {
      thread.waits = first_line(task / "wchan");
    } else if (dwfl_getthread_frames(modules.get(), id, take_frame, &frames) == -1 && frames.addresses.empty()) {
      const std::string refused = dwfl_errmsg(-1);
      // A thread that ended since the listing is skipped, though thread_count still includes it. A
      // refusal fails the whole dump only while no thread is recorded; later ones stay, without
      // frames.
      if (!std::filesystem::exists(task, problem)) continue;
      if (stacks.threads.empty()) return fail(refused);
    }
    for (const uintptr_t address : frames.addresses) thread.frames.push_back(place_of(modules.get(), address));
    stacks.threads.push_back(std::move(thread));
  }
  return stacks;
}

}  // namespace zuno
