#pragma once

#include "audio/audio_input.h"
#include "audio/sound_cards.h"
#include "platform/sound.h"

namespace zuno {

// Some inputs are heard through no device of this machine (a guest's voice). Their feature enters how its device ids begin
// ("call:"), during set-up. It hands on the sound, as long as the answer lives, on any one thread at a time; the answer is
// true while there is any.
using SoundInputOpener = std::function<SoundDeviceUse(const std::string& device_id, SoundReceiver receiver)>;
void add_sound_input_kind(std::string beginning, SoundInputOpener open);

// Feeds an input with what its device hears, as long as this lives. Each input has a thread of its own: effects that are
// slow, or hang, silence only their own input.
class InputCapture {
 public:
  InputCapture(const AudioInputPtr& input, const std::string& device_id);
  const std::string& device_id() const { return device_id_; }
  // Whether the device is there.
  bool is_running() const { return runs_(); }

 private:
  std::string device_id_;
  PairUse runs_;
};

}  // namespace zuno
