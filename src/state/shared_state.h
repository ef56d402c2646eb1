#pragma once

#include <cstdint>
#include <filesystem>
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

// The show, the settings and what belongs to them, each behind its own lock; shared by every thread and kept
// until the process ends. Change a thing under its lock, let go, then call the save that belongs to it. Read
// settings here at every use: the live record is the truth, copies go stale.
struct SharedState {
  Guarded<ShowFile> show;
  Guarded<std::optional<std::vector<RecoveryItem>>> recovery;
  Guarded<std::optional<std::filesystem::path>> show_path;
  Guarded<AppSettings> settings;

  // Null when the show has no such cue.
  CuePtr find_cue(const Uuid& id);
  // A picture of all cues at this moment.
  std::vector<CuePtr> cues();
  // Puts `cue` in the place of the one with its id; false when the show has none.
  bool replace_cue(CuePtr cue);

  // Writes settings.json from a copy. Saves are written one at a time, and an older copy never after a newer one.
  void save_settings();
  // Writes the autosave file and sends the event `show`, under the same rule.
  void autosave_and_emit_show();
};

}  // namespace zuno
