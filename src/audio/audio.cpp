/*
 * Hands the cast engine a sound source that carries the program sound alone: the master is the
 * capture itself, the program track a copy of it and the microphone track silence.
 */
#include "audio/audio.h"

#include "audio/program_sound.h"
#include "cast/cast_engine.h"

namespace zuno {

namespace {

class ShowSound final : public AudioSource {
 public:
  explicit ShowSound(AudioCaptureMode mode) : program_(mode) {}

  void read(size_t frames, bool with_tracks, AudioBlock& block) override {
    program_.read(frames, block.master);
    block.program = with_tracks ? block.master : std::vector<int16_t>();
    // Left and right for each frame: 480 frames give 960 zeros.
    block.microphones.assign(with_tracks ? frames * 2 : 0, 0);
  }
  AudioCaptureMode mode() const override { return program_.mode(); }

 private:
  ProgramSound program_;
};

}  // namespace

void set_up_audio(App& app) {
  app.cast->set_audio_source([](AudioCaptureMode mode) { return std::make_unique<ShowSound>(mode); });
}

}  // namespace zuno
