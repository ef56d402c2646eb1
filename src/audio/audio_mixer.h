#pragma once

#include <atomic>

#include "audio/loudness_meter.h"
#include "audio/master_mix.h"
#include "audio/master_output.h"
#include "audio/program_sound.h"
#include "state/app.h"

namespace zuno {

// The sound of the show: the pages' sound, the inputs, the master and its meters. Any thread may use it.
class AudioMixer : public std::enable_shared_from_this<AudioMixer> {
 public:
  // Does what the settings say; after every change of the mixer.
  void apply(const AppSettings& settings);

  // What recordings and sends hear (cast/audio_source.h).
  std::unique_ptr<AudioSource> open_source(AudioCaptureMode mode);

  // How loud the master is. While nothing is recorded or sent, a thread of its own mixes and measures for as long as
  // someone keeps asking.
  LoudnessReadout read_loudness(AudioCaptureMode mode);
  void reset_loudness() { loudness_.reset(); }

  ProgramLevel read_program_level() { return program_meter_.read(); }

 private:
  class Source;
  using Clock = std::chrono::steady_clock;

  void run_meter();

  MasterMix mix_;
  MasterOutput output_;
  LoudnessMeter loudness_;
  ProgramMeter program_meter_;
  std::atomic<Clock::time_point> encoder_fed_{Clock::time_point()}, asked_{Clock::time_point()};
  std::atomic<AudioCaptureMode> asked_mode_{AudioCaptureMode::App};
  std::atomic<bool> measuring_{false};
};

// During set-up, after the cast engine is made: recordings and sends get the sound of the show.
void set_up_audio(App& app);

}  // namespace zuno
