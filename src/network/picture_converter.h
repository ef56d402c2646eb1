#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <thread>

#include "base/channel.h"
#include "network/live_media.h"

namespace zuno {

// The pages play H.264 alone, and begin only where nothing before it is needed: turns HEVC, and H.264 with open groups,
// into that, at most 1920x1080, on a thread of its own. When the machine is too slow for them, it goes on at the next key
// frame.
class PictureConverter {
 public:
  // Both are called on the converter's thread.
  PictureConverter(std::function<void(const VideoFrame&)> output, std::function<void(const std::string&)> report_problem);
  ~PictureConverter();

  void push(VideoFrame frame);  // never waits

 private:
  struct Waiting {
    VideoFrame frame;
    std::chrono::steady_clock::time_point since;
  };
  void run(const Receiver<Waiting>& frames);

  const std::function<void(const VideoFrame&)> output_;
  const std::function<void(const std::string&)> report_problem_;
  Sender<Waiting> queue_;
  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

}  // namespace zuno
