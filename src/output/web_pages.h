#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "output/channels.h"

namespace zuno {

// Web pages of a channel, on Program and in Preview.

// Loads the page of a `browser` view into the Preview window; any other view empties it.
void set_preview_web_page(OutputChannel& channel, const RenderSpec& render);
// Puts the Preview web window over the console's Preview tile, or hides it.
void place_preview_web_window(OutputChannel& channel);
// The page on Program has got ready to be shown.
void mark_program_page_ready(OutputChannel& channel);
// Applies the Program cue's volume and mute to the Program web window.
void set_web_page_volume(OutputChannel& channel);

// "back", "forward" or "reload".
Result<> navigate_web_page(OutputChannel& channel, bool preview, std::string_view action);
// Steps the design on Program one page.
Result<> step_canva_page(OutputChannel& channel, bool forward);
Result<> send_arrow_key(std::string_view label, bool forward);

// New texts for a title that is shown as a page, and for one that is shown as an overlay.
Result<> update_title_page(OutputChannel& channel, bool preview, const Json& values);
void send_title_values(OutputChannel& channel, std::string_view src, const Json& values);

// Counts the pages a web window has held. Work that belongs to one page remembers the number and stops when it
// has changed. With `bump` a new page begins.
uint64_t web_page_generation(std::string_view label, bool bump);

// Designs need preparing before they can be shown: who does it is told the window and its page's generation,
// and calls mark_program_page_ready, or sets preview_ready, at the end. Without one they count as ready at once.
using DesignPreparation = std::function<void(App& app, const std::string& label, uint64_t generation)>;
void set_design_preparation(DesignPreparation preparation);  // during set-up
bool is_canva_design(std::string_view address);

}  // namespace zuno
