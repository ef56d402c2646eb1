#pragma once

#include <atomic>
#include <limits>

#include "audio/sound_timeline.h"
#include "base/guarded.h"
#include "cast/audio_source.h"
#include "platform/sound.h"

namespace zuno {

// Before the web engine starts: gives the pages of this program an output of their own, from which their sound is
// taken (platform/sound.h). Programs with different data directories don't hear each other.
void start_program_sound();

// One reader's view of the program's sound, as a time line without gaps. It never waits; the capture comes up and is
// renewed by itself.
class ProgramSound {
 public:
  // How far behind the clock it is read, in frames.
  static constexpr int64_t behind = 40 * 48;

  explicit ProgramSound(AudioCaptureMode mode);
  // The next stretch, 2 x frames samples. The reader asks for as much as time has passed.
  void read(size_t frames, std::vector<int16_t>& samples);
  // The frame of the clock (SoundTimeline::frame_at) at which a microphone heard what the last stretch begins with.
  int64_t place() const { return place_; }
  // How much later than its picture the sound is read.
  std::chrono::microseconds lateness() const;
  // What is really captured: everything that is played when the program cannot be kept apart.
  AudioCaptureMode mode() const;

 private:
  bool is_late_on_speakers() const;

  AudioCaptureMode asked_;
  std::shared_ptr<SoundTimeline> timeline_ = std::make_shared<SoundTimeline>();
  SoundCapture capture_;
  int64_t begin_ = std::numeric_limits<int64_t>::max();  // the frame of the clock at which the time line starts
  int64_t produced_ = 0;                                 // what has been read since
  int64_t place_ = 0;
};

// How loud the program's sound is, or a part of it, of 1, at most since the last time it was asked for (within 80 ms everybody gets the
// same); silent when no page has a stream of sound open.
struct ProgramLevel {
  float peak = 0;
  bool playing = false;
};

// Listens while someone asks at least every 5 s.
class ProgramMeter {
 public:
  explicit ProgramMeter(SoundTap tap) : tap_(tap) {}
  ProgramLevel read();

 private:
  struct Told {
    float peak = 0;
    SoundTimeline::Clock::time_point time;
  };
  struct Listening {
    std::atomic<int> peak{0};
    std::atomic<SoundTimeline::Clock::time_point> asked{SoundTimeline::Clock::time_point()};
    Guarded<SoundCapture> capture;
  };
  SoundTap tap_;
  Guarded<Told> told_;
  std::shared_ptr<Listening> listening_ = std::make_shared<Listening>();
};

}  // namespace zuno
