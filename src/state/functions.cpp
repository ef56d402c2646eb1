/*
 * Looks functions up by name and runs them, and reads the inputs and values they are given.
 * FunctionTable::run tries the exact name first, then the families, and hands the body a
 * FunctionCall. Bodies can turn its input into a cue with the helpers below. The two lists of
 * transitions at the end are the common source for transition_named and takes_to_program.
 */
#include "state/functions.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/numbers.h"
#include "base/strings.h"
#include "base/uuid.h"
#include "state/app.h"

namespace zuno {

// Names are kept in small letters, so "Cut" and "CUT" collide. The first body stays, and the name
// is noted for check.
void FunctionTable::add(std::string_view name, Body body) {
  if (!entries_.try_emplace(lower_ascii(name), std::move(body)).second) entered_twice_ = name;
}

// Families have a map of their own: a family and a function may share a name without counting as
// entered twice.
void FunctionTable::add_family(std::string_view beginning, Body body) {
  if (!families_.try_emplace(lower_ascii(beginning), std::move(body)).second) entered_twice_ = beginning;
}

Result<> FunctionTable::check() const {
  if (entered_twice_.empty()) return {};
  return fail(fmt::format("the function {} is entered twice", entered_twice_));
}

Result<> FunctionTable::run(std::string_view name, std::string_view input, std::string_view value,
                            std::optional<ScreenId> window) const {
  const FunctionCall call{std::string(name), lower_ascii(name), std::string(input), std::string(value), window};
  if (auto found = entries_.find(call.op); found != entries_.end()) return found->second(call);
  // The map is sorted, and a beginning comes before longer ones that start with it: with "over"
  // and "overlay" both entered, "overlay1" goes to "over".
  for (const auto& [beginning, body] : families_) {
    if (call.op.size() > beginning.size() && call.op.starts_with(beginning)) return body(call);
  }
  return fail(fmt::format("unknown function: {}", name));
}

CuePtr find_input_cue(const std::vector<CuePtr>& cues, std::string_view text) {
  const std::string_view wanted = trimmed(text);
  if (wanted.empty()) return nullptr;
  if (auto number = read_unsigned(wanted, UINT64_MAX)) {
    // Numbers count from 1: among five cues "3" gives cues[2], while "0" and "6" give null.
    return *number >= 1 && *number <= cues.size() ? cues[*number - 1] : nullptr;
  }
  auto first = [&](auto matches) {
    auto found = std::ranges::find_if(cues, matches);
    return found == cues.end() ? nullptr : *found;
  };
  if (auto id = parse_uuid(wanted)) return first([&](const CuePtr& cue) { return cue->id == *id; });
  const std::string name = lower_ascii(wanted);
  // When several cues share a name, the first in the list is taken. Small ASCII letters keep a
  // text's length, so comparing sizes first spares the conversion of most names.
  return first([&](const CuePtr& cue) {
    return cue->display_name.size() == name.size() && lower_ascii(cue->display_name) == name;
  });
}

Result<CuePtr> require_input_cue(App& app, std::string_view input) {
  if (CuePtr cue = find_input_cue(app.shared->cues(), input)) return cue;
  return fail(fmt::format("input not found: {}", input));
}

// Null is a success here, so a caller has to test the cue as well as the result.
Result<CuePtr> optional_input_cue(App& app, std::string_view input) {
  if (is_blank(input)) return nullptr;
  return require_input_cue(app, input);
}

// Splits at the first "=", so a value may hold more of them: "Text = a=b" gives "Text" and "a=b".
// Without the sign there is no pair, but either side may be empty.
std::optional<std::pair<std::string, std::string>> split_field_value(std::string_view text) {
  const size_t sign = text.find('=');
  if (sign == text.npos) return {};
  return std::pair(std::string(trimmed(text.substr(0, sign))), std::string(trimmed(text.substr(sign + 1))));
}

// Several names may stand for one transition. The array is static, so the span stays good after
// the return.
std::span<const std::pair<std::string_view, Transition>> transition_functions() {
  static constexpr std::pair<std::string_view, Transition> transitions[] = {
      {"Cut", Transition::Cut},           {"Fade", Transition::Fade},
      {"Transition1", Transition::Fade},  {"Wipe", Transition::Wipe},
      {"Transition2", Transition::Wipe},  {"Slide", Transition::Slide},
      {"Transition3", Transition::Slide}, {"Zoom", Transition::Zoom},
      {"Transition4", Transition::Zoom},  {"Stinger", Transition::Stinger},
      {"Stinger1", Transition::Stinger},  {"Stinger2", Transition::Stinger2},
      {"WipeDown", Transition::WipeDown}, {"VerticalWipe", Transition::WipeDown},
      {"SlideUp", Transition::SlideUp},   {"VerticalSlide", Transition::SlideUp},
      {"Fly", Transition::Fly},           {"CrossZoom", Transition::CrossZoom},
      {"Cube", Transition::Cube},         {"Merge", Transition::Merge},
  };
  return transitions;
}

// Doesn't trim, unlike takes_to_program: " Cut" finds nothing here but counts as a take there.
std::optional<Transition> transition_named(std::string_view function) {
  const std::string wanted = lower_ascii(function);
  for (const auto& [name, transition] : transition_functions()) {
    if (lower_ascii(name) == wanted) return transition;
  }
  return std::nullopt;
}

// Kept out of transition_functions, so transition_named gives none for "CutDirect".
std::span<const std::pair<std::string_view, Transition>> direct_take_functions() {
  static constexpr std::pair<std::string_view, Transition> takes[] = {{"CutDirect", Transition::Cut},
                                                                      {"ActiveInput", Transition::Cut},
                                                                      {"FadeDirect", Transition::Fade},
                                                                      {"QuickPlay", Transition::Fade}};
  return takes;
}

bool takes_to_program(std::string_view function) {
  const std::string wanted = lower_ascii(trimmed(function));
  const auto is_wanted = [&](const auto& entry) { return lower_ascii(entry.first) == wanted; };
  return std::ranges::any_of(transition_functions(), is_wanted) || std::ranges::any_of(direct_take_functions(), is_wanted);
}

}  // namespace zuno
