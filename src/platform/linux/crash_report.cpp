#include "platform/crash_report.h"

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <link.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <iterator>

#include "base/thread_reports.h"
#include "platform/linux/core_file.h"
#include "platform/linux/thread_signal.h"

// What runs after the fault takes no lock and allocates nothing: the heap may be what has broken, and the thread may hold
// any lock. Texts go into static memory, files are written by plain system calls.
namespace zuno {

#ifdef __SANITIZE_ADDRESS__
void report_crashes(const std::filesystem::path&) {}
#else

namespace {

constexpr int faults[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGABRT};

char logs_folder[3000];

// The local time's distance from UTC for the next year, since asking the system takes a lock.
struct Season {
  time_t end;
  long offset;
};
Season seasons[8];

long offset_at(time_t time) {
  tm local{};
  localtime_r(&time, &local);
  return local.tm_gmtoff;
}

void prepare_local_time() {
  constexpr time_t day = 86400;
  time_t at = time(nullptr);
  const time_t year = at + 370 * day;
  for (Season& season : seasons) {
    season.offset = offset_at(at);
    while (at < year && offset_at(at + day) == season.offset) at += day;
    time_t same = at, other = at + day;
    while (at < year && other - same > 1) {
      const time_t middle = same + (other - same) / 2;
      (offset_at(middle) == season.offset ? same : other) = middle;
    }
    season.end = at = other;
  }
}

struct LocalTime {
  tm date;
  int milliseconds;
};
LocalTime local_time() {
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  const Season* season = seasons;
  while (season != std::end(seasons) - 1 && now.tv_sec >= season->end) ++season;
  const time_t local = now.tv_sec + season->offset;
  // From days to a date, by years that begin in March.
  const int64_t days = local / 86400 + 719468;
  const int64_t era = days / 146097, of_era = days % 146097;
  const int64_t year = (of_era - of_era / 1460 + of_era / 36524 - of_era / 146096) / 365;
  const int64_t of_year = of_era - (365 * year + year / 4 - year / 100);
  const int64_t month = (5 * of_year + 2) / 153;
  LocalTime time{};
  time.date.tm_mday = int(of_year - (153 * month + 2) / 5 + 1);
  time.date.tm_mon = int(month < 10 ? month + 3 : month - 9);
  time.date.tm_year = int(year + era * 400 + (month >= 10));
  time.date.tm_hour = int(local % 86400 / 3600);
  time.date.tm_min = int(local % 3600 / 60);
  time.date.tm_sec = int(local % 60);
  time.milliseconds = int(now.tv_nsec / 1'000'000);
  return time;
}

// Text of a fixed length at the most, ended by a zero.
template <size_t Size, class... Args>
size_t print(char (&room)[Size], fmt::format_string<Args...> text, Args&&... args) {
  const auto end = fmt::format_to_n(room, Size - 1, text, std::forward<Args>(args)...).out;
  *end = 0;
  return size_t(end - room);
}

uint32_t code_of(int signal) {
  switch (signal) {
    case SIGSEGV: return 0xC0000005;
    case SIGBUS: return 0xC0000006;
    case SIGILL: return 0xC000001D;
    case SIGFPE: return 0xC0000094;
    case SIGTRAP: return 0x80000003;
    default: return 0xC0000409;
  }
}

const char* name_of_this_thread(char (&room)[16]) {
  if (const char* name = name_given_to_thread()) return name;
  if (gettid() == getpid()) return "main";
  prctl(PR_GET_NAME, room);
  return strcmp(room, program_invocation_short_name) == 0 ? "?" : room;  // threads inherit the program's
}

void write_line(const siginfo_t& fault, const ucontext_t& context, const LocalTime& time, const char* dump) {
  static char place[400], access[60], line[8000], path[3100];
  const auto address = uintptr_t(context.uc_mcontext.gregs[REG_RIP]);
  // dladdr would take the loader's lock.
  if (dl_find_object found; _dl_find_object(reinterpret_cast<void*>(address), &found) == 0) {
    const link_map* module = found.dlfo_link_map;
    const char* file = *module->l_name ? strrchr(module->l_name, '/') : nullptr;
    print(place, "{}+0x{:x}", file ? file + 1 : *module->l_name ? module->l_name : program_invocation_short_name,
          address - module->l_addr);
  } else {
    print(place, "0x{:x} (no module)", address);
  }
  if (fault.si_signo == SIGSEGV && fault.si_code > 0) {
    const auto cause = context.uc_mcontext.gregs[REG_ERR];
    print(access, " ({} 0x{:x})", cause & 16 ? "execute" : cause & 2 ? "write" : "read",
          reinterpret_cast<uintptr_t>(fault.si_addr));
  }
  char room[16] = "?";
  const tm& date = time.date;
  const size_t length =
      print(line, "{:04}-{:02}-{:02} {:02}:{:02}:{:02}.{:03} [ERROR] CRASH 0x{:08X} at {}{} in thread '{}' (id {}); dump: {}\n",
            date.tm_year, date.tm_mon, date.tm_mday, date.tm_hour, date.tm_min, date.tm_sec, time.milliseconds,
            code_of(fault.si_signo), place, access, name_of_this_thread(room), gettid(), dump);
  print(path, "{}/zuno-{:04}{:02}{:02}.log", logs_folder, date.tm_year, date.tm_mon, date.tm_mday);
  const int file = open(path, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
  (void)!write(file, line, length);
  close(file);
}

StoppedThread threads[1024];
std::atomic<size_t> thread_count = 0, noted_threads = 0;
std::atomic<bool> reported = false;

void note_thread(const ucontext_t& context) {
  const size_t place = thread_count++;
  if (place >= std::size(threads)) return;
  memcpy(threads[place].registers, context.uc_mcontext.gregs, sizeof threads[place].registers);
  threads[place].id = gettid();
  ++noted_threads;
}

void wait_briefly() {
  const timespec time{0, 500'000};
  nanosleep(&time, nullptr);
}

void stand_still(int, siginfo_t*, void* context) {
  const int saved = errno;
  note_thread(*static_cast<ucontext_t*>(context));
  while (!reported) wait_briefly();
  errno = saved;
}

// Some of the graphics driver's threads block all signals: they are not in the dump.
void stop_other_threads() {
  struct sigaction action {};
  action.sa_sigaction = stand_still;
  action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
  sigfillset(&action.sa_mask);
  sigaction(thread_signal(), &action, nullptr);

  static char entries[64 << 10];
  size_t asked = 1;
  const int folder = open("/proc/self/task", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  for (long size; (size = syscall(SYS_getdents64, folder, entries, sizeof entries)) > 0;) {
    for (long at = 0; at < size;) {
      const auto* entry = reinterpret_cast<const dirent64*>(entries + at);
      at += entry->d_reclen;
      const int id = atoi(entry->d_name);
      if (id > 0 && id != gettid() && syscall(SYS_tgkill, getpid(), id, thread_signal()) == 0) ++asked;
    }
  }
  close(folder);
  for (int i = 0; i < 100 && noted_threads < asked; ++i) wait_briefly();
}

// A copy of the process has all memory as it was, and writes while this one waits.
void write_dump(const char* path, const siginfo_t& fault) {
  const pid_t writer = _Fork();
  if (writer == 0) {
    write_core_file(path, threads, std::min<size_t>(thread_count, std::size(threads)), fault);
    _exit(0);
  }
  for (int i = 0; writer > 0 && i < 10'000 && waitpid(writer, nullptr, WNOHANG) == 0; ++i) wait_briefly();
}

void report(int signal, siginfo_t* fault, void* context) {
  static std::atomic<pid_t> reporter = 0;
  pid_t first = 0;
  if (!reporter.compare_exchange_strong(first, gettid())) {
    // Another thread fails, too: it waits, for its end would be that of the process. The report itself has failed: no more.
    if (first != gettid()) return stand_still(signal, fault, context);
  } else {
    static char dump[3100];
    const LocalTime time = local_time();
    const tm& date = time.date;
    mkdir(logs_folder, 0700);  // somebody may have deleted it
    print(dump, "{}/crash-{:04}-{:02}-{:02}-{:02}-{:02}-{:02}.{:03}.dmp", logs_folder, date.tm_year, date.tm_mon,
          date.tm_mday, date.tm_hour, date.tm_min, date.tm_sec, time.milliseconds);
    write_line(*fault, *static_cast<ucontext_t*>(context), time, dump);
    note_thread(*static_cast<ucontext_t*>(context));
    stop_other_threads();
    write_dump(dump, *fault);
  }
  // The fault happens again and ends the process as the system has it, with a dump of its own where those are wanted.
  for (const int each : faults) std::signal(each, SIG_DFL);
  reported = true;
  if (fault->si_code <= 0) syscall(SYS_tgkill, getpid(), gettid(), signal);  // sent by someone: it would not
}

}  // namespace

void report_crashes(const std::filesystem::path& logs) {
  print(logs_folder, "{}", logs.string());
  prepare_local_time();
  // Endless recursion leaves no room for the report on the thread's own stack; start_thread gives the others theirs.
  static char stack[fault_stack_size];
  const stack_t other{.ss_sp = stack, .ss_flags = 0, .ss_size = sizeof stack};
  sigaltstack(&other, nullptr);
  struct sigaction action {};
  action.sa_sigaction = report;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  sigaddset(&action.sa_mask, thread_signal());  // a second thread that fails has been noted already
  for (const int fault : faults) sigaction(fault, &action, nullptr);
}

#endif

}  // namespace zuno
