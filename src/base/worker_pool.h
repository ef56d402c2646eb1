#pragma once

#include <functional>

namespace zuno {

// Runs tasks beside each other on threads of the pool, in the order given. A task that throws is logged.
// Neither ever waits for a task that hangs: a TAKE must get through although a network share has gone away below
// a dozen commands. `run_blocking` is for work that is known to wait long (devices, the network, another program).
void run_task(std::function<void()> task);
void run_blocking(std::function<void()> task);

}  // namespace zuno
