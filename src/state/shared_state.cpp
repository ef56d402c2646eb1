/*
 * Finds and replaces cues, and brings changes of show and settings to disk and to the console.
 * Callers change a record under its lock, release it and then call the matching save, which takes
 * the locks again. The queued writes copy the live record when they run, not when they are asked
 * for. The show event instead carries the copy made at the call.
 */
#include "state/shared_state.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/record.h"
#include "base/text.h"
#include "model/settings_file.h"
#include "model/show_file.h"
#include "state/data_dir.h"
#include "state/events.h"
#include "state/save_queue.h"
#include "state/saved_settings.h"
#include "state/show_files.h"

namespace zuno {

// The queued writes use `this`. They must run out here, while the members still exist.
SharedState::~SharedState() { finish_saving(); }

CuePtr SharedState::find_cue(const Uuid& id) {
  auto held = show.lock();
  auto found = std::ranges::find(held->cues, id, [](const CuePtr& cue) { return cue->id; });
  return found == held->cues.end() ? nullptr : *found;
}

std::vector<CuePtr> SharedState::cues() { return show.lock()->cues; }

bool SharedState::store_cue(CuePtr cue) {
  // Before the cue is visible to others, so that no page learns of a file it may not load yet.
  allow_cue_files(*cue);
  auto held = show.lock();
  auto found = std::ranges::find(held->cues, cue->id, [](const CuePtr& old) { return old->id; });
  if (found == held->cues.end()) return false;
  found->swap(cue);  // the old one goes after the lock
  return true;
}

static std::function<void(AppSettings&)>& completion() {
  static std::function<void(AppSettings&)> put_in = [](AppSettings&) {};
  return put_in;
}
// There is one place for this: a second call replaces the first function.
void complete_saved_settings(std::function<void(AppSettings&)> put_in) { completion() = std::move(put_in); }

void SharedState::save_settings() {
  // `told` lives in the queued function, so retries of one request log the failure once; a new
  // request may log again.
  save_in_background("settings.json", [this, told = false]() mutable {
    AppSettings copy = settings.copy();
    completion()(copy);
    auto saved = write_settings_file(copy, data_dir() / "settings.json");
    if (!saved && !std::exchange(told, true)) {
      log_error("zuno::state", "{}", trf("Saving settings failed: {}", "Lưu cài đặt lỗi: {}", saved.error().full()));
    }
    // False makes the queue try again; the pause below keeps a moving fader from causing more than
    // one write a second.
    return saved.has_value();
  }, std::chrono::seconds(1));
}

void SharedState::autosave_and_emit_show() {
  ShowFile copy;
  uint64_t number;
  {
    auto held = show.lock();
    copy = *held;
    // Taken under the same lock as the copy, so that numbers follow the order of the copies when
    // two threads save at once.
    number = next_state_number();
  }
  // Must precede the event below, which tells the pages of these files.
  allow_show_files(copy);
  save_in_background("autosave.zushow", [this, told = false]() mutable {
    const ShowFile newest = show.copy();
    auto saved = write_show_file(newest, data_dir() / "autosave.zushow", private_file);
    if (!saved && !std::exchange(told, true)) {
      log_error("zuno::state", "{}", trf("Autosave failed: {}", "Autosave lỗi: {}", saved.error().full()));
    }
    return saved.has_value();
  });

  emit_state("main", "show", number, show_event(copy, show_path.copy()));
  for (const auto& tell : on_show_changed) tell();
}

std::string show_event(const ShowFile& show, const std::optional<std::filesystem::path>& path) {
  // Joins ready texts and so spares building a Json value of the whole show. Without a path the
  // end reads "path":null,"dirty":false.
  std::string text = R"({"show":)" + record_to_text(show) + R"(,"path":)";
  if (path) {
    append_json_string(text, path->native());
  } else {
    text += "null";
  }
  return text + R"(,"dirty":false})";
}

}  // namespace zuno
