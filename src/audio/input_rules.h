#pragma once

#include "audio/audio_input.h"
#include "model/settings.h"

namespace zuno {

// Whether the input is silent because others are soloed or because the input that it follows is on no screen. A mute,
// its own or the Master's, is not meant.
bool is_held_off(const AppSettings& settings, const AudioInputCfg& input, const std::vector<Uuid>& on_program);

// What the settings mean for one of their inputs while the audience sees these cues.
InputMix input_mix(const AppSettings& settings, const AudioInputCfg& input, const std::vector<Uuid>& on_program);

}  // namespace zuno
