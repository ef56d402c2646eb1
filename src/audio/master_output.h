#pragma once

#include <chrono>
#include <vector>

#include "audio/effect_chain.h"

namespace zuno {

struct MasterSettings {
  EffectChainSettings effects;
  uint32_t delay_ms = 0;  // 2000 at most
};

// The Master's fader acts on every sound before they come together. This takes it back, for sound that will be heard
// through the Master once more.
class MasterFader {
 public:
  using Clock = std::chrono::steady_clock;
  // `level` of 1: where the fader stands now. `plain` becomes what `mixed` was without it.
  void undo(float level, const std::vector<int16_t>& mixed, std::vector<int16_t>& plain, Clock::time_point now = Clock::now());

 private:
  float level_ = 1;
  Clock::time_point reached_;
};

// What the finished master goes through before it is recorded and sent: its own effects, the plug-ins, then its delay. The meters
// that move while nothing is recorded show the sound before this. One for each reader.
class MasterOutput {
 public:
  // Changes `block` as set. A new delay begins with silence; one that stays keeps what it holds.
  void process(std::vector<int16_t>& block, const MasterSettings& settings);
  // What the compressor took away at most in the last block.
  float reduction_db() const { return effects_.reduction_db(); }

 private:
  EffectChain effects_;
  std::vector<int16_t> waiting_;  // a ring
  size_t next_ = 0;
};

}  // namespace zuno
