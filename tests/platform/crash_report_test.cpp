/*
 * Lets child processes break in various ways and checks what they leave behind. A test forks
 * through end_of, the child switches the reporting on and fails, and the parent then looks at the
 * exit status and at the files in the log folder. Dumps are opened as core files with libdwfl, to
 * count the threads and to name the functions on the first stack. Parent and child share no memory
 * after the fork, so all findings travel through files or the status. None of it is built under
 * AddressSanitizer.
 */
#include "platform/crash_report.h"

#include <elfutils/libdwfl.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <fstream>
#include <sstream>
#include <thread>

#include "base/log.h"
#include "base/thread.h"
#include "temporary_folder.h"

#ifndef __SANITIZE_ADDRESS__
namespace zuno {

namespace {

using namespace std::chrono_literals;
using testing::ContainsRegex;
using testing::HasSubstr;

// Runs it in a process of its own, which reports into `logs`; how that ended.
int end_of(const std::filesystem::path& logs, const std::function<void()>& body) {
  // The child starts with the calling thread alone, so any other thread in its dump was started by
  // the body.
  const pid_t child = fork();
  if (child == 0) {
    report_crashes(logs);
    body();
    // Bodies that fail in a detached thread return at once; the child has to live until that
    // thread has crashed. If nothing crashes, it ends with status 0 and the checks for a signal
    // fail.
    std::this_thread::sleep_for(20s);
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  return status;
}

// Kept out of line so that it has a frame of its own, whose name the tests look for in the dump.
// The volatile target keeps the compiler from dropping the write.
[[gnu::noinline]] void write_to(volatile int* place) { *place = 1; }
// Uses up the stack, at least 1 KB with each call. Adding to the result after the inner call keeps
// the compiler from turning the recursion into a loop. At the crash no stack is left, so a signal
// handler can run only on a stack of its own.
[[gnu::noinline]] int recurse(volatile int* depth) {
  if (*depth < 0) return 0;  // never
  volatile char room[1024] = {};
  *depth = *depth + 1;
  return recurse(depth) + room[*depth % 1024];
}
// The C library aborts here while it holds a lock of the heap, so a reporter that allocated memory
// from the same heap could wait forever.
void destroy_heap() {
  start_detached("zuno-other", [] { std::this_thread::sleep_for(20s); });  // alone, it would take no lock
  // Freed twice: the library finds that out with its lock held. The second block keeps the first from the heap's end.
  static void* volatile block = std::malloc(5'000);
  static void* volatile behind = std::malloc(5'000);
  std::free(block);
  std::free(block);
  std::free(behind);
}

// What the tests need from a dump: the number of threads, and the function names of the first
// thread, innermost first, each followed by a space, with "?" where no name is known.
struct Core {
  int threads = 0;
  std::string first_stack;
};
// The child is a fork of this very program, so /proc/self/exe serves as the executable that the
// dump belongs to. The modules must be reported and the report ended before the threads are
// attached, because unwinding and names rest on the modules.
Core read_core(const std::string& path) {
  Core core;
  elf_version(EV_CURRENT);
  const int file = open(path.c_str(), O_RDONLY);
  Elf* elf = elf_begin(file, ELF_C_READ_MMAP, nullptr);
  static char* no_path = nullptr;
  // The second callback finds no separate debug information, so names come from the symbols in the
  // modules themselves.
  static const Dwfl_Callbacks callbacks{
      dwfl_build_id_find_elf,
      [](Dwfl_Module*, void**, const char*, Dwarf_Addr, const char*, const char*, GElf_Word, char**) { return -1; }, nullptr,
      &no_path};
  Dwfl* dwfl = dwfl_begin(&callbacks);
  dwfl_core_file_report(dwfl, elf, "/proc/self/exe");
  dwfl_report_end(dwfl, nullptr, nullptr);
  dwfl_core_file_attach(dwfl, elf);
  dwfl_getthreads(
      dwfl,
      [](Dwfl_Thread* thread, void* found) {
        auto& core = *static_cast<Core*>(found);
        // Each thread is counted, but only the first is unwound; the tests expect the failing
        // thread to be that one.
        if (core.threads++ > 0) return int(DWARF_CB_OK);
        dwfl_thread_getframes(
            thread,
            [](Dwfl_Frame* frame, void* found) {
              Dwarf_Addr address = 0;
              dwfl_frame_pc(frame, &address, nullptr);
              Dwfl_Module* module = dwfl_addrmodule(dwfl_thread_dwfl(dwfl_frame_thread(frame)), address);
              const char* name = module ? dwfl_module_addrname(module, address) : nullptr;
              static_cast<Core*>(found)->first_stack += name ? name + std::string(" ") : "? ";
              return int(DWARF_CB_OK);
            },
            found);
        return int(DWARF_CB_OK);
      },
      &core);
  dwfl_end(dwfl);
  elf_end(elf);
  close(file);
  return core;
}

}  // namespace

TEST(CrashReport, LeavesALineAndADumpWhateverHasBroken) {
  struct Case {
    const char* name;
    std::function<void()> body;
    int signal;
    const char* line;
    const char* function;  // on the stack in the dump
  };
  // The long name has 21 characters, more than the 15 that Linux keeps for a thread, so the report
  // cannot take it from the kernel. A plain std::thread has no name of ours and appears as '?'.
  const Case cases[] = {
      {"a thread of ours", [] { start_detached("zuno-with-a-long-name", [] { write_to(reinterpret_cast<int*>(0x10)); }); },
       SIGSEGV, "CRASH 0xC0000005 at test_platform\\+0x[0-9a-f]+ \\(write 0x10\\) in thread 'zuno-with-a-long-name' \\(id ",
       "write_to"},
      {"somebody's thread", [] { std::thread([] { write_to(nullptr); }).detach(); }, SIGSEGV, "\\(write 0x0\\) in thread '\\?'",
       "write_to"},
      {"abort", [] { std::abort(); }, SIGABRT, "CRASH 0xC0000409 at libc.so.6\\+0x[0-9a-f]+ in thread 'main'", "abort"},
      {"recursion", [] { start_detached("zuno-deep", [] { int depth = 0; recurse(&depth); }); }, SIGSEGV, "in thread 'zuno-deep'",
       "recurse"},
      {"heap", destroy_heap, SIGABRT, "CRASH 0xC0000409", "free"},
      {"a call into nowhere", [] { reinterpret_cast<void (*)()>(0x123450)(); }, SIGSEGV,
       "at 0x123450 \\(no module\\) \\(execute 0x123450\\) in thread 'main'", ""},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.name);
    const TemporaryFolder logs;
    std::filesystem::remove(logs.path());  // by somebody who tidied up
    const int status = end_of(logs.path(), each.body);
    // Reporting must not swallow the failure: the child still has to die of the signal that
    // belongs to it.
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == each.signal) << status;

    std::string log, dump;
    // The folder was removed above, so this throws unless the child has made it again.
    for (const auto& entry : std::filesystem::directory_iterator(logs.path())) {
      (entry.path().extension() == ".log" ? log : dump) = entry.path();
    }
    std::stringstream text;
    text << std::ifstream(log).rdbuf();
    EXPECT_THAT(text.str(), ContainsRegex(each.line));
    EXPECT_THAT(text.str(), HasSubstr("; dump: " + dump + "\n"));
    struct stat file {};
    stat(dump.c_str(), &file);
    // A dump holds the memory of the process, so only its owner may read it. If there is no dump,
    // the mode stays 0 and the check fails.
    EXPECT_EQ(file.st_mode & 0777, 0600u);
    // An empty name, as in the last case, is contained in any stack.
    EXPECT_THAT(read_core(dump).first_stack, HasSubstr(each.function));
  }
}

TEST(CrashReport, TwoThreadsThatFailAtOnceLeaveOneReportWithBoth) {
  const TemporaryFolder logs;
  const int status = end_of(logs.path(), [] {
    static std::atomic<int> ready = 0;
    for (int i = 0; i < 2; ++i) {
      start_detached("zuno-crash", [] {
        // Each thread spins until both have arrived, so that the two writes fall as close together
        // as possible.
        for (++ready; ready < 2;) {}
        write_to(nullptr);
      });
    }
  });
  EXPECT_TRUE(WIFSIGNALED(status));
  std::string dump;
  int lines = 0;
  for (const auto& entry : std::filesystem::directory_iterator(logs.path())) {
    if (entry.path().extension() == ".dmp") dump = entry.path();
    std::ifstream log(entry.path());
    if (entry.path().extension() == ".log") for (std::string line; std::getline(log, line);) ++lines;
  }
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(logs.path()), {}), 2);
  EXPECT_EQ(lines, 1);
  // The two that crash and the main thread, which sleeps in end_of.
  EXPECT_EQ(read_core(dump).threads, 3);
}

TEST(PanicReport, TellsWhereItWasThrown) {
  const TemporaryFolder logs;
  const std::string file = logs / "panics";
  end_of(logs.path(), [&] {
    std::atomic<int> lines = 0;
    // The child's messages go into a file, since the parent could not see a list in the child's
    // memory.
    set_log_sink([&](LogLevel, std::string_view, std::string_view message) {
      std::ofstream(file, std::ios::app) << message << "\n";
      ++lines;
    });
    report_panics();
    // The exception ends only this thread, and join returns. The count of lines is then awaited,
    // so that its message is written before the next throw, which is no std::exception and has no
    // text to show.
    start_thread("zuno-careless", [] { (void)std::vector<int>().at(3); })->join();
    while (lines == 0) std::this_thread::sleep_for(1ms);
    std::thread([] { throw 5; }).join();
  });
  std::stringstream text;
  text << std::ifstream(file).rdbuf();
  EXPECT_THAT(text.str(), HasSubstr("PANIC in thread 'zuno-careless': vector::_M_range_check"));
  EXPECT_THAT(text.str(), HasSubstr("_M_range_check"));
  EXPECT_THAT(text.str(), HasSubstr("PANIC in thread '?': unknown exception\n"));
}

}  // namespace zuno
#endif
