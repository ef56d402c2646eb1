#include "audio/guest_sound.h"

#include <algorithm>

namespace zuno {

bool GuestSound::is_own_voice_on_speakers() {
  return std::ranges::any_of(inputs_->copy(), [&](const AudioInputPtr& input) {
    const InputMix mix = input->mix();
    return mix.id == own_ && is_on_speakers_(mix);
  });
}

void GuestSound::read(size_t frames, std::vector<int16_t>& samples) {
  program_.read(frames, samples);
  // Where the pages cannot be heard apart, this is all that the machine plays: inputs may be in it already, and with the
  // guest's own voice it is of no use.
  bool is_everything = program_.mode() == AudioCaptureMode::System;
  if (is_everything && is_own_voice_on_speakers()) {
    std::ranges::fill(samples, int16_t{0});
    is_everything = false;
  }
  const auto gain_of = [&](const InputMix& mix) -> float {
    return mix.id == own_ || (is_everything && is_on_speakers_(mix)) ? 0 : mix.gain();
  };
  std::vector<int32_t> sum(samples.begin(), samples.end());
  for (const HeardInput& input : reader_.read_beside_program(*inputs_, program_.place(), frames, false, gain_of)) {
    for (size_t i = 0; i < sum.size(); ++i) sum[i] += input.samples[i];
  }
  std::ranges::transform(sum, samples.begin(),
                         [](int32_t value) { return static_cast<int16_t>(std::clamp(value, -32768, 32767)); });
}

}  // namespace zuno
