#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <future>

namespace zuno {

// Runs tasks beside each other on threads of the pool, in the order given. A task that throws is logged.
// Neither ever waits for a task that hangs: a TAKE must get through although a network share has gone away below
// a dozen commands. `run_blocking` is for work that is known to wait long (devices, the network, another program).
void run_task(std::function<void()> task);
void run_blocking(std::function<void()> task);
// The same for whoever waits for the task's end, or for some time: dropping the future stops nothing.
std::future<void> start_blocking(std::function<void()> task);

// Runs a task that reads this file, whose drive may have gone away and never answer. The caller waits no longer than
// `patience`; then the task goes on alone, with what it owns. Once one has taken that long, no other is begun in the same
// folder until it ends. False when the task has not been done.
bool read_in_time(const std::filesystem::path& file, std::chrono::milliseconds patience, std::function<void()> task);
// Whether this file can be read now, or says at once that it cannot; whatever else is being read beside it.
bool does_drive_answer(const std::filesystem::path& file);

}  // namespace zuno
