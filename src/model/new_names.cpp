#include "model/new_names.h"

#include <memory>

namespace zuno {

bool follow_new_names(ShowFile& show, const NewNames& names, bool (*about)(std::string_view function)) {
  const auto rename = [&](std::string_view function, std::string& input) {
    if (!about(function)) return false;
    const auto found = std::ranges::find(names, lower_ascii(trimmed(input)), &NewNames::value_type::first);
    if (found == names.end()) return false;
    input = found->second;
    return true;
  };
  bool any = false;
  for (Shortcut& shortcut : show.shortcuts) any |= rename(shortcut.function, shortcut.input);
  for (Activator& light : show.activators) any |= rename(light.event, light.input);
  for (CuePtr& cue : show.cues) {
    if (std::ranges::none_of(cue->triggers, [&](Trigger each) { return rename(each.function, each.input); })) continue;
    auto changed = std::make_shared<Cue>(*cue);
    for (Trigger& trigger : changed->triggers) rename(trigger.function, trigger.input);
    cue = std::move(changed);
    any = true;
  }
  return any;
}

}  // namespace zuno
