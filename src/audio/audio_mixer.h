#pragma once

#include <atomic>
#include <mutex>

#include "audio/loudness_meter.h"
#include "audio/master_mix.h"
#include "audio/master_output.h"
#include "audio/program_sound.h"
#include "state/app.h"

namespace zuno {

// The sound of the show: the pages' sound, the inputs, the master and its meters. Any thread may use it.
class AudioMixer : public std::enable_shared_from_this<AudioMixer> {
 public:
  explicit AudioMixer(std::shared_ptr<SharedState> shared) : shared_(std::move(shared)) {}

  // Does what the settings say now; after every change of them (audio/change_mixer.h). Calls from several threads come
  // one after the other, each with the newest settings, and wait for no device.
  void apply();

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

  std::shared_ptr<SharedState> shared_;
  std::mutex applying_;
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
