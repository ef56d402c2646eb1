#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "audio/audio_input.h"
#include "audio/program_sound.h"

namespace zuno {

// What the guest of a call hears: the pages' sound and the mixer's inputs at their faders, without the guest's own. For
// one reader; AudioMixer::open_guest_sound makes it.
class GuestSound {
 public:
  // `is_on_speakers`: whether an input is heard in all that the machine plays.
  using Test = std::function<bool(const InputMix& input)>;
  GuestSound(std::shared_ptr<AudioInputs> inputs, std::string own_input, Test is_on_speakers)
      : inputs_(std::move(inputs)), own_(std::move(own_input)), is_on_speakers_(std::move(is_on_speakers)) {}

  // The next stretch, 2 x frames samples. The reader asks for as much as time has passed.
  void read(size_t frames, std::vector<int16_t>& samples);

 private:
  bool is_own_voice_on_speakers();

  std::shared_ptr<AudioInputs> inputs_;
  const std::string own_;
  const Test is_on_speakers_;
  ProgramSound program_{AudioCaptureMode::App};
  InputReader reader_;
};

}  // namespace zuno
