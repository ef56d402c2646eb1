/*
 * Adds the routed inputs to a block of the program's sound and lowers what is to give way while a
 * trigger input is loud. Each block first reads the inputs, then finds the loudest trigger, moves
 * the gain on by the block's length and sums up in 32 bits before the result is clamped. Gain and
 * hold time live on between blocks, so blocks must come in order.
 */
#include "audio/master_mix.h"

#include <algorithm>
#include <cmath>

namespace zuno {

namespace {

constexpr size_t hold_frames = 14'400;  // 0.3 s: between two words the sound stays down

int16_t saturated(int32_t value) { return static_cast<int16_t>(std::clamp(value, -32768, 32767)); }

int32_t scaled(int32_t value, float gain) { return static_cast<int32_t>(static_cast<double>(value) * gain); }

}  // namespace

MasterMix::Ramp MasterMix::advance_ducking(const DuckSettings& ducking, float trigger_level, size_t frames) {
  if (!ducking.enabled) {
    gain_ = 1;
    hold_ = 0;
    return {};
  }
  // The time passed is taken off before a loud trigger renews the hold. The smaller of the two is
  // subtracted because the counter is unsigned and would wrap.
  hold_ -= std::min(hold_, frames);
  // The first test keeps zero away from the logarithm.
  if (trigger_level > 0 && 20 * std::log10(trigger_level) > ducking.threshold_db) hold_ = hold_frames;
  const float target = hold_ > 0 ? std::pow(10.0f, std::clamp(ducking.amount_db, -60.0f, 0.0f) / 20) : 1;
  const float before = gain_;
  // A third of the set time is the time constant, so after the full time about 5% of the way is
  // left.
  const float release_ms = static_cast<float>(std::clamp(ducking.release_ms, 50u, 5'000u)) / 3;
  const float passed_ms = static_cast<float>(frames) / 48;
  // With -20 dB the target is 0.1: from 1, a block of 480 frames (10 ms) brings the gain to about
  // 0.80.
  gain_ = (before - target) * std::exp(-passed_ms / (before > target ? 40 : release_ms)) + target;
  return {before, gain_};
}

void MasterMix::mix(std::vector<int16_t>& block, int64_t first, const DuckSettings& ducking,
                    const AlreadyIn& already_in, std::vector<int16_t>* microphones) {
  const size_t count = block.size();
  if (microphones) microphones->assign(count, 0);
  const std::vector<HeardInput> inputs =
      reader_.read_beside_program(*inputs_, first, count / 2, true, [&](const InputMix& mix) -> float {
        return mix.to_master && !(already_in && already_in(mix)) ? mix.gain() : 0;
      });
  // With ducking on, even a block without inputs goes on, so that the gain can come back.
  if (inputs.empty() && !ducking.enabled) {
    advance_ducking(ducking, 0, 0);
    return;
  }

  float trigger_level = 0;
  const auto is_trigger = [&](const HeardInput& input) {
    return std::ranges::find(ducking.triggers, input.mix.id) != ducking.triggers.end();
  };
  for (const HeardInput& input : inputs) {
    if (is_trigger(input)) trigger_level = std::max(trigger_level, input.level);
    if (!microphones) continue;
    for (size_t i = 0; i < count; ++i) (*microphones)[i] = saturated((*microphones)[i] + input.samples[i]);
  }

  const Ramp ramp = advance_ducking(ducking, trigger_level, count / 2);
  const bool ducked = ramp.from < 0.999f || ramp.to < 0.999f;
  std::vector<int32_t> kept(count), lowered(count);
  // While nothing is ducked all goes into `kept`, which no gain touches.
  for (size_t i = 0; i < count; ++i) (ducked && ducking.duck_app ? lowered : kept)[i] = block[i];
  for (const HeardInput& input : inputs) {
    std::vector<int32_t>& sum = ducked && ducking.duck_inputs && !is_trigger(input) ? lowered : kept;
    for (size_t i = 0; i < count; ++i) sum[i] += input.samples[i];
  }
  for (size_t i = 0; i < count; ++i) {
    // The gain slides across the block and the next one starts where it ends, so that no step is
    // heard.
    const float gain = ramp.from + (ramp.to - ramp.from) * static_cast<float>(i) / static_cast<float>(count);
    block[i] = saturated(kept[i] + (ducked ? scaled(lowered[i], gain) : 0));
  }
}

}  // namespace zuno
