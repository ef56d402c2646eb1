#include "audio/audio_input.h"

#include <algorithm>
#include <cmath>

namespace zuno {

namespace {

constexpr size_t samples_per_ms = 96;
constexpr size_t most_late = 300 * samples_per_ms, cut_to = 100 * samples_per_ms;

int32_t scaled(int16_t sample, float gain) {
  const float value = static_cast<float>(sample) * gain;
  if (std::isnan(value)) return 0;
  return static_cast<int32_t>(std::clamp(value, -2147483648.0f, 2147483520.0f));
}

}  // namespace

void SampleQueue::push(const int16_t* samples, size_t count, size_t limit) {
  std::lock_guard held(lock_);
  samples_.insert(samples_.end(), samples, samples + count);
  if (samples_.size() > limit) samples_.erase(samples_.begin(), samples_.end() - static_cast<ptrdiff_t>(limit));
}

void SampleQueue::clear() {
  std::lock_guard held(lock_);
  samples_.clear();
}

void SampleQueue::read_delayed(size_t count, size_t delay, float gain, int32_t* sum) {
  std::lock_guard held(lock_);
  if (samples_.size() > delay + most_late) {
    samples_.erase(samples_.begin(), samples_.end() - static_cast<ptrdiff_t>(delay + cut_to));
  }
  if (samples_.size() < count + delay) return;
  for (size_t i = 0; i < count; ++i) sum[i] += scaled(samples_[i], gain);
  samples_.erase(samples_.begin(), samples_.begin() + static_cast<ptrdiff_t>(count));
}

size_t InputMix::delay_samples() const { return std::min(delay_ms, 2000u) * samples_per_ms; }

std::vector<int32_t> mix_inputs_for_output(AudioInputs& inputs, MixOutput output, size_t bus, size_t count) {
  std::vector<int32_t> sum(count);
  for (const AudioInputPtr& input : inputs.copy()) {
    const InputMix mix = input->mix.copy();
    const float gain = mix.muted ? 0 : mix.volume;  // a muted input is read all the same, to keep pace
    switch (output) {
      case MixOutput::Monitor:
        if (mix.monitor) input->monitor.read_delayed(count, mix.delay_samples(), gain, sum.data());
        break;
      case MixOutput::Headphones:
        if (mix.solo) input->solo.read_delayed(count, 0, 1, sum.data());
        break;
      case MixOutput::Bus: input->buses.at(bus).read_delayed(count, 0, gain, sum.data()); break;
    }
  }
  return sum;
}

}  // namespace zuno
