#pragma once

#include <chrono>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "cast/parallel_work.h"
#include "cast/source_pictures.h"

namespace zuno {

// One encoder for every distinct setting that the pipelines ask for. Those that are due at a tick work side by side,
// so that the slowest alone decides how long the tick takes; they are opened and closed on other threads, so that a
// recording that starts or ends costs the others no picture. For the video thread.
class EncoderSet {
 public:
  explicit EncoderSet(CastRun& run) : run_(run) {}

  // Closes the encoders that nobody asks for any more.
  void keep_only(const std::vector<VideoEncodeSettings>& wanted);
  // Their next pictures become key pictures.
  void request_keys(const std::vector<VideoEncodeSettings>& of);
  // Encodes each one's picture and hands the packets to the pipelines. An encoder that fails is made anew at its next
  // tick; one that cannot be made is tried again after 5 s, and its pipelines say why they wait.
  void encode(const std::vector<VideoEncodeSettings>& due, const SourcePictures& pictures, int64_t time, bool key);
  // Hands out what the encoders still hold and closes them.
  void finish();

  // "1080p30 6.0 Mbps: x264 H.264", in the order of `wanted`.
  std::vector<std::string> labels(const std::vector<VideoEncodeSettings>& wanted) const;
  std::string any_name() const;
  bool all_hardware() const;

 private:
  using Opened = std::optional<Result<std::unique_ptr<VideoEncoder>>>;
  struct Slot {
    VideoEncodeSettings key;
    std::unique_ptr<VideoEncoder> encoder;
    std::shared_ptr<Guarded<Opened>> opening;
    std::chrono::steady_clock::time_point next_try{};
    bool key_wanted = false;
    std::vector<EncodedVideoPacket> packets;
    std::optional<Error> problem;
  };

  Slot& slot(const VideoEncodeSettings& key);
  bool is_ready(Slot& slot);
  static void work(Slot& slot, const std::vector<uint8_t>& picture, int64_t time);
  void hand_out(Slot& slot);

  CastRun& run_;
  std::list<Slot> slots_;
  ParallelWork side_by_side_;
};

}  // namespace zuno
