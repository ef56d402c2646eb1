#include "audio/audio_output.h"

#include <fmt/format.h>

#include <algorithm>

#include "audio/output_pace.h"

namespace zuno {

namespace {

// A piece of sound takes 10 ms to come in, and its input's thread some more. A machine with too much to do takes longer:
// then a voice that comes later is better than one with holes, as long as it is no echo.
constexpr std::chrono::milliseconds behind{24}, furthest_behind{80}, reserve{2};
constexpr int64_t per_ms = 48;

// What one device plays; only the sound thread uses it.
class Playing {
 public:
  Playing(std::shared_ptr<AudioInputs> inputs, MixOutput output, size_t bus)
      : inputs_(std::move(inputs)), output_(output), bus_(bus) {}

  void supply(int16_t* samples, size_t frames) {
    const auto [first, length] = pace_.next(frames);
    sum_.assign(length * 2, 0);
    const auto gain_of = [this](const InputMix& mix) { return output_gain(mix, output_, bus_); };
    for (const HeardInput& input : reader_.read(*inputs_, first, length, output_ == MixOutput::Monitor, gain_of)) {
      for (size_t i = 0; i < sum_.size(); ++i) sum_[i] += input.samples[i];
    }
    pace_.stay_behind(std::clamp(reader_.longest_wait() + reserve.count() * per_ms, behind.count() * per_ms,
                                 furthest_behind.count() * per_ms));
    fitted_.resize(frames * 2);
    fit_frames(sum_.data(), length, fitted_.data(), frames);
    std::ranges::transform(fitted_, samples,
                           [](int32_t sum) { return static_cast<int16_t>(std::clamp(sum, -32768, 32767)); });
  }

 private:
  std::shared_ptr<AudioInputs> inputs_;
  MixOutput output_;
  size_t bus_;
  OutputPace pace_{behind};
  InputReader reader_;
  std::vector<int32_t> sum_, fitted_;
};

std::string purpose(MixOutput output, size_t bus) {
  if (output == MixOutput::Monitor) return "audio monitor";
  return output == MixOutput::Headphones ? "headphones" : fmt::format("audio bus {}", bus);
}

}  // namespace

float output_gain(const InputMix& mix, MixOutput output, size_t bus) {
  if (output == MixOutput::Headphones) return mix.solo ? 1 : 0;  // before the fader, and muted ones too
  const bool heard = output == MixOutput::Monitor ? mix.monitor : mix.feeds(bus);
  return heard ? mix.gain() : 0;
}

AudioOutput::AudioOutput(std::shared_ptr<AudioInputs> inputs, MixOutput output, size_t bus, const std::string& device)
    : device_(device) {
  const auto [id, pair] = split_device_id(device);
  playing_ = play_on_output(purpose(output, bus), id, pair,
                            [playing = std::make_shared<Playing>(std::move(inputs), output, bus)](
                                int16_t* samples, size_t frames) { playing->supply(samples, frames); });
}

}  // namespace zuno
