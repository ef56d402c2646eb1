#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "model/cue.h"

namespace zuno {

enum class ChannelUse : uint8_t { Stereo, Left, Right, Mono };

// What the effects do; every value within its range.
struct EffectSettings {
  float gain_db = 0, eq_low = 0, eq_mid = 0, eq_high = 0;
  bool gate = false;
  float gate_db = -45;
  bool comp = false;
  float comp_db = -18, comp_ratio = 4;
  float pan = 0;
  ChannelUse channels = ChannelUse::Stereo;
  bool operator==(const EffectSettings&) const = default;
};
// Values beyond their range become its end, what is no number has no effect.
EffectSettings effect_settings(const AudioFx& stored);

// The effects that every channel of the mixer has: gain, three equaliser bands, gate, compressor, choice of channels,
// balance. Works on 48 kHz stereo in place; keeps its memory from block to block, also when settings change.
class AudioEffects {
 public:
  // Sound that no effect is set for stays as it is, bit for bit.
  void apply(const EffectSettings& settings, int16_t* samples, size_t count);
  // How much the compressor took away at most in the last block.
  float reduction_db() const { return reduction_db_; }

  // A second-order filter; its numbers are divided by a0.
  struct Filter {
    float b0 = 1, b1 = 0, b2 = 0, a1 = 0, a2 = 0;
  };

 private:
  struct Band {
    Filter filter;
    struct Memory {
      float s1 = 0, s2 = 0;
    };
    std::array<Memory, 2> sides;
    bool on = false;

    float run(size_t side, float x);
  };

  void use(const EffectSettings& settings);
  void gate(float& left, float& right);
  void compress(float& left, float& right);

  EffectSettings settings_;
  bool idle_ = true;  // no effect is set
  std::array<Band, 3> bands_;
  float gate_threshold_ = 0, gate_level_ = 0, gate_gain_ = 1;
  uint32_t gate_hold_ = 0;  // frames until it may close
  float comp_level_ = 0;
  float reduction_db_ = 0;
};

}  // namespace zuno
