#include "shell/start_guard.h"

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <new>

#include "platform/process.h"
#include "shell/update_install.h"
#include "shell/updater.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

std::atomic<bool>* not_needed = nullptr;  // in memory that both processes have

void guard(int program, int predecessor) {
  const auto lasts = [](int process) {
    while (!*not_needed && has_previous_program()) {
      if (wait_for_process(process, 200ms)) return false;
    }
    return true;
  };
  if (lasts(program)) return;
  // While the version before is still open, it notices by itself and stays.
  if (predecessor && lasts(predecessor)) return;
  hand_back_to_previous_version("");
}

}  // namespace

void guard_first_start(const Arguments& arguments) {
  if (!has_previous_program()) return;
  void* shared = mmap(nullptr, sizeof *not_needed, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (shared == MAP_FAILED) return;
  not_needed = new (shared) std::atomic<bool>(false);
  const int program = getpid();
  // Not a child of the program's, which would have to wait for its end.
  const pid_t between = fork();
  if (between > 0) waitpid(between, nullptr, 0);
  if (between != 0) return;
  if (fork() == 0) guard(program, int(predecessor(arguments).value_or(0)));
  _exit(0);
}

void end_start_guard() {
  if (not_needed) *not_needed = true;
}

}  // namespace zuno
