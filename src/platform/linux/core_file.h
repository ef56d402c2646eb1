#pragma once

#include <sys/types.h>
#include <ucontext.h>

#include <csignal>

namespace zuno {

struct StoppedThread {
  pid_t id;
  greg_t registers[NGREG];
};

// Writes the stacks of these threads of this process, and what a debugger needs to name what is on them, as an ELF core
// file. The first thread is the one that `fault` came to. Takes no lock and allocates nothing; uses static memory, so for
// one caller at a time.
void write_core_file(const char* path, const StoppedThread* threads, size_t count, const siginfo_t& fault);

}  // namespace zuno
