#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/uuid.h"
#include "state/app.h"
#include "titles/title_script.h"

namespace zuno {

// Commands that save titles do it in this queue: one that was sent later never lands before.
inline constexpr std::string_view title_queue = "titles";

// Writes the page, puts the title into the show (a new one without an id that is there) and brings up to date whatever
// shows it. When the page cannot be written, nothing has changed. Any thread; titles are saved one after the other.
Result<Uuid> save_title(App& app, std::optional<Uuid> id, DrawnTitle title);

// The same for a title of the show: `edit` draws it anew from its newest state, and nobody else changes any title
// meanwhile. Without a title in its answer all stays as it is. One that has left the show doesn't come back.
using TitleEdit = std::function<Result<DrawnTitle>(const Cue& newest)>;
Result<> edit_title(App& app, const Uuid& id, const TitleEdit& edit);

// Writes the pages of titles that have none yet, as the show has just been opened: they are files of this machine. What
// is on air stays as it is.
using TitlePageMaker = std::function<Result<std::string>(const Cue& title)>;
Result<> write_title_pages(App& app, const std::vector<CuePtr>& titles, const TitlePageMaker& make_page);
// What has no page can't be taken. One that has got a new page meanwhile keeps it.
void remove_title_page(App& app, const Uuid& id);

// Sends texts, a clock, or a storyboard's name as `__anim` to every page that shows the title. Nothing is saved.
void send_to_shown_title(App& app, const Cue& cue, const Json& values);
// Plays a storyboard of a title ("TransitionIn").
Result<> begin_title_animation(App& app, const Cue& cue, std::string_view storyboard);

// A picture file as the text that a title holds: PNG, JPG, WEBP, GIF or SVG of at most 3 MiB.
Result<std::string> read_title_image(const std::string& path);
// A still copy of such a picture for a frame of that width; the picture itself when there is nothing to gain.
std::string small_title_picture(std::string picture, uint32_t width);

}  // namespace zuno
