/*
 * Keeps the latest word of the pages about their videos in one locked table, by window label, and
 * works out from it where a film is now. Storing and finding each take the lock for themselves,
 * and finding returns a copy, so callers hold nothing that another thread could change.
 */
#include "engine/video_reports.h"

#include <algorithm>
#include <map>
#include <vector>

#include "base/guarded.h"
#include "base/record_table.h"

namespace zuno {
namespace {

struct WindowReports {
  std::optional<VideoReport> lowest;
  std::vector<VideoReport> others;
};

Guarded<std::map<std::string, WindowReports>>& reports() {
  static auto* table = new Guarded<std::map<std::string, WindowReports>>;  // pages may report until the very end
  return *table;
}

}  // namespace

double VideoReport::position_now() const {
  if (!playing) return position;
  // At rate 1.5, a report of second 10 that came 2 s ago gives 13. The result may pass the end of
  // the film; get_video_time() caps it.
  std::chrono::duration<double> since = std::chrono::steady_clock::now() - arrived;
  return position + since.count() * rate;
}

void store_video_report(const std::string& key, VideoReport report, bool lowest) {
  constexpr std::chrono::seconds lifetime(3);  // a page reports about once a second
  auto table = reports().lock();
  WindowReports& window = (*table)[key];
  // Drops the earlier report of the same film and run, and those over 3 s older than the new one.
  // Old ones go only when another report for this window arrives, and `lowest` does not age at
  // all.
  std::erase_if(window.others, [&](const VideoReport& other) {
    return (other.source == report.source && other.run == report.run) || report.arrived - other.arrived > lifetime;
  });
  if (lowest) {
    window.lowest = std::move(report);
  } else {
    window.others.push_back(std::move(report));
  }
}

std::optional<VideoReport> find_video_report(const std::string& key) {
  auto table = reports().lock();
  auto found = table->find(key);
  return found == table->end() ? std::nullopt : found->second.lowest;
}

std::optional<VideoReport> find_video_report(const std::string& key, std::string_view path, std::string_view run) {
  auto table = reports().lock();
  auto found = table->find(key);
  if (found == table->end()) return {};
  const auto& [lowest, others] = found->second;
  const auto fits = [&](const VideoReport& report) {
    // A run is compared only if both sides name one; an empty one on either side fits.
    return report.is_of_file(path) && (run.empty() || report.run.empty() || report.run == run);
  };
  if (lowest && fits(*lowest)) return lowest;
  auto other = std::ranges::find_if(others, fits);
  return other == others.end() ? std::nullopt : std::optional(*other);
}

const JsonShape& json_shape(const VideoTime*) {
  static const RecordTable<VideoTime> table("VideoTime", {
      field<&VideoTime::position>("pos"),
      field<&VideoTime::duration>("dur"),
      field<&VideoTime::playing>("playing"),
  });
  return table;
}

std::optional<VideoTime> get_video_time(const std::string& key) {
  auto report = find_video_report(key);
  // Written as a negation so that a NaN duration is refused too.
  if (!report || !(report->duration > 0)) return {};
  double position = report->position_now();
  return VideoTime{position < report->duration ? position : report->duration, report->duration, report->playing};
}

}  // namespace zuno
