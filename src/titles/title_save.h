#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/uuid.h"
#include "state/app.h"

namespace zuno {

// Pages are written one after the other: an older one never replaces a newer one. Commands that save titles do it in
// this queue.
inline constexpr std::string_view title_queue = "titles";

// A title as the console designed it: its configuration, and the page made from it.
struct TitleDraft {
  std::optional<Uuid> id;  // none: a new title
  std::string name;
  Json title;
  std::string page;
  Json live;  // the new texts and clock when nothing else has changed, so that shown pages change in place; else null
  bool only_known = false;  // a title that has left the show meanwhile doesn't come back
};
// Writes the page, puts the title into the show and brings up to date whatever shows it. When the page cannot be
// written, nothing has changed. Any thread; saves of one title one after the other.
Result<Uuid> save_title(App& app, TitleDraft draft);

// Writes the pages of titles that are in the show already, which has just been opened: they are files of this machine.
// What is on air stays as it is.
struct TitlePage {
  Uuid id;
  std::string page;
};
Result<> write_title_pages(App& app, std::vector<TitlePage> pages);
// What has no page can't be taken.
void remove_title_page(const Uuid& id);

// Sends texts, a clock, or a storyboard's name as `__anim` to every page that shows the title. Nothing is saved.
void send_to_shown_title(App& app, const Cue& cue, const Json& values);
// Plays a storyboard of a title ("TransitionIn").
Result<> begin_title_animation(App& app, const Cue& cue, std::string_view storyboard);

// A picture file as the text that a title holds: PNG, JPG, WEBP, GIF or SVG of at most 3 MiB.
Result<std::string> read_title_image(const std::string& path);
// A still copy of such a picture for a frame of that width; the picture itself when there is nothing to gain.
std::string small_title_picture(std::string picture, uint32_t width);

}  // namespace zuno
