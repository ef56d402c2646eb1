#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace zuno {

// What the pages last said about the videos they play, by the label of their window ("program-3"). A page reports
// about once a second; in between the position is worked out. Any thread.
struct VideoReport {
  std::string source;  // the address, percent-decoded; it ends with the file's path
  double duration = 0, position = 0;
  bool playing = false;
  double rate = 1;
  std::chrono::steady_clock::time_point arrived = std::chrono::steady_clock::now();
  bool failed = false;  // the page cannot play it
  std::string run;      // which start or jump of the film it speaks of; empty when the page does not say

  double position_now() const;
  bool is_of_file(std::string_view path) const { return !path.empty() && source.ends_with(path); }
};

// `lowest`: of several videos in a picture the one that counts as its own.
void store_video_report(const std::string& key, VideoReport report, bool lowest = true);
// Of the lowest video, or of the one that plays this file, wherever it lies.
std::optional<VideoReport> find_video_report(const std::string& key);
// It may play twice in one picture: with `run` only what is said of that one counts.
std::optional<VideoReport> find_video_report(const std::string& key, std::string_view path, std::string_view run = {});

struct VideoTime {
  double position = 0, duration = 0;
  bool playing = false;
};
const JsonShape& json_shape(const VideoTime*);  // pos, dur, playing
// None while no duration is known.
std::optional<VideoTime> get_video_time(const std::string& key);

}  // namespace zuno
