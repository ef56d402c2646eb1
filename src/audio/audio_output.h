#pragma once

#include "audio/audio_input.h"
#include "audio/sound_cards.h"
#include "platform/sound.h"

namespace zuno {

// What an output plays: the inputs with `monitor`, those with `solo`, or those that feed a bus.
enum class MixOutput { Monitor, Headphones, Bus };
// How loud an input is there.
float output_gain(const InputMix& mix, MixOutput output, size_t bus);

// Plays inputs on a device until it is destroyed. `device` empty: on the speakers.
class AudioOutput {
 public:
  AudioOutput(std::shared_ptr<AudioInputs> inputs, MixOutput output, size_t bus, const std::string& device);
  const std::string& device() const { return device_; }

 private:
  std::string device_;
  SoundDeviceUse playing_;
};

}  // namespace zuno
