#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "cast/pipeline.h"
#include "network/stream_connection.h"

namespace zuno {

// "srt://...", perhaps after blanks; everything else is published over RTMP.
bool is_srt_address(std::string_view url);

// One stream, from its packets to the network.
struct StreamJob {
  Receiver<PipelineMessage> packets;
  std::string label;  // in log lines
  std::string url;    // may hold a passphrase: never logged
  std::string key;
  StreamEncoding encoding;
  bool filler = false;  // keep the video at its bit rate when the pictures need less
  std::function<void()> request_key_frame;
  std::shared_ptr<std::atomic<bool>> stop;
  SharedStatus status;
};

// The body of the thread "zuno-stream". Connects, and connects again whenever the receiver is lost, until it is
// stopped. When the network cannot keep up, pictures are left out up to the next key frame, so that the receiver never
// gets one that refers to another it has not.
void run_stream_thread(StreamJob job);

// Added after pictures that are smaller than the bit rate allows; receivers skip it.
class StreamFiller {
 public:
  using Clock = std::chrono::steady_clock;
  StreamFiller(uint32_t kbps, uint32_t fps, bool hevc);
  // The packet as it is, or a copy with filler.
  EncodedVideoPacket fill(const EncodedVideoPacket& packet, Clock::time_point now);

 private:
  double rate_, most_;  // bytes a second, and at once
  bool hevc_;
  double credit_ = 0;
  std::optional<Clock::time_point> last_;
};

}  // namespace zuno
