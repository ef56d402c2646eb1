#pragma once

#include <chrono>
#include <filesystem>
#include <string>
#include <vector>

#include "base/uuid.h"
#include "replay/clip_file.h"

namespace zuno {

struct App;

// The other views of a replay: while the buffer runs, each chosen input keeps its last seconds as it came, without being
// encoded anew. Any thread.

// An input of the show by its id. Those that were there already go on without a gap, the others end.
void keep_replay_angles(App& app, const std::vector<std::string>& inputs, std::chrono::seconds window);

// By how much Program shows network inputs later than they arrive, as its page says.
void note_live_delay(double seconds);

struct AngleState {
  std::string name;
  double seconds = 0;  // held in memory
};
std::vector<AngleState> replay_angles();

// One film of that time for each input that was there until its end. All begin at the same moment.
struct AngleClip {
  std::string name;
  ClipPtr file;
  Uuid input;
};
std::vector<AngleClip> write_camera_angle_clips(uint32_t event, std::chrono::steady_clock::time_point from,
                                                std::chrono::steady_clock::time_point to,
                                                const std::filesystem::path& folder);

}  // namespace zuno
