#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

namespace zuno {

// -99 stands for "no value".
struct LoudnessReadout {
  float momentary = -99, short_term = -99, integrated = -99;  // LUFS
  float range = 0;                                            // LU
  float peak = -99;                                           // dBFS, held for 3 s
  bool active = false;                                        // the meter was fed in the last 1.5 s
};

// Measures a 48 kHz stereo sound as ITU-R BS.1770 and EBU Tech 3342 lay down. Any thread may feed and read.
class LoudnessMeter {
 public:
  using Clock = std::chrono::steady_clock;

  void feed(const std::vector<int16_t>& samples, Clock::time_point now = Clock::now());
  LoudnessReadout read(Clock::time_point now = Clock::now());
  // Forgets all that was measured.
  void reset();

 private:
  // How often each loudness from -70 to +30 LUFS occurred, in steps of 0.1, and the energy of those moments.
  struct Histogram {
    struct Bin {
      uint64_t count = 0;
      double energy = 0;
    };
    std::vector<Bin> bins = std::vector<Bin>(1'000);

    void add(double energy);
    // The first bin that counts when what lies more than `below` LU under the mean is left out.
    size_t gate(double below) const;
  };
  struct Section {
    double s1 = 0, s2 = 0;
  };
  struct State {
    std::array<std::array<Section, 2>, 2> filters;  // of each side
    double energy = 0;
    uint32_t frames = 0;
    int peak = 0;
    std::deque<double> blocks;  // mean energy of the last 100 ms each, at most 3 s
    Histogram momentary, short_term;
    int held_peak = 0;
    Clock::time_point held_since, fed;
  };

  void close_block(Clock::time_point now);

  std::mutex lock_;
  State state_;
};

}  // namespace zuno
