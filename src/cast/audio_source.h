#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "base/result.h"

namespace zuno {

// Where program sound is taken from: the program's own pages and players, everything the default output device
// plays, or nowhere.
enum class AudioCaptureMode { App, System, Off };

// One stretch of sound, interleaved left and right, 48 kHz. Each list that is filled holds 2 x frames samples.
struct AudioBlock {
  std::vector<int16_t> master;       // program sound with the audio inputs mixed in, after the master effects
  std::vector<int16_t> microphones;  // the sum of the audio inputs; only when the tracks are asked for
  std::vector<int16_t> program;      // program sound before anything was mixed in; likewise
  std::vector<int16_t> before_master;  // what `master` is without the Master's fader, effects and delay; empty: the same
};

// The sound of one run of the cast engine. The engine's audio thread is its only user: it asks for the next
// stretch every 10 ms, 256 to 9600 frames at a time, each right after the one before. read() waits for
// no device, no thread and no lock held long, but up to 20 ms for the Master's plug-ins: what has not arrived yet is
// silence, what is more than wanted is cut.
class AudioSource {
 public:
  virtual ~AudioSource() = default;
  virtual void read(size_t frames, bool with_tracks, AudioBlock& block) = 0;
  // How much earlier than at the moment of read() the newest frame it gave was heard: sound takes its time through the
  // system. The recordings put it back to where it belongs, beside its picture.
  virtual std::chrono::microseconds lateness() const { return {}; }
  // The mode really in force: App can fall back to System, and a machine without a sound server stays at what was
  // asked for and delivers silence.
  virtual AudioCaptureMode mode() const = 0;
};

// Makes the source when the cast engine starts; never asked for the mode Off. Must not wait for a device: the
// captures may come up while silence is read.
using AudioSourceFactory = std::function<std::unique_ptr<AudioSource>(AudioCaptureMode)>;

}  // namespace zuno
