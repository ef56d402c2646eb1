#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/uuid.h"
#include "state/app.h"

namespace zuno {

// Titles are changed here, by whoever asks: keys, phones, triggers, tables, chat. A change is on air, in the show and in
// its file when the call returns, whatever the console is doing; an error says why nothing has changed. Never the UI
// thread.

// `change` is one of the script's (ui/shared/title-changes.js), `given` what it takes.
Result<> change_title(App& app, const Uuid& id, std::string_view change, const Json& given);

// A title as it was edited in a copy, which may be older than a score that has changed since: of a title in the show only
// the `keys` named are taken over, and one that the copy lacks goes. Without keys the copy is the title, a new one when
// the show has none with that id. Without a name it is called after its texts.
Result<Uuid> save_edited_title(App& app, std::optional<Uuid> id, std::string_view name, const Json& copy,
                               const std::optional<std::vector<std::string>>& keys);

// The computer's clock was set: the titles' own clocks that run go on as if nothing had happened.
void keep_clocks_running(App& app, std::chrono::milliseconds moved);

// Draws what has no page yet, now and whenever a show is opened.
void start_drawing_titles(App& app);

}  // namespace zuno
