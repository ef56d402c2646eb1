/*
 * Holds the mixer together: settings go in through apply(), which renews plug-in chains, inputs
 * and outputs while keeping those that still fit, and sound comes out through sources that mix the
 * inputs into the program sound. The shared list of inputs links both sides, so running sources
 * follow a change without being reopened. Loudness is fed by an open source or, when none has read
 * for a second, by a metering thread; time stamps in atomics decide between them. The last part
 * ties the mixer to the engine, so that inputs following a cue are applied again when the screens
 * change.
 */
#include "audio/audio_mixer.h"

#include <algorithm>
#include <set>
#include <thread>

#include "audio/input_rules.h"
#include "base/strings.h"
#include "base/thread.h"
#include "cast/cast_engine.h"
#include "engine/requests.h"
#include "engine/services.h"
#include "model/layers.h"
#include "model/ptz_inputs.h"
#include "output/channel_management.h"
#include "output/overlays.h"
#include "state/exit_steps.h"
#include "state/saved_settings.h"

namespace zuno {

using namespace std::chrono_literals;

// One recording or send. It keeps its own gains, fader and master effects from block to block, and
// holds the mixer alive for as long as it is open.
class AudioMixer::Source final : public AudioSource {
 public:
  Source(std::shared_ptr<AudioMixer> mixer, AudioCaptureMode mode)
      : mixer_(std::move(mixer)), program_(mode), mix_(mixer_->inputs_) {}

  void read(size_t frames, bool with_tracks, AudioBlock& block) override {
    program_.read(frames, block.master);
    block.program.clear();
    block.microphones.clear();
    // Copied before mix() adds the inputs to the master, so this track keeps the program sound
    // alone.
    if (with_tracks) block.program = block.master;
    mixer_->mix(mix_, program_, block.master, with_tracks ? &block.microphones : nullptr);
    fader_.undo(mixer_->fader_, block.master, block.before_master);
    output_.process(block.master, mixer_->master_.copy());
    mixer_->master_reduction_db_ = output_.reduction_db();
    // Tells the metering thread to stop and lets master_reduction_db() show a value; both go by
    // whether this is less than a second old.
    mixer_->encoder_fed_ = Clock::now();
    if (!is_recent(mixer_->measured_instead_)) mixer_->loudness_.feed(block.master);
  }
  std::chrono::microseconds lateness() const override { return program_.lateness(); }
  AudioCaptureMode mode() const override { return program_.mode(); }

