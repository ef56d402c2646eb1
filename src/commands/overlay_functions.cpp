/*
 * Takes the slot number and the action out of the function's name and switches that overlay on the
 * screen the call is meant for. A separate function clears all overlays of a screen at once.
 */
#include <fmt/format.h>

#include <charconv>

#include "commands/functions.h"
#include "commands/overlay_slots.h"

// The eight overlay slots of Program: OverlayInput3 switches slot 3, with "In" it shows, with "Out" or "Off" it hides.

namespace zuno {
namespace {

Result<> switch_slot(App& app, const FunctionCall& call) {
  // Relies on `call.op` beginning with this prefix; the words compared below are in small letters.
  // "overlayinput3in" leaves "3in", which gives slot 3 and the suffix "in".
  const std::string_view rest = std::string_view(call.op).substr(std::string_view("overlayinput").size());
  uint64_t slot = 0;
  auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), slot);
  if (error != std::errc()) return fail("unknown function: " + call.name);
  // Names count slots from 1, switch_overlay from 0, hence the `slot - 1` below.
  if (slot < 1 || slot > 8) return fail(fmt::format("overlay {} out of range", slot));
  const std::string_view suffix = rest.substr(static_cast<size_t>(end - rest.data()));

  const ChannelPtr screen = TRY(screen_of(app, call));
  // Hiding needs no input, so it is done before the input is looked up and works without one.
  if (suffix == "off" || suffix == "out") return switch_overlay(*screen, slot - 1, false, nullptr, OverlaySwitch::Hide);
  const CuePtr cue = TRY(require_input_cue(app, call.input));
  // A bare "OverlayInput3" toggles.
  return switch_overlay(*screen, slot - 1, false, cue, suffix == "in" ? OverlaySwitch::Show : OverlaySwitch::Toggle);
}

}  // namespace

void add_overlay_functions(App& app) {
  app.functions.add_family("OverlayInput", [&app](const FunctionCall& call) { return switch_slot(app, call); });
  app.functions.add("OverlayInputAllOff", [&app](const FunctionCall& call) -> Result<> {
    const ChannelPtr screen = TRY(screen_of(app, call));
    clear_overlays(*screen);
    return {};
  });
}

}  // namespace zuno
