#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <vector>

#include "replay/input_files.h"

namespace zuno {

// Records a camera of this computer: the console's page encodes it and sends a piece of the film every second. Such a film
// has no length and no index, so that it can hardly be sought in: once complete it is copied into an MP4 file, beside the
// show, which then takes its place. Any thread.
class CameraRecorder {
 public:
  explicit CameraRecorder(std::shared_ptr<InputFiles> files) : files_(std::move(files)) {}

  // In their order. One that begins a film anew goes into the next file; an empty one is the last.
  Result<> take(std::vector<uint8_t> piece, bool begins_film, const std::string& extension);
  // False when the page did not get that far in time.
  bool wait_for_last(std::chrono::steady_clock::time_point until);
  // Whatever comes after it is dropped.
  void finish();

 private:
  Result<> write(std::vector<uint8_t> piece, bool begins_film, const std::string& extension);
  void end_film();

  std::mutex lock_;
  std::condition_variable last_came_;
  const std::shared_ptr<InputFiles> files_;
  bool complete_ = false, finished_ = false;
  bool lost_ = false;  // the rest of the present film is of no use
};

// Waits for copies that are still being made. False when the time was not enough.
bool wait_for_camera_copies(std::chrono::milliseconds limit);
// For the program's end: what is still being copied leaves nothing behind; the film itself stays.
void drop_camera_copies();

}  // namespace zuno