 private:
  std::shared_ptr<AudioMixer> mixer_;
  ProgramSound program_;
  MasterMix mix_;
  MasterFader fader_;
  MasterOutput output_;
};

std::unique_ptr<AudioSource> AudioMixer::open_source(AudioCaptureMode mode) {
  return std::make_unique<Source>(shared_from_this(), mode);
}

std::unique_ptr<GuestSound> AudioMixer::open_guest_sound(const std::string& own_input) {
  return std::make_unique<GuestSound>(inputs_, own_input, [self = shared_from_this()](const InputMix& mix) {
    return self->is_on_speakers(mix);
  });
}

void AudioMixer::mix(MasterMix& mix, const ProgramSound& program, std::vector<int16_t>& block,
                     std::vector<int16_t>* microphones) {
  MasterMix::AlreadyIn already_in;
  // A capture of the whole system already contains what our outputs play on the speakers; mixing
  // such an input in again would double it. In other modes the function stays empty.
  if (program.mode() == AudioCaptureMode::System) already_in = [this](const InputMix& one) { return is_on_speakers(one); };
  mix.mix(block, program.place(), ducking_.copy(), already_in, microphones);
  ducked_ = mix.ducked();
}

bool AudioMixer::is_on_speakers(const InputMix& mix) {
  if (mix.monitor) return true;
  // Asked for before the devices are locked, so that lock isn't held during the query.
  const std::string speakers = speakers_id();
  const auto devices = devices_.lock();
  const auto plays = [&](const std::string& device) { return !device.empty() && split_device_id(device).id == speakers; };
  if (mix.solo && plays(devices->headphones)) return true;
  // A bus counts only when the input feeds it and its device is the one the speakers use; either
  // alone isn't enough.
  for (size_t bus = 0; bus < devices->buses.size(); ++bus) {
    if (mix.feeds(bus) && plays(devices->buses[bus])) return true;
  }
  return false;
}

void AudioMixer::apply() {
  // Taken before the settings are copied. Otherwise a call holding an older copy could finish last
  // and undo a newer one.
  std::lock_guard held(applying_);
  // Comes first because plugins() below looks the chains up in the map that this renews.
  apply_plugins();
  const AppSettings settings = shared_->settings.copy();
  // Settings hold percent, the mixer factors: 80 becomes 0.8.
  fader_ = static_cast<float>(settings.audio_master) / 100;
  set_page_volume(fader_, settings.audio_master_mute);
  set_slides_volume(static_cast<float>(settings.audio_ppt) / 100, settings.audio_ppt_mute);
  *ducking_.lock() = settings.audio_duck;
  *master_.lock() = {{effect_settings(settings.audio_master_fx), plugins(master_owner)}, settings.audio_master_delay_ms};
  apply_inputs(settings);
  apply_outputs(settings);
}

std::shared_ptr<PluginChain> AudioMixer::plugins(const std::string& owner) {
  const auto all = plugins_.lock();
  const auto found = all->find(owner);
  return found == all->end() ? nullptr : found->second;
}

// Plug-ins belong to the strip, whatever device it listens to.
void AudioMixer::apply_plugins() {
  struct Owner {
    std::string id, name;
    std::vector<PluginSlot> slots;
  };
  // The old map stays in place for other threads until the new one is complete; chains found in it
  // are carried over by owner.
  const std::map<std::string, std::shared_ptr<PluginChain>> before = plugins_.copy();
  std::vector<Owner> owners;
  {
    const auto settings = shared_->settings.lock();
    const auto add = [&](const std::string& id, const std::string& name, std::vector<VstSlot>& slots) {
      // An owner without slots gets no chain at all, which is why plugins() gives null for it.
      if (slots.empty()) return;
      const auto known = before.find(id);
      // Takes the slots by reference while the settings are locked, together with those the
      // owner's chain has now, or none for a new owner.
      owners.push_back({id, name, plugin_states_.take_in(slots, known == before.end() ? std::vector<PluginSlot>() : known->second->slots())});
    };
    for (AudioInputCfg& input : settings->audio_inputs) add(input.id, input.name, input.fx.vst);
    add(master_owner, "Master", settings->audio_master_fx.vst);
  }
  std::map<std::string, std::shared_ptr<PluginChain>> now;
  std::set<uint64_t> used;
  for (const Owner& owner : owners) {
    std::shared_ptr<PluginChain>& chain = now[owner.id];
    if (const auto known = before.find(owner.id); known != before.end()) {
      chain = known->second;
    } else {
      // A weak pointer, since the mixer owns the chain: a shared one would make a circle that
      // keeps both alive for ever.
      chain = std::make_shared<PluginChain>([weak = weak_from_this(), id = owner.id] {
        if (const auto mixer = weak.lock()) mixer->keep_plugin_settings(id);
      });
    }
    chain->set(owner.name, owner.slots);
    for (const PluginSlot& slot : owner.slots) used.insert(slot.id);
  }
  for (const auto& [id, chain] : before) {
    // Emptied explicitly, because inputs and readers may still hold the chain after it has left
    // the map.
    if (!now.contains(id)) chain->set("", {});
  }
  // Only now are the ids of all owners known; forgetting earlier would lose the states of owners
  // not yet visited.
  plugin_states_.forget_but(used);
  *plugins_.lock() = std::move(now);
}

// Called by a chain, with the owner's id. The states go to plugin_states_, while the settings
// themselves take only the names; complete() joins the two again for a saved copy.
void AudioMixer::keep_plugin_settings(const std::string& owner) {
  const auto chain = plugins(owner);
  if (!chain) return;
  const std::vector<PluginSlot> newest = chain->slots();
  for (const PluginSlot& slot : newest) plugin_states_.keep(slot);
  {
    const auto settings = shared_->settings.lock();
    const auto name_in = [&](std::vector<VstSlot>& slots) {
      for (VstSlot& slot : slots) {
        // Matched by the id marked in the slot and not by position, as slots may have been moved
        // or removed meanwhile.
        const auto same = std::ranges::find(newest, marked_plugin(slot), &PluginSlot::id);
        if (same != newest.end()) slot.name = same->name;
      }
    };
    if (owner == master_owner) name_in(settings->audio_master_fx.vst);
    for (AudioInputCfg& input : settings->audio_inputs) {
      if (input.id == owner) name_in(input.fx.vst);
    }
  }
  // Outside the block above, so that the settings are no longer locked when they are saved.
  shared_->save_settings();
}

void AudioMixer::complete(AppSettings& saved) {
  plugin_states_.put_back(saved.audio_master_fx.vst);
  for (AudioInputCfg& input : saved.audio_inputs) plugin_states_.put_back(input.fx.vst);
}

void AudioMixer::read_plugin_settings(std::chrono::milliseconds limit) {
  std::vector<std::thread> readers;
  for (const auto& [owner, chain] : plugins_.copy()) {
    // One thread for each chain, so that the limits run side by side: five chains with 2 s each
    // take about 2 s, not 10.
    if (auto reader = start_thread("zuno-vst-read", [chain, limit] { chain->read_settings(limit); })) {
      readers.push_back(std::move(*reader));
    }
  }
  for (std::thread& reader : readers) reader.join();
}

// An input whose device stays goes on without a gap, whatever else changes.
void AudioMixer::apply_inputs(const AppSettings& settings) {
  const std::vector<Uuid> on_program = on_program_.copy();
  std::vector<RunningInput> old = running_.copy(), now;
  std::vector<AudioInputPtr> heard;
  for (const AudioInputCfg& config : settings.audio_inputs) {
    InputMix mix = input_mix(settings, config, on_program);
    // Both the id and the device have to match. A strip that changes its device gets a new input
    // and capture, so old sound doesn't linger on its time line.
    const auto found = std::ranges::find_if(old, [&](const RunningInput& one) {
      return one.input->mix().id == config.id && one.capture.device_id() == config.device_id;
    });
    const AudioInputPtr input = found == old.end() ? std::make_shared<AudioInput>() : found->input;
    // Before a new capture is made, so that its first sound already finds its volume and effects.
    input->set(std::move(mix), {effect_settings(config.fx), plugins(config.id)});
    now.push_back(found == old.end() ? RunningInput{input, InputCapture(input, config.device_id)} : *found);
    heard.push_back(input);
  }
  *inputs_->lock() = std::move(heard);
  std::swap(*running_.lock(), now);  // captures that are no longer wanted go after the lock
}

void AudioMixer::apply_outputs(const AppSettings& settings) {
  Devices devices;
  devices.buses[0] = trimmed(settings.audio_bus_a);
  devices.buses[1] = trimmed(settings.audio_bus_b);
  // Five at most, for places 2 to 6; place 7 belongs to the master bus.
  for (size_t i = 0; i < std::min<size_t>(settings.audio_bus_more.size(), 5); ++i) {
    devices.buses[2 + i] = trimmed(settings.audio_bus_more[i]);
  }
  devices.buses[master_bus] = trimmed(settings.audio_master_phones);
  devices.headphones = trimmed(settings.audio_phones);
  *devices_.lock() = devices;

  // Leaves an output alone when it already plays on the wanted device, so unrelated changes don't
  // interrupt it. Otherwise the old one is closed before its successor opens.
  const auto arrange = [&](std::optional<AudioOutput>& output, bool wanted, MixOutput kind, size_t bus,
                           const std::string& device) {
    if (wanted && output && output->device() == device) return;
    output.reset();
    if (wanted) output.emplace(inputs_, kind, bus, device);
  };
  const auto& inputs = settings.audio_inputs;
  // Places 0 to 7 of outputs_ are the buses with the same number; 8 is the monitor and 9 the
  // headphones.
  arrange(outputs_[8], std::ranges::any_of(inputs, &AudioInputCfg::monitor), MixOutput::Monitor, 0, "");
  arrange(outputs_[9], !devices.headphones.empty() && std::ranges::any_of(inputs, &AudioInputCfg::solo),
          MixOutput::Headphones, 0, devices.headphones);
  for (size_t bus = 0; bus < devices.buses.size(); ++bus) {
    arrange(outputs_[bus], !devices.buses[bus].empty(), MixOutput::Bus, bus, devices.buses[bus]);
  }
}

void AudioMixer::set_on_program(std::vector<Uuid> cues) {
  if (*on_program_.lock() == cues) return;
  *on_program_.lock() = std::move(cues);
  const bool matters = [&] {
    // The settings lock ends with this lambda, before apply() asks for the same lock.
    const auto settings = shared_->settings.lock();
    return std::ranges::any_of(settings->audio_inputs, [](const AudioInputCfg& one) { return one.follow.has_value(); });
  }();
  if (matters) apply();
}

std::vector<InputReading> AudioMixer::read_inputs() {
  std::vector<InputReading> readings;
  for (const RunningInput& one : running_.copy()) {
    const bool running = one.capture.is_running();
    // An input whose capture has stopped shows 0 instead of its last peak, but keeps its place in
    // the list.
    readings.push_back({one.input->mix().id, running ? one.input->read_peak() : 0, running,
                        running ? one.input->reduction_db() : 0});
  }
  return readings;
}

bool AudioMixer::is_silent(AudioCaptureMode mode) {
  // Silence can be told only in App mode with the pages' sound kept apart; in any other case there
  // may be something to hear, and the answer is no.
  if (mode != AudioCaptureMode::App || !is_page_sound_apart() || are_pages_playing()) return false;
  return std::ranges::none_of(running_.copy(), [](const RunningInput& one) { return one.capture.is_running(); });
}

LoudnessReadout AudioMixer::read_loudness(AudioCaptureMode mode) {
  // Time and mode are noted before a thread can start, because its loop checks both at once and
  // would end straight away on old values.
  asked_ = Clock::now();
  asked_mode_ = mode;
  const bool measure = mode != AudioCaptureMode::Off && !is_recent(encoder_fed_) && !is_silent(mode);
  // The exchange lets only one of several callers start the thread. If the start fails, the flag
  // is taken back so that a later call can try again.
  if (measure && !measuring_.exchange(true)) {
    if (!start_detached("zuno-lufs", [self = shared_from_this()] { self->run_meter(); })) measuring_ = false;
  }
  return loudness_.read();
}

void AudioMixer::measure_instead(const std::vector<int16_t>& samples) {
  measured_instead_ = Clock::now();
  loudness_.feed(samples);
}

// Ends when nobody has asked for 5 s, a source reads again or the sound falls silent. It has its
// own MasterMix, so its gains don't disturb those of an open source.
void AudioMixer::run_meter() {
  std::unique_ptr<ProgramSound> program;
  MasterMix mix(inputs_);
  AudioCaptureMode mode{};
  Clock::time_point measured;
  std::vector<int16_t> block;
  while (Clock::now() - asked_.load() < 5s && !is_recent(encoder_fed_) && !is_silent(asked_mode_)) {
    // A change of mode needs a new capture, and the clock starts afresh with it, so no time from
    // the old one is read.
    if (!program || mode != asked_mode_) {
      mode = asked_mode_;
      program = std::make_unique<ProgramSound>(mode);
      measured = Clock::now();
    }
    std::this_thread::sleep_for(50ms);
    // In milliseconds, which are whole frames: parts of frames left out each time would add up to seconds.
    const auto due = std::min(std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - measured), 200ms);
    // Moves on by what is read and not to the present, so the rest is caught up: after 50.7 ms, 50
    // ms or 2,400 frames are read and 0.7 ms stay due. The same goes for what exceeds the 200 ms.
    measured += due;
    program->read(static_cast<size_t>(due.count() * 48), block);
    this->mix(mix, *program, block, nullptr);
    // Asked again, as a source may have begun during the sleep; its sound and this would otherwise
    // both be counted.
    if (!is_recent(encoder_fed_) && !is_recent(measured_instead_)) loudness_.feed(block);
  }
  if (!is_recent(encoder_fed_)) ducked_ = 1;  // nothing is mixed any more
  measuring_ = false;
}

