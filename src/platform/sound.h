#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace zuno {

// The machine's sound, 48 kHz, 16 bits, left and right interleaved. A thread of its own talks to the sound server: it
// gives the program's pages an output of their own, plays that on the speakers, and makes captures come and go.
// Nobody else ever waits for the server; without one there is silence, and all is as wanted once it is (back) there.

// Once, before the web engine starts: from then on what the pages play goes to the output `name`. One that a crash left
// behind is used again. Waits a moment for the server.
void start_page_sound(const std::string& name);
// Takes the output away, at the program's end.
void stop_page_sound();
// How much later than on the pages' output their sound is on the speakers.
constexpr std::chrono::milliseconds speakers_latency{20};
// False when the server refuses the program an output of its own; the pages then play among all others.
bool is_page_sound_apart();

enum class SoundTap {
  Pages,     // what start_page_sound gathers; everything that is played when it cannot be kept apart
  Speakers,  // everything that is played
  Slides,    // of the pages' output, what slide shows play; silence while they play nothing
};

// Gets what is played, some ten milliseconds at a time, on the sound thread: must return quickly.
using SoundReceiver = std::function<void(const int16_t* samples, size_t frames)>;

// Captures as long as the handle lives; the receiver may still be running when it goes.
using SoundCapture = std::shared_ptr<const void>;
SoundCapture capture_sound(SoundTap tap, SoundReceiver receiver);

// A microphone, a line input or an output of the machine.
struct SoundDevice {
  std::string id;    // the same when it is plugged in again
  std::string name;  // for the operator
  uint32_t channels = 2;
  uint32_t rate = 48'000;  // at which it runs by itself
};
// What is plugged in now. The pages' own output is not among them, nor what only repeats an output.
std::vector<SoundDevice> sound_inputs();
std::vector<SoundDevice> sound_outputs();
// The id of the output on which the machine plays when no other is chosen; empty when there is none.
std::string speakers_id();

// A device in use as long as the handle lives; true while it is there and runs. A missing one is used once it is
// plugged in; the log tells once that it is missing and once that it is back, each time with `what` it is for.
using SoundDeviceUse = std::shared_ptr<const std::atomic<bool>>;
// Gets all channels of a device, interleaved, and at least two.
using InputReceiver = std::function<void(const int16_t* samples, size_t frames, uint32_t channels)>;
SoundDeviceUse capture_input(const std::string& what, const std::string& id, InputReceiver receiver);

// Fills in what an output needs next, on the sound thread: must return quickly.
using SoundSupplier = std::function<void(int16_t* samples, size_t frames)>;
// `pair` 0 is the device's first two channels, 1 the third and fourth; the others stay silent. An empty id stands for
// the speakers, whichever they are.
SoundDeviceUse play_on_output(const std::string& what, const std::string& id, uint32_t pair, SoundSupplier supplier);

// Of everything the pages play, before it is captured: a linear factor from 0 to 1. Streams that start later obey too.
void set_page_volume(float volume, bool muted);
// The same of what slide shows play; both count.
void set_slides_volume(float volume, bool muted);
// False silences them altogether: a show that runs unseen. True again when one is on its way to the audience.
void let_slides_be_heard(bool heard);
bool are_slides_playing();
// As long as the handle lives, what another program plays goes to the pages' output: a window that is shown is heard, too.
using SoundGuest = std::shared_ptr<const int>;
SoundGuest host_program_sound(int process);
// Whether a page has a stream of sound open.
bool are_pages_playing();

}  // namespace zuno
