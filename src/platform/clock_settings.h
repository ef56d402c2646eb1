#pragma once

#include <chrono>
#include <functional>

namespace zuno {

// Calls back, on a thread of its own, as soon as somebody or the time service has set the computer's clock, with how far
// it was moved. A clock that is only made to run faster for a while was not set, nor one that went on during a sleep.
void on_clock_set(std::function<void(std::chrono::milliseconds moved)> callback);

}  // namespace zuno
