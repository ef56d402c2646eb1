#pragma once

#include <functional>
#include <string>

#include "output/channels.h"

namespace zuno {

// The item that shows a cue as an overlay, or why it cannot be one.
Result<OverlayItem> build_overlay_item(App& app, const Cue& cue);
// Puts an item into a slot (0 to 7) of the Program or the Preview list; none empties it.
void set_overlay_slot(OutputChannel& channel, size_t slot, bool preview, std::optional<OverlayItem> item);
// Sends the overlay page its slots and their transitions.
void push_overlays(OutputChannel& channel);
// Stores the show's overlay transitions, slot by slot, and sends them to every channel.
void set_overlay_fx(App& app, std::vector<OverlayFx> fx);

// Compact text with the keys in declared order, and the value form.
void serialize_overlay_item(const OverlayItem& item, std::string& out);
Json serialize_overlay_item_to_value(const OverlayItem& item);

// Starts the receiver of a network input and answers the address of its live picture; given during set-up.
using LiveInputStarter = std::function<Result<std::string>(const Cue& cue)>;
void set_live_input_starter(LiveInputStarter starter);
// Whether the operator draws on the active channel; given during set-up.
void set_ink_test(std::function<bool()> is_ink_active);

}  // namespace zuno
