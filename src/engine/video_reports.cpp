#include "engine/video_reports.h"

#include <map>

#include "base/guarded.h"
#include "base/record_table.h"

namespace zuno {
namespace {

Guarded<std::map<std::string, VideoReport>>& reports() {
  static auto* table = new Guarded<std::map<std::string, VideoReport>>;  // pages may report until the very end
  return *table;
}

}  // namespace

double VideoReport::position_now() const {
  if (!playing) return position;
  std::chrono::duration<double> since = std::chrono::steady_clock::now() - arrived;
  return position + since.count() * rate;
}

void store_video_report(const std::string& key, VideoReport report) {
  reports().lock()->insert_or_assign(key, std::move(report));
}

std::optional<VideoReport> find_video_report(const std::string& key) {
  auto table = reports().lock();
  auto found = table->find(key);
  if (found == table->end()) return {};
  return found->second;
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
  if (!report || !(report->duration > 0)) return {};
  double position = report->position_now();
  return VideoTime{position < report->duration ? position : report->duration, report->duration, report->playing};
}

}  // namespace zuno
