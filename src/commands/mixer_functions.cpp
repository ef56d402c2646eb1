/*
 * Carries out the sound functions called by name. A target is resolved as the master, then as a
 * mixer input, and for muting also as a cue; changes to the mixer go through change_mixer, those
 * to a cue through change_cue. Turn is applied to the stored flag inside the change itself, so a
 * toggle starts from the value current at that moment.
 */
#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "audio/change_mixer.h"
#include "base/numbers.h"
#include "base/strings.h"
#include "commands/cue_edit.h"
#include "commands/functions.h"
#include "model/call_source.h"

// The mixer by name: its master, its inputs, and the sound of a cue.

namespace zuno {
namespace {

enum class Turn { Off, On, Toggle };
bool turned(bool now, Turn turn) { return turn == Turn::Toggle ? !now : turn == Turn::On; }

// An empty target means the master too, which MasterAudioOn and SetMasterVolume use.
bool is_master(std::string_view target) { return target.empty() || lower_ascii(target) == "master"; }

// By name in any case of the letters A to Z, or by id; null when there is none.
AudioInputCfg* find_audio_input(AppSettings& settings, std::string_view target) {
  const std::string name = lower_ascii(target);
  auto found = std::ranges::find_if(settings.audio_inputs, [&](const AudioInputCfg& input) {
    return lower_ascii(input.name) == name || input.id == target;
  });
  return found == settings.audio_inputs.end() ? nullptr : &*found;
}

std::unexpected<Error> no_such_input(std::string_view target) {
  return fail(fmt::format("audio input not found: {}", target));
}

// Here Turn::On means muted. The target is looked up inside the change, so the pointer found is
// used only while change_mixer lends out the settings.
Result<> mute(App& app, std::string_view target, Turn turn) {
  return change_mixer(app, [&](AppSettings& settings) -> Result<> {
    AudioInputCfg* input = is_master(target) ? nullptr : find_audio_input(settings, target);
    if (!input && !is_master(target)) return no_such_input(target);
    // A reference, so that the one assignment below writes either the input's flag or the
    // master's.
    bool& muted = input ? input->muted : settings.audio_master_mute;
    muted = turned(muted, turn);
    return {};
  });
}

// An input of the mixer comes before a cue of the same name.
Result<> mute_mixer_or_cue(App& app, const FunctionCall& call, Turn turn) {
  const std::string_view target = trimmed(call.input);
  // The lock is a temporary of the condition and is released before mute runs. The pointer found
  // is only tested; mute looks the input up again.
  if (is_master(target) || find_audio_input(*app.shared->settings.lock(), target)) return mute(app, target, turn);
  const CuePtr cue = find_input_cue(app.shared->cues(), target);
  if (!cue) return no_such_input(target);
  // A guest is heard through the mixer.
  if (const auto guest = parse_call_source(cue->source)) return mute(app, "call-" + guest->room, turn);
  return change_cue(app, cue->id, [&](Cue& edited) { edited.muted = turned(edited.muted, turn); }, true);
}

// There is no solo for the master: an empty target is refused, and "master" is looked up like any
// other name.
Result<> solo(App& app, const FunctionCall& call, Turn turn) {
  const std::string_view target = trimmed(call.input);
  return change_mixer(app, [&](AppSettings& settings) -> Result<> {
    AudioInputCfg* input = target.empty() ? nullptr : find_audio_input(settings, target);
    if (!input) return no_such_input(target);
    input->solo = turned(input->solo, turn);
    return {};
  });
}

// A fader sends many levels: they are written with the next change of the settings that is saved.
Result<> set_volume(App& app, std::string_view input, std::string_view value) {
  const auto number = read_decimal(value);
  if (!number) return fail("Value must be 0-100");
  // Limited before the conversion, since a value outside uint8_t must not reach the cast: 250
  // gives 100, -3 gives 0 and 49.5 is rounded to 50. NaN becomes 0.
  const auto level = static_cast<uint8_t>(std::isnan(*number) ? 0 : std::round(std::clamp(*number, 0.0, 100.0)));
  const std::string_view target = trimmed(input);
  return change_mixer(
      app,
      [&](AppSettings& settings) -> Result<> {
        const std::string name = lower_ascii(target);
        // The words for the master and for PowerPoint are tested first, so a mixer input named
        // "ppt" is not reached by that name.
        AudioInputCfg* named = nullptr;
        if (is_master(target)) {
          settings.audio_master = level;
        } else if (name == "ppt" || name == "powerpoint") {
          settings.audio_ppt = level;
        } else if ((named = find_audio_input(settings, target))) {
          named->volume = level;
        } else {
          return no_such_input(target);
        }
        return {};
      },
      KeepChange::UntilRestart);
}

}  // namespace

void add_mixer_functions(App& app) {
  const auto add = function_adder(app);
  // "On" lets the sound through.
  for (auto [name, turn] : {std::pair("AudioOn", Turn::Off), {"AudioOff", Turn::On}, {"Audio", Turn::Toggle}}) {
    // `turn` is captured by value, as the loop variable is gone when the function is called.
    add(name, [turn](App& app, const FunctionCall& call) { return mute_mixer_or_cue(app, call, turn); });
  }
  // Not inverted as above: Turn::On sets the solo flag.
  for (auto [name, turn] : {std::pair("SoloOn", Turn::On), {"SoloOff", Turn::Off}, {"Solo", Turn::Toggle}}) {
    add(name, [turn](App& app, const FunctionCall& call) { return solo(app, call, turn); });
  }
  add("MasterAudioOn", [](App& app, const FunctionCall&) { return mute(app, "", Turn::Off); });
  add("MasterAudioOff", [](App& app, const FunctionCall&) { return mute(app, "", Turn::On); });
  add("SetVolume", [](App& app, const FunctionCall& call) { return set_volume(app, call.input, call.value); });
  add("SetMasterVolume", [](App& app, const FunctionCall& call) { return set_volume(app, "", call.value); });
}

}  // namespace zuno
