/*
 * Runs a change on the audio settings and carries its effects through: renamed inputs are followed
 * in the show, the settings are saved if asked, and the audio side applies them. Names are taken
 * before and after the change under one settings lock, which is released before the show is
 * locked.
 */
#include "audio/change_mixer.h"

#include <fmt/format.h>

#include <algorithm>

#include "audio/audio_mixer.h"
#include "model/new_names.h"

namespace zuno {
namespace {

struct InputName {
  std::string id, name;
};
std::vector<InputName> input_names(const AppSettings& settings) {
  std::vector<InputName> names;
  for (const AudioInputCfg& input : settings.audio_inputs) {
    if (lower_ascii(input.name) != "master") names.push_back({input.id, input.name});  // that is always the mixer's own
  }
  return names;
}

// A key's function or a light's event.
bool is_about_sound(std::string_view function) {
  const std::string name = lower_ascii(trimmed(function));
  return name.starts_with("audio") || name.starts_with("solo") || name == "setvolume";
}

}  // namespace

Result<> change_mixer(App& app, const std::function<Result<>(AppSettings&)>& change, KeepChange keep) {
  NewNames names;
  {
    auto settings = app.shared->settings.lock();
    const std::vector<InputName> before = input_names(*settings);
    // An error leaves here, before anything is renamed, saved or applied.
    TRY(change(*settings));
    names = new_names(before, input_names(*settings));
  }
  // The show's lock ends with this condition, so it is no longer held while the show is saved and
  // announced.
  if (!names.empty() && follow_new_names(*app.shared->show.lock(), names, is_about_sound)) app.shared->autosave_and_emit_show();
  if (keep == KeepChange::Saved) app.shared->save_settings();
  app.audio->apply();
  return {};
}

std::string free_input_name(const AppSettings& settings, const std::string& name) {
  std::string free = name;
  const auto is_taken = [&](const AudioInputCfg& other) { return lower_ascii(other.name) == lower_ascii(free); };
  // The test reads `free` anew each round and ignores case: with "Guest" and "guest (2)" there,
  // "Guest" becomes "Guest (3)".
  for (int n = 2; std::ranges::any_of(settings.audio_inputs, is_taken); ++n) free = fmt::format("{} ({})", name, n);
  return free;
}

}  // namespace zuno
