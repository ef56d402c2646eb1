#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/strings.h"
#include "commands/functions.h"
#include "state/ask_console.h"

// What the console's page does itself: the user's scripts, the T-bar. These functions ask it, and hand on its answer.

namespace zuno {
namespace {

Result<> script(App&, const FunctionCall& call) {
  const std::string_view name = is_blank(call.value) ? trimmed(call.input) : trimmed(call.value);
  if (name.empty() && call.op != "scriptstopall") return fail("Value must be a script name");
  return ask_console("script", {{"op", call.op}, {"name", name}});
}

// A fader of a controller names itself as the input, by its key ("midi:cc:0:7") or its address ("osc:10.0.0.5"): unlike
// whoever calls the function from elsewhere, it can't spring back after a take.
Result<> set_fader(App&, const FunctionCall& call) {
  const auto value = read_decimal(call.value);
  if (!value) return fail("Value must be 0-255");
  Json position;
  if (!std::isnan(*value)) position = std::clamp(static_cast<float>(*value), 0.0f, 255.0f) / 255.0f * 100.0f;
  Json::Object place{{"pos", position}};
  if (call.input.starts_with("midi:") || call.input.starts_with("osc:")) place["fader"] = call.input;
  return ask_console("tbar-set", std::move(place));
}

}  // namespace

void add_console_functions(App& app) {
  const auto add = function_adder(app);
  for (std::string_view name : {"ScriptStart", "ScriptStop", "ScriptStopAll"}) add(name, script);
  add("SetFader", set_fader);
}

}  // namespace zuno
