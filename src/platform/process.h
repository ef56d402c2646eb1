#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "base/result.h"

namespace zuno {

// The path of the running program file as it was at the start: an update may rename the file under the running
// program. The first call remembers it, so main makes one.
const std::string& program_path();

// Starts a program that nobody waits for. It gets the standard streams and nothing else of ours: no port, no lock.
Result<> start_program(const std::string& path, const std::vector<std::string>& arguments);

// Calls `end` on a thread of its own when the session ends, the terminal asks (Ctrl+C) or someone kills the program
// gently. Asked twice, the program ends at once.
void on_termination(std::function<void()> end);

// The process that started this one; 0 when it is gone.
int parent_process(int process);

// Waits until a process has ended; false when it still runs after `limit`. One that cannot be found has ended.
bool wait_for_process(int process, std::chrono::milliseconds limit);

}  // namespace zuno
