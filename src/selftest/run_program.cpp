/*
 * Starts a program with both its outputs on one pipe, collects the text until the pipe closes, and
 * then waits for its end.
 */
#include "selftest/run_program.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>

#include "base/file_descriptor.h"

extern char** environ;

namespace zuno {

Result<std::string> run_process_capture(const std::string& program, const std::vector<std::string>& arguments) {
  int ends[2];
  // The flag keeps both ends out of the started program; the copies made by dup2 below don't
  // inherit it.
  if (pipe2(ends, O_CLOEXEC) != 0) return std::unexpected(system_error(errno));
  const FileDescriptor output(ends[0]);
  FileDescriptor input(ends[1]);

  std::vector<char*> words{const_cast<char*>(program.c_str())};
  for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
  words.push_back(nullptr);
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_addopen(&actions, 0, "/dev/null", O_RDONLY, 0);
  posix_spawn_file_actions_adddup2(&actions, input.get(), 1);
  posix_spawn_file_actions_adddup2(&actions, input.get(), 2);
  pid_t process = 0;
  const int problem = posix_spawnp(&process, program.c_str(), &actions, nullptr, words.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  if (problem != 0) return fail(program, system_error(problem));

  // Our own writing end has to be closed, or the loop below would never see the end of the pipe.
  input = FileDescriptor();
  std::string text;
  std::array<char, 4096> room;
  // Reading comes before waiting: a program that filled the pipe would block and never end.
  for (ssize_t size; (size = read(output.get(), room.data(), room.size())) > 0;) {
    text.append(room.data(), static_cast<size_t>(size));
  }
  // The exit code is not passed on.
  waitpid(process, nullptr, 0);
  return text;
}

}  // namespace zuno
