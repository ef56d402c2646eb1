/*
 * Starts other programs, talks with companions line by line, and watches over processes and
 * termination signals. Both ways of starting go through spawn, which arranges the child's
 * descriptors and leaves a detached thread to collect it when it ends. A companion has one socket
 * as its standard input, used in both directions: a thread of ours splits what arrives into lines,
 * while send writes from the caller's thread. Termination signals pass through a pipe to a waiting
 * thread, so the real work happens outside the signal handler.
 */
#include "platform/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "base/file_descriptor.h"
#include "base/thread.h"
#include "platform/linux/error_output.h"
#include "platform/linux/sound_server_link.h"

namespace zuno {

const std::string& program_path() {
  // Read on the first call and then kept. If the link cannot be read, the path is empty.
  static const std::string path = [] {
    std::error_code ignored;
    return std::filesystem::read_symlink("/proc/self/exe", ignored).string();
  }();
  return path;
}

std::string helper_path(std::string_view name) {
  const auto folder = std::filesystem::path(program_path()).parent_path();
  // The helper lies beside the program, and the version in its name keeps the two from being mixed
  // across versions.
  return folder / (std::string(name) + "-" ZUNO_VERSION);
}

namespace {
constexpr int first_file = STDERR_FILENO + 1;

// It gets our standard output, `input` and `errors` as its other standard streams, `files` from `first_file` on, and
// nothing else.
Result<pid_t> spawn(const std::string& path, const std::vector<std::string>& arguments, char** environment, int input,
                    int errors, const std::vector<int>& files = {}) {
  std::vector<std::string> words{path};
  words.insert(words.end(), arguments.begin(), arguments.end());
  std::vector<char*> pointers;
  // Taken once the list is complete: growing it could move the strings and leave these pointers
  // behind.
  for (std::string& word : words) pointers.push_back(word.data());
  pointers.push_back(nullptr);

  // Copies above all places that are filled below: else one file could take the place of the next.
  const int behind_files = first_file + static_cast<int>(files.size());
  std::vector<FileDescriptor> copies;
  // With files 4 and 3, filling place 3 from 4 would overwrite the second file before it is copied
  // to place 4.
  for (int file : files) {
    if (!copies.emplace_back(fcntl(file, F_DUPFD_CLOEXEC, behind_files))) return std::unexpected(system_error(errno));
  }

  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  if (input != STDIN_FILENO) posix_spawn_file_actions_adddup2(&actions, input, STDIN_FILENO);
  if (errors != STDERR_FILENO) posix_spawn_file_actions_adddup2(&actions, errors, STDERR_FILENO);
  for (size_t i = 0; i < copies.size(); ++i) {
    // The copies close on exec, but dup2 does not pass that on, so the filled places stay open in
    // the child.
    posix_spawn_file_actions_adddup2(&actions, copies[i].get(), first_file + static_cast<int>(i));
  }
  posix_spawn_file_actions_addclosefrom_np(&actions, behind_files);
  pid_t child = 0;
  const int refused = posix_spawnp(&child, path.c_str(), &actions, nullptr, pointers.data(), environment);
  posix_spawn_file_actions_destroy(&actions);
  // The reason is returned, not put into errno.
  if (refused != 0) return std::unexpected(system_error(refused));
  // Takes the ended child's entry out of the process table.
  start_detached("zuno-child", [child] { waitpid(child, nullptr, 0); });
  return child;
}
}  // namespace

Result<int> start_program(const std::string& path, const std::vector<std::string>& arguments) {
  // The output of our pages is for them alone: a browser that is opened from here must not be heard in the show. And
  // whoever follows us chooses a graphics processor anew.
  std::vector<char*> environment;
  // The new list borrows the entries of environ and does not copy their text.
  for (char** entry = environ; *entry; ++entry) {
    const std::string_view variable = *entry;
    constexpr std::string_view ours[] = {"PULSE_SINK=", "PULSE_PROP_zuno.page=", "PULSE_SERVER=", "DRI_PRIME="};
    if (std::ranges::none_of(ours, [&](std::string_view one) { return variable.starts_with(one); })) environment.push_back(*entry);
  }
  if (char* server = original_sound_server_variable()) environment.push_back(server);
  environment.push_back(nullptr);
  return TRY(spawn(path, arguments, environment.data(), STDIN_FILENO, ErrorOutput::real()));
}

void end_program(int process) { kill(process, SIGTERM); }

namespace {
void hear_lines(int socket, const Companion::Hear& hear) {
  std::string received;
  char buffer[16384];
  while (true) {
    const ssize_t count = read(socket, buffer, sizeof buffer);
    if (count < 0 && errno == EINTR) continue;
    // End and error look the same to the listener: one last call without a line. An unfinished
    // line is dropped.
    if (count <= 0) return hear(std::nullopt);
    size_t searched = received.size();  // a line may be megabytes long
    received.append(buffer, size_t(count));
    // The search begins at the new bytes, then at 0 once a line is removed. With "ab" held and
    // "c\nd\n" arriving, it starts at 2 and hears "abc", then starts at 0 and hears "d".
    for (size_t end; (end = received.find('\n', searched)) != std::string::npos; searched = 0) {
      hear(received.substr(0, end));
      received.erase(0, end + 1);
    }
  }
}
}  // namespace

Result<std::unique_ptr<Companion>> Companion::start(const std::string& path, const std::vector<std::string>& arguments,
                                                    Hear hear, const std::vector<int>& files) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return std::unexpected(system_error(errno));
  // Shared with the listening thread: the last of the two closes it, so its number cannot be
  // reused while that thread still reads.
  auto ours = std::make_shared<const FileDescriptor>(ends[0]);
  // Our copy of the child's end closes on return. If it stayed open, the listener would not notice
  // that the child has gone.
  const FileDescriptor theirs(ends[1]);
  FileDescriptor process(int(syscall(SYS_pidfd_open, TRY(spawn(path, arguments, environ, theirs.get(), STDERR_FILENO, files)), 0)));
  start_detached("zuno-companion", [ours, hear = std::move(hear)] { hear_lines(ours->get(), hear); });
  return std::unique_ptr<Companion>(new Companion(std::move(ours), std::move(process)));
}

