/*
 * Turns marks on the replay buffer into events, each with a clip of Program and of the cameras,
 * and keeps their list in the replay state. A mark gives a stretch of time, which is cut to what
 * the buffer still holds; the clips are written from it, and only then does the event join the
 * list. The state's lock is held for short steps, not while files are written or the console is
 * told.
 */
#include "replay/replay_events.h"

#include <fmt/format.h>

#include <algorithm>
#include <ctime>

#include "base/log.h"
#include "base/text.h"
#include "replay/replay_angles.h"
#include "replay/replay_ring.h"
#include "state/app.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;
constexpr int64_t second = 10'000'000;
constexpr size_t most_events = 50;

std::string name_of(uint32_t id) {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  tzset();  // the operator may have corrected the time zone
  localtime_r(&now, &local);
  return fmt::format("Event {} · {:02}:{:02}:{:02}", id, local.tm_hour, local.tm_min, local.tm_sec);
}

// The stretch to keep: on the line of Program's pictures, and in the time of those that arrive.
struct Stretch {
  // Both pairs name the same two moments, one in units of 100 ns on the buffer's line, the other
  // on the steady clock. A start that moves in one must move in the other.
  int64_t from = 0, to = 0;
  Clock::time_point began, ended;
};

Result<Stretch> marked_stretch(std::string_view kind, double seconds, const ReplayRing::Span& span) {
  const auto now = span.newest;  // the encoder is always a little behind
  if (kind == "last") {
    const double length = std::clamp(seconds, 1.0, 600.0);
    return Stretch{span.last - static_cast<int64_t>(length * second), span.last,
                   now - std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(length)), now};
  }
  if (kind != "out") return fail("unknown mark");
  // Takes the mark away, so one Mark In serves one Mark Out even if the event then fails. An
  // unknown kind has returned before this and leaves it.
  const auto mark = std::exchange(replay_state().lock()->mark_in, {});
  if (!mark) return fail(tr("Press Mark In first", "Hãy bấm Mark In trước"));
  return Stretch{mark->time, span.last, mark->moment, now};
}

// The oldest without a star; with one only when all have it. Never the one that was just marked.
void drop_surplus(std::vector<ReplayEvent>& events, std::vector<ReplayEvent>& dropped) {
  while (events.size() > most_events) {
    // The search leaves out the last event, the new one. If the first two of 51 have a star, the
    // third goes; if the first 50 all have one, it answers end() - 1 and the very first goes.
    auto oldest = std::ranges::find(events.begin(), events.end() - 1, false, &ReplayEvent::star);
    if (oldest == events.end() - 1) oldest = events.begin();
    dropped.push_back(std::move(*oldest));
    events.erase(oldest);
  }
}

}  // namespace

Result<> mark_replay_event(App& app, std::string_view kind, double seconds) {
  const auto span = replay_buffer_span();
  if (!span) return fail(tr("Start the replay buffer first", "Hãy bật bộ đệm replay trước"));
  if (kind == "in") {
    replay_state().lock()->mark_in = ReplayState::Mark{span->last, span->newest};
    emit_replay_state(app);
    return {};
  }
  Stretch stretch = TRY(marked_stretch(kind, seconds, *span));
  if (stretch.from < span->first) {
    // The camera clips must begin where Program's does: a start 50'000'000 units before the
    // buffer's first picture moves by 5 s on both lines.
    stretch.began += std::chrono::nanoseconds((span->first - stretch.from) * 100);
    stretch.from = span->first;
  }
  if (stretch.to - stretch.from < second / 2) return fail(tr("The event is too short", "Sự kiện quá ngắn"));

  // Taken before the files are written, so two marks at once do not share a file name. A failure
  // below leaves a gap in the numbers.
  const uint32_t id = replay_state().lock()->next_id++;
  const std::filesystem::path folder = replay_folder();
  std::error_code problem;
  std::filesystem::create_directories(folder, problem);
  if (problem) return fail(problem.message());
  const ReplayRing::Clip program = TRY(read_replay_buffer(stretch.from, stretch.to, folder / fmt::format("event_{}.mp4", id)));
  ReplayEvent event{id, name_of(id), program.seconds, false, {{"Program", program.file}}};
  for (AngleClip& clip : write_camera_angle_clips(id, stretch.began, stretch.ended, folder)) {
    event.angles.push_back({std::move(clip.name), std::move(clip.file), app.shared->find_cue(clip.input)});
  }
  log_info(replay_target, "{}", trf("Replay: {} ({:.1f} s)", "Replay: {} ({:.1f} giây)", event.name, event.secs));

  std::vector<ReplayEvent> dropped;  // their files go without the lock
  {
    auto state = replay_state().lock();
    state->events.push_back(std::move(event));
    drop_surplus(state->events, dropped);
  }
  emit_replay_state(app);
  return {};
}

void toggle_replay_star(App& app, std::optional<uint32_t> id) {
  {
    auto state = replay_state().lock();
    if (auto* event = const_cast<ReplayEvent*>(state->find_event(id))) event->star = !event->star;
  }
  emit_replay_state(app);
}

void delete_replay_event(App& app, uint32_t id) {
  // Outlives the block below, so the event's clips are let go without the lock.
  std::vector<ReplayEvent> dropped;
  {
    auto state = replay_state().lock();
    const auto found = std::ranges::find(state->events, id, &ReplayEvent::id);
    if (found != state->events.end()) {
      dropped.push_back(std::move(*found));
      state->events.erase(found);
    }
  }
  emit_replay_state(app);
}

std::vector<ReplayItem> collect_replay_events(bool highlights_only, const AngleChoices& choices) {
  std::vector<ReplayItem> items;
  auto state = replay_state().lock();
  for (const ReplayEvent& event : state->events) {
    if (highlights_only && !event.star) continue;
    const auto choice = std::ranges::find(choices, event.id, &AngleChoices::value_type::first);
    const size_t angle = choice == choices.end() ? 0 : choice->second;
    // A choice of 5 for an event with three views gives 2, the last. mark_replay_event puts in
    // Program's view first, so size() - 1 does not wrap.
    items.push_back({event.id, std::min(angle, event.angles.size() - 1)});
  }
  return items;
}

}  // namespace zuno
