#pragma once

#include <atomic>
#include <chrono>

#include "base/channel.h"
#include "platform/hardware_encoder.h"

namespace zuno {

// A card's encoder on a thread of its own, as a driver may never answer: then `encode` fails, and the thread is left to
// itself. With `in_time` its packets come out of later calls, which wait for nothing.
class WatchedEncoder final : public VideoEncoder {
 public:
  using Clock = std::chrono::steady_clock;

  // Fails when it cannot be opened, does not pass its trial, or has not done so in time.
  static Result<std::unique_ptr<WatchedEncoder>> open(const HardwareEncoder& card, const VideoEncoderSettings& settings,
                                                      Clock::time_point deadline);
  ~WatchedEncoder() override;

  Result<std::vector<EncodedVideoPacket>> encode(std::span<const uint8_t> nv12, int64_t time) override;
  void request_key() override { key_wanted_ = true; }
  Result<std::vector<EncodedVideoPacket>> drain() override;
  const std::string& name() const override { return name_; }
  bool hardware() const override { return true; }

 private:
  // What a thread is given to do; without a picture, to hand out what the encoder still holds.
  struct Work {
    std::vector<uint8_t> nv12;
    int64_t time = 0;
    bool key = false;
  };
  struct Done {
    Result<std::vector<EncodedVideoPacket>> packets;
    std::vector<uint8_t> nv12;  // its memory serves again
  };

  WatchedEncoder(std::string name, bool in_time) : name_(std::move(name)), in_time_(in_time) {}
  static void serve(const HardwareEncoder& card, const VideoEncoderSettings& settings, const Receiver<Work>& work,
                    const Sender<Done>& done, const std::atomic<bool>& left_alone);
  void give(Work work);
  Result<std::vector<EncodedVideoPacket>> collect(Clock::time_point until);

  const std::string name_;
  const bool in_time_;
  Sender<Work> work_;
  Receiver<Done> done_;
  std::shared_ptr<std::atomic<bool>> left_alone_ = std::make_shared<std::atomic<bool>>(false);
  size_t in_work_ = 0;
  Clock::time_point answered_;  // or asked, when nothing was in work
  std::vector<uint8_t> spare_;
  bool key_wanted_ = false;
};

}  // namespace zuno
