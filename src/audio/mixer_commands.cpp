/*
 * Answers the commands of the mixer panel: it turns their arguments into changes of the settings
 * and builds the JSON that shows the mixer. A command that changes something reads its arguments
 * first, so a bad one ends it before any setting is touched, and then hands a lambda to changed().
 * That runs the lambda through change_mixer and answers with a new mixer_state. Commands that
 * alter a single input reach it through change_input, which looks it up by id inside the same
 * change. mixer_state joins a copy of the settings with the levels read from app.audio.
 */
#include "audio/mixer_commands.h"

#include <algorithm>
#include <cmath>

#include "audio/audio_mixer.h"
#include "audio/change_mixer.h"
#include "audio/input_rules.h"
#include "base/strings.h"
#include "base/text.h"

namespace zuno {

namespace {

// Whatever is neither "off" nor "system" counts as App, so an unknown or empty text in the
// settings falls back to it.
AudioCaptureMode capture_mode(const AppSettings& settings) {
  if (settings.cast.audio == "off") return AudioCaptureMode::Off;
  return settings.cast.audio == "system" ? AudioCaptureMode::System : AudioCaptureMode::App;
}

Json loudness_json(const LoudnessReadout& loudness) {
  return Json::Object{{"m", loudness.momentary}, {"s", loudness.short_term}, {"i", loudness.integrated},
                      {"lra", loudness.range},   {"peak", loudness.peak},    {"active", loudness.active}};
}

// With an "error" at each plug-in that is left off.
Json effects_json(AudioMixer& mixer, const std::string& owner, const AudioFx& effects) {
  Json shown = record_to_json(effects);
  const auto plugins = mixer.plugins(owner);
  // The test of plugins sits in the loop condition: an owner without a chain still gets its
  // effects shown, just with no errors among them.
  for (size_t i = 0; plugins && i < effects.vst.size(); ++i) {
    std::string error = plugins->error(marked_plugin(effects.vst[i]));
    // The place in the JSON array must be the place in effects.vst, so the record has to list the
    // plug-ins in the same order and leave none out.
    if (!error.empty()) (*shown["vst"].as_array())[i]["error"] = std::move(error);
  }
  return shown;
}

Json input_json(AudioMixer& mixer, const AppSettings& settings, AudioInputCfg input, const std::vector<Uuid>& on_program,
                const std::vector<InputReading>& readings) {
  // input is a copy of its own, so its effects can be taken out of it. The record made on the next
  // line then does not carry them a second time, and "fx" is filled with the version that has the
  // errors.
  Json effects = effects_json(mixer, input.id, std::exchange(input.fx, {}));
  Json::Object shown = *record_to_json(input).as_object();
  shown["fx"] = std::move(effects);
  shown["follow"] = input.follow ? Json(input.follow->text()) : Json();
  shown["heldOff"] = is_held_off(settings, input, on_program);
  // An input that the mixer has no reading for gets the values of an empty InputReading, so the
  // panel finds the same fields for each input.
  const auto found = std::ranges::find(readings, input.id, &InputReading::id);
  const InputReading reading = found == readings.end() ? InputReading() : *found;
  shown["peak"] = reading.peak;
  shown["present"] = reading.running;
  shown["reduction"] = reading.reduction_db;
  return shown;
}

// A command that changes the mixer answers with its new state.
Result<CommandAnswer> changed(App& app, const std::function<Result<>(AppSettings&)>& change,
                              KeepChange keep = KeepChange::Saved) {
  // A refused change returns its error here and no state. Otherwise the state is read after the
  // change, so the panel sees what was really stored: a volume sent as 150 comes back as 100.
  TRY(change_mixer(app, change, keep));
  return mixer_state(app);
}

Result<CommandAnswer> change_input(App& app, const std::string& id, const std::function<void(AudioInputCfg&)>& change,
                                   KeepChange keep = KeepChange::Saved) {
  return changed(
      app,
      [&](AppSettings& settings) -> Result<> {
        // The search runs on the settings that are being changed, not on an earlier copy, so an
        // input that was removed in the meantime is noticed and nothing is written.
        const auto input = std::ranges::find(settings.audio_inputs, id, &AudioInputCfg::id);
        if (input == settings.audio_inputs.end()) return fail("no such input");
        change(*input);
        return {};
      },
      keep);
}

// A uint8_t can bring up to 255: 180 becomes 100, while 70 stays.
uint8_t percent(uint8_t value) { return std::min<uint8_t>(value, 100); }

// std::clamp would hand a NaN through, as comparisons with it are false. It becomes the lower
// bound instead, so a NaN for the duck amount is stored as -60.
float bounded(float value, float low, float high) { return std::clamp(std::isnan(value) ? low : value, low, high); }

KeepChange keep_when(bool saved) { return saved ? KeepChange::Saved : KeepChange::UntilRestart; }

// A letter that is there goes, one that is not comes last.
void toggle_bus(std::string& buses, std::string_view asked) {
  asked = trimmed(asked);
  if (asked.empty()) return;
  // Only the first character counts, and a small letter is raised: 'd' - 'a' + 'A' gives 'D'.
  const char letter = asked[0] >= 'a' && asked[0] <= 'z' ? static_cast<char>(asked[0] - 'a' + 'A') : asked[0];
  // Buses A and B have flags of their own in the input, so the string holds just C to G. Other
  // characters are passed over without an error.
  if (letter < 'C' || letter > 'G') return;
  // std::erase takes out each occurrence and returns how many there were. "CE" becomes "CED" when
  // D is asked for, and "E" when C is.
  if (std::erase(buses, letter) == 0) buses += letter;
}

Result<CommandAnswer> mixer_set(App& app, const CommandArgs& args) {
  const auto target = TRY(args.get<std::string>("target"));
  const auto volume = TRY(args.get<std::optional<uint8_t>>("volume"));
  const auto mute = TRY(args.get<std::optional<bool>>("mute"));
  // The lambda below treats whatever is not "master" as "ppt", so other targets must be turned
  // away before it runs.
  if (target != "master" && target != "ppt") return fail("unknown mixer target");
  return changed(app, [&](AppSettings& settings) -> Result<> {
    const bool master = target == "master";
    // The conditional picks the field itself, not its value, so the assignment writes straight
    // into the settings. A volume or mute that was not sent leaves its field alone.
    if (volume) (master ? settings.audio_master : settings.audio_ppt) = percent(*volume);
    if (mute) (master ? settings.audio_master_mute : settings.audio_ppt_mute) = *mute;
    return {};
  });
}

Result<CommandAnswer> mixer_duck(App& app, const CommandArgs& args) {
  auto duck = TRY(args.get<DuckSettings>("duck"));
  // Values out of range are bounded, not refused: an amount of 6 becomes 0, and a release of 10 ms
  // becomes 50. The whole duck record is then replaced, so the caller has to send all of it.
  duck.amount_db = bounded(duck.amount_db, -60, 0);
  duck.threshold_db = bounded(duck.threshold_db, -70, 0);
  duck.release_ms = std::clamp(duck.release_ms, 50u, 5'000u);
  return changed(app, [&](AppSettings& settings) -> Result<> {
    settings.audio_duck = duck;
    return {};
  });
}

Result<CommandAnswer> mixer_buses(App& app, const CommandArgs& args) {
  // These three are required and are stored even when empty. The delay and the further devices may
  // be missing, and then keep what they had.
  const auto bus_a = TRY(args.get<std::string>("busA")), bus_b = TRY(args.get<std::string>("busB")),
             master_phones = TRY(args.get<std::string>("masterPhones"));
  const auto delay = TRY(args.get<std::optional<uint32_t>>("masterDelayMs"));
  auto more = TRY(args.get<std::optional<std::vector<std::string>>>("more"));
  if (more) {
    // Five is also the number of letters, C to G, that toggle_bus accepts. Devices beyond the
    // fifth are dropped, and a shorter list is stored as it is.
    if (more->size() > 5) more->resize(5);
    for (std::string& device : *more) device = std::string(trimmed(device));
  }
  return changed(app, [&](AppSettings& settings) -> Result<> {
    settings.audio_bus_a = trimmed(bus_a);
    settings.audio_bus_b = trimmed(bus_b);
    settings.audio_master_phones = trimmed(master_phones);
    if (more) settings.audio_bus_more = *more;
    // A longer delay is cut to two seconds: 3500 is stored as 2000.
    if (delay) settings.audio_master_delay_ms = std::min(*delay, 2'000u);
    return {};
  });
}

Result<CommandAnswer> mixer_master_fx(App& app, const CommandArgs& args) {
  const auto fx = TRY(args.get<AudioFx>("fx"));
  const auto phones = TRY(args.get<std::string>("phones"));
  const auto save = TRY(args.get<bool>("save"));
  return changed(
      app,
      [&](AppSettings& settings) -> Result<> {
        // The effects are replaced as a whole, so the caller sends the complete record and not
        // just the part that was turned.
        settings.audio_master_fx = fx;
        settings.audio_phones = trimmed(phones);
        return {};
      },
      keep_when(save));
}

Result<CommandAnswer> audio_input_add(App& app, const CommandArgs& args) {
  AudioInputCfg input;
  input.device_id = TRY(args.get<std::string>("deviceId"));
  input.name = trimmed(TRY(args.get<std::string>("name")));
  // The device id is only tested for blanks and then stored exactly as it came, while the name is
  // trimmed.
  if (is_blank(input.device_id)) return fail(tr("Choose an audio device", "Chọn thiết bị âm thanh"));
  input.id = TRY(new_uuid()).text();
  return changed(app, [&](AppSettings& settings) -> Result<> {
    // The name is settled inside the change, because it has to be free among the inputs that exist
    // at that moment.
    input.name = free_input_name(settings, input.name);  // a card can be there once for each of its microphones
    settings.audio_inputs.push_back(input);
    return {};
  });
}

Result<CommandAnswer> audio_input_set(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<std::string>("id"));
  const auto volume = TRY(args.get<std::optional<uint8_t>>("volume"));
  const auto mute = TRY(args.get<std::optional<bool>>("mute"));
  const auto delay = TRY(args.get<std::optional<uint32_t>>("delayMs"));
  const auto monitor = TRY(args.get<std::optional<bool>>("monitor"));
  const auto name = TRY(args.get<std::optional<std::string>>("name"));
  const auto device = TRY(args.get<std::optional<std::string>>("deviceId"));
  const auto solo = TRY(args.get<std::optional<bool>>("solo"));
  const auto to_master = TRY(args.get<std::optional<bool>>("toMaster"));
  const auto bus_a = TRY(args.get<std::optional<bool>>("busA")), bus_b = TRY(args.get<std::optional<bool>>("busB"));
  const auto bus = TRY(args.get<std::optional<std::string>>("bus"));
  // Each field is written only if it was sent, so the panel can move one control without knowing
  // the state of the others.
  return change_input(app, id, [&](AudioInputCfg& input) {
    if (volume) input.volume = percent(*volume);
    if (mute) input.muted = *mute;
    if (delay) input.delay_ms = std::min(*delay, 2'000u);
    if (monitor) input.monitor = *monitor;
    if (solo) input.solo = *solo;
    if (to_master) input.to_master = *to_master;
    if (bus_a) input.bus_a = *bus_a;
    if (bus_b) input.bus_b = *bus_b;
    // Unlike the flags above, this flips a bus. The same command sent twice leaves the input on
    // the same buses, though the letter may have moved to the end, so it must not be repeated
    // blindly.
    if (bus) toggle_bus(input.buses_more, *bus);
    if (name) input.name = trimmed(*name);
    // A blank device id keeps the present device, as an input cannot do without one.
    if (device && !is_blank(*device)) input.device_id = *device;
  });
}

Result<CommandAnswer> audio_input_fx(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<std::string>("id"));
  const auto fx = TRY(args.get<AudioFx>("fx"));
  const auto follow = TRY(args.get<std::optional<Uuid>>("follow"));
  const auto save = TRY(args.get<bool>("save"));
  const auto change = [&](AudioInputCfg& input) {
    input.fx = fx;
    // A missing "follow" clears it, other than in audio_input_set, where a missing value changes
    // nothing. Whoever sends new effects must send the followed id along each time.
    input.follow = follow;
  };
  return change_input(app, id, change, keep_when(save));
}

Result<CommandAnswer> audio_input_remove(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<std::string>("id"));
  return changed(app, [&](AppSettings& settings) -> Result<> {
    // An id that is not there is no error: nothing is erased, and the answer is the present state.
    // Removing the same input twice therefore succeeds.
    std::erase_if(settings.audio_inputs, [&](const AudioInputCfg& input) { return input.id == id; });
    return {};
  });
}

// Cards are set up with the desktop's own means.
Result<CommandAnswer> asio_panel(App&, const CommandArgs& args) {
  // Both ways end in a failure; only the message differs, depending on whether the device id has
  // the "asio:" prefix.
  if (!TRY(args.get<std::string>("deviceId")).starts_with("asio:")) return fail("not an ASIO device");
  return fail(tr("This card has no panel of its own", "Card này không có bảng điều khiển riêng"));
}

Result<CommandAnswer> audio_devices(App&, const CommandArgs&) {
  Json::Array devices;
  for (const SoundDevice& one : list_capture_devices()) devices.push_back(Json::Object{{"id", one.id}, {"name", one.name}});
  return Json(std::move(devices));
}

Result<CommandAnswer> audio_outputs(App&, const CommandArgs&) {
  Json::Array devices;
  for (const SoundDevice& one : list_render_devices()) {
    devices.push_back(Json::Object{{"id", one.id}, {"name", one.name}, {"channels", one.channels}});
  }
  return Json(std::move(devices));
}

}  // namespace

Json mixer_state(App& app) {
  AudioMixer& mixer = *app.audio;
  const ProgramLevel program = mixer.read_program_level(), slides = mixer.read_slides_level();
  const std::vector<InputReading> readings = mixer.read_inputs();
  const std::vector<Uuid> on_program = mixer.on_program();
  // One copy serves the whole answer, so inputs, buses and volumes belong together even if another
  // command changes the settings meanwhile.
  const AppSettings settings = app.shared->settings.copy();

  Json::Array inputs;
  for (const AudioInputCfg& input : settings.audio_inputs) {
    inputs.push_back(input_json(mixer, settings, input, on_program, readings));
  }
  // "ducking" is true only when mixer.ducked() is below 0.95, so a slight remainder does not
  // count: 0.97 shows false, 0.5 shows true. The loudness is read for the capture mode of the same
  // settings copy.
  return Json::Object{
      {"inputs", std::move(inputs)},
      {"masterDelayMs", settings.audio_master_delay_ms},
      {"duck", record_to_json(settings.audio_duck)},
      {"ducking", mixer.ducked() < 0.95f},
      {"busADevice", settings.audio_bus_a},
      {"busBDevice", settings.audio_bus_b},
      {"busMore", settings.audio_bus_more},
      {"masterPhones", settings.audio_master_phones},
      {"masterFx", effects_json(mixer, master_owner, settings.audio_master_fx)},
      {"phones", settings.audio_phones},
      {"masterReduction", mixer.master_reduction_db()},
      {"master", settings.audio_master},
      {"masterMute", settings.audio_master_mute},
      {"ppt", settings.audio_ppt},
      {"pptMute", settings.audio_ppt_mute},
      {"appPeak", program.peak},
      {"pptPeak", slides.peak},
      {"appPresent", program.playing},
      {"pptPresent", slides.playing},
      {"lufs", loudness_json(mixer.read_loudness(capture_mode(settings)))},
  };
}

void add_mixer_commands(App& app) {
  const auto add = command_adder(app);
  add("mixer_get", [](App& app, const CommandArgs&) -> Result<CommandAnswer> { return mixer_state(app); });
  add("mixer_set", mixer_set);
  add("mixer_duck", mixer_duck);
  add("mixer_buses", mixer_buses);
  add("mixer_master_fx", mixer_master_fx);
  add("audio_input_add", audio_input_add);
  add("audio_input_set", audio_input_set);
  add("audio_input_fx", audio_input_fx);
  add("audio_input_remove", audio_input_remove);
  add("audio_devices", audio_devices);
  add("asio_status", [](App&, const CommandArgs&) -> Result<CommandAnswer> {
    const auto status = get_asio_status();
    // No status is answered with a JSON null and not with a failure.
    return status ? Json(*status) : Json();
  });
  add("asio_panel", asio_panel);
  add("audio_outputs", audio_outputs);
  add("lufs_reset", [](App& app, const CommandArgs&) -> Result<CommandAnswer> {
    app.audio->reset_loudness();
    // Other than the commands that change settings, this one answers null, so the panel sees the
    // new loudness with its next mixer_get.
    return Json();
  });
}

}  // namespace zuno
