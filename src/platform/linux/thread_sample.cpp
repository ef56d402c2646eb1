#include <elfutils/libdwfl.h>
#include <fcntl.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <mutex>
#include <thread>

#include "base/file_descriptor.h"
#include "platform/linux/code_places.h"
#include "platform/linux/thread_signal.h"

// The thread copies its own stack in a signal handler; whoever asked reads the copy afterwards. So it is held only for
// the copying, and no setting of the system that keeps programs from looking into each other stands in the way.
namespace zuno {

namespace {

using namespace std::chrono_literals;

struct Copy {
  // The number of the copy that may still be made: a thread that waited in the kernel takes its signal when nobody
  // waits any more, perhaps while a newer copy is being read.
  std::atomic<uintptr_t> wanted = 0;
  std::atomic<uintptr_t> made = 0;
  greg_t registers[NGREG];
  uintptr_t begin = 0;
  size_t size = 0;
  char stack[256 << 10];
};
Copy copy;
std::mutex one_at_a_time;
int own_memory = -1;

void copy_stack(int, siginfo_t* signal, void* context) {
  const int saved = errno;
  const auto number = reinterpret_cast<uintptr_t>(signal->si_value.sival_ptr);
  if (uintptr_t expected = number; copy.wanted.compare_exchange_strong(expected, 0)) {
    memcpy(copy.registers, static_cast<ucontext_t*>(context)->uc_mcontext.gregs, sizeof copy.registers);
    copy.begin = uintptr_t(copy.registers[REG_RSP]) - 128;  // the function may use that much below its stack pointer
    // By a file, since nobody knows here where the stack ends: reading stops there without harm.
    const ssize_t size = pread(own_memory, copy.stack, sizeof copy.stack, off_t(copy.begin));
    copy.size = size > 0 ? size_t(size) : 0;
    copy.made = number;
  }
  errno = saved;
}

void listen_for_signal() {
  own_memory = open("/proc/self/mem", O_RDONLY | O_CLOEXEC);
  struct sigaction action {};
  action.sa_sigaction = copy_stack;
  action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
  sigaction(thread_signal(), &action, nullptr);
}

Result<> ask(int thread) {
  static uintptr_t number = 0;
  copy.wanted = ++number;
  siginfo_t signal{};
  signal.si_code = SI_QUEUE;
  signal.si_pid = getpid();
  signal.si_uid = getuid();
  signal.si_value.sival_ptr = reinterpret_cast<void*>(number);
  if (syscall(SYS_rt_tgsigqueueinfo, getpid(), thread, thread_signal(), &signal) != 0) {
    return std::unexpected(system_error(errno));
  }
  const auto end = std::chrono::steady_clock::now() + 1s;
  while (copy.made != number) {
    std::this_thread::sleep_for(1ms);
    if (std::chrono::steady_clock::now() < end) continue;
    // Taken back, unless it is being made just now.
    if (uintptr_t expected = number; !copy.wanted.compare_exchange_strong(expected, 0)) continue;
    std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/wchan");
    std::string function;
    std::getline(file, function);
    return fail("waits in the kernel: " + function);
  }
  return {};
}

// What libdw asks for while it walks up the copy.
pid_t next_thread(Dwfl*, void*, void** thread) {
  if (*thread) return 0;
  *thread = &copy;
  return getpid();
}
bool get_thread(Dwfl*, pid_t, void*, void** thread) {
  *thread = &copy;
  return true;
}
bool read_memory(Dwfl*, Dwarf_Addr address, Dwarf_Word* word, void*) {
  if (address < copy.begin || address - copy.begin + sizeof *word > copy.size) return false;
  memcpy(word, copy.stack + (address - copy.begin), sizeof *word);
  return true;
}
bool give_registers(Dwfl_Thread* thread, void*) {
  static constexpr int order[] = {REG_RAX, REG_RDX, REG_RCX, REG_RBX, REG_RSI, REG_RDI, REG_RBP, REG_RSP, REG_R8,
                                  REG_R9,  REG_R10, REG_R11, REG_R12, REG_R13, REG_R14, REG_R15, REG_RIP};
  Dwarf_Word words[std::size(order)];
  for (size_t i = 0; i < std::size(order); ++i) words[i] = Dwarf_Word(copy.registers[order[i]]);
  return dwfl_thread_state_registers(thread, 0, std::size(order), words);
}

}  // namespace

Result<std::vector<uintptr_t>> sample_thread(int id) {
  std::lock_guard guard(one_at_a_time);
  static std::once_flag listens;
  std::call_once(listens, listen_for_signal);
  TRY(ask(id));

  const Modules modules = TRY(modules_of(getpid()));
  static const Dwfl_Thread_Callbacks callbacks{next_thread, get_thread, read_memory, give_registers, nullptr, nullptr};
  if (!dwfl_attach_state(modules.get(), nullptr, getpid(), &callbacks, nullptr)) return fail(dwfl_errmsg(-1));
  FrameList frames{.most = 64, .addresses = {}};
  dwfl_getthread_frames(modules.get(), getpid(), take_frame, &frames);
  return std::move(frames.addresses);
}

}  // namespace zuno
