/*
 * Takes the reports that pages send about their videos through the command `video_stats`. Each one
 * is stored for the engine, which is then woken; those of a window's main video also go to keep(),
 * which compares them with the earlier ones under the same label and answers with lines for the
 * log. find_fault() and find_stutter() only judge, while keep() remembers what has been said, so
 * that the operator is not told the same thing every second.
 */
#include "engine/video_stats.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <vector>

#include "base/guarded.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/percent.h"
#include "base/record_table.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "engine/media_file.h"
#include "engine/requests.h"
#include "engine/video_reports.h"
#include "state/app.h"

namespace zuno {

// The keys must match what the script in the page sends.
const JsonShape& json_shape(const VideoStats*) {
  static const RecordTable<VideoStats> table("VideoStats", {
      required<&VideoStats::playing>("playing"),
      field<&VideoStats::rate>("rate"),
      required<&VideoStats::time>("time"),
      required<&VideoStats::duration>("duration"),
      required<&VideoStats::width>("width"),
      required<&VideoStats::height>("height"),
      required<&VideoStats::total>("total"),
      required<&VideoStats::dropped>("dropped"),
      required<&VideoStats::presented>("presented"),
      required<&VideoStats::max_gap_ms>("maxGapMs"),
      field<&VideoStats::first_frame_ms>("firstFrameMs"),
      field<&VideoStats::error>("error"),
      required<&VideoStats::src>("src"),
      field<&VideoStats::raf>("raf"),
      field<&VideoStats::muted>("muted"),
      field<&VideoStats::volume>("volume"),
      field<&VideoStats::looped>("looped"),
      field<&VideoStats::above>("above"),
      field<&VideoStats::between>("between"),
      field<&VideoStats::run>("run"),
  });
  return table;
}

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::string_view target = "zuno::ipc";
// At about one report a second this is some ten minutes.
constexpr size_t history_limit = 600;
constexpr auto stutter_pause = 10s;

struct LogLine {
  LogLevel level;
  std::string text;
};

// Never destroyed, so a thread that still reports during exit finds the table whole.
Guarded<std::map<std::string, VideoStatsEntry>>& entries() {
  static auto* table = new Guarded<std::map<std::string, VideoStatsEntry>>;
  return *table;
}

// The codes are those of a web page's MediaError, where 1 means aborted; an unknown code gets that
// text too.
std::string_view fault_of(uint32_t code) {
  switch (code) {
    case 2: return tr("file read error", "lỗi đọc tệp");
    case 3: return tr("decode error (corrupt file or unusual codec)", "lỗi giải mã (tệp hỏng hoặc codec lạ)");
    case 4:
      return tr("unsupported format/codec (prefer MP4 H.264)", "định dạng/codec không được hỗ trợ (nên dùng MP4 H.264)");
    default: return tr("aborted", "bị hủy");
  }
}

// The page says it plays, yet it has shown no frame and its clock has not left zero.
bool stands_still(const VideoStats& stats) { return stats.playing && stats.presented == 0 && stats.time < 0.01; }

// What keeps the audience from seeing this video, if anything does.
std::optional<std::string> find_fault(const std::string& name, const VideoStatsEntry& entry, const VideoStats& stats) {
  // The page's own error goes first, as it names the cause; the two cases below are inferred from
  // the numbers.
  if (stats.error) {
    return trf("Video on {} cannot play: {}", "Video trên {} không phát được: {}", name, fault_of(*stats.error));
  }
  // A film has a width once its header is read, so zero after more than a second of playing means
  // there is no picture. Sound files have none by nature.
  if (stats.width == 0 && stats.time > 1 && stats.duration > 0 && !is_sound_file(stats.src)) {
    return trf(
        "Video on {} has no picture (sound only): its video codec is not supported by the player - Zuno converts it to "
        "H.264 in the background, the cue list shows the progress",
        "Video trên {} không có hình (chỉ có tiếng): codec hình trình phát không hỗ trợ - Zuno đang chuyển sang H.264 ở "
        "nền, danh sách cue hiện tiến độ",
        name);
  }
  const auto& history = entry.history;
  // keep() adds the current report to the history only after this call, so it takes four in a row:
  // this one and the last three. One alone may just be a film that is starting. The size check
  // keeps end() - 3 inside the history.
  if (stands_still(stats) && history.size() >= 3 && std::all_of(history.end() - 3, history.end(), stands_still)) {
    return trf(
        "Video on {} is frozen at 0:00 ({}x{}): the GPU cannot decode it - Zuno converts it to H.264 in the "
        "background, the cue list shows the progress",
        "Video trên {} đứng hình ở 0:00 ({}x{}): GPU không giải mã được - Zuno đang chuyển sang H.264 ở nền, danh sách "
        "cue hiện tiến độ",
        name, stats.width, stats.height);
  }
  return {};
}

std::optional<std::string> find_stutter(const std::string& name, const VideoStats& before, const VideoStats& stats) {
  // The counts are unsigned: if the page begins to count anew, a plain difference would wrap to a
  // huge number, so a smaller count gives 0.
  uint64_t dropped = stats.dropped > before.dropped ? stats.dropped - before.dropped : 0;
  // Up to a tenth of the shown frames may be lost, and never fewer than 3 are allowed. With 60
  // shown, 7 lost are a stutter and 6 are not; with 25 shown the tenth is 2, so it takes 4.
  uint32_t tenth = stats.presented / 10;
  if (!before.playing || !stats.playing || dropped <= (tenth < 4 ? 3 : tenth)) return {};
  return trf(
      "Video stutter on {}: dropping {} frames/s ({}x{}, showing {} frames/s) — the machine cannot decode fast enough, "
      "use a lower resolution/bitrate video",
      "Video giật trên {}: rơi {} khung/giây ({}x{}, hiện {} khung/giây) — máy không giải mã kịp, nên dùng video độ phân "
      "giải/bitrate thấp hơn",
      name, dropped, stats.width, stats.height, stats.presented);
}

// Keeps the report; answers what the operator should read.
std::vector<LogLine> keep(const std::string& label, const std::string& name, VideoStats stats) {
  // The lines are returned and not logged here, so that the lock on the table is free again before
  // any logging.
  std::vector<LogLine> lines;
  auto table = entries().lock();
  VideoStatsEntry& entry = (*table)[label];
  // A reference to the stored report, not a copy: it shows the previous one only until entry.last
  // is overwritten at the end.
  const VideoStats& before = entry.last;
  // Another file in the same window starts afresh, so its faults are told even if the last file
  // had some, and old reports do not count towards a frozen picture.
  if (stats.src != before.src) {
    entry.history.clear();
    entry.stutter_logged.reset();
    entry.fault_logged = false;
    entry.announced = false;
  }
  if (!entry.announced && stats.duration > 0) {  // a page's first words come before it knows the file
    entry.announced = true;
    std::string first_frame = stats.first_frame_ms ? fmt::to_string(*stats.first_frame_ms) : "None";
    lines.push_back({LogLevel::Info, trf("Video on {}: {}x{}, {:.1f} s, first frame after {} ms",
                                         "Video trên {}: {}x{}, {:.1f} s, lên hình sau {} ms", name, stats.width,
                                         stats.height, stats.duration, first_frame)});
  }
  // One fault for each file: once it is told, the search is skipped until the source changes.
  if (auto fault = entry.fault_logged ? std::nullopt : find_fault(name, entry, stats)) {
    entry.fault_logged = true;
    lines.push_back({LogLevel::Error, std::move(*fault)});
  }
  auto now = Clock::now();
  // The first stutter is told at once, then there is a pause of 10 s: of stutters at seconds 0, 4
  // and 11, those at 0 and 11 are logged.
  if (auto stutter = find_stutter(name, before, stats);
      stutter && (!entry.stutter_logged || now - *entry.stutter_logged >= stutter_pause)) {
    entry.stutter_logged = now;
    lines.push_back({LogLevel::Warn, std::move(*stutter)});
  }
  // After the checks, which need the history without this report. It is copied here first because
  // the line for entry.last moves it away.
  entry.history.push_back(stats);
  if (entry.history.size() > history_limit) entry.history.pop_front();
  entry.last = std::move(stats);
  return lines;
}

// "program-3" gives 3; another kind of window, or a rest that is no number, gives none.
std::optional<ScreenId> program_window(std::string_view label) {
  constexpr std::string_view kind = "program-";
  if (!label.starts_with(kind)) return {};
  const auto number = read_unsigned(label.substr(kind.size()), UINT64_MAX);
  return number ? std::optional(ScreenId{*number}) : std::nullopt;
}

}  // namespace

