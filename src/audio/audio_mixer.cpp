#include "audio/audio_mixer.h"

#include <thread>

#include "base/thread.h"
#include "cast/cast_engine.h"

namespace zuno {

using namespace std::chrono_literals;

class AudioMixer::Source final : public AudioSource {
 public:
  Source(std::shared_ptr<AudioMixer> mixer, AudioCaptureMode mode) : mixer_(std::move(mixer)), program_(mode) {}

  void read(size_t frames, bool with_tracks, AudioBlock& block) override {
    program_.read(frames, block.master);
    block.program.clear();
    block.microphones.clear();
    if (with_tracks) block.program = block.master;
    mixer_->mix_.mix(block.master, program_.mode() == AudioCaptureMode::App,
                     with_tracks ? &block.microphones : nullptr);
    mixer_->output_.process(block.master);
    mixer_->encoder_fed_ = Clock::now();
    mixer_->loudness_.feed(block.master);
  }
  std::chrono::microseconds lateness() const override { return program_.lateness(); }
  AudioCaptureMode mode() const override { return program_.mode(); }

 private:
  std::shared_ptr<AudioMixer> mixer_;
  ProgramSound program_;
};

std::unique_ptr<AudioSource> AudioMixer::open_source(AudioCaptureMode mode) {
  return std::make_unique<Source>(shared_from_this(), mode);
}

void AudioMixer::apply() {
  std::lock_guard held(applying_);
  const AppSettings settings = shared_->settings.copy();
  set_page_volume(static_cast<float>(settings.audio_master) / 100, settings.audio_master_mute);
  mix_.set_ducking(settings.audio_duck);
  output_.set(settings.audio_master_fx, settings.audio_master_delay_ms);
}

LoudnessReadout AudioMixer::read_loudness(AudioCaptureMode mode) {
  asked_ = Clock::now();
  asked_mode_ = mode;
  if (mode != AudioCaptureMode::Off && !measuring_.exchange(true)) {
    if (!start_detached("zuno-lufs", [self = shared_from_this()] { self->run_meter(); })) measuring_ = false;
  }
  return loudness_.read();
}

void AudioMixer::run_meter() {
  std::unique_ptr<ProgramSound> program;
  AudioCaptureMode mode{};
  Clock::time_point measured;
  std::vector<int16_t> block;
  while (Clock::now() - asked_.load() < 5s) {
    if (!program || mode != asked_mode_) {
      mode = asked_mode_;
      program = std::make_unique<ProgramSound>(mode);
      measured = Clock::now();
    }
    std::this_thread::sleep_for(50ms);
    const auto due = std::min<std::chrono::microseconds>(
        std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - measured), 200ms);
    measured += due;
    program->read(static_cast<size_t>(due.count() * 48 / 1'000), block);
    // Whoever mixes takes the inputs' samples away: never beside the encoder.
    if (Clock::now() - encoder_fed_.load() < 1s) continue;
    mix_.mix(block, program->mode() == AudioCaptureMode::App, nullptr);
    loudness_.feed(block);
  }
  measuring_ = false;
}

void set_up_audio(App& app) {
  app.audio = std::make_shared<AudioMixer>(app.shared);
  app.audio->apply();
  app.cast->set_audio_source([mixer = app.audio](AudioCaptureMode mode) { return mixer->open_source(mode); });
}

}  // namespace zuno
