/*
 * Carries each input's sound from the thread that adds it to the places where it is heard. Adding
 * runs the effects, puts the piece on the input's time line and notes its peak; an InputReader
 * later takes stretches from all inputs, shifts them by their delays and scales them by a gain
 * that glides from the last stretch's value. A reader therefore has to be kept between calls and
 * used for one place only.
 */
#include "audio/audio_input.h"

#include <algorithm>
#include <cstdlib>

#include "audio/output_pace.h"
#include "audio/program_sound.h"

namespace zuno {

namespace {

constexpr int64_t reserve = 2 * 48, latest = 40 * 48;  // frames; later than that a voice would be an echo

// Widened to int before abs, so -32768 gives 32768 and thus exactly 1.
float peak_of(const std::vector<int16_t>& samples) {
  int highest = 0;
  for (int16_t sample : samples) highest = std::max(highest, std::abs(static_cast<int>(sample)));
  return static_cast<float>(highest) / 32768;
}

}  // namespace

void AudioInput::set(InputMix mix, const EffectChainSettings& effects) {
  *settings_.lock() = effects;
  *mix_.lock() = std::move(mix);
}

void AudioInput::add(std::vector<int16_t>& samples, const SoundPlace& place, std::optional<Clock::time_point> ready) {
  effects_.apply(settings_.copy(), samples.data(), samples.size());
  reduction_db_ = effects_.reduction_db();
  timeline_.add(samples.data(), samples.size() / 2, place, ready.value_or(Clock::now()));
  const float peak = peak_of(samples) * mix_.lock()->gain();
  auto meter = meter_.lock();
  meter->peak = std::max(meter->peak, peak);
}

float AudioInput::read_peak(Clock::time_point now) {
  auto meter = meter_.lock();
  // The peak starts again from 0 only when a new value is told; a louder one that comes in between
  // waits for the next.
  if (now - meter->read >= std::chrono::milliseconds(80)) {
    meter->told = std::exchange(meter->peak, 0.0f);
    meter->read = now;
  }
  return meter->told;
}

std::vector<HeardInput> InputReader::read(AudioInputs& inputs, int64_t first, size_t frames, bool delayed,
                                          const GainOf& gain_of) {
  std::vector<HeardInput> heard;
  std::vector<Known> known;
  std::vector<int16_t> samples(frames * 2);
  longest_wait_ = 0;
  for (const AudioInputPtr& input : inputs.copy()) {
    InputMix mix = input->mix();
    const float gain = gain_of(mix);
    const auto before = std::ranges::find(known_, input, &Known::input);
    // An input this reader hasn't heard before starts at its full gain, without a glide.
    const float from = before == known_.end() ? gain : before->gain;
    known.push_back({input, gain});
    // Left out only when it was silent before too; an input just muted is still read once, to fade
    // out.
    if (from == 0 && gain == 0) continue;
    // At most 2,000 ms, or 96,000 frames, which the time line's 144,000 leave room for.
    const int64_t delay = delayed ? std::min(mix.delay_ms, 2'000u) * int64_t{48} : 0;
    input->read(first - delay, frames, samples.data());
    longest_wait_ = std::max(longest_wait_, input->longest_wait());
    const float level = mix.muted ? 0 : peak_of(samples) * mix.volume;
    std::vector<int32_t> scaled(samples.size());
    for (size_t i = 0; i < samples.size(); ++i) {
      // Both samples of a frame get the same gain, and the last frame reaches the new one: from 1
      // to 0 over 480 frames starts at 479/480.
      const float now = from + (gain - from) * static_cast<float>(i / 2 + 1) / static_cast<float>(frames);
      scaled[i] = static_cast<int32_t>(static_cast<float>(samples[i]) * now);
    }
    heard.push_back({std::move(mix), std::move(scaled), level});
  }
  known_ = std::move(known);
  return heard;
}

std::vector<HeardInput> InputReader::read_beside_program(AudioInputs& inputs, int64_t first, size_t frames, bool delayed,
                                                         const GainOf& gain_of) {
  const int64_t needed = std::clamp<int64_t>(longest_wait_ + reserve - ProgramSound::behind, 0, latest);
  // Later at once, as sound is missing already; back unheard, by single frames.
  const size_t back = needed < later_ ? 1 : 0;
  later_ = std::max(later_, needed);
  // With one frame extra the stretch ends exactly where the next one begins, once later_ is one
  // smaller. Squeezing it back to the wanted length hides the step.
  std::vector<HeardInput> heard = read(inputs, first - later_, frames + back, delayed, gain_of);
  later_ -= static_cast<int64_t>(back);
  for (HeardInput& input : heard) {
    if (back == 0) break;
    std::vector<int32_t> fitted(frames * 2);
    fit_frames(input.samples.data(), frames + back, fitted.data(), frames);
    input.samples = std::move(fitted);
  }
  return heard;
}

}  // namespace zuno
