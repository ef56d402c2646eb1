#include "platform/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "base/file_descriptor.h"
#include "base/thread.h"

namespace zuno {

const std::string& program_path() {
  static const std::string path = [] {
    std::error_code ignored;
    return std::filesystem::read_symlink("/proc/self/exe", ignored).string();
  }();
  return path;
}

Result<> start_program(const std::string& path, const std::vector<std::string>& arguments) {
  std::vector<std::string> words{path};
  words.insert(words.end(), arguments.begin(), arguments.end());
  std::vector<char*> pointers;
  for (std::string& word : words) pointers.push_back(word.data());
  pointers.push_back(nullptr);

  // The output of our pages is for them alone: a browser that is opened from here must not be heard in the show.
  std::vector<char*> environment;
  for (char** entry = environ; *entry; ++entry) {
    if (!std::string_view(*entry).starts_with("PULSE_SINK=")) environment.push_back(*entry);
  }
  environment.push_back(nullptr);

  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
  pid_t child = 0;
  const int refused = posix_spawnp(&child, path.c_str(), &actions, nullptr, pointers.data(), environment.data());
  posix_spawn_file_actions_destroy(&actions);
  if (refused != 0) return std::unexpected(system_error(refused));
  // Takes the ended child's entry out of the process table.
  start_detached("zuno-child", [child] { waitpid(child, nullptr, 0); });
  return {};
}

namespace {
int termination_pipe[2];

void note_termination(int) {
  const int saved = errno;
  (void)!write(termination_pipe[1], "", 1);
  errno = saved;
}
}  // namespace

void on_termination(std::function<void()> end) {
  if (pipe2(termination_pipe, O_CLOEXEC) != 0) return;
  const bool waits = start_detached("zuno-signals", [end = std::move(end)] {
    char signal;
    while (read(termination_pipe[0], &signal, 1) < 0 && errno == EINTR) {}
    end();
  });
  if (!waits) return;
  struct sigaction action {};
  action.sa_handler = note_termination;
  action.sa_flags = int(SA_RESTART | SA_RESETHAND);
  for (int signal : {SIGTERM, SIGINT, SIGHUP}) sigaction(signal, &action, nullptr);
}

int parent_process(int process) {
  std::ifstream file("/proc/" + std::to_string(process) + "/stat");
  std::string text;
  std::getline(file, text, '\0');
  int parent = 0;
  char state = 0;
  std::istringstream(text.substr(text.rfind(')') + 1)) >> state >> parent;  // the name before it may hold anything
  return parent;
}

bool wait_for_process(int process, std::chrono::milliseconds limit) {
  FileDescriptor handle(int(syscall(SYS_pidfd_open, process, 0)));
  if (!handle) return true;
  pollfd ended{handle.get(), POLLIN, 0};
  const auto end = std::chrono::steady_clock::now() + limit;
  for (;;) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
    const int found = poll(&ended, 1, std::max(0, int(left.count())));
    if (found > 0) return true;
    if (found == 0 || errno != EINTR) return false;
  }
}

}  // namespace zuno
