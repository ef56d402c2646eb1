#pragma once

#include <atomic>
#include <filesystem>
#include <functional>

#include "base/geometry.h"
#include "base/result.h"

namespace zuno {

struct TranscodeJob {
  std::filesystem::path source, destination;
  double seconds = 0;  // length of the source; 0 = ask the file
  Size box;            // a larger picture is shrunk into it
  bool gpu_allowed = false;
  bool only_sound = false;  // the pictures play as they are: they are copied, which takes a fraction of the time
  const std::atomic<bool>* cancelled = nullptr;
  std::function<void(double fraction)> progress;  // at most 0.99 until the end, then 1
};

// Makes a fragmented MP4 with H.264 and AAC that every page plays; music becomes one without pictures. What a failure or a cancellation leaves at
// `destination` is the caller's to delete. The text of a failing GPU encoder contains the word "encoder".
Result<> transcode_to_mp4(const TranscodeJob& job);

// Whether this machine can make such copies at all.
bool has_h264_encoder();

}  // namespace zuno
