#pragma once

#include <elfutils/libdwfl.h>

#include <memory>

#include "platform/thread_stacks.h"

namespace zuno {

// The program and the libraries that a process has loaded.
struct EndModules {
  void operator()(Dwfl* modules) const { dwfl_end(modules); }
};
using Modules = std::unique_ptr<Dwfl, EndModules>;
Result<Modules> modules_of(int process);

CodePlace place_of(Dwfl* modules, uintptr_t address);

// Collects a frame's address, for libdw's walk up a stack: `frames` is a FrameList.
struct FrameList {
  size_t most = 0;
  std::vector<uintptr_t> addresses;
};
int take_frame(Dwfl_Frame* frame, void* frames);

}  // namespace zuno
