#include "audio/master_mix.h"

#include <algorithm>
#include <cmath>

namespace zuno {

namespace {

constexpr size_t hold_frames = 14'400;  // 0.3 s: between two words the sound stays down

struct Entry {
  bool trigger;
  std::vector<int32_t> samples;
};

int16_t saturated(int32_t value) { return static_cast<int16_t>(std::clamp(value, -32768, 32767)); }

int32_t scaled(int32_t value, float gain) { return static_cast<int32_t>(static_cast<double>(value) * gain); }

}  // namespace

void MasterMix::set_ducking(const DuckSettings& settings) { ducking_.lock()->settings = settings; }

MasterMix::Ramp MasterMix::advance_ducking(float trigger_level, size_t frames) {
  auto duck = ducking_.lock();
  if (!duck->settings.enabled) {
    duck->gain = 1;
    duck->hold = 0;
    return {};
  }
  duck->hold -= std::min(duck->hold, frames);
  if (trigger_level > 0 && 20 * std::log10(trigger_level) > duck->settings.threshold_db) duck->hold = hold_frames;
  const float target = duck->hold > 0 ? std::pow(10.0f, std::clamp(duck->settings.amount_db, -60.0f, 0.0f) / 20) : 1;
  const float before = duck->gain;
  const float release_ms = static_cast<float>(std::clamp(duck->settings.release_ms, 50u, 5'000u)) / 3;
  const float passed_ms = static_cast<float>(frames) / 48;
  duck->gain = (before - target) * std::exp(-passed_ms / (before > target ? 40 : release_ms)) + target;
  return {before, duck->gain};
}

void MasterMix::mix(std::vector<int16_t>& block, bool app_only, std::vector<int16_t>* microphones) {
  const size_t count = block.size();
  if (microphones) microphones->assign(count, 0);
  const std::vector<AudioInputPtr> inputs = inputs_.copy();
  const DuckSettings duck = ducking_.lock()->settings;
  if (inputs.empty() && !duck.enabled) return;

  std::vector<Entry> entries;
  float trigger_level = 0;
  for (const AudioInputPtr& input : inputs) {
    const InputMix mix = input->mix.copy();
    if (!mix.to_master) continue;
    Entry entry{duck.enabled && std::ranges::find(duck.triggers, mix.id) != duck.triggers.end(),
                std::vector<int32_t>(count)};
    // What the program's sound has in it already would come twice. It is read all the same, to keep pace.
    const bool silent = mix.muted || (mix.on_speakers && !app_only);
    input->master.read_delayed(count, mix.delay_samples(), silent ? 0 : mix.volume, entry.samples.data());
    if (silent) continue;
    for (size_t i = 0; i < count; ++i) {
      if (microphones) (*microphones)[i] = saturated((*microphones)[i] + entry.samples[i]);
      if (!entry.trigger) continue;
      trigger_level = std::max(trigger_level, static_cast<float>(std::abs(entry.samples[i])) / 32768);
    }
    entries.push_back(std::move(entry));
  }

  const Ramp ramp = advance_ducking(trigger_level, count / 2);
  const bool ducked = ramp.from < 0.999f || ramp.to < 0.999f;
  for (size_t i = 0; i < count; ++i) {
    const float gain = ramp.from + (ramp.to - ramp.from) * static_cast<float>(i) / static_cast<float>(count);
    int32_t sum = ducked && duck.duck_app ? scaled(block[i], gain) : block[i];
    for (const Entry& entry : entries) {
      sum += ducked && duck.duck_inputs && !entry.trigger ? scaled(entry.samples[i], gain) : entry.samples[i];
    }
    block[i] = saturated(sum);
  }
}

}  // namespace zuno
