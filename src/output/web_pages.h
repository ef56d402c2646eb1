#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "output/channels.h"

namespace zuno {

// Web pages of a channel, on Program and in Preview. The channel's state says which page belongs in which window;
// the placing thread loads, mutes and shows them.

// Preview shows this view: its web window the page of a `browser` view, nothing for any other. The Program page is
// told, so that it can load ahead what will be taken.
void set_preview_web_page(OutputChannel& channel, const RenderSpec& render);
// Whether its window has the page that Preview shows. A page that was taken is not loaded once more for Preview until the
// operator asks for it; load_preview_page does that, and answers false when there is nothing to load.
bool has_preview_page(const ChannelState& state);
bool load_preview_page(OutputChannel& channel);
// Tells the Program page again what is in Preview.
void resend_preview_render(OutputChannel& channel);
// The design in that window has been prepared and may be shown.
void mark_web_page_ready(App& app, std::string_view label);
void tell_that_page_is_late();
// Applies the Program cue's volume and mute to the Program web window.
void set_web_page_volume(OutputChannel& channel);
// A page has loaded, or failed to; the window events pass it on from the UI thread.
void web_page_loaded(App& app, std::string_view label, bool ok = true);

// "back", "forward" or "reload".
Result<> navigate_web_page(OutputChannel& channel, bool preview, std::string_view action);
// Steps the design on Program one page.
Result<> step_canva_page(OutputChannel& channel, bool forward);
Result<> send_arrow_key(std::string_view label, bool forward);

// New texts for a title, wherever the channel holds its page: on air, in Preview, hidden for its next turn, or still
// loading. The address is the one that its view has.
void update_title_page(OutputChannel& channel, std::string_view address, const Json& values);
// The same for a title that is shown as an overlay; `src` is its item's.
void send_title_values(OutputChannel& channel, std::string_view src, const Json& values);

// Counts the pages a web window has held. Work that belongs to one page remembers the number and stops when it
// has changed. With `bump` a new page begins.
uint64_t web_page_generation(std::string_view label, bool bump);

// Designs are prepared before they are shown: who does it is told the window and its page's generation, and calls
// mark_web_page_ready at the end. Without one they are pages like any other.
using DesignPreparation = std::function<void(App& app, const std::string& label, uint64_t generation)>;
void set_design_preparation(DesignPreparation preparation);  // during set-up
bool is_canva_design(std::string_view address);

// Why an address cannot be shown.
Result<> check_web_address(std::string_view address);

// A page on air that has not loaded by then is shown as far as it has come.
constexpr std::chrono::seconds longest_page_load(4);

// For the placing thread: brings both windows in line with the channel's state; makes the one over the Preview tile
// (0: none) show the page as it will look on air; and, once they stand, finds out when the page on air has been drawn.
void update_web_windows(OutputChannel& channel);
void zoom_web_windows(OutputChannel& channel, int32_t preview_width);
void watch_web_page_appear(OutputChannel& channel);

}  // namespace zuno
