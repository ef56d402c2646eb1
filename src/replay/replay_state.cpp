/*
 * Holds the shared state of replays behind one lock and turns it into the JSON that the console
 * shows. The answer is gathered from the buffer, the camera angles, the settings and this state in
 * turn, so it is not a single snapshot of them all. Sending it draws a number first and then
 * builds the answer afresh.
 */
#include "replay/replay_state.h"

#include <algorithm>

#include "cast/cast_engine.h"
#include "replay/replay_angles.h"
#include "replay/replay_buffer.h"
#include "replay/replay_ring.h"
#include "state/app.h"
#include "state/data_dir.h"
#include "state/events.h"

namespace zuno {

namespace {

// The event needs at least one angle, and each angle a clip. The first angle's path appears twice:
// as the event's own and in the list.
Json event_entry(const ReplayEvent& event) {
  Json entry;
  entry["id"] = event.id;
  entry["name"] = event.name;
  entry["secs"] = event.secs;
  entry["star"] = event.star;
  entry["exported"] = event.exported;
  entry["path"] = event.angles[0].clip->path.string();
  Json::Array angles;
  for (const ReplayAngle& angle : event.angles) {
    Json one;
    one["name"] = angle.name;
    one["path"] = angle.clip->path.string();
    angles.push_back(std::move(one));
  }
  entry["angles"] = std::move(angles);
  return entry;
}

// A failed export reports its error without `pct` or `secs`. Otherwise a known length means done
// and gives 100, and a percentage that is not above zero gives 0: -1 becomes 0.
Json export_entry(const ReplayExport& status) {
  Json entry;
  entry["path"] = status.path;
  entry["running"] = status.running;
  if (status.error) {
    entry["error"] = *status.error;
    return entry;
  }
  entry["pct"] = status.secs ? Json(100) : status.percent > 0 ? Json(status.percent) : Json(0);
  if (status.secs) entry["secs"] = *status.secs;
  return entry;
}

}  // namespace

// The pointer leads into `events`, so use it only while the state stays locked and before events
// are added or removed.
const ReplayEvent* ReplayState::find_event(std::optional<uint32_t> id) const {
  if (!id) return events.empty() ? nullptr : &events.back();
  const auto found = std::ranges::find(events, *id, &ReplayEvent::id);
  return found == events.end() ? nullptr : &*found;
}

bool ReplayState::is_replay_input(const Uuid& cue) const {
  return std::ranges::any_of(channels, [&](const Channel& channel) { return channel.cue == cue; });
}

Guarded<ReplayState>& replay_state() {
  static auto* state = new Guarded<ReplayState>;  // threads use it until the process ends
  return *state;
}

std::filesystem::path replay_folder() { return data_subdir("cache") / "replay"; }

Json run_replay_get(App& app) {
  Json json;
  const auto span = replay_buffer_span();
  json["buffered"] = span ? span->seconds() : 0.0;
  Json::Array cams;
  for (const AngleState& angle : replay_angles()) {
    Json entry;
    entry["name"] = angle.name;
    entry["buffered"] = angle.seconds;
    cams.push_back(std::move(entry));
  }
  json["cams"] = std::move(cams);
  json["running"] = is_replay_running(app);
  {
    // This block ends the settings lock before the replay state is locked below, so the two are
    // not held together here.
    auto settings = app.shared->settings.lock();
    json["secs"] = settings->replay_secs;
    json["inputs"] = Json(settings->replay_inputs);
  }
  json["memory"] = replay_memory(app);

  // The selection's number is the index here, so the order must match ReplayChannels: AB is 2 and
  // C is 3. `cues` follows the order of `channels` instead and must not outgrow its four entries.
  constexpr std::string_view names[] = {"A", "B", "AB", "C", "D", "ALL"};
  constexpr std::string_view cues[] = {"cue", "cueB", "cueC", "cueD"};
  auto state = replay_state().lock();
  json["channel"] = names[static_cast<size_t>(state->selection)];
  for (size_t i = 0; i < std::size(cues); ++i) {
    const auto& cue = state->channels[i].cue;
    json[cues[i]] = cue ? Json(cue->text()) : Json();
  }
  Json::Array events;
  for (const ReplayEvent& event : state->events) events.push_back(event_entry(event));
  json["events"] = std::move(events);
  json["export"] = state->exported ? export_entry(*state->exported) : Json();
  json["markIn"] = state->mark_in.has_value();
  // Adds up what waits on all screens: 3 on one and 2 on another give 5. A screen without a queue
  // adds nothing.
  size_t queued = 0;
  for (const auto& [window, screen] : state->screens) queued += screen.queue ? screen.queue->items.size() : 0;
  json["queue"] = queued;
  return json;
}

void emit_replay_state(App& app) {
  // Drawn before the state is read. The other way round, a thread that had read an older state
  // could draw a later number than one that had read a newer state.
  const uint64_t number = next_state_number();
  emit_state("main", "replay", number, run_replay_get(app).dump());
}

}  // namespace zuno
