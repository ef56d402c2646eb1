#pragma once

#include "audio/audio_input.h"
#include "platform/sound.h"

namespace zuno {

// Feeds an input with what its device hears, as long as this lives. Each input has a thread of its own: effects that are
// slow, or hang, silence only their own input.
class InputCapture {
 public:
  InputCapture(const AudioInputPtr& input, const std::string& device_id);
  const std::string& device_id() const { return device_id_; }
  // Whether the device is there.
  bool is_running() const { return *running_; }

 private:
  std::string device_id_;
  SoundDeviceUse running_;
};

}  // namespace zuno
