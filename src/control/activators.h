#pragma once

#include <string>
#include <vector>

#include "control/key_faces.h"
#include "state/app.h"

namespace zuno {

// Keys of panels and MIDI controllers that are lit while something is true of the show: an input is on air, it records,
// a microphone is loud. Keys with a display show their input or function, too.

// How loud an audio input is, behind its fader and mute; the one without a name is the master.
struct AudioLevelEntry {
  std::string name;
  float level = 0;  // of 1
  bool muted = false;
};
std::vector<AudioLevelEntry> read_audio_levels(App& app);

// Whether its light is on.
bool check_activator(const Activator& activator, const ShowState& state, const std::vector<AudioLevelEntry>& levels);

// Stores the show's activators; those without a key or an event are left out.
void set_activators(App& app, std::vector<Activator> activators);

// Enters `activators_set`.
void add_activator_commands(App& app);
// Keeps lights and key pictures as the show is, three times a second; once, during set-up.
void start_activators(App& app);

}  // namespace zuno
