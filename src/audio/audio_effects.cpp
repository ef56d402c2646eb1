/*
 * Turns stored effect values into bounded settings and runs 16-bit stereo through them in place.
 * Each block first compares its settings with the last ones and works out filters and threshold
 * again only when they differ; then every frame passes gain, equaliser, gate, compressor, choice
 * of channels and balance, in that order. Filter memories, gate and compressor levels carry over
 * between blocks, so one object serves one stream, from one thread at a time.
 */
#include "audio/audio_effects.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zuno {

namespace {

using Filter = AudioEffects::Filter;

constexpr float audible_db = 0.05f, audible_pan = 0.01f;

// exp(-1 / frames): what is left of a distance after one frame.
constexpr float gate_release = 0.99965286f;  // 60 ms
// 2 ms are 96 frames at 48 kHz, and exp(-1 / 96) is 0.98964; the other times are worked out alike.
constexpr float gate_open = 0.9896374f;      // 2 ms
constexpr float gate_close = 0.9998611f;     // 150 ms
constexpr uint32_t gate_hold = 7'200;        // 150 ms
constexpr float comp_attack = 0.99584198f;   // 5 ms
constexpr float comp_release = 0.99982643f;  // 120 ms

// The test for finite comes first because std::clamp lets a NaN through, which would then stay in
// the filter memories for good.
float bounded(float value, float low, float high, float otherwise = 0) {
  return std::isfinite(value) ? std::clamp(value, low, high) : otherwise;
}
float factor(float db) { return std::pow(10.0f, db / 20); }

Filter normalised(float b0, float b1, float b2, float a0, float a1, float a2) {
  return {b0 / a0, b1 / a0, b2 / a0, a1 / a0, a2 / a0};
}

// The filters of R. Bristow-Johnson's "Audio EQ cookbook" at 48 kHz.
Filter low_shelf(float db) {  // 100 Hz, slope 1
  // Divided by 40, not 20, because the shelf's full gain is a squared: +12 dB gives a = 1.995 and
  // a gain of 3.98.
  const float a = std::pow(10.0f, db / 40), cos = 0.99991435f, rise = 2 * std::sqrt(a) * 0.009255742f;
  return normalised(a * ((a + 1) - (a - 1) * cos + rise), 2 * a * ((a - 1) - (a + 1) * cos),
                    a * ((a + 1) - (a - 1) * cos - rise), (a + 1) + (a - 1) * cos + rise,
                    -2 * ((a - 1) + (a + 1) * cos), (a + 1) + (a - 1) * cos - rise);
}
Filter mid_peak(float db) {  // 1 kHz, Q 0.7
  const float a = std::pow(10.0f, db / 40), alpha = 0.093233004f, turn = -1.9828898f;
  return normalised(1 + alpha * a, turn, 1 - alpha * a, 1 + alpha / a, turn, 1 - alpha / a);
}
Filter high_shelf(float db) {  // 8 kHz, slope 1
  const float a = std::pow(10.0f, db / 40), cos = 0.5f, rise = 2 * std::sqrt(a) * 0.61237246f;
  return normalised(a * ((a + 1) + (a - 1) * cos + rise), -2 * a * ((a - 1) + (a + 1) * cos),
                    a * ((a + 1) + (a - 1) * cos - rise), (a + 1) - (a - 1) * cos + rise, 2 * ((a - 1) - (a + 1) * cos),
                    (a + 1) - (a - 1) * cos - rise);
}

// A full 1.0 would be 32768, one more than an int16_t holds, so loud sound is clipped here instead
// of overflowing in the cast.
int16_t sample_of(float value) { return static_cast<int16_t>(std::clamp(value * 32768, -32768.0f, 32767.0f)); }

// After silence the memories fade towards numbers that the processor handles a hundred times slower.
void forget_inaudible(float& memory) {
  // Far below one 16-bit step, which is about 0.00003, so setting it to zero can't be heard.
  if (std::abs(memory) < 1e-15f) memory = 0;
}

}  // namespace

EffectSettings effect_settings(const AudioFx& stored) {
  EffectSettings settings;
  settings.gain_db = bounded(stored.gain_db, -24, 24);
  settings.eq_low = bounded(stored.eq_low, -15, 15);
  settings.eq_mid = bounded(stored.eq_mid, -15, 15);
  settings.eq_high = bounded(stored.eq_high, -15, 15);
  settings.gate = stored.gate;
  settings.gate_db = bounded(stored.gate_db, -80, 0);
  settings.comp = stored.comp;
  settings.comp_db = bounded(stored.comp_db, -60, 0);
  // The ratio falls back to 1, which makes the compressor's reduction 0; a 0 here would be divided
  // by.
  settings.comp_ratio = bounded(stored.comp_ratio, 1, 20, 1);
  settings.pan = bounded(stored.pan, -1, 1);
  // Any other text leaves the default, Stereo.
  if (stored.channels == "left") settings.channels = ChannelUse::Left;
  if (stored.channels == "right") settings.channels = ChannelUse::Right;
  if (stored.channels == "mono") settings.channels = ChannelUse::Mono;
  return settings;
}

