#pragma once

#include <vector>

#include "audio/effect_chain.h"

namespace zuno {

struct MasterSettings {
  EffectChainSettings effects;
  uint32_t delay_ms = 0;  // 2000 at most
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
