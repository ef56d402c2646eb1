#pragma once

#include <string>
#include <string_view>

#include "state/app.h"

namespace zuno {

// The keys and faders of panels and MIDI controllers, which work in two ways: they run the show's shortcuts, or Settings
// waits for one to learn it. Then none runs anything, as it may be the key that cuts.

// Tells the console of it, for learning. Whether it is being taught, and must do nothing else: a fader goes on moving
// after it was learned, and stays taught until it rests.
bool tell_device_key(const std::string& key, uint8_t value = 127);

// Runs the key's shortcuts after those of the keys that the same device has sent before. Never waits.
void run_device_key(App& app, std::string_view device, const std::string& key);

// Enters `learn_key` {on}, with which the console waits for a key: until it has one, but no longer than 30 s.
void add_device_key_commands(App& app);

}  // namespace zuno