// Left and right share the filter but not the memory. s1 has to be renewed before s2, as it needs
// the s2 of the frame before.
float AudioEffects::Band::run(size_t side, float x) {
  auto& [s1, s2] = sides[side];
  const float y = filter.b0 * x + s1;
  s1 = filter.b1 * x - filter.a1 * y + s2;
  s2 = filter.b2 * x - filter.a2 * y;
  return y;
}

void AudioEffects::use(const EffectSettings& settings) {
  // Saves the powers and roots below for every block whose settings stay the same. Fresh settings
  // equal the defaults, for which idle_ is already true.
  if (settings == settings_) return;
  settings_ = settings;
  gate_threshold_ = factor(settings.gate_db);
  bands_[0].filter = low_shelf(settings.eq_low);
  bands_[1].filter = mid_peak(settings.eq_mid);
  bands_[2].filter = high_shelf(settings.eq_high);
  const std::array gains{settings.eq_low, settings.eq_mid, settings.eq_high};
  for (size_t i = 0; i < bands_.size(); ++i) {
    const bool was_on = std::exchange(bands_[i].on, std::abs(gains[i]) >= audible_db);
    if (!was_on) bands_[i].sides = {};  // what it remembers of sound long past would be heard as a bang
  }
  idle_ = std::abs(settings.gain_db) < audible_db && std::ranges::none_of(bands_, &Band::on) && !settings.gate &&
          !settings.comp && std::abs(settings.pan) < audible_pan && settings.channels == ChannelUse::Stereo;
}

void AudioEffects::gate(float& left, float& right) {
  const float level = std::max(std::abs(left), std::abs(right));
  // Rises at once to a louder level but falls slowly, so the gate doesn't flutter between the
  // peaks of a wave.
  gate_level_ = gate_level_ < level ? level : (gate_level_ - level) * gate_release + level;
  const bool loud = gate_level_ >= gate_threshold_;
  const bool open = loud || gate_hold_ > 0;
  if (loud) {
    // Every loud frame starts the hold anew; it runs down only while the level is below the
    // threshold.
    gate_hold_ = gate_hold;
  } else if (open) {
    --gate_hold_;
  }
  const float target = open ? 1 : 0;
  // Moves a small part of the way to the target each frame, to avoid a click: from 0 towards 1,
  // the first opening frame gives 0.0104.
  gate_gain_ = (gate_gain_ - target) * (open ? gate_open : gate_close) + target;
  left *= gate_gain_;
  right *= gate_gain_;
}

void AudioEffects::compress(float& left, float& right) {
  const float level = std::max(std::abs(left), std::abs(right));
  comp_level_ = (comp_level_ - level) * (level > comp_level_ ? comp_attack : comp_release) + level;
  // The floor of 0.000001 is -120 dB and keeps the logarithm from minus infinity in silence.
  const float over = 20 * std::log10(std::max(comp_level_, 0.000001f)) - settings_.comp_db;
  if (over <= 0) return;
  // At -6 dB with a threshold of -18 and ratio 4, over is 12 and the reduction 9, so -15 dB come
  // out.
  const float reduction = over * (1 - 1 / settings_.comp_ratio);
  left *= factor(-reduction);
  right *= factor(-reduction);
  reduction_db_ = std::max(reduction_db_, reduction);
}

void AudioEffects::apply(const EffectSettings& settings, int16_t* samples, size_t count) {
  use(settings);
  // Before the idle return, so that a block without effects reports 0 and not the last block's
  // value.
  reduction_db_ = 0;
  if (idle_) return;
  const float gain = factor(settings_.gain_db);
  for (size_t i = 0; i + 1 < count; i += 2) {
    float left = static_cast<float>(samples[i]) / 32768 * gain;
    float right = static_cast<float>(samples[i + 1]) / 32768 * gain;
    for (Band& band : bands_) {
      if (!band.on) continue;
      left = band.run(0, left);
      right = band.run(1, right);
    }
    if (settings_.gate) gate(left, right);
    if (settings_.comp) compress(left, right);
    if (settings_.channels == ChannelUse::Left) right = left;
    if (settings_.channels == ChannelUse::Right) left = right;
    if (settings_.channels == ChannelUse::Mono) left = right = (left + right) * 0.5f;
    // Balance only lowers the opposite side: pan 0.25 leaves the right as it is and takes the left
    // to 0.75.
    if (settings_.pan > 0) left *= 1 - settings_.pan;
    if (settings_.pan < 0) right *= 1 + settings_.pan;
    samples[i] = sample_of(left);
    samples[i + 1] = sample_of(right);
  }
  for (Band& band : bands_) {
    for (Band::Memory& memory : band.sides) {
      forget_inaudible(memory.s1);
      forget_inaudible(memory.s2);
    }
  }
  forget_inaudible(gate_level_);
  forget_inaudible(gate_gain_);
  forget_inaudible(comp_level_);
}

}  // namespace zuno
