#pragma once

#include "audio/audio_input.h"
#include "model/settings.h"

namespace zuno {

// Puts the master together: the program's sound and the inputs that are routed to it, the one or the other lowered
// while a chosen input (a microphone, mostly) is loud. One for each reader: it remembers how far the sound is lowered.
class MasterMix {
 public:
  explicit MasterMix(std::shared_ptr<AudioInputs> inputs) : inputs_(std::move(inputs)) {}

  // Which inputs the captured sound holds already; they would come twice. Empty: none.
  using AlreadyIn = std::function<bool(const InputMix&)>;
  // `block` holds the program's sound and then the master; `first` is the frame of the clock at which the inputs are in
  // step with it. `microphones` becomes the sum of the inputs alone, before ducking.
  void mix(std::vector<int16_t>& block, int64_t first, const DuckSettings& ducking, const AlreadyIn& already_in,
           std::vector<int16_t>* microphones);
  // The factor by which the rest is lowered now.
  float ducked() const { return gain_; }

 private:
  struct Ramp {
    float from = 1, to = 1;
  };
  Ramp advance_ducking(const DuckSettings& ducking, float trigger_level, size_t frames);

  std::shared_ptr<AudioInputs> inputs_;
  InputReader reader_;
  float gain_ = 1;
  size_t hold_ = 0;  // frames until the sound may come back
};

}  // namespace zuno
