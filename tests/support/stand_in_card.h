/*
 * Wraps a software encoder so that it passes for a graphics card's and shows chosen faults. A
 * CardFault says what goes wrong, and stand_in_card packs it into a factory that either refuses to
 * open or wraps a libav encoder. Each picture then passes the hang and failure checks, is counted,
 * is damaged in a copy if asked, and goes on to the real encoder.
 */
#pragma once

#include <atomic>
#include <chrono>
#include <optional>
#include <thread>

#include "platform/hardware_encoder.h"
#include "platform/linux/libav_encoder.h"

namespace zuno {

// What is wrong with a card. Pictures are counted from 0, with those of its trial.
struct CardFault {
  enum class Paint { Right, ColoursSwapped, LastRowsLost };
  bool opens = true;
  // Left empty, these match no picture, because an empty optional equals no number.
  std::optional<int> fails_at, hangs_at;
  // Read through the pointer at each picture, so the flag must outlive the encoder and the factory
  // that hold copies of it.
  const std::atomic<bool>* hangs = nullptr;  // as soon as it is set
  Paint paint = Paint::Right;
  bool ignores_key_wishes = false;
};

// A software encoder that goes the way of a graphics card's.
class StandInCard final : public VideoEncoder {
 public:
  StandInCard(std::unique_ptr<VideoEncoder> encoder, const VideoEncoderSettings& settings, const CardFault& fault)
      : encoder_(std::move(encoder)), luma_(size_t{settings.width} * settings.height), width_(settings.width), fault_(fault) {}

  Result<std::vector<EncodedVideoPacket>> encode(std::span<const uint8_t> nv12, int64_t time) override {
    if (fault_.hangs_at == count_ || (fault_.hangs && *fault_.hangs)) std::this_thread::sleep_for(std::chrono::hours(1));
    // The count stays where it is on failure, so a further call meets the same number and fails
    // again.
    if (fault_.fails_at == count_) return fail("broken picture");
    ++count_;
    std::vector<uint8_t> painted(nv12.begin(), nv12.end());
    if (fault_.paint == CardFault::Paint::ColoursSwapped) {
      // NV12 keeps its two colour values side by side after the luma plane, so swapping neighbours
      // exchanges them and leaves the brightness alone.
      for (size_t i = luma_; i < painted.size(); i += 2) std::swap(painted[i], painted[i + 1]);
    }
    // Blanks the luma of the bottom 8 rows and leaves the colours: at 1280x720 that is bytes
    // 911360 to 921599. The picture needs at least 8 rows.
    if (fault_.paint == CardFault::Paint::LastRowsLost) std::fill_n(painted.begin() + static_cast<ptrdiff_t>(luma_ - 8 * width_), 8 * width_, 0);
    return encoder_->encode(painted, time);
  }
  void request_key() override {
    if (!fault_.ignores_key_wishes) encoder_->request_key();
  }
  Result<std::vector<EncodedVideoPacket>> drain() override { return encoder_->drain(); }
  const std::string& name() const override { return encoder_->name(); }
  bool hardware() const override { return true; }

 private:
  std::unique_ptr<VideoEncoder> encoder_;
  size_t luma_, width_;
  CardFault fault_;
  int count_ = 0;
};

// Each test needs names of its own: the program remembers which card failed.
inline HardwareEncoder stand_in_card(const std::string& name, const CardFault& fault = {}) {
  // Captures by value, so the factory may be called after the arguments are gone.
  return {name, [=](const VideoEncoderSettings& settings) -> Result<std::unique_ptr<VideoEncoder>> {
            if (!fault.opens) return fail("no driver");
            const LibavEncoderChoice choice{.codec = settings.hevc ? "libx265" : "libx264",
                                            .name = name,
                                            .options = {{"preset", "ultrafast"}, {"tune", "zerolatency"}, {"forced-idr", "1"},
                                                        {"x265-params", "log-level=error"}},
                                            .hardware = true};
            return std::make_unique<StandInCard>(TRY(open_libav_encoder(settings, choice)), settings, fault);
          }};
}

}  // namespace zuno
