#pragma once

#include <csignal>

namespace zuno {

// The one signal by which threads are asked where they stand. Nothing else here uses it, the browser engine included.
inline int thread_signal() { return SIGRTMIN + 5; }

}  // namespace zuno
