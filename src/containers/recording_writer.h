#pragma once

#include <chrono>
#include <deque>
#include <memory>
#include <optional>

#include "containers/container_writer.h"
#include "containers/recording_files.h"

namespace zuno {

// What a recording writes and where, for all of its parts.
struct RecordingTarget {
  ContainerSettings container;
  std::vector<std::filesystem::path> folders;  // the main one, then the backup
  std::string name;                            // with {date}, {time} and {part} still in it
};

// The open outputs of one part of a recording.
class RecordingWriter {
 public:
  // Part numbers count from 1. The files exist when this returns.
  static Result<std::unique_ptr<RecordingWriter>> open(const RecordingTarget& target, uint32_t part);

  Result<> write(const PipelineMessage& message);
  // Writes the index without waiting for the disk; finish() then answers at once when is_closed().
  void end();
  bool is_closed() const { return files_->is_closed(); }
  // Waits until the files are complete. Also succeeds when nothing was ever written.
  Result<> finish();

  const RecordingFiles& files() const { return *files_; }
  std::chrono::steady_clock::time_point opened() const { return opened_; }

 private:
  RecordingWriter() = default;

  std::chrono::steady_clock::time_point opened_ = std::chrono::steady_clock::now();
  std::unique_ptr<RecordingFiles> files_;
  std::unique_ptr<ContainerWriter> container_;
  std::optional<Result<>> indexed_;
  bool hevc_ = false;
  bool for_editing_ = false;  // its pictures are coded one by one, without parameter sets
  bool begun_ = false;
  std::deque<PipelineMessage> early_;  // sound that is there before the first picture, which takes longer to encode
};

}  // namespace zuno