// Wakes the listening thread, which is detached and not waited for. The listener can still be
// called after this, so what it uses must outlive the companion.
Companion::~Companion() { shutdown(socket_->get(), SHUT_RDWR); }

// The descriptor names this very process, even if its number has been given to another since.
void Companion::kill() { syscall(SYS_pidfd_send_signal, process_.get(), SIGKILL, nullptr, 0); }

bool Companion::send(std::string line) {
  line += '\n';
  // Held for the whole line, since send may take it in pieces and lines from two threads would
  // mix.
  std::lock_guard held(sending_);
  for (size_t sent = 0; sent < line.size();) {
    // If the companion has gone, this gives an error instead of a SIGPIPE, which would end the
    // program.
    const ssize_t count = ::send(socket_->get(), line.data() + sent, line.size() - sent, MSG_NOSIGNAL);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    sent += size_t(count);
  }
  return true;
}

namespace {
int termination_pipe[2];

void note_termination(int) {
  // The handler may interrupt code that is about to look at errno.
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
  // Without a thread to hear them, the signals keep their default effect and still end the
  // program.
  if (!waits) return;
  struct sigaction action {};
  action.sa_handler = note_termination;
  // RESETHAND restores the default after the first signal, so a second one of the same kind ends
  // the program even if the orderly end hangs.
  action.sa_flags = int(SA_RESTART | SA_RESETHAND);
  for (int signal : {SIGTERM, SIGINT, SIGHUP}) sigaction(signal, &action, nullptr);
}

int parent_process(int process) {
  std::ifstream file("/proc/" + std::to_string(process) + "/stat");
  std::string text;
  // Reads up to a zero byte rather than a line, because the process name may hold line breaks.
  std::getline(file, text, '\0');
  int parent = 0;
  char state = 0;
  std::istringstream(text.substr(text.rfind(')') + 1)) >> state >> parent;  // the name before it may hold anything
  // For a process that is gone the text is empty, nothing is parsed, and this is 0.
  return parent;
}

std::chrono::milliseconds processor_time(int process) {
  std::ifstream file("/proc/" + std::to_string(process) + "/stat");
  std::string text;
  std::getline(file, text, '\0');
  std::istringstream fields(text.substr(text.rfind(')') + 1));
  std::string skipped;
  // Skips fields 3 to 13; 14 and 15 are the time spent in the program and in the kernel.
  for (int field = 3; field < 14; ++field) fields >> skipped;
  int64_t own = 0, system = 0;
  fields >> own >> system;
  // From clock ticks: 250 + 50 at 100 a second are 3000 ms.
  return std::chrono::milliseconds((own + system) * 1000 / sysconf(_SC_CLK_TCK));
}

bool wait_for_process(int process, std::chrono::milliseconds limit) {
  FileDescriptor handle(int(syscall(SYS_pidfd_open, process, 0)));
  // A process that cannot be opened counts as ended.
  if (!handle) return true;
  pollfd ended{handle.get(), POLLIN, 0};
  const auto end = std::chrono::steady_clock::now() + limit;
  for (;;) {
    // Worked out anew after each interruption. Rounded up, since 0.4 ms cut to 0 would give up too
    // early.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
    // Not below 0, which would make poll wait without limit.
    const int found = poll(&ended, 1, std::max(0, int(left.count())));
    if (found > 0) return true;
    if (found == 0 || errno != EINTR) return false;
  }
}

}  // namespace zuno
