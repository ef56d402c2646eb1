/*
 * Builds overlay items from cues, keeps them in the Program and Preview slots of a channel and
 * sends the Program slots to its overlay page. Edits of items already in a slot go through
 * change_each_overlay, which sends only when something differs. The channel's state is locked just
 * for the change itself and released before push_overlays, which takes that lock again. The input
 * starter and the listeners are kept without a lock, so they have to be set before overlays are
 * switched.
 */
#include "output/overlays.h"

#include <algorithm>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "engine/media_file.h"
#include "model/call_source.h"
#include "output/arrange.h"
#include "output/output_windows.h"
#include "output/status.h"
#include "platform/file_scope.h"
#include "state/app.h"
#include "state/events.h"

namespace zuno {

namespace {
using namespace std::chrono_literals;
// In milliseconds. set_overlay_fx cuts stored times to it, and leave_time applies it again to
// whatever the show holds.
constexpr uint32_t longest_fade = 3000;

LiveInputStarter& live_input_starter() {
  static LiveInputStarter starter;
  return starter;
}

std::vector<OverlayChange>& overlay_listeners() {
  static std::vector<OverlayChange> listeners;
  return listeners;
}

// Compares the cue of each slot's item only: a cue that is merely a layer inside an item does not
// count.
bool shows_cue(const OverlaySlots& slots, const Uuid& cue) {
  return std::ranges::any_of(slots, [&](const auto& item) { return item && item->cue_id == cue; });
}

Result<OverlayItem> single_item(App& app, const Cue& cue) {
  if ((cue.kind == SourceKind::Image || cue.kind == SourceKind::Video) && !is_file(cue.source)) {
    return fail(trf("File not found: {}", "Không tìm thấy tệp: {}", valid_utf8(cue.source)));
  }
  const std::string extension = lower_ascii(path_extension(cue.source));
  if (cue.kind == SourceKind::Image && (extension == "tif" || extension == "tiff")) {
    return fail(tr("TIFF images cannot be overlays - use PNG", "Ảnh TIFF không dùng làm overlay được - hãy dùng PNG"));
  }
  // A failure goes to the caller as it is, a picture becomes the item, and none falls through to
  // the refusals below.
  if (auto picture = TRY(find_picture_for_pages(app, cue))) return make_overlay_item(cue, *picture);
  if (parse_call_source(cue.source)) {
    return fail(tr("A guest cannot be an overlay - take the guest to another screen and add that one: + Add Input, Mix",
                   "Khách không làm lớp phủ được - hãy đưa khách lên màn khác rồi thêm màn đó: + Thêm input, Mix"));
  }
  return fail(tr("Only images, videos and web pages can be overlays (Canva, PDF and PowerPoint cannot)",
                 "Chỉ ảnh, video và trang web làm overlay được (Canva, PDF và PowerPoint thì không)"));
}

// A layer that cannot be an overlay is left out without an error and the others keep their order:
// of an image, a plain PDF and a video, two items remain. A caller that needs at least one must
// check for itself.
void append_layers(App& app, const std::vector<ResolvedLayer>& layers, std::vector<OverlayItem>& items) {
  for (const ResolvedLayer& layer : layers) {
    if (auto item = layer_overlay_item(app, layer)) items.push_back(std::move(*item));
  }
}

// False when nothing differs.
bool change_each_overlay(OutputChannel& channel, const std::function<void(OverlayItem&)>& change) {
  bool changed = false;
  {
    // The callback runs under this lock, so it must not ask for the channel's state itself.
    auto state = channel.state.lock();
    for (OverlaySlots* slots : {&state->program_overlays, &state->preview_overlays}) {
      for (auto& item : *slots) {
        if (!item) continue;
        // Compared as a whole, layers included, so a new volume inside subs counts as a change.
        const OverlayItem before = *item;
        change(*item);
        changed |= *item != before;
      }
    }
  }
  if (!changed) return false;
  push_overlays(channel);
  emit_output_status(channel);
  return true;
}

// How long the overlay window stays after an item was taken out: its transition, and some time for a title's own way
// out and to draw.
std::chrono::milliseconds leave_time(App& app, size_t slot) {
  auto show = app.shared->show.lock();
  // A slot beyond the list has the default fade of 300 ms, and 300 + 900 gives this 1200. A stored
  // 500 ms gives 1400; 5000 is cut to 3000 and gives 3900.
  if (slot >= show->overlay_fx.size()) return 1200ms;
  return std::chrono::milliseconds(std::min(show->overlay_fx[slot].ms, longest_fade)) + 900ms;
}
}  // namespace

void on_overlay_change(OverlayChange listener) { overlay_listeners().push_back(std::move(listener)); }

void set_live_input_starter(LiveInputStarter starter) { live_input_starter() = std::move(starter); }

Result<std::optional<RenderSpec>> find_picture_for_pages(App& app, const Cue& cue) {
  switch (cue.kind) {
    case SourceKind::Image: {
      const std::string picture = app.displayable_image(cue.source);
      if (picture.empty()) return fail(trf("The picture cannot be shown: {}", "Không hiện được ảnh: {}", cue.display_name));
      return describe_source(cue, path_for_pages(picture));
    }
    case SourceKind::Video: {
      const auto file = app.playable_file(cue.source);
      if (!file) return fail(cue.display_name, file.error());
      return describe_source(cue, path_for_pages(*file));
    }
    case SourceKind::Camera: return describe_source(cue, "");
    case SourceKind::Stream:
      if (!live_input_starter()) return fail("network inputs are not available");
      return describe_source(cue, TRY(live_input_starter()(cue)));
    case SourceKind::WebPage:
      if (parse_call_source(cue.source)) break;  // its picture exists once, and its key is for no page
      // An address with "canva." anywhere in it, in upper or lower case, ends as none, like the
      // kinds below.
      if (!lower_case(cue.source).contains("canva.")) return describe_source(cue, cue.source + page_version_mark(cue));
      break;
    case SourceKind::Pdf:
    case SourceKind::PowerPoint: break;
  }
  return std::nullopt;
}

Result<OverlayItem> layer_overlay_item(App& app, const ResolvedLayer& layer) {
  // build_overlay_item can come back here for the layers of a layer, so items can nest.
  OverlayItem item = TRY(build_overlay_item(app, *layer.cue));
  item.layout = layer.layout;
  return item;
}

Result<OverlayItem> build_overlay_item(App& app, const Cue& cue) {
  // The frame starts muted and at volume 0; only an input with a picture of its own gets the cue's
  // values, further down.
  OverlayItem item{cue.id, cue.display_name, "multi", "", false, true, std::nullopt, 0, {}};
  if (cue.layers && cue.source.empty()) {
    append_layers(app, resolve_multi_layers(app.shared->cues(), cue), item.subs);
    if (item.subs.empty()) {
      return fail(tr("This Multi View has no layer that can be an overlay", "Multi View này không có lớp nào làm overlay được"));
    }
    return item;
  }
  if (!has_input_layers(cue)) return single_item(app, cue);
  // The cue's own picture goes in first and so lies lowest. If it fails, the whole item fails,
  // unlike a layer above it, which is just left out.
  item.subs.push_back(TRY(single_item(app, cue)));
  append_layers(app, resolve_input_layers(app.shared->cues(), cue), item.subs);
  item.muted = cue.muted;
  item.volume = cue.volume;
  return item;
}

void set_overlay_slot(OutputChannel& channel, size_t slot, bool preview, std::optional<OverlayItem> item) {
  if (slot >= std::tuple_size_v<OverlaySlots>) return;
  auto slot_of = [&](ChannelState& state) -> auto& { return (preview ? state.preview_overlays : state.program_overlays)[slot]; };
  std::optional<OverlayItem> before = slot_of(*channel.state.lock());
  if (before == item) return;
  // Exchanging one item for another is no removal: only an emptied Program slot has to keep the
  // window for a transition.
  const bool removes = before && !item && !preview;
  if (item && !preview) {
    hurry_extra_windows(channel, "overlay");
    // This is only reported: the item is stored and pushed all the same.
    if (!has_compositing_manager()) {
      log_error("zuno::output", "{}",
                tr("The overlay cannot be shown: turn compositing on in the desktop's settings, or start picom",
                   "Không hiện được lớp phủ: hãy bật hiệu ứng tổng hợp trong cài đặt màn hình nền, hoặc chạy picom"));
    }
  }
  // Worked out before the state is locked, because leave_time locks the show; so the two locks are
  // not held together here.
  const auto hidden_at = std::chrono::steady_clock::now() + (removes ? leave_time(channel.app, slot) : 0ms);
  std::optional<Uuid> left, came;
  {
    auto state = channel.state.lock();
    // Old and new are compared over all slots, so a cue that stays in another one neither leaves
    // nor comes. With A in slots 0 and 2, emptying 0 reports nothing; emptying 2 afterwards
    // reports A as left. A Preview change leaves both lists equal.
    const OverlaySlots old = state->program_overlays;
    slot_of(*state) = std::move(item);
    const OverlaySlots& now = state->program_overlays;
    if (old[slot] && !shows_cue(now, old[slot]->cue_id)) left = old[slot]->cue_id;
    if (now[slot] && !shows_cue(old, now[slot]->cue_id)) came = now[slot]->cue_id;
    // Another slot may still need longer.
    if (removes) state->overlay_hide_deadline = std::max(state->overlay_hide_deadline.value_or(hidden_at), hidden_at);
  }
  // The page is sent Program slots only, so a Preview change needs no push and no new arrangement.
  if (!preview) {
    push_overlays(channel);
    arrange_output_windows(channel);
  }
  emit_output_status(channel);
  if (!left && !came) return;
  for (const OverlayChange& listener : overlay_listeners()) listener(channel, left, came);
}

void renew_overlays(App& app, const Cue& cue) {
  std::vector<ChannelPtr> channels = list_all_channels(app);
  // Screens without the cue are dropped first, so that a cue shown nowhere is not built, which
  // could mean a wait for a network input.
  std::erase_if(channels, [&](const ChannelPtr& channel) {
    return !shows_cue(get_overlay_slots(*channel, false), cue.id) && !shows_cue(get_overlay_slots(*channel, true), cue.id);
  });
  if (channels.empty()) return;
  const auto item = build_overlay_item(app, cue);
  // What is shown stays when the new item cannot be built.
  if (!item) return;
  for (const ChannelPtr& channel : channels) {
    // Looks for the cue again under the lock, because the slots may have changed during the build.
    change_overlays(*channel, cue.id, [&](OverlayItem& shown) {
      // The pause belongs to the shown item, not to the cue, so it must outlive the exchange.
      const bool paused = shown.paused;
      shown = *item;
      shown.paused = paused;
    });
  }
}

bool change_overlays(OutputChannel& channel, const Uuid& cue, const std::function<void(OverlayItem&)>& change) {
  return change_each_overlay(channel, [&](OverlayItem& item) {
    if (item.cue_id == cue) change(item);
  });
}

void set_overlay_volume(OutputChannel& channel, const Uuid& cue, uint8_t volume) {
  change_each_overlay(channel, [&](OverlayItem& item) {
    if (item.cue_id == cue) item.volume = volume;
    for (OverlayItem& layer : item.subs) {
      if (layer.cue_id == cue) layer.volume = volume;
    }
  });
}

void push_overlays(OutputChannel& channel) {
  OutputStatus::Slots slots;
  uint64_t number = 0, fx_number = 0;
  {
    auto state = channel.state.lock();
    // Taken under the same lock as the copy, so that the number belongs to this very state even
    // when two threads push at once.
    number = next_state_number();
    for (size_t i = 0; i < state->program_overlays.size(); ++i) {
      // One bit for each slot, the lowest for slot 0: a value of 5 hides slots 0 and 2. A hidden
      // item is sent as empty but stays in the state.
      bool hidden = state->settings.hide_overlays >> i & 1;
      slots.push_back(hidden ? std::nullopt : state->program_overlays[i]);
    }
  }
  std::vector<OverlayFx> fx;
  {
    auto show = channel.app.shared->show.lock();
    fx_number = next_state_number();
    fx = show->overlay_fx;
  }
  fx.resize(slots.size());  // what is missing is a fade of 300 ms
  const std::string window = window_label("overlay", channel);
  // The transitions go out before the slots that are to use them.
  emit_state(window, "overlay-fx", fx_number, record_to_text(fx));
  emit_state(window, "overlays", number, record_to_text(slots));
}

void set_overlay_fx(App& app, std::vector<OverlayFx> fx) {
  // A longer list is cut to the eight slots; a shorter one is stored as it is, and push_overlays
  // fills it up.
  if (fx.size() > std::tuple_size_v<OverlaySlots>) fx.resize(std::tuple_size_v<OverlaySlots>);
  for (OverlayFx& each : fx) {
    constexpr std::string_view kinds[] = {"cut", "fade", "zoom", "wipe", "slide", "slideup"};
    if (std::ranges::find(kinds, each.kind) == std::end(kinds)) each.kind = "fade";
    each.ms = std::min(each.ms, longest_fade);
  }
  // The lock ends with this statement; push_overlays takes it again below.
  app.shared->show.lock()->overlay_fx = std::move(fx);
  app.shared->autosave_and_emit_show();
  for (const ChannelPtr& channel : list_channels(app)) push_overlays(*channel);
}

}  // namespace zuno
