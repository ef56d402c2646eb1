/*
 * Handles one command line option: it takes the stacks of another process and writes them as text,
 * a block for each thread with one line for each frame.
 */
#include "shell/stack_dump.h"

#include <fmt/format.h>

#include <fstream>

#include "platform/thread_stacks.h"

namespace zuno {

bool is_stack_dump(const Arguments& arguments) { return arguments.size() > 1 && arguments[1] == "--stackdump"; }

void run_stack_dump(const Arguments& arguments) {
  std::ofstream file(arguments.size() > 3 ? arguments[3] : "zuno-stacks.txt", std::ios::trunc);
  // A missing or unreadable number counts as 0 and ends the call with an empty file. The trial run
  // in update_install.cpp uses that: it passes 0 only to see the program load.
  const int process = arguments.size() > 2 ? int(read_process_id(arguments[2]).value_or(0)) : 0;
  if (!file || process == 0) return;
  const auto stacks = dump_process_stacks(process);
  if (!stacks) {
    fmt::print(stderr, "Zuno: no stacks of process {}: {}\n", process, stacks.error().full());
    return;
  }
  file << fmt::format("Zuno pid {}: {} threads (first = UI thread)\n", process, stacks->thread_count);
  for (const ThreadStack& thread : stacks->threads) {
    file << fmt::format("\n--- thread {} '{}'\n", thread.id, thread.name);
    if (!thread.waits.empty()) file << fmt::format("  (stack unavailable: waits in the kernel: {})\n", thread.waits);
    for (CodePlace place : thread.frames) {
      place.source.clear();
      file << "  " << (place.module.empty() ? fmt::format("?+0x{:x}", place.address) : describe(place)) << "\n";
    }
  }
}

}  // namespace zuno
