#pragma once

#include <cstddef>
#include <string>

namespace zuno {

// What the reports about crashes and uncaught exceptions need of a thread.

// The full name given to start_thread; null when there was none. Takes no memory: for handlers of signals.
const char* name_given_to_thread();

// Every thread of start_thread has room of this size for the handler of a fault that has used up its stack.
constexpr size_t fault_stack_size = 32 << 10;

// Takes over the report of what `guarded` has caught, on the thread that threw it. Set once, before other threads start.
void set_panic_report(void (*report)(std::string description));

}  // namespace zuno
