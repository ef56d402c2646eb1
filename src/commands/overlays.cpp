#include "base/log.h"
#include "base/text.h"
#include "commands/commands.h"
#include "commands/cue_edit.h"
#include "output/channels.h"
#include "output/overlays.h"

// The console's handles on the eight overlay slots of Program and of Preview.

namespace zuno {

namespace {

Result<CommandAnswer> toggle_overlay(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto slot = TRY(args.get<uint64_t>("slot"));
  const auto preview = TRY(args.get<bool>("preview"));
  const auto id = TRY(args.get<std::optional<Uuid>>("cueId"));

  auto channel = get_channel(app, ch);
  const OverlaySlots slots = get_overlay_slots(*channel, preview);
  const bool occupied = slot < slots.size() && slots[slot];
  const std::string_view list = preview ? "Preview" : "Program";

  // A second press on the button of a shown overlay takes it off.
  std::optional<OverlayItem> content;
  if (id && !(occupied && slots[slot]->cue_id == *id)) {
    CuePtr cue = app.shared->find_cue(*id);
    if (!cue) return std::unexpected(cue_not_found());
    content = TRY(build_overlay_item(app, *cue));
    log_info("zuno", "Overlay {} ({}): {}", slot + 1, list, content->name);
  } else if (occupied) {
    log_message(LogLevel::Info, "zuno", trf("Overlay {} ({}) off", "Tắt overlay {} ({})", slot + 1, list));
  }
  set_overlay_slot(*channel, slot, preview, std::move(content));
  return Json();
}

Result<CommandAnswer> take_overlays(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto only = TRY(args.get<std::optional<uint64_t>>("slot"));
  auto channel = get_channel(app, ch);
  const OverlaySlots slots = get_overlay_slots(*channel, true);
  for (uint64_t slot = 0; slot < slots.size(); ++slot) {
    if (slots[slot] && (!only || *only == slot)) set_overlay_slot(*channel, slot, false, slots[slot]);
  }
  return Json();
}

}  // namespace

void add_overlay_commands(App& app) {
  const auto add = command_adder(app);
  add("overlay_toggle", toggle_overlay);
  add("overlay_take", take_overlays);
  add("overlay_clear", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    auto channel = get_channel(app, TRY(args.get<uint64_t>("ch")));
    for (size_t slot = 0; slot < OverlaySlots().size(); ++slot) set_overlay_slot(*channel, slot, false, {});
    return Json();
  });
  add("overlay_fx_set", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    set_overlay_fx(app, TRY(args.get<std::vector<OverlayFx>>("fx")));
    return Json();
  });
}

}  // namespace zuno
