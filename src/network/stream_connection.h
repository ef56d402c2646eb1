#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "base/guarded.h"
#include "base/result.h"
#include "platform/encoded_media.h"

namespace zuno {

// What a stream is made of, for the receiver's information and for the rates.
struct StreamEncoding {
  uint32_t width = 0, height = 0, fps = 30;
  uint32_t video_kbps = 0, audio_kbps = 0;
  bool hevc = false;  // only over SRT
  bool sound = true;  // AAC comes along
};

enum class ConnectionState { Connecting, Live, Ended };

// One connection of a stream to its receiver, by RTMP or SRT. It connects, sends and listens on a thread of its own; no
// call here waits for the network, except `close` for a moment. Letting go of it ends it at once.
class StreamConnection {
 public:
  virtual ~StreamConnection() = default;

  ConnectionState state() const { return shared_->state; }
  // Why it ended.
  std::string problem() const { return shared_->problem.copy(); }
  uint64_t queued_bytes() const { return shared_->queued; }
  uint64_t sent_bytes() const { return shared_->sent; }

  // What comes before the first key frame with its parameter sets is passed over. An error when nothing more can be
  // queued.
  virtual Result<> send_video(const EncodedVideoPacket& picture) = 0;
  virtual Result<> send_sound(const AacPacket& sound) = 0;
  // Says goodbye once all that is queued has gone out.
  virtual void close() = 0;

  struct Shared {
    std::atomic<ConnectionState> state{ConnectionState::Connecting};
    std::atomic<uint64_t> queued{0}, sent{0};
    std::atomic<bool> stop{false};
    Guarded<std::string> problem;

    void end(const std::string& why) {
      *problem.lock() = why;
      state = ConnectionState::Ended;
    }
  };

 protected:
  std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
};
using StreamConnectionPtr = std::unique_ptr<StreamConnection>;

}  // namespace zuno
