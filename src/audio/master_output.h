#pragma once

#include <vector>

#include "audio/audio_effects.h"
#include "base/guarded.h"

namespace zuno {

// What the finished master goes through before it is recorded and sent: its own effects, then its delay. The meters
// that move while nothing is recorded show the sound before this.
class MasterOutput {
 public:
  // A new delay begins with silence; one that stays keeps what it holds.
  void set(const AudioFx& effects, uint32_t delay_ms);
  void process(std::vector<int16_t>& block);

 private:
  struct Delay {
    std::vector<int16_t> waiting;  // a ring
    size_t next = 0;
  };

  Guarded<EffectSettings> settings_;
  AudioEffects effects_;  // only of the thread that processes
  Guarded<Delay> delay_;
};

}  // namespace zuno
