#pragma once

#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <optional>

#include "audio/audio_output.h"
#include "audio/guest_sound.h"
#include "audio/input_capture.h"
#include "audio/loudness_meter.h"
#include "audio/master_mix.h"
#include "audio/master_output.h"
#include "audio/program_sound.h"
#include "state/app.h"

namespace zuno {

struct EngineServices;  // engine/services.h

inline const std::string master_owner = "master";  // of plug-ins; an input's owner is its id

// One input of the mixer as it sounds now.
struct InputReading {
  std::string id;
  float peak = 0;  // of 1, behind fader and mute
  bool running = false;
  float reduction_db = 0;  // what its compressor takes away
};

// The sound of the show: the pages' sound, the inputs, the outputs they are heard on, the master and its meters. Any
// thread may use it.
class AudioMixer : public std::enable_shared_from_this<AudioMixer> {
 public:
  explicit AudioMixer(std::shared_ptr<SharedState> shared) : shared_(std::move(shared)) {}

  // Does what the settings say now; after every change of them (audio/change_mixer.h). Calls from several threads come
  // one after the other, each with the newest settings, and wait for no device.
  void apply();
  // The plug-ins of an input, by its id, or of the "master"; null when it has none.
  std::shared_ptr<PluginChain> plugins(const std::string& owner);
  // Has the settings of all plug-ins as they are now; for the program's end.
  void read_plugin_settings(std::chrono::milliseconds limit);
  // Puts the settings of the plug-ins into a copy of the settings that is written to a file.
  void complete(AppSettings& saved);
  // Runs sound through the Master's effects, plug-ins and delay, beside what is recorded.
  void process_master(std::vector<int16_t>& block) { trial_output_.lock()->process(block, master_.copy()); }
  // The cues that the audience sees on any screen: inputs that follow one are heard with it.
  void set_on_program(std::vector<Uuid> cues);
  std::vector<Uuid> on_program() { return on_program_.copy(); }

  // Whether one of our own outputs plays this input on the speakers, where a capture of all that is played hears it too.
  bool is_on_speakers(const InputMix& mix);

  // What recordings and sends hear (cast/audio_source.h).
  std::unique_ptr<AudioSource> open_source(AudioCaptureMode mode);
  // What the guest of a call hears, whose own voice is the input with this id.
  std::unique_ptr<GuestSound> open_guest_sound(const std::string& own_input);

  // How loud the master is. While nothing is recorded or sent, a thread of its own mixes and measures for as long as
  // someone keeps asking and there is something to hear.
  LoudnessReadout read_loudness(AudioCaptureMode mode);
  void reset_loudness() { loudness_.reset(); }
  // Measures this sound in place of the master, which is left out for a second after each call.
  void measure_instead(const std::vector<int16_t>& samples);

  ProgramLevel read_program_level() { return program_meter_.read(); }
  ProgramLevel read_slides_level() { return slides_meter_.read(); }
  // One for each input, in their order.
  std::vector<InputReading> read_inputs();
  // The factor by which the ducking lowers the sound now.
  float ducked() const { return ducked_; }
  // What the master's compressor takes away; 0 while nothing is recorded or sent.
  float master_reduction_db() const { return is_recent(encoder_fed_) ? master_reduction_db_.load() : 0; }

 private:
  class Source;
  using Clock = std::chrono::steady_clock;
  struct RunningInput {
    AudioInputPtr input;
    InputCapture capture;
  };
  // Monitor, headphones and the buses A to G and Master.
  using Outputs = std::array<std::optional<AudioOutput>, 10>;
  struct Devices {
    std::array<std::string, 8> buses;
    std::string headphones;
  };

  void apply_plugins();
  void keep_plugin_settings(const std::string& owner);
  void apply_inputs(const AppSettings& settings);
  void apply_outputs(const AppSettings& settings);
  void run_meter();
  bool is_silent(AudioCaptureMode mode);
  void mix(MasterMix& mix, const ProgramSound& program, std::vector<int16_t>& block, std::vector<int16_t>* microphones);
  static bool is_recent(const std::atomic<Clock::time_point>& time) {
    return Clock::now() - time.load() < std::chrono::seconds(1);
  }

  std::shared_ptr<SharedState> shared_;
  std::mutex applying_;
  Outputs outputs_;  // only while applying
  Guarded<std::vector<RunningInput>> running_;
  std::shared_ptr<AudioInputs> inputs_ = std::make_shared<AudioInputs>();
  Guarded<std::vector<Uuid>> on_program_;
  Guarded<DuckSettings> ducking_;
  Guarded<MasterSettings> master_;
  Guarded<Devices> devices_;
  Guarded<std::map<std::string, std::shared_ptr<PluginChain>>> plugins_;  // by owner
  PluginStates plugin_states_;
  Guarded<MasterOutput> trial_output_;
  LoudnessMeter loudness_;
  ProgramMeter program_meter_{SoundTap::Pages}, slides_meter_{SoundTap::Slides};
  std::atomic<float> fader_{1}, ducked_{1}, master_reduction_db_{0};
  std::atomic<Clock::time_point> encoder_fed_{Clock::time_point()}, asked_{Clock::time_point()},
      measured_instead_{Clock::time_point()};
  std::atomic<AudioCaptureMode> asked_mode_{AudioCaptureMode::App};
  std::atomic<bool> measuring_{false};
};

// During set-up, after the cast engine is made: recordings and sends get the sound of the show.
void set_up_audio(App& app);
// The mixer hears from the engine what is on Program.
void add_audio_services(App& app, EngineServices& services);

}  // namespace zuno
