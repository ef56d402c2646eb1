#pragma once

#include <string>

namespace zuno {

// What is asked of a design's page while it is prepared for the audience. Each call waits for the page, at most 2 s; an
// empty answer means none. The design's site is in many languages and names nothing for us, so buttons are known by
// their words or by their place.

// Presses the page's own button for the presentation. "fs": the presentation is on. "key": the page needs a key of the
// user's first, or it may not fill the screen. "left": its site has not answered yet. Anything else: ask again.
std::string ask_design_to_present(const std::string& label);
// Buttons, bars and notices become invisible, and stay so for as long as the page lives. Does not wait.
void hide_design_controls(const std::string& label);
bool has_design_controls(const std::string& label);
// The page that its counter names, as it is written there.
std::string design_page_number(const std::string& label);
// The whole page in words, for who looks for a fault: a JSON object.
std::string describe_design_page(const std::string& label);

}  // namespace zuno