// Collects the cues within the pictures of each channel's program and aux. Order and repeats stay,
// which does no harm as the lists serve only to compare two states.
static std::vector<Uuid> cues_on_screens(const EngineSnapshot& state) {
  std::vector<Uuid> cues;
  for (const ChannelSnapshot& channel : state.channels) {
    for (const auto* bus : {&channel.program, &channel.aux}) {
      if (!*bus || !(*bus)->cue) continue;
      for (const Uuid& cue : cues_in_picture(*(*bus)->cue)) cues.push_back(cue);
    }
  }
  return cues;
}

void add_audio_services(App& app, EngineServices& services) {
  const auto follow = [&app] {
    // The lambdas hold the app by reference, so it has to outlive the engine's and the overlays'
    // callbacks.
    run_for_sender("mixer", [&app] {
      const std::set<Uuid> seen = app.seen_by_audience({});
      std::vector<Uuid> all = with_own_inputs_of_cameras(*app.shared->show.lock(), {seen.begin(), seen.end()});
      app.audio->set_on_program(std::move(all));
    });
  };
  services.published.push_back([follow](const EngineSnapshotPtr& before, const EngineSnapshotPtr& now) {
    // Most of a snapshot has no bearing on the mixer; only other cues on the screens, or the very
    // first snapshot, lead to the fuller search above.
    if (!before || cues_on_screens(*now) != cues_on_screens(*before)) follow();
  });
  on_overlay_change([follow](const auto&...) { follow(); });
  on_outputs_changed([follow](App&) { follow(); });  // a screen that has gone took its overlays along
}

void set_up_audio(App& app) {
  // Has to be a shared pointer before apply() runs, as the mixer hands out weak and shared
  // pointers to itself.
  app.audio = std::make_shared<AudioMixer>(app.shared);
  complete_saved_settings([mixer = app.audio](AppSettings& saved) { mixer->complete(saved); });
  app.audio->apply();
  // The plug-ins' limit of 2 s lies within the step's 3 s, which leaves time to join the readers.
  at_exit(ExitStage::Rest, "zuno-vst-exit", 3s, [&app] { app.audio->read_plugin_settings(2s); });
  app.cast->set_audio_source([mixer = app.audio](AudioCaptureMode mode) { return mixer->open_source(mode); });
}

}  // namespace zuno
