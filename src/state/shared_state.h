#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "model/settings.h"
#include "model/show.h"

namespace zuno {

// What was on a channel's Program when the previous run ended abnormally.
struct RecoveryItem {
  uint64_t ch = 0;
  Uuid cue_id;
  std::optional<std::string> cue_name;
  uint32_t index = 1;
};
const JsonShape& json_shape(const RecoveryItem*);

// The show, the settings and what belongs to them, each behind its own lock; shared by every thread and kept
// until the process ends. Change a thing under its lock, let go, then call the save that belongs to it. Read
// settings here at every use: the live record is the truth, copies go stale.
struct SharedState {
  SharedState() = default;
  ~SharedState();

  Guarded<ShowFile> show;
  Guarded<std::optional<std::vector<RecoveryItem>>> recovery;
  Guarded<std::optional<std::filesystem::path>> show_path;
  Guarded<AppSettings> settings;

  // Null when the show has no such cue.
  CuePtr find_cue(const Uuid& id);
  // A picture of all cues at this moment.
  std::vector<CuePtr> cues();
  // Puts `cue` in the place of the one with its id; false when the show has none. Tells nobody: output/change_input.h does.
  bool store_cue(CuePtr cue);

  // After a change of the settings, with no lock held: has settings.json written (state/save_queue.h).
  void save_settings();
  // After a change of the show, with no lock held: lets the pages load its files, has the autosave file written
  // and sends the event `show` to the console.
  void autosave_and_emit_show();
  // Who else wants to know. Called there, on whichever thread made the change, so they must not wait; entered during
  // set-up.
  std::vector<std::function<void()>> on_show_changed;
};

// The payload of the event `show`.
std::string show_event(const ShowFile& show, const std::optional<std::filesystem::path>& path);

}  // namespace zuno
