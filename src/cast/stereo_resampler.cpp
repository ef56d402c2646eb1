#include "cast/stereo_resampler.h"

#include <algorithm>
#include <cmath>

namespace zuno {

void StereoResampler::convert(std::span<const int16_t> samples, std::vector<int16_t>& out) {
  size_t frames = samples.size() / 2;
  if (std::abs(ratio_ - 1) < 1e-9) {
    out.insert(out.end(), samples.begin(), samples.begin() + static_cast<ptrdiff_t>(frames * 2));
    return;
  }
  while (static_cast<double>(frames) >= position_ + 1) {
    // A little before the block's first frame, the line through it and the last one is drawn on backwards.
    size_t later = position_ < 0 ? 0 : static_cast<size_t>(position_);
    const int16_t* from = later == 0 ? last_ : &samples[(later - 1) * 2];
    double part = position_ - static_cast<double>(later);
    for (size_t side = 0; side < 2; ++side) {
      double value = from[side] + (samples[later * 2 + side] - from[side]) * part;
      out.push_back(static_cast<int16_t>(std::clamp(std::round(value), -32768.0, 32767.0)));
    }
    position_ += ratio_;
  }
  position_ -= static_cast<double>(frames);
  if (frames > 0) std::copy_n(&samples[(frames - 1) * 2], 2, last_);
}

}  // namespace zuno
