#pragma once

#include <functional>
#include <string>

#include "model/layers.h"
#include "output/channels.h"

namespace zuno {

// A cue's own picture as any page can draw it beside others; none for what needs a window or a session of its own. May
// wait for a network input.
Result<std::optional<RenderSpec>> find_picture_for_pages(App& app, const Cue& cue);

// The item that shows a cue as an overlay, or why it cannot be one. May wait for a network input.
Result<OverlayItem> build_overlay_item(App& app, const Cue& cue);
// The same for one layer of a picture.
Result<OverlayItem> layer_overlay_item(App& app, const ResolvedLayer& layer);

// Puts an item into a slot (0 to 7) of the Program or the Preview list; none empties it.
void set_overlay_slot(OutputChannel& channel, size_t slot, bool preview, std::optional<OverlayItem> item);
// Called, on the thread that switches, when a cue comes into the overlays of a channel's Program or leaves them. One that
// only changes its slot does neither. During set-up.
using OverlayChange = std::function<void(const OutputChannel& channel, std::optional<Uuid> left, std::optional<Uuid> came)>;
void on_overlay_change(OverlayChange listener);
// An edited cue shows as it is now in every slot that holds it, on all screens. New content comes when it is ready. May
// wait for a network input.
void renew_overlays(App& app, const Cue& cue);
// Changes the cue's items wherever they lie in the channel's slots, without loading them anew; false when nothing differs.
bool change_overlays(OutputChannel& channel, const Uuid& cue, const std::function<void(OverlayItem&)>& change);
// The volume of a film or of music, also where it is one layer of an item.
void set_overlay_volume(OutputChannel& channel, const Uuid& cue, uint8_t volume);
// Sends the overlay page its slots and their transitions.
void push_overlays(OutputChannel& channel);
// Stores the show's overlay transitions, slot by slot, and sends them to every channel.
void set_overlay_fx(App& app, std::vector<OverlayFx> fx);

// Starts the receiver of a network input and answers the address of its live picture; given during set-up.
using LiveInputStarter = std::function<Result<std::string>(const Cue& cue)>;
void set_live_input_starter(LiveInputStarter starter);

}  // namespace zuno
