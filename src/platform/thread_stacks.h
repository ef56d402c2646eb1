#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/result.h"

namespace zuno {

// Where threads stand: for the reports about a program that hangs or fails.

// Where a thread of this program stands, innermost first, at most 64 addresses. It is held only while its stack is copied,
// a small part of a millisecond, and may hold any lock. One that waits in the kernel, say for a dead network drive,
// cannot be asked: the error says after a second what it waits for.
Result<std::vector<uintptr_t>> sample_thread(int id);

struct CodePlace {
  uintptr_t address = 0;
  std::string module;           // a file's name; empty when the address is in none
  uintptr_t module_offset = 0;
  std::string function;         // empty when its name is not known
  uintptr_t function_offset = 0;
  std::string source;           // a file's name; empty when it is not known
  int line = 0;
};
// Names what lies at addresses of this program. Takes a third of a second and 60 MB for a moment, on any thread.
std::vector<CodePlace> symbolise(const std::vector<uintptr_t>& addresses);

// "zuno!zuno::run_osc_server(zuno::App&)+0x2f (osc_server.cpp:118)", as far as it is known.
std::string describe(const CodePlace& place);

struct ThreadStack {
  int id = 0;
  std::string name;
  std::vector<CodePlace> frames;  // innermost first, at most 48
  std::string waits;              // in place of frames: what the thread waits for in the kernel
};
struct ProcessStacks {
  size_t thread_count = 0;           // some may have ended before their turn
  std::vector<ThreadStack> threads;  // the first one first
};
// The same of another process of this user, as far as the system allows. Each thread is held by itself, for some
// milliseconds.
Result<ProcessStacks> dump_process_stacks(int process);

}  // namespace zuno
