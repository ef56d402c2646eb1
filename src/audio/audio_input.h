#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "audio/effect_chain.h"
#include "audio/sound_timeline.h"
#include "base/guarded.h"

namespace zuno {

constexpr size_t master_bus = 7;  // after buses A to G

// How an input takes part in the mix; all rules worked in.
struct InputMix {
  std::string id;
  float volume = 1;       // its own fader
  float master = 1;       // the Master fader lowers it everywhere but in the headphones
  uint32_t delay_ms = 0;  // to the master and the monitor
  bool muted = false;
  bool monitor = false, solo = false;  // heard on the speakers; in the headphones
  bool to_master = true;
  std::array<bool, master_bus> buses{};  // A to G

  float gain() const { return muted ? 0 : volume * master; }
  bool feeds(size_t bus) const { return bus == master_bus ? to_master : buses.at(bus); }
};

// One input of the mixer: its sound after its effects, as a time line that any number of readers follow, each at its own
// place. Any thread may use it; only one adds.
class AudioInput {
 public:
  using Clock = SoundTimeline::Clock;

  void set(InputMix mix, const EffectChainSettings& effects);
  InputMix mix() { return mix_.copy(); }

  // A piece that belongs there, interleaved left and right; changed by the effects. `ready`: when readers can have it,
  // which is after the effects when nothing is said.
  void add(std::vector<int16_t>& samples, const SoundPlace& place, std::optional<Clock::time_point> ready = {});
  void read(int64_t first, size_t frames, int16_t* samples) { timeline_.read(first, frames, samples); }
  int64_t longest_wait() { return timeline_.longest_wait(); }

  // The highest level of 1, behind the fader, since the last time somebody asked; whoever asks within 80 ms gets the
  // same. So several readers see every peak.
  float read_peak(Clock::time_point now = Clock::now());
  // What the compressor takes away.
  float reduction_db() const { return reduction_db_; }

 private:
  struct Meter {
    float peak = 0, told = 0;
    Clock::time_point read;
  };

  Guarded<InputMix> mix_;
  Guarded<EffectChainSettings> settings_;
  EffectChain effects_;  // only of the thread that adds
  SoundTimeline timeline_{3 * 48'000};  // the longest delay and a second
  Guarded<Meter> meter_;
  std::atomic<float> reduction_db_{0};
};
using AudioInputPtr = std::shared_ptr<AudioInput>;
using AudioInputs = Guarded<std::vector<AudioInputPtr>>;

// What one reader hears of an input.
struct HeardInput {
  InputMix mix;
  std::vector<int32_t> samples;
  float level;  // the highest, of 1, behind the input's fader but before the Master's
};

// One place at which the inputs are heard. A changed volume is reached over a whole stretch, so that neither a fader nor
// a mute clicks: that is why each place has a reader of its own.
class InputReader {
 public:
  using GainOf = std::function<float(const InputMix&)>;

  // The inputs that are heard from frame `first` of the clock on (SoundTimeline::frame_at), behind their own delays
  // when `delayed`.
  std::vector<HeardInput> read(AudioInputs& inputs, int64_t first, size_t frames, bool delayed, const GainOf& gain_of);
  // The same beside the program's sound, whose place is `first`. A busy machine's inputs come later than that is read, and
  // are then heard later, as on the outputs.
  std::vector<HeardInput> read_beside_program(AudioInputs& inputs, int64_t first, size_t frames, bool delayed,
                                              const GainOf& gain_of);
  // How long the inputs heard last let wait for their sound (SoundTimeline::longest_wait).
  int64_t longest_wait() const { return longest_wait_; }

 private:
  struct Known {
    AudioInputPtr input;
    float gain;
  };
  std::vector<Known> known_;
  int64_t longest_wait_ = 0;
  int64_t later_ = 0;  // frames, than the program's sound
};

}  // namespace zuno
