/*
 * Sets the zoom or the position of an input from the text value of a function call. Each row of
 * one table names the member to write and its limits, so a single routine serves all the
 * functions.
 */
#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "commands/cue_edit.h"
#include "commands/functions.h"

// Zoom and place of an input's picture.

namespace zuno {
namespace {

struct LayoutFunction {
  std::string_view name;
  float InputLayout::* member;
  float least, most;
};

Result<> set_layout(App& app, const FunctionCall& call, const LayoutFunction& function) {
  const auto number = read_decimal(call.value);
  // NaN is refused here because std::clamp would let it through. Other numbers out of range are
  // limited, not refused: SetZoom with 9 stores 5.
  if (!number || std::isnan(*number)) return fail("Value must be a number");
  const CuePtr cue = TRY(require_input_cue(app, call.input));
  if (cue->layers) return fail("a Multi View has no place of its own, only its layers have");
  const auto changed = change_cue(app, cue->id, [&](Cue& edited) {
    // An input without a layout gets a default one first, so the members not set here have their
    // default values.
    if (!edited.layout) edited.layout.emplace();
    (*edited.layout).*function.member = std::clamp(static_cast<float>(*number), function.least, function.most);
  });
  // The input may have been removed between the lookup and the change.
  return changed ? Result<>() : fail("input not found");
}

}  // namespace

void add_layout_functions(App& app) {
  // Static, because the registered functions keep references to these rows after this function has
  // returned.
  static constexpr LayoutFunction functions[] = {{"SetZoom", &InputLayout::zoom, 0.1f, 5},
                                                 {"SetPanX", &InputLayout::x, -2, 2},
                                                 {"SetPanY", &InputLayout::y, -2, 2}};
  for (const LayoutFunction& function : functions) {
    app.functions.add(function.name,
                      [&app, &function](const FunctionCall& call) { return set_layout(app, call, function); });
  }
}

}  // namespace zuno
