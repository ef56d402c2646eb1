#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace zuno {

// MIDI controllers, as the system's sequencer knows them.

// A pad or key, or a fader, knob or switch.
struct MidiKey {
  enum class Kind { Note, Control } kind = Kind::Note;
  uint8_t channel = 0, number = 0;
  auto operator<=>(const MidiKey&) const = default;
};

struct MidiPort {
  int client = 0, number = 0;  // a device that comes back may have the same ones again
  std::string name;
  bool has_keys = false, has_lights = false;
  bool is(const MidiPort& other) const { return client == other.client && number == other.number; }
};

struct MidiNews {
  enum class What { PluggedIn, PulledOut, Moved } what = What::Moved;
  MidiPort port;
  MidiKey key = {};
  uint8_t value = 0;  // up to 127; 0: the pad was let go
};

class MidiConnection {
 public:
  virtual ~MidiConnection() = default;
  // Waits until something happens or someone wakes it. At first every device is news. One thread.
  virtual std::vector<MidiNews> wait() = 0;
  // Any thread.
  virtual void wake() = 0;
  // Lights a key, or makes it dark with 0. Never waits: false when the device takes nothing now. The waiting thread.
  virtual bool send(const MidiPort& port, MidiKey key, uint8_t value) = 0;
};
// Null when the system has no sequencer.
std::unique_ptr<MidiConnection> open_midi();

}  // namespace zuno
