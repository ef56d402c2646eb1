#pragma once

#include "audio/audio_input.h"
#include "model/settings.h"

namespace zuno {

// Puts the master together: the program's sound and the inputs that are routed to it, the one or the other lowered
// while a chosen input (a microphone, mostly) is loud. Each call takes what the inputs have queued, so only one
// thread mixes at a time.
class MasterMix {
 public:
  AudioInputs& inputs() { return inputs_; }
  void set_ducking(const DuckSettings& settings);

  // `block` holds the program's sound and then the master. `app_only` tells that nothing else that was played is in
  // it. `microphones` becomes the sum of the inputs alone, before ducking.
  void mix(std::vector<int16_t>& block, bool app_only, std::vector<int16_t>* microphones);

 private:
  struct Ducking {
    DuckSettings settings;
    float gain = 1;
    size_t hold = 0;  // frames until it may come back
  };
  struct Ramp {
    float from = 1, to = 1;
  };
  Ramp advance_ducking(float trigger_level, size_t frames);

  AudioInputs inputs_;
  Guarded<Ducking> ducking_;
};

}  // namespace zuno
