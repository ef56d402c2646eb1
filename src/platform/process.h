#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/file_descriptor.h"
#include "base/result.h"

namespace zuno {

// The path of the running program file as it was at the start: an update may rename the file under the running
// program. The first call remembers it, so main makes one.
const std::string& program_path();

// Helper programs lie beside the program file. Their names hold the version: an update changes all at one moment, by
// renaming a single file, and a program that is put back finds its own.
std::string helper_path(std::string_view name);

// Starts a program that nobody waits for. It gets the standard streams and nothing else of ours: no port, no lock. The
// answer is its process.
Result<int> start_program(const std::string& path, const std::vector<std::string>& arguments);
void end_program(int process);

struct ProgramEnd {
  int status = 0;      // 128 and the signal's number when one ended it
  std::string output;  // with what it wrote to its error output, as it came
};
// Runs a program to its end. One that takes longer than `limit` (0: for ever) is killed. `variables` are "NAME=value".
Result<ProgramEnd> run_process_capture(const std::string& program, const std::vector<std::string>& arguments,
                                       std::chrono::milliseconds limit = {}, const std::vector<std::string>& variables = {});

// A program that works for this one, and ends with it. It reads lines from its standard input, a socket, and writes its
// own there, and is heard in the show like our own pages.
class Companion {
 public:
  // Called on a thread of its own for every line that comes, and with none when the program has ended.
  using Hear = std::function<void(std::optional<std::string>)>;
  // `files`: open files to hand over, such as a pipe or shared memory; the program has them as descriptors 3, 4 and so
  // on, and this one keeps its own.
  static Result<std::unique_ptr<Companion>> start(const std::string& path, const std::vector<std::string>& arguments,
                                                  Hear hear, const std::vector<int>& files = {});
  ~Companion();
  Companion(const Companion&) = delete;
  Companion& operator=(const Companion&) = delete;

  // False when it has ended. Any thread.
  bool send(std::string line);
  // Ends it at once, however stuck it is. Any thread; never waits.
  void kill();

 private:
  Companion(std::shared_ptr<const FileDescriptor> socket, FileDescriptor process)
      : socket_(std::move(socket)), process_(std::move(process)) {}
  std::shared_ptr<const FileDescriptor> socket_;
  std::mutex sending_;  // a long line goes in pieces
  const FileDescriptor process_;
};

// Calls `end` on a thread of its own when the session ends, the terminal asks (Ctrl+C) or someone kills the program
// gently. Asked twice, the program ends at once.
void on_termination(std::function<void()> end);

// The process that started this one; 0 when it is gone.
int parent_process(int process);

// How long a process has kept the processor so far; 0 when it is gone.
std::chrono::milliseconds processor_time(int process);

// Waits until a process has ended; false when it still runs after `limit`. One that cannot be found has ended.
bool wait_for_process(int process, std::chrono::milliseconds limit);

}  // namespace zuno
