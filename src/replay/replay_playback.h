#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "output/channels.h"
#include "replay/replay_state.h"

namespace zuno {

struct EngineServices;

// Plays marked events through inputs of the show called "Replay", "Replay B", "Replay C" and "Replay D". Any thread.

struct ReplayWish {
  std::optional<uint32_t> event;  // the newest without one
  size_t angle = 0;
  double speed = 0.5;
  bool to_program = true;  // else to Preview
  bool back = true;        // from Program the screen returns to what it showed
};
// On the chosen replay inputs; with several of them, the other views follow on the others.
Result<> play_replay(const ChannelPtr& screen, const ReplayWish& wish);
// One after the other.
Result<> play_replay_queue(const ChannelPtr& screen, std::vector<ReplayItem> items, double speed, bool to_program, bool back);
// Every view of one event.
Result<> play_replay_angles(const ChannelPtr& screen, std::optional<uint32_t> event, double speed, bool to_program, bool back);
// The next of a queue, or back when there is none.
Result<> play_next_replay_event(const ChannelPtr& screen);

// The screen gets ready for an event that is likely to be wanted next: the newest without an id.
void open_replay(const OutputChannel& screen, std::optional<uint32_t> event = {}, size_t angle = 0);

// Of what plays and of what is still to come.
void set_replay_speed(App& app, double speed);
void select_replay_channel(App& app, std::string_view text);

// During set-up: hears from the engine when clips end.
void follow_replays(App& app, EngineServices& services);

}  // namespace zuno
