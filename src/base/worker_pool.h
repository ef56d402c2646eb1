#pragma once

#include <functional>

namespace zuno {

// Runs tasks beside each other on threads of the pool, in the order given. A task that throws is logged.
// `run_task` is for work that computes; `run_blocking` for work that may wait long (devices, the network,
// another program): it gets a thread of its own when all are busy, so that it never holds up the others.
void run_task(std::function<void()> task);
void run_blocking(std::function<void()> task);

}  // namespace zuno
