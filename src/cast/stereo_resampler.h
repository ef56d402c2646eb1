#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace zuno {

// Converts interleaved stereo of any rate to 48 kHz, block by block, by drawing lines between neighbouring frames. A
// stream gives the same number of frames however it is cut into blocks; the output lags one input frame behind. Make a
// new one when the source's rate changes.
class StereoResampler {
 public:
  explicit StereoResampler(uint32_t source_rate) : ratio_(source_rate / 48'000.0) {}

  // Appends the converted frames to `out`.
  void convert(std::span<const int16_t> samples, std::vector<int16_t>& out);

 private:
  double ratio_;         // input frames for each output frame
  double position_ = 0;  // of the next output frame in the next block
  int16_t last_[2]{};    // the newest frame of the block before
};

}  // namespace zuno
