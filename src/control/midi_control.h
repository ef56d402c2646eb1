#pragma once

#include <optional>
#include <string>
#include <vector>

#include "control/key_faces.h"
#include "platform/midi.h"
#include "state/app.h"

namespace zuno {

// MIDI controllers: pads and switches run the show's shortcuts, faders bound to a volume or the T-bar set it. Whatever is
// plugged in works at once.

// Starts its thread; once, when all commands are there.
void start_midi(App& app);
// The thread's body: serves the controllers of this connection until the program ends.
void serve_midi(App& app, MidiConnection& connection);

std::vector<std::string> list_midi_inputs();
std::vector<std::string> list_midi_outputs();

// The keys' lights from now on; one that is not named is dark. A device that is plugged in anew gets all. Never waits.
void light_midi_keys(const ActivatorStates& states);
// For controllers that have changed their lights by themselves. Never waits.
void light_midi_keys_again();

// As shortcuts and activators name a key: "midi:note:0:60", "midi:cc:0:7".
std::string midi_key_name(MidiKey key);
std::optional<MidiKey> read_midi_key(std::string_view name);

}  // namespace zuno
