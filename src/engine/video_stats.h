#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/json.h"
#include "engine/services.h"

namespace zuno {

struct App;
class EngineHandle;

// What a page says about once a second of the video it plays.
struct VideoStats {
  bool playing = false;
  double rate = 1, time = 0, duration = 0;
  uint32_t width = 0, height = 0;
  uint64_t total = 0, dropped = 0;  // frames since the video began
  uint32_t presented = 0, max_gap_ms = 0;  // since the report before
  std::optional<uint32_t> first_frame_ms, error;
  std::string src;
  uint32_t raf = 0;
  bool muted = false;
  double volume = 0;
  bool looped = false;
  bool above = false;  // it lies over another video, which counts as the picture's own
  bool between = false;  // sent at once because the film has started or runs at another speed: its figures are no second's
  std::string run;       // see VideoReport
  bool operator==(const VideoStats&) const = default;
};
const JsonShape& json_shape(const VideoStats*);

struct VideoStatsEntry {
  VideoStats last;
  std::deque<VideoStats> history;  // of the present video, oldest first, ten minutes at most
  std::optional<std::chrono::steady_clock::time_point> stutter_logged;
  bool announced = false, fault_logged = false;
};

// Takes a report from the page in the window `label`: keeps it for the sessions, which know when a film has ended, and
// tells the operator of a video that cannot be seen. Any thread.
void take_video_stats(EngineHandle& engine, const EngineServices& services, const std::string& label, VideoStats stats);
// What that window reported; nothing when it never did.
std::optional<VideoStatsEntry> get_video_stats(const std::string& label);

void add_video_stats_command(App& app, std::shared_ptr<const EngineServices> services);

}  // namespace zuno
