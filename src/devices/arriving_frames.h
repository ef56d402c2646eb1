#pragma once

#include <chrono>
#include <vector>

#include "base/geometry.h"
#include "cast/stereo_resampler.h"
#include "devices/frame_input.h"
#include "platform/nv12_scaler.h"

namespace zuno {

// Copies what a source sends into what encoders take: pictures as NV12 of at most 1920x1080, sound as 48 kHz stereo. All
// times are on one line, also when the source stamps only some of its frames. One thread at a time.
class ArrivingFrames : public FrameTaker {
 public:
  void take_picture(const ArrivingPicture& picture) override;
  void take_sound(const ArrivingSound& sound) override;

  struct Picture {
    std::vector<uint8_t> nv12;
    Size size;
    Size sent;  // the size in which it came
    uint32_t fps = 30;
    int64_t time = 0;
  };
  struct Sound {
    std::vector<int16_t> samples;
    int64_t time = 0;
  };
  // What the last call has brought; null when that was nothing, or nothing of use.
  const Picture* picture() const { return has_picture_ ? &picture_ : nullptr; }
  const Sound* sound() const { return has_sound_ ? &sound_ : nullptr; }
  void clear() { has_picture_ = has_sound_ = false; }

 private:
  int64_t time_of(std::optional<int64_t> stamp);

  Picture picture_;
  Sound sound_;
  bool has_picture_ = false, has_sound_ = false;
  std::vector<uint8_t> full_size_;
  Nv12Scaler scaler_;
  std::optional<StereoResampler> resampler_;
  int32_t sound_rate_ = 0;
  std::vector<int16_t> stereo_;
  std::optional<bool> stamped_;  // decided by the first frame
  int64_t stamp_ahead_ = 0;      // of our clock
};

}  // namespace zuno
