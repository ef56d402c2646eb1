/*
 * Brings back settings and show at the start and works out what to offer after a crash. Files that
 * do not read lead to a fallback and a log line, so each loader returns something usable. The show
 * has to be restored before the recovery offer, which looks up cue names in it. A separate check
 * reads from the environment which background tasks are turned off.
 */
#include "state/startup.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>
#include <system_error>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "model/cast_config.h"
#include "model/settings_file.h"
#include "model/show_file.h"
#include "state/data_dir.h"
#include "state/program_state.h"
#include "state/show_files.h"

namespace zuno {

namespace {

ShowFile read_autosave() {
  const std::filesystem::path path = data_dir() / "autosave.zushow";
  auto show = load_show_file(path);
  if (show) return std::move(*show);
  std::error_code ignored;
  // No file at all is not a failure: the show starts empty, without a warning and without trying
  // the backup.
  if (!std::filesystem::exists(path, ignored)) return new_empty_show();
  const std::string why = show.error().full();
  // The reason is that of the main file; the backup's own error is not logged.
  if (auto backup = load_show_file(bak_path(path))) {
    log_warn("zuno", "{}", trf("Autosave unreadable ({}) - restored the previous autosave",
                               "Tệp tự lưu không đọc được ({}) - đã khôi phục bản tự lưu trước đó", why));
    return std::move(*backup);
  }
  log_error("zuno", "{}", trf("Autosave unreadable ({}) - starting with an empty show",
                              "Tệp tự lưu không đọc được ({}) - bắt đầu với show trống", why));
  return new_empty_show();
}

}  // namespace

AppSettings load_settings() {
  const std::filesystem::path path = data_dir() / "settings.json";
  auto settings = load_settings_file(path);
  if (!settings) {
    std::error_code ignored;
    const bool exists = std::filesystem::exists(path, ignored);
    const std::string why = settings.error().full();
    // A missing file takes the defaults silently, an unreadable one with a warning.
    settings = default_app_settings();
    if (exists) {
      log_warn("zuno::state", "settings.json does not read ({}): starting with the default settings", why);
    }
  }
  // Loaded and default settings alike go through these steps, so callers get complete hotkeys and
  // a migrated cast record. The language is set from the result, for the messages that follow.
  complete_hotkeys(settings->hotkeys);
  migrate_cast_config(settings->cast);
  set_ui_language(language_from_code(settings->language));
  return std::move(*settings);
}

ShowFile restore_show() {
  ShowFile show = read_autosave();
  allow_show_files(show);  // the first pages open before the first save
  return show;
}

// Turns the saved channels into items for the console and logs them. An empty channel gives no
// item, but a cue that is gone from the show still gives one, without a name.
std::optional<std::vector<RecoveryItem>> recovery_offer(const ShowFile& show) {
  std::vector<RecoveryItem> items;
  std::string list;
  const std::vector<ProgramState> channels = load_program_state();
  for (size_t ch = 0; ch < channels.size(); ++ch) {
    if (!channels[ch].cue_id) continue;
    RecoveryItem item{.ch = ch, .cue_id = *channels[ch].cue_id, .cue_name = {}, .index = channels[ch].index};
    auto cue = std::ranges::find(show.cues, item.cue_id, [](const CuePtr& each) { return each->id; });
    std::string name = "None";
    if (cue != show.cues.end()) {
      item.cue_name = (*cue)->display_name;
      name = "Some(" + Json(*item.cue_name).dump() + ")";
    }
    // Channels count from 1 in the log but from 0 in the item. "News" at index 3 on the first
    // channel and a vanished cue on the second read (1, Some("News"), 3), (2, None, 1).
    list += fmt::format("{}({}, {}, {})", list.empty() ? "" : ", ", ch + 1, name, item.index);
    items.push_back(std::move(item));
  }
  log_warn("zuno", "{}", trf("The previous run ended abnormally. Program at that time: [{}]",
                             "Lần chạy trước kết thúc bất thường. Program lúc đó: [{}]", list));
  // The full list with its empty channels, since the place in it is the channel; `items` has lost
  // that.
  keep_lost_program(channels);
  // No value instead of an empty list, so that nothing is offered.
  if (items.empty()) return {};
  return items;
}

bool is_background_task_disabled(std::string_view name) {
  const char* value = std::getenv("ZUNO_NO_BG");
  if (!value) return false;
  std::string_view names = value;
  if (names == "all" || names == "1") return true;
  // Whole names are compared after trimming: "a, b" turns off a and b, but not ab.
  return std::ranges::any_of(names | std::views::split(','),
                             [&](auto part) { return trimmed(std::string_view(part.begin(), part.end())) == name; });
}

}  // namespace zuno
