/*
 * Draws titles anew when their content changes and draws those that have no page. A change is
 * worked out on the newest title that edit_title hands over, not on the one looked up before, so
 * changes from several sides build on each other. Pages that are missing are looked for at the
 * start and at each change of the show, and a thread of its own keeps trying the sequences.
 */
#include "titles/title_change.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "titles/image_sequences.h"
#include "titles/title_save.h"

namespace zuno {

namespace {

// Reads the title without a check, so the caller must know that the cue has one.
bool is_sequence(const Cue& cue) { return (*cue.title)["template"] == Json("sequence"); }

// With keys "a" and "b" and a copy that holds only "a", "a" is replaced, "b" is erased and the
// rest of the title stays.
Json with_keys_of(Json title, const Json& copy, const std::vector<std::string>& keys) {
  for (const std::string& key : keys) {
    if (const Json* value = copy.find(key)) {
      title[key] = *value;
    } else if (Json::Object* object = title.as_object()) {
      object->erase(key);
    }
  }
  return title;
}

void draw_missing_pages(App& app, const std::vector<CuePtr>& missing) {
  std::vector<CuePtr> titles;
  std::ranges::copy_if(missing, std::back_inserter(titles), [](const CuePtr& cue) { return !is_sequence(*cue); });
  const auto draw = [](const Cue& cue) -> Result<std::string> {
    return TRY(draw_title(*cue.title, cue.display_name, {})).page;
  };
  const auto report = [](const Result<>& done) {
    if (!done) log_error("zuno::titles", "{}", trf("Titles could not be drawn: {}", "Không vẽ được title: {}", done.error().full()));
  };
  report(write_title_pages(app, titles, draw));
  // Fewer titles than cues means that sequences were left out above. They are not passed on, as
  // write_sequence_pages looks through the show itself.
  if (titles.size() != missing.size()) report(write_sequence_pages(app));
}

}  // namespace

Result<> change_title(App& app, const Uuid& id, std::string_view change, const Json& given) {
  const CuePtr cue = app.shared->find_cue(id);
  if (!cue || !cue->title || is_sequence(*cue)) {
    return fail(tr("SetText: that input is not a title", "SetText: input đó không phải title"));
  }
  return edit_title(app, id, [&](const Cue& newest) {
    return draw_changed_title(*newest.title, newest.display_name, change, given);
  });
}

Result<Uuid> save_edited_title(App& app, std::optional<Uuid> id, std::string_view name, const Json& copy,
                               const std::optional<std::vector<std::string>>& keys) {
  // No id, or a whole copy whose id the show lacks, is saved as a title of its own. With keys
  // there must be a title to merge into, so that case always goes through edit_title.
  if (!id || (!keys && !app.shared->find_cue(*id))) return save_title(app, id, TRY(draw_title(copy, name, {})));
  TRY(edit_title(app, *id, [&](const Cue& newest) {
    return draw_title(keys ? with_keys_of(*newest.title, copy, *keys) : copy, name, *newest.title);
  }));
  return *id;
}

void keep_clocks_running(App& app, std::chrono::milliseconds moved) {
  for (const CuePtr& cue : app.shared->cues()) {
    if (!cue->title || (*cue->title)["timer"]["running"] != Json(true)) continue;
    const auto done = change_title(app, cue->id, "moved", Json::Object{{"by", moved.count()}});
    if (!done) log_error("zuno::titles", "{}", done.error().full());
  }
}

void start_drawing_titles(App& app) {
  const auto look = [&app] {
    // Tried again when something about them has changed: a sequence's pictures may have been found.
    static auto& last = *new Guarded<std::string>;
    std::vector<CuePtr> missing;
    // Ids and health of all cues without a page. While this text stays the same nothing is drawn
    // again, so a title that fails is not retried at each change of the show.
    std::string state;
    for (const CuePtr& cue : app.shared->cues()) {
      if (!cue->title || cue->page_version) continue;
      missing.push_back(cue);
      state += fmt::format("{} {} ", cue->id.text(), static_cast<int>(cue->health));
    }
    // The new text is stored even when nothing is missing, so a title that loses its page later is
    // seen as new.
    if (std::exchange(*last.lock(), state) == state || missing.empty()) return;
    run_blocking([&app, missing] { draw_missing_pages(app, missing); });
  };
  // The listener serves later changes; the call after it serves the show that is open already.
  app.shared->on_show_changed.push_back(look);
  look();
  // The drive with the pictures of a sequence may come later than its show. Whatever else fails was reported above.
  start_detached("zuno-sequences", [&app] {
    for (; !app.exiting; std::this_thread::sleep_for(std::chrono::seconds(3))) {
      guarded("looking for pictures", [&app] { write_sequence_pages(app); });
    }
  });
}

}  // namespace zuno
