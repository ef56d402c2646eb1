#pragma once

#include <array>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/guarded.h"

namespace zuno {

// Sound on its way from an input to one of the places where it is heard: interleaved left and right, 48 kHz. Counts
// are samples, 96 a millisecond.
class SampleQueue {
 public:
  // Beyond `limit` the oldest samples go.
  void push(const int16_t* samples, size_t count, size_t limit);
  void clear();
  // Adds the next `count` samples to `sum`, which has room for them, and leaves the newest `delay` samples waiting.
  // Too few: nothing is taken, and the queue grows towards the delay. Far too many: it is cut, or the sound would stay
  // late for good after a reader was held up.
  void read_delayed(size_t count, size_t delay, float gain, int32_t* sum);

 private:
  std::mutex lock_;
  std::deque<int16_t> samples_;
};

// How an input takes part in the mix; the effective values, with master fader, solo and all muting rules worked in.
struct InputMix {
  std::string id;
  float volume = 1;
  uint32_t delay_ms = 0;  // to the master and the monitor; 2000 at most
  bool muted = false;
  bool monitor = false, solo = false, to_master = true;
  // One of our own outputs (monitor, headphones or a bus) plays it on the default device, where a capture of all
  // that is played hears it too.
  bool on_speakers = false;

  size_t delay_samples() const;
};

constexpr size_t master_bus = 7;  // after buses A to G

// One input of the mixer, shared by its capture and everyone who reads it.
struct AudioInputState {
  Guarded<InputMix> mix;
  SampleQueue master, monitor, solo;
  std::array<SampleQueue, 8> buses;
};
using AudioInputPtr = std::shared_ptr<AudioInputState>;
using AudioInputs = Guarded<std::vector<AudioInputPtr>>;

enum class MixOutput { Monitor, Headphones, Bus };
// The next `count` samples for one of the outputs beside the master. `bus` is 0 to 7.
std::vector<int32_t> mix_inputs_for_output(AudioInputs& inputs, MixOutput output, size_t bus, size_t count);

}  // namespace zuno
