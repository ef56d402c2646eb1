#pragma once

#include <functional>
#include <string>
#include <thread>

#include "base/result.h"

namespace zuno {

// Starts a named thread. The name is "zuno-" and the role; it stands in full in reports, the system shows its
// first 15 bytes. Whatever `body` throws is caught at the thread's top and logged, so that one failure never
// takes the show off air. The system's refusal to start a thread is an error, never an exception.
Result<std::thread> start_thread(std::string name, std::function<void()> body);

// The same for a thread nobody joins. A refusal is logged; true when the thread runs.
bool start_detached(std::string name, std::function<void()> body);

// The full name given to start_thread; "main" for the first thread, else "<unnamed>".
const std::string& current_thread_name();

// Asks the system to serve this thread, and those it starts, before others: outgoing pictures and sound must be in
// time on a busy machine. Without the right to ask for that nothing changes.
void prefer_this_thread();

// Runs `body` on a thread of its own, which leaves the processor to others (`niceness` up to 19), and returns when it is
// done. For work that can wait: a thread cannot take back a priority that it gave up. Threads that `body` starts inherit
// it. An error when there is no thread to be had: then `body` did not run.
Result<> run_nicely(std::string name, int niceness, const std::function<void()>& body);

// Runs `body` and logs what it throws, naming `what`. For tasks and event handlers that are not threads.
void guarded(std::string_view what, const std::function<void()>& body);

}  // namespace zuno
