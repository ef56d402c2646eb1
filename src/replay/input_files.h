#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "containers/recording_files.h"

namespace zuno {

// How far the recording of one input is, for the console.
struct InputProgress {
  std::optional<std::string> path;  // none until there is a picture
  uint64_t bytes = 0;               // of all its files
  std::optional<std::string> error;   // why it has ended
  std::optional<std::string> halted;  // why nothing reaches the disk at the moment
  std::chrono::steady_clock::time_point came = std::chrono::steady_clock::now();  // the last of it

  // Why nothing of the input is being recorded; none while all is well.
  std::optional<std::string> problem(std::chrono::steady_clock::time_point now) const;
};
using SharedInputProgress = std::shared_ptr<Guarded<InputProgress>>;

// The files of one input that is recorded: the first, and one more whenever what it sends begins anew, "_p2", "_p3" and so
// on. One thread at a time.
class InputFiles {
 public:
  InputFiles(std::string input, std::filesystem::path folder, std::string name, SharedInputProgress progress)
      : input_(std::move(input)), folder_(std::move(folder)), name_(std::move(name)), progress_(std::move(progress)) {}

  const std::string& input() const { return input_; }
  const SharedInputProgress& progress() const { return progress_; }
  // The one before is closed.
  Result<> open_next(const std::string& extension);
  Result<> write(uint64_t offset, std::vector<uint8_t> bytes);
  Result<> append(std::vector<uint8_t> bytes) { return write(file_->size(), std::move(bytes)); }
  // Waits until it is on the disk. Nothing happens when none is open.
  Result<> close();
  bool is_open() const { return file_ != nullptr; }
  std::filesystem::path path() const { return file_->paths().front(); }

 private:
  Result<> report(Result<> written);

  const std::string input_;
  const std::filesystem::path folder_;
  const std::string name_;
  const SharedInputProgress progress_;
  std::unique_ptr<RecordingFiles> file_;
  int part_ = 0;  // of the open one
};

}  // namespace zuno
