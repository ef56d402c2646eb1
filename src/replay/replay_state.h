#pragma once

#include <array>
#include <chrono>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/guarded.h"
#include "base/json.h"
#include "model/cue.h"
#include "model/screen_id.h"
#include "replay/clip_file.h"

namespace zuno {

struct App;

inline constexpr std::string_view replay_target = "zuno::replay";  // of log lines

// A stretch of the show that was marked: films of it from one or several views, Program's first.
struct ReplayAngle {
  std::string name;
  ClipPtr clip;
  CuePtr input = {};  // as it was then; null for Program. The clip is what came from the camera, without its settings.
};
struct ReplayEvent {
  uint32_t id = 0;
  std::string name;
  double secs = 0;
  bool star = false;
  std::vector<ReplayAngle> angles;
  bool exported = false;  // it is in a film that was saved

  const ReplayAngle& angle_or_first(size_t angle) const { return angles[angle < angles.size() ? angle : 0]; }
};

// On which of the four replay inputs ("Replay", "Replay B" ...) events play.
enum class ReplayChannels { A, B, AB, C, D, All };

// What was on Program when a replay came, and where it stood.
struct LeftProgram {
  CuePtr cue;  // it may leave the show meanwhile
  uint32_t shown_item = 0;
  std::optional<uint32_t> item = {};  // to go to; none: it goes on by itself
  std::optional<double> position = {};
  std::vector<uint32_t> inner_place = {};  // the click on a slide
  bool toggled = false;  // stopped though it plays by itself, or the other way round
};

struct ReplayItem {
  uint32_t event = 0;
  size_t angle = 0;
};
struct ReplayQueue {
  std::deque<ReplayItem> items;  // not played yet
  double speed = 0.5;
  bool to_program = true, back = true;
};

// The clip on air whose end brings what follows: the next event, or what was there before.
struct ReplayOnAir {
  ClipPtr clip;
  std::chrono::steady_clock::time_point since;
  uint32_t next_id = 0;  // events from this one on were marked while it played
};

// Each screen plays its own replays and returns to what it showed itself.
struct ReplayScreen {
  std::optional<ReplayQueue> queue;
  std::optional<ReplayOnAir> on_air;
  bool back = false;  // after the clip on air
  std::optional<LeftProgram> left;
  uint64_t takes = 0;  // so far
};

struct ReplayExport {
  std::string path;
  bool running = true;
  double percent = 0;
  std::optional<double> secs;        // once it is done
  std::optional<std::string> error;  // once it has failed
};

// How an input looks and sounds, whatever it shows.
struct InputStyle {
  std::optional<InputLayout> layout;
  std::optional<AudioFx> audio_fx;
  uint8_t volume = 100;
  bool muted = false;
  bool operator==(const InputStyle&) const = default;
};

struct ReplayState {
  struct Mark {
    int64_t time = 0;  // of Program's pictures
    std::chrono::steady_clock::time_point moment;
  };
  struct Channel {
    std::optional<Uuid> cue;
    ClipPtr clip;  // what the cue shows
    // While that comes from a camera: what the cue has from there, and what it had before.
    std::optional<InputStyle> camera_style, own_style;
  };
  struct LeftClip {
    ClipPtr clip;
    std::chrono::steady_clock::time_point seen;
  };

  std::vector<ReplayEvent> events;  // oldest first
  uint32_t next_id = 1;
  std::optional<Mark> mark_in;
  ReplayChannels selection = ReplayChannels::A;
  std::array<Channel, 4> channels;
  std::vector<LeftClip> left_clips;  // that Preview may still hold, or come back to after a take
  std::map<ScreenId, ReplayScreen> screens;
  std::optional<ReplayExport> exported;

  // The newest without an id; null when there is none.
  const ReplayEvent* find_event(std::optional<uint32_t> id) const;
  bool is_replay_input(const Uuid& cue) const;
};
Guarded<ReplayState>& replay_state();

// What the console's dialog shows. Runs to its end on any thread, also without a page.
Json run_replay_get(App& app);
// Tells the console; after every change, with no lock held.
void emit_replay_state(App& app);

// Where the clips lie.
std::filesystem::path replay_folder();

}  // namespace zuno
