#pragma once

#include <chrono>
#include <deque>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>

#include "cast/start_pipeline.h"
#include "replay/clip_file.h"

namespace zuno {

// The last seconds of Program in memory, as encoded pictures and sound. It begins with a key picture and holds no more than
// its time. Any thread.
class ReplayRing {
 public:
  // `window` counts in units of 100 ns, like all times here: those of the recording engine.
  // `started` is the moment of time 0.
  using Moment = std::chrono::steady_clock::time_point;
  ReplayRing(int64_t window, const VideoEncodeSettings& video, bool sound, Moment started = Moment::clock::now())
      : video_(video), sound_(sound), started_(started), window_(window) {}

  void push(PipelineMessage message);
  void set_window(int64_t window);
  struct Span {
    int64_t first = 0, last = 0;  // when the first and the last picture were taken
    Moment newest;  // the same as `last`
    double seconds() const { return static_cast<double>(last - first) / 10'000'000; }
  };
  std::optional<Span> span();
  uint64_t bytes();

  // A film of that time, beginning exactly at `from`.
  struct Clip {
    ClipPtr file;
    double seconds = 0;
  };
  Result<Clip> write(int64_t from, int64_t to, const std::filesystem::path& path);

 private:
  void trim(std::vector<PipelineMessage>& dropped);

  const VideoEncodeSettings video_;
  const bool sound_;
  const Moment started_;

  std::mutex lock_;
  int64_t window_;
  std::deque<PipelineMessage> packets_;
  uint64_t bytes_ = 0;
};
using ReplayRingPtr = std::shared_ptr<ReplayRing>;

// The one at work; null without.
ReplayRingPtr find_replay_ring();
std::optional<ReplayRing::Span> replay_buffer_span();
Result<ReplayRing::Clip> read_replay_buffer(int64_t from, int64_t to, const std::filesystem::path& path);

// The work of the buffer's thread, "zuno-replay": the ring can be found as long as it runs.
void run_replay_ring_thread(const PipelineParts& parts, const ReplayRingPtr& ring);

}  // namespace zuno
