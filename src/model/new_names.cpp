/*
 * Puts new names into a show's shortcuts, activators and cue triggers, through one lambda that
 * tests the function, looks the old name up and overwrites it.
 */
#include "model/new_names.h"

#include <memory>

namespace zuno {

bool follow_new_names(ShowFile& show, const NewNames& names, bool (*about)(std::string_view function), NamedAs named) {
  const auto rename = [&](std::string_view function, auto& each) {
    if (!about(function)) return false;
    std::string& name = named == NamedAs::Value ? each.value : each.input;
    // The old names are stored trimmed and in small letters, so the text must be brought to that
    // form to match.
    const auto found = std::ranges::find(names, lower_ascii(trimmed(name)), &NewNames::value_type::first);
    if (found == names.end()) return false;
    name = found->second;
    return true;
  };
  bool any = false;
  for (Shortcut& shortcut : show.shortcuts) any |= rename(shortcut.function, shortcut);
  for (Activator& light : show.activators) any |= rename(light.event, light);
  for (CuePtr& cue : show.cues) {
    // A trial on copies of the triggers: a cue without a match keeps its object, and one with a
    // match is replaced by a changed copy, so other holders of the old pointer see no change.
    if (std::ranges::none_of(cue->triggers, [&](Trigger each) { return rename(each.function, each); })) continue;
    auto changed = std::make_shared<Cue>(*cue);
    for (Trigger& trigger : changed->triggers) rename(trigger.function, trigger);
    cue = std::move(changed);
    any = true;
  }
  return any;
}

}  // namespace zuno
