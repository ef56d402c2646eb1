#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "state/commands.h"
#include "state/functions.h"
#include "state/shared_state.h"
#include "state/show_state.h"

namespace zuno {

class EngineHandle;    // engine/requests.h
class OutputChannels;  // output/channels.h
class CastEngine;      // cast/cast_engine.h
class AudioMixer;      // audio/audio_mixer.h

// A Program page has put a new image on its screen.
struct ShownFrame {
  std::string window, key;
  std::chrono::steady_clock::time_point time;
};

// The program as its features see it. Made once at start-up and never destroyed; set-up fills the members in
// before any command runs, and they do not change afterwards.
struct App {
  std::shared_ptr<SharedState> shared = std::make_shared<SharedState>();
  std::shared_ptr<EngineHandle> engine;
  std::shared_ptr<OutputChannels> outputs;
  std::shared_ptr<CastEngine> cast;      // recordings, streams and sends
  std::shared_ptr<CastEngine> mix_cast;  // screens that come back as inputs, for as long as the program runs
  std::shared_ptr<AudioMixer> audio;
  CommandTable commands;
  FunctionTable functions;
  // Whether the playlist and the recording of single inputs run. An empty one means no.
  std::function<bool()> playlist_runs, iso_recording_runs;
  // The show as remote controls, lamps and key pictures see it, with the screen that the operator works on.
  std::function<ShowState(Freshness freshness)> show_state = [](Freshness) { return ShowState(); };
  // On any screen but the one with this window number: the inputs on Program with their layers, and the overlays.
  std::function<std::set<Uuid>(std::optional<ScreenId> except)> seen_by_audience = [](auto) { return std::set<Uuid>(); };
  // Checks the sources of cues; spawn_input_check calls it (state/input_check.h).
  std::function<void(std::vector<CuePtr>)> input_check;
  // The file that plays for a video, on the disk: its copy, where it needs one. Fails until that is ready. May wait for
  // the disk.
  std::function<Result<std::string>(const std::string& path)> playable_file = [](const std::string& path) { return path; };
  // The file that shows a picture; empty when none can.
  std::function<std::string(const std::string& path)> displayable_image = [](const std::string& path) { return path; };

  // The newest 200 images that reached a screen, oldest first.
  Guarded<std::deque<ShownFrame>> shown_frames;

  // The channel the console works on.
  std::atomic<uint64_t> active_channel{0};
  // Set once, by the exit routine: long-lived threads test it at each pass and then do nothing more.
  std::atomic<bool> exiting{false};
};

// For a feature's commands whose handlers work on the App:
//   const auto add = command_adder(app);
//   add("move_cue", move_cue);
inline auto command_adder(App& app) {
  return [&app](std::string name, auto body, Route route = Route::Worker) {
    app.commands.add(std::move(name), route, [&app, body](const CommandArgs& args) { return body(app, args); });
  };
}

// The same for functions:
//   const auto add = function_adder(app);
//   add("ScoreUp", score_up);
inline auto function_adder(App& app) {
  return [&app](std::string_view name, auto body) {
    app.functions.add(name, [&app, body](const FunctionCall& call) { return body(app, call); });
  };
}

}  // namespace zuno
