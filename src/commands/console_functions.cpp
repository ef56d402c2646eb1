#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/strings.h"
#include "commands/functions.h"
#include "state/events.h"

// What the console's page owns: the texts, clocks, scores and data rows of titles, the user's scripts, the T-bar. These
// functions only tell it, and say "done" when they have; what it can't find it says itself.

namespace zuno {
namespace {

Json id_of(const CuePtr& cue) { return cue ? Json(cue->id.text()) : Json(); }

Result<> tell_console(std::string_view event, Json::Object payload) {
  emit_event("main", event, Json(std::move(payload)).dump());
  return {};
}

// In characters: names of fields may hold 40 of them, whatever bytes they need.
size_t length_of(std::string_view text) {
  return static_cast<size_t>(std::ranges::count_if(text, [](char each) { return (each & 0xc0) != 0x80; }));
}

Result<> set_text(App& app, const FunctionCall& call) {
  const CuePtr cue = TRY(require_input_cue(app, call.input));
  std::string_view field, text = call.value;
  if (const size_t sign = text.find('='); sign != text.npos) {
    const std::string_view name = text.substr(0, sign);
    if (length_of(name) <= 40 && !is_blank(name) && !name.contains(' ')) {
      field = trimmed(name);
      text = text.substr(sign + 1);
    }
  }
  return tell_console("title-text", {{"id", id_of(cue)}, {"field", field}, {"value", text}});
}

Result<> set_item(App& app, const FunctionCall& call) {
  const CuePtr cue = TRY(require_input_cue(app, call.input));
  const auto pair = split_field_value(call.value);
  if (!pair) return fail("Value: item=value (or use SelectedName)");
  return tell_console(call.op == "setimage" ? "title-image" : "title-color",
                      {{"id", id_of(cue)}, {"field", pair->first}, {"value", pair->second}});
}

Result<> title_command(App& app, const FunctionCall& call) {
  const CuePtr cue = TRY(optional_input_cue(app, call.input));
  return tell_console("title-cmd", {{"id", id_of(cue)}, {"op", call.op}, {"value", call.value}});
}

Result<> step_row(App& app, const FunctionCall& call) {
  const CuePtr cue = TRY(optional_input_cue(app, call.input));
  const int delta = call.op == "datasourcenextrow" ? 1 : -1;
  return tell_console("title-row", {{"id", id_of(cue)}, {"delta", delta}, {"row", nullptr}});
}

Result<> select_row(App& app, const FunctionCall& call) {
  const CuePtr cue = TRY(optional_input_cue(app, call.input));
  const auto row = read_unsigned(call.value);
  if (!row) return fail("Value must be a row number");
  return tell_console("title-row", {{"id", id_of(cue)}, {"delta", 0}, {"row", std::max<uint64_t>(*row, 1)}});
}

Result<> script(App&, const FunctionCall& call) {
  const std::string_view name = is_blank(call.value) ? trimmed(call.input) : trimmed(call.value);
  if (name.empty() && call.op != "scriptstopall") return fail("Value must be a script name");
  return tell_console("script", {{"op", call.op}, {"name", name}});
}

Result<> set_fader(App&, const FunctionCall& call) {
  const auto value = read_decimal(call.value);
  if (!value) return fail("Value must be 0-255");
  Json position;
  if (!std::isnan(*value)) position = std::clamp(static_cast<float>(*value), 0.0f, 255.0f) / 255.0f * 100.0f;
  return tell_console("tbar-set", {{"pos", position}});
}

}  // namespace

void add_console_functions(App& app) {
  const auto add = function_adder(app);
  add("SetText", set_text);
  add("SetImage", set_item);
  add("SetColor", set_item);
  for (std::string_view name :
       {"StartCountdown", "PauseCountdown", "StopCountdown", "StartStopCountdown", "SetCountdown", "AdjustCountdown",
        "ResetCountdown", "ScoreUp", "ScoreDown", "SetScore", "ScoreReset"}) {
    add(name, title_command);
  }
  add("DataSourceNextRow", step_row);
  add("DataSourcePreviousRow", step_row);
  add("DataSourceSelectRow", select_row);
  for (std::string_view name : {"ScriptStart", "ScriptStop", "ScriptStopAll"}) add(name, script);
  add("SetFader", set_fader);
}

}  // namespace zuno
