/*
 * Runs a program without a shell and collects its standard output and error, mixed in one string,
 * with its exit status. The child writes into a pipe that read_words() empties until it ends or
 * the time limit passes; then the child is killed if need be, and reaped.
 */
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>

#include "platform/process.h"

namespace zuno {

using Clock = std::chrono::steady_clock;

// Until the output ends; false when that takes longer than until `end`.
static bool read_words(int output, Clock::time_point end, std::string& words) {
  std::array<char, 4096> room;
  for (;;) {
    // Rounded up, because 0.4 ms left would otherwise become a timeout of 0 and end the wait
    // early.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
    pollfd ready{output, POLLIN, 0};
    const int found = poll(&ready, 1, end == Clock::time_point::max() ? -1 : std::max(0, static_cast<int>(left.count())));
    if (found < 0 && errno == EINTR) continue;
    if (found <= 0) return false;
    const ssize_t size = read(output, room.data(), room.size());
    if (size <= 0) return true;
    words.append(room.data(), static_cast<size_t>(size));
  }
}

Result<ProgramEnd> run_process_capture(const std::string& program, const std::vector<std::string>& arguments,
                                       std::chrono::milliseconds limit, const std::vector<std::string>& variables) {
  int ends[2];
  // With O_CLOEXEC the child loses both original ends at exec and keeps just the copies that dup2
  // makes as 1 and 2.
  if (pipe2(ends, O_CLOEXEC) != 0) return std::unexpected(system_error(errno));
  const FileDescriptor output(ends[0]);
  FileDescriptor input(ends[1]);

  std::vector<char*> words{const_cast<char*>(program.c_str())}, environment;
  for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
  // The caller's variables stand before the inherited ones, so a lookup that takes the first
  // match, as glibc's getenv does, finds them.
  for (const std::string& variable : variables) environment.push_back(const_cast<char*>(variable.c_str()));
  for (char** entry = environ; *entry; ++entry) environment.push_back(*entry);
  words.push_back(nullptr);
  environment.push_back(nullptr);
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_addopen(&actions, 0, "/dev/null", O_RDONLY, 0);
  posix_spawn_file_actions_adddup2(&actions, input.get(), 1);
  posix_spawn_file_actions_adddup2(&actions, input.get(), 2);
  pid_t process = 0;
  const int problem = posix_spawnp(&process, program.c_str(), &actions, nullptr, words.data(), environment.data());
  posix_spawn_file_actions_destroy(&actions);
  if (problem != 0) return fail(program, system_error(problem));

  // Our own write end has to go before reading: while it is open, the pipe never reports its end.
  input = FileDescriptor();
  ProgramEnd end;
  const auto latest = limit.count() > 0 ? Clock::now() + limit : Clock::time_point::max();
  if (!read_words(output.get(), latest, end.output)) kill(process, SIGKILL);
  int status = 0;
  while (waitpid(process, &status, 0) < 0 && errno == EINTR) {}
  // As shells do it: a child ended by SIGKILL, signal 9, gives 137.
  end.status = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  return end;
}

}  // namespace zuno
