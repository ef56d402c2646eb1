/*
 * Lights the keys of control panels and MIDI devices according to what the show is doing. A thread
 * of its own takes the activators, the show's state and, when needed, the audio levels about every
 * 300 ms, works out one lamp for each key and hands the result to the panels and the MIDI outputs.
 * The list of activators lives in the shared show and is replaced as a whole by a command; the
 * thread picks up the change in its next round. On exit the lights are put out.
 */
#include "control/activators.h"

#include <algorithm>
#include <cmath>
#include <thread>

#include "audio/audio_mixer.h"
#include "base/numbers.h"
#include "base/strings.h"
#include "base/thread.h"
#include "control/midi_control.h"
#include "control/panels.h"
#include "state/exit_steps.h"
#include "state/functions.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

// Compares cue ids, not names; an input for which no cue is found counts as not shown.
bool is_shown(const ShowState& state, const std::optional<ShownInput>& shown, const std::string& input) {
  const CuePtr cue = find_input_cue(state.cues, input);
  return cue && shown && shown->cue_id == cue->id;
}

// "overlay3": whether that slot holds the input, or any when none is named.
bool is_overlay_lit(const Activator& activator, std::string_view slot, const ShowState& state) {
  // Slots count from 1 in the event and from 0 in the state: "overlay3" looks at overlays[2].
  const auto number = read_unsigned(slot);
  if (!number || *number == 0 || *number > state.overlays.size()) return false;
  const std::optional<Uuid>& shown = state.overlays[*number - 1];
  if (!shown || is_blank(activator.input)) return shown.has_value();
  const CuePtr cue = find_input_cue(state.cues, activator.input);
  return cue && cue->id == *shown;
}

bool is_louder(const AudioLevelEntry& audio, std::string_view threshold) {
  return audio.level > 0 && 20 * std::log10(audio.level) > read_decimal(threshold).value_or(-40);
}

// Keys that are not X-Keys are left out. Unlit ones stay in with the default colour, so that the
// panel is told about them, too.
DeckKeyFaces x_keys_lights(const ActivatorStates& lamps) {
  DeckKeyFaces lights;
  for (const auto& [key, lit] : lamps) {
    if (const auto number = key_number(key, "xk")) lights[*number] = {"", lit ? lit_colour : KeyColour()};
  }
  return lights;
}

void light_keys(App& app) {
  const auto panels = open_panels();
  if (panels.empty() && list_midi_outputs().empty()) return;
  std::vector<Activator> activators;
  std::vector<Shortcut> shortcuts;
  {
    // Copies are taken so that the show is unlocked again before the settings are locked and the
    // devices are written to.
    auto show = app.shared->show.lock();
    activators = show->activators;
    shortcuts = show->shortcuts;
  }
  const auto hears = [](const Activator& each) { return lower_ascii(each.event).starts_with("audio"); };
  std::vector<AudioLevelEntry> levels;
  // Reading levels is spared when no event begins with "audio"; the other events do not look at
  // them.
  if (std::ranges::any_of(activators, hears)) levels = read_audio_levels(app);
  const ShowState state = app.show_state(Freshness::Published);
  ActivatorStates lamps;
  // Several activators may share a key: it is lit when at least one holds. A key for which none
  // does still gets its entry, as unlit.
  for (const Activator& each : activators) lamps[each.key] |= check_activator(each, state, levels);

  // The exit may have begun while the levels and the state were read; lighting keys now could undo
  // darken_keys().
  if (app.exiting) return;
  const DeckKeyFaces faces = build_deck_key_faces(shortcuts, state, lamps), lights = x_keys_lights(lamps);
  for (const auto& panel : panels) panel->show(panel->model.family == PanelModel::Family::XKeys ? lights : faces);
  light_midi_keys(lamps);
}

}  // namespace

std::vector<AudioLevelEntry> read_audio_levels(App& app) {
  const std::vector<InputReading> readings = app.audio->read_inputs();
  std::vector<AudioLevelEntry> levels;
  AudioLevelEntry master;
  auto settings = app.shared->settings.lock();
  master.muted = settings->audio_master_mute;
  for (const AudioInputCfg& input : settings->audio_inputs) {
    const auto reading = std::ranges::find(readings, input.id, &InputReading::id);
    const float level = reading == readings.end() || input.muted ? 0 : reading->peak;
    levels.push_back({input.name, level, input.muted});
    if (input.to_master && !master.muted) master.level = std::max(master.level, level);
  }
  levels.push_back(master);
  return levels;
}

// Events are compared without regard to case. What is neither a state nor an overlay is looked up
// among the audio levels, where the first entry of that name counts. An unknown event or name
// gives false, so the key stays dark.
bool check_activator(const Activator& activator, const ShowState& state, const std::vector<AudioLevelEntry>& levels) {
  const std::string event = lower_ascii(activator.event);
  if (event == "input" || event == "inputprogram") return is_shown(state, state.program, activator.input);
  if (event == "inputpreview") return is_shown(state, state.preview, activator.input);
  if (event == "recording") return state.recording;
  if (event == "streaming") return state.streaming;
  if (event == "external") return state.external;
  if (event == "fadetoblack") return state.curtain == CurtainMode::Black;
  constexpr std::string_view overlay = "overlay";
  if (event.starts_with(overlay)) return is_overlay_lit(activator, event.substr(overlay.size()), state);
  const std::string name = lower_ascii(trimmed(activator.input));
  const auto is_named = [&](const AudioLevelEntry& each) { return lower_ascii(each.name) == name; };
  const auto audio = std::ranges::find_if(levels, is_named);
  if (audio == levels.end()) return false;
  return event == "audiolevel" ? is_louder(*audio, activator.value) : event == "audiomuted" && audio->muted;
}

void set_activators(App& app, std::vector<Activator> activators) {
  std::erase_if(activators, [](const Activator& each) { return is_blank(each.key) || is_blank(each.event); });
  // The lock lasts for this statement only, so the show is free again when it is saved and
  // announced.
  app.shared->show.lock()->activators = std::move(activators);
  light_midi_keys_again();
  app.shared->autosave_and_emit_show();
}

void add_activator_commands(App& app) {
  command_adder(app)("activators_set", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    // When the argument cannot be read, TRY returns the error and the old list stays.
    set_activators(app, TRY(args.get<std::vector<Activator>>("activators")));
    return Json();
  });
}

// Nobody would turn them off afterwards.
static void darken_keys() {
  const auto panels = open_panels();
  // With nothing to darken, the exit is spared the wait below.
  if (panels.empty() && list_midi_outputs().empty()) return;
  for (const auto& panel : panels) panel->show({});
  light_midi_keys({});
  std::this_thread::sleep_for(200ms);  // their own threads write
}

// The thread is detached and holds the app by reference, so the app must outlive its last round.
// It notices the exit only between rounds and in light_keys(), up to 300 ms late when it sleeps.
void start_activators(App& app) {
  at_exit(ExitStage::Files, "zuno-lights-off", 1s, darken_keys);
  start_detached("zuno-activators", [&app] {
    for (; !app.exiting; std::this_thread::sleep_for(300ms)) guarded("activators", [&] { light_keys(app); });
  });
}

}  // namespace zuno
