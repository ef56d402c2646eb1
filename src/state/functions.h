#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "model/cue.h"
#include "model/screen_id.h"

namespace zuno {

struct App;

// The one vocabulary of all controls but the console's own buttons: keys, triggers, scripts, phones, lighting desks and
// other programs name a function, an input and a value, and get the same from each.

struct FunctionCall {
  std::string name;  // as the caller wrote it
  std::string op;    // with small letters A to Z, by which it was found
  std::string input, value;
  // The screen that the call comes from; without one it is meant for the screen that the operator
  // works on. See screen_of (output/channels.h).
  std::optional<ScreenId> window = {};
};

// The functions of all features, each entered by the feature that owns what it does, during set-up; read-only
// afterwards. An alias is a second entry.
class FunctionTable {
 public:
  // Runs to its end on the caller's thread. It may wait for the engine, a recorder or the network, so a caller never is
  // the UI thread. An error's text is meant for a person, and leaves everything as it was.
  using Body = std::function<Result<>(const FunctionCall& call)>;

  void add(std::string_view name, Body body);
  // For every name that goes on after `beginning` and is no entry of its own ("OverlayInput" and "3In").
  void add_family(std::string_view beginning, Body body);
  // Fails when two features have entered a function of the same name.
  Result<> check() const;
  // Letter case doesn't matter, white space does: callers remove what people type. Any thread but the UI thread.
  Result<> run(std::string_view name, std::string_view input, std::string_view value,
               std::optional<ScreenId> window = {}) const;

 private:
  std::map<std::string, Body, std::less<>> entries_, families_;
  std::string entered_twice_;
};

// The functions that take Preview to Program with a transition of its own, and the transition.
std::span<const std::pair<std::string_view, Transition>> transition_functions();
// None when the function is another one. Letter case doesn't matter.
std::optional<Transition> transition_named(std::string_view function);
// Those that take an input of their own, whatever Preview holds.
std::span<const std::pair<std::string_view, Transition>> direct_take_functions();
// Whether the function is one of either kind: it changes the whole picture at once. White space around it doesn't matter.
bool takes_to_program(std::string_view function);

// What a function makes of its input.

// The cue that a text names: its number in the show, its id, or its name in any case of the letters A to Z. Null when
// there is none; a number or an id never names a cue by its name.
CuePtr find_input_cue(const std::vector<CuePtr>& cues, std::string_view text);
// "input not found: …" without one.
Result<CuePtr> require_input_cue(App& app, std::string_view input);
// The same, but null for a blank input.
Result<CuePtr> optional_input_cue(App& app, std::string_view input);

// And of its value: "field=value", both without white space around them.
std::optional<std::pair<std::string, std::string>> split_field_value(std::string_view text);

}  // namespace zuno