void take_video_stats(EngineHandle& engine, const EngineServices& services, const std::string& label,
                      VideoStats stats) {
  // position_now() multiplies the time passed by the rate, so a NaN would spoil the position and a
  // zero would hold it still.
  bool usable_rate = std::isfinite(stats.rate) && stats.rate > 0;
  // The source is decoded because is_of_file() compares it with a plain path. Decoding can yield
  // bytes that are not UTF-8, hence valid_utf8() around it.
  VideoReport report{valid_utf8(percent_decoded(stats.src)), stats.duration, stats.time, stats.playing,
                     usable_rate ? stats.rate : 1};
  report.failed = stats.error.has_value();
  report.run = std::move(stats.run);
  // Stored before the poll, so that the woken engine finds this report already.
  store_video_report(label, report, !stats.above);
  engine.poll();
  // Further videos in the picture matter to the engine but not to the log: keep() has one entry
  // for each label, and two films taking turns in it would reset each other at every report.
  if (stats.above || stats.between) return;

  auto window = program_window(label);
  // Windows other than a Program, and screens without a name, go by their label in the log.
  std::string name = window ? services.screen_name(*window) : std::string();
  for (const LogLine& line : keep(label, name.empty() ? label : name, std::move(stats))) {
    log_message(line.level, target, line.text);
  }
}

// Returns a copy of the whole entry, history included, so the caller can read it without the lock.
std::optional<VideoStatsEntry> get_video_stats(const std::string& label) {
  auto table = entries().lock();
  auto found = table->find(label);
  if (found == table->end()) return {};
  return found->second;
}

// The handler shares ownership of the services but holds the App only by reference, so the App
// must outlive the command. The label is the sender of the call and not one of its arguments.
void add_video_stats_command(App& app, std::shared_ptr<const EngineServices> services) {
  app.commands.add("video_stats", Route::Worker, [&app, services](const CommandArgs& args) -> Result<CommandAnswer> {
    auto stats = TRY(args.get<VideoStats>("stats"));
    take_video_stats(*app.engine, *services, args.sender(), std::move(stats));
    return Json();
  });
}

}  // namespace zuno
