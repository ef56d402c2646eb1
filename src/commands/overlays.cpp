/*
 * Switches the overlay slots of a channel's Program and Preview, and copies slots from Preview to
 * Program. The commands that name a screen go through in_turn, which returns their work as a Rest
 * named after that screen. Building an overlay can take long, so switch_overlay draws a number
 * from SlotChoice first and drops its result if a later choice for that slot has drawn another.
 * Taking and clearing draw numbers too, which is how they overrule an overlay still being built.
 */
#include <map>
#include <tuple>

#include "base/answer_in_time.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/text.h"
#include "commands/commands.h"
#include "commands/cue_edit.h"
#include "commands/overlay_slots.h"
#include "engine/requests.h"
#include "output/channels.h"
#include "output/overlays.h"

// The console's handles on the eight overlay slots of Program and of Preview.

namespace zuno {

namespace {

// Counts what was chosen for each slot. An overlay's file may lie on a drive that has gone away; when it is found at
// last, the operator may have chosen otherwise.
class SlotChoice {
 public:
  // The map starts a new slot at 0, so its first choice gets 1. Counting up and reading happen
  // under one lock, so two choices for a slot never share a number.
  SlotChoice(const OutputChannel& channel, bool preview, uint64_t slot)
      : slot_(channel.window_number, preview, slot), number_(++(*counts().lock())[slot_]) {}
  // True until another SlotChoice is made for the same channel, list and slot. Choices for other
  // slots don't matter.
  bool stands() const { return (*counts().lock())[slot_] == number_; }

 private:
  using Slot = std::tuple<ScreenId, bool, uint64_t>;
  static Guarded<std::map<Slot, uint64_t>>& counts() {
    // Never freed, so that work still running while the program ends finds it intact.
    static auto& all = *new Guarded<std::map<Slot, uint64_t>>;
    return all;
  }
  // Must stay declared before number_, whose initializer already uses it as the key.
  Slot slot_;
  uint64_t number_;
};

Result<CommandAnswer> toggle_overlay(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto slot = TRY(args.get<uint64_t>("slot"));
  const auto preview = TRY(args.get<bool>("preview"));
  const auto id = TRY(args.get<std::optional<Uuid>>("cueId"));
  const ChannelPtr channel = get_channel(app, ch);
  CuePtr cue = id ? app.shared->find_cue(*id) : nullptr;
  if (id && !cue) {
    // One that has left the show can still be taken off.
    const OverlaySlots slots = get_overlay_slots(*channel, preview);
    if (slot >= slots.size() || !slots[slot] || slots[slot]->cue_id != *id) return std::unexpected(cue_not_found());
  }
  // The cue is null here when no id was given, or when the slot shows one that has left the show.
  // Both hide the slot.
  TRY(switch_overlay(*channel, slot, preview, cue, OverlaySwitch::Toggle));
  return Json();
}

Result<CommandAnswer> take_overlays(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto only = TRY(args.get<std::optional<uint64_t>>("slot"));
  auto channel = get_channel(app, ch);
  const OverlaySlots slots = get_overlay_slots(*channel, true);
  for (uint64_t slot = 0; slot < slots.size(); ++slot) {
    // Empty Preview slots are passed over, so Program keeps what it has there. A slot number
    // beyond the last matches nothing.
    if (!slots[slot] || (only && *only != slot)) continue;
    // Made only to raise the slot's number: an overlay still being built for Program then no
    // longer lands on top of this one.
    SlotChoice(*channel, false, slot);
    set_overlay_slot(*channel, slot, false, slots[slot]);
  }
  return Json();
}

Result<CommandAnswer> clear_all(App& app, const CommandArgs& args) {
  clear_overlays(*get_channel(app, TRY(args.get<uint64_t>("ch"))));
  return Json();
}

// Play or pause a film or music that plays as an overlay on Program.
Result<CommandAnswer> play_overlay(App& app, const CommandArgs& args) {
  auto channel = get_channel(app, TRY(args.get<uint64_t>("ch")));
  const auto id = TRY(args.get<Uuid>("id"));
  const auto on = TRY(args.get<bool>("on"));
  change_overlays(*channel, id, [&](OverlayItem& item) { item.paused = !on; });
  return Json();
}

// A screen's overlays are switched one after the other, beside all other commands.
template <class Body>
auto in_turn(Body body) {
  // The work runs after this handler has returned, so it holds its own copy of the arguments. The
  // channel is read here only for the name.
  return [body](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const auto ch = TRY(args.get<uint64_t>("ch"));
    return Rest{[&app, args, body] { return body(app, args); }, fmt::format("overlays {}", ch)};
  };
}

}  // namespace

Result<> switch_overlay(OutputChannel& channel, uint64_t slot, bool preview, const CuePtr& cue, OverlaySwitch wanted) {
  const OverlaySlots slots = get_overlay_slots(channel, preview);
  // A slot number out of range counts as empty, so nothing is read past the end.
  const bool occupied = slot < slots.size() && slots[slot];
  const bool shown = occupied && cue && slots[slot]->cue_id == cue->id;
  // If the slot shows cue A, Toggle with A hides it and Toggle with B puts B there. Show with A
  // builds A anew.
  const bool show = cue && wanted != OverlaySwitch::Hide && !(wanted == OverlaySwitch::Toggle && shown);
  const std::string_view list = preview ? "Preview" : "Program";

  const SlotChoice choice(channel, preview, slot);
  std::optional<OverlayItem> content;
  if (show) {
    auto built = answer_in_time(take_limit, [&app = channel.app, cue] { return build_overlay_item(app, *cue); });
    // Asked before looking at the failure: a choice that was overruled reports neither a timeout
    // nor an unreadable file.
    if (!choice.stands()) return {};
    if (!built) return fail(cue->display_name, not_ready_in_time());
    content = TRY(std::move(*built));
    log_info("zuno", "Overlay {} ({}): {}", slot + 1, list, content->name);
  } else if (occupied) {
    log_message(LogLevel::Info, "zuno", trf("Overlay {} ({}) off", "Tắt overlay {} ({})", slot + 1, list));
  }
  // Empty content clears the slot. When building failed, the function has returned above and the
  // slot keeps what it showed.
  set_overlay_slot(channel, slot, preview, std::move(content));
  return {};
}

void clear_overlays(OutputChannel& channel) {
  for (size_t slot = 0; slot < OverlaySlots().size(); ++slot) {
    SlotChoice(channel, false, slot);
    set_overlay_slot(channel, slot, false, {});
  }
}

void add_overlay_commands(App& app) {
  const auto add = command_adder(app);
  add("overlay_toggle", in_turn(toggle_overlay));
  add("overlay_take", in_turn(take_overlays));
  add("overlay_clear", in_turn(clear_all));
  add("overlay_play", in_turn(play_overlay));
  add("overlay_fx_set", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    set_overlay_fx(app, TRY(args.get<std::vector<OverlayFx>>("fx")));
    return Json();
  });
}

}  // namespace zuno
