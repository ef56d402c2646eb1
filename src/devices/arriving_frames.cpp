/*
 * Checks each arriving picture or block of sound, converts it into buffers that are reused from
 * call to call, and marks it as present. A frame that is turned down leaves marks and contents as
 * they were, so clear() must come between frames to tell a new one from an old one. Pictures and
 * sound share the clock offset in time_of, which keeps them in step.
 */
#include "devices/arriving_frames.h"

#include <algorithm>

#include "capture/nv12.h"
#include "devices/ndi_library.h"
#include "network/live_encoder.h"

namespace zuno {
namespace {

constexpr int32_t largest_side = 8192;
constexpr int32_t most_samples = 1 << 20;  // in one block

bool is_usable(const ArrivingPicture& picture, bool uyvy) {
  const auto in_bounds = [](int32_t side) { return side >= 2 && side <= largest_side; };
  if (!picture.data || !in_bounds(picture.width) || !in_bounds(picture.height)) return false;
  // UYVY takes two bytes for a pixel, the other formats four. The product below is taken in 64
  // bits, as the stride has no upper bound.
  if (picture.stride < picture.width * (uyvy ? 2 : 4)) return false;
  return !picture.length || int64_t{picture.stride} * picture.height <= *picture.length;
}

uint32_t frame_rate(const ArrivingPicture& picture) {
  if (picture.rate_denominator <= 0) return 30;
  const int64_t divisor = picture.rate_denominator;
  // Half the divisor is added to round: 30000/1001 gives 30, not 29.
  return uint32_t(std::clamp<int64_t>((picture.rate_numerator + divisor / 2) / divisor, 1, 60));
}

// Shrinks but does not enlarge, and keeps the shape: 2560x1080 is scaled by 0.75 to 1920x810.
// Sides are rounded down to even numbers, as NV12 needs, and a very flat picture keeps at least 2.
Size fitted(Size size) {
  const Size most = largest_live_picture;
  const double scale = std::min({1.0, double(most.w) / size.w, double(most.h) / size.h});
  const auto side = [&](int32_t length) { return std::max(int32_t(length * scale) & ~1, 2); };
  return {side(size.w), side(size.h)};
}

}  // namespace

int64_t ArrivingFrames::time_of(std::optional<int64_t> stamp) {
  const auto since_start = std::chrono::steady_clock::now().time_since_epoch();
  const int64_t now = std::chrono::duration_cast<std::chrono::nanoseconds>(since_start).count() / 100;
  if (!stamped_) stamped_ = stamp.has_value();
  if (!*stamped_) return now;
  // A stamp of 5000 at our 2000 sets 3000 ahead, so an unstamped frame at 2400 gets 5400.
  if (stamp) stamp_ahead_ = *stamp - now;
  return now + stamp_ahead_;
}

void ArrivingFrames::take_picture(const ArrivingPicture& picture) {
  const bool uyvy = picture.four_letters == four_letters("UYVY");
  if (!uyvy && picture.four_letters != four_letters("BGRA") && picture.four_letters != four_letters("BGRX")) return;
  if (!is_usable(picture, uyvy)) return;
  picture_.time = time_of(picture.time);
  picture_.fps = frame_rate(picture);
  picture_.sent = {picture.width, picture.height};
  const Size whole{picture.width & ~1, picture.height & ~1};
  picture_.size = fitted(whole);
  // A picture that already fits is converted straight into its place; a larger one takes the way
  // through full_size_ and the scaler.
  std::vector<uint8_t>& converted = picture_.size == whole ? picture_.nv12 : full_size_;
  converted.resize(nv12_size(whole));
  if (uyvy) {
    convert_uyvy_to_nv12(picture.data, size_t(picture.stride), converted.data(), whole);
  } else {
    convert_to_nv12({picture.data, size_t(picture.stride), whole.w, whole.h}, converted.data(), whole);
  }
  if (&converted == &full_size_) scaler_.scale(full_size_, whole, picture_.nv12, picture_.size);
  has_picture_ = true;
}

void ArrivingFrames::take_sound(const ArrivingSound& sound) {
  if (!sound.data || sound.samples <= 0 || sound.samples > most_samples || sound.channels < 1) return;
  const float* left = sound.data;
  // The channels lie one after the other, not interleaved. A distance shorter than the block
  // counts as the block's length, and a single channel serves both sides.
  const float* right = sound.channels > 1 ? left + std::max<int64_t>(sound.distance, sound.samples) : left;
  const auto whole = [](float value) { return static_cast<int16_t>(std::clamp(value, -1.0f, 1.0f) * 32767); };
  stereo_.resize(size_t(sound.samples) * 2);
  for (size_t i = 0; i < size_t(sound.samples); ++i) {
    stereo_[2 * i] = whole(left[i]);
    stereo_[2 * i + 1] = whole(right[i]);
  }
  // The rate is remembered as it came, before it is raised to 8000, so a low rate does not build a
  // new resampler for each block.
  if (!resampler_ || sound.rate != sound_rate_) resampler_.emplace(uint32_t(std::max(sound_rate_ = sound.rate, 8000)));
  sound_.time = time_of(sound.time);
  sound_.samples.clear();
  resampler_->convert(stereo_, sound_.samples);
  has_sound_ = true;
}

}  // namespace zuno
