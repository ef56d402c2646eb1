#pragma once

#include <filesystem>

namespace zuno {

// From now on a fault that ends this program leaves a line in the day's log, and beside it a small file with the stacks of
// all threads, which gdb opens: gdb build/release/zuno logs/crash-….dmp. The process ends as it would have without this.
// Called once, on the first thread, before others start. Sanitizers bring their own reports: there it does nothing.
void report_crashes(const std::filesystem::path& logs);

// From now on the log tells of every exception that reaches a thread's top, with the stack from which it was thrown.
void report_panics();

}  // namespace zuno
