#include "control/triggers.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

#include "base/log.h"
#include "base/ordered_tasks.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "control/ptz_cameras.h"
#include "engine/requests.h"
#include "model/ptz_inputs.h"
#include "output/channels.h"
#include "output/overlays.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::string_view target = "zuno::shortcuts";
constexpr int most_runs = 8;  // triggers can call each other without end
constexpr uint32_t longest_delay_ms = 600'000;

// All triggers of one moment. It counts as running until its last one has run, its waiting included.
class Run {
 public:
  Run() { ++running; }
  Run(const Run&) = delete;
  ~Run() { --running; }
  static bool has_room() { return running < most_runs; }

 private:
  static inline std::atomic<int> running{0};
};

struct Job {
  CuePtr cue;
  Trigger trigger;
  std::optional<ScreenId> window;
  bool swapped = false;
  std::shared_ptr<Run> run = {};
  Clock::time_point began = {};
};

void warn_of_loop() {
  log_warn(target, "{}", tr("Triggers skipped: too many running (loop?)",
                            "Bỏ qua trigger: đang chạy quá nhiều (vòng lặp?)"));
}

std::vector<Job> jobs_of(const std::vector<CuePtr>& cues, const std::vector<CueEvent>& events) {
  std::vector<Job> jobs;
  for (const CueEvent& event : events) {
    const auto cue = std::ranges::find(cues, event.cue, &Cue::id);
    if (cue == cues.end()) continue;
    for (const Trigger& trigger : (*cue)->triggers) {
      if (trigger.event != event.event || is_blank(trigger.function)) continue;
      jobs.push_back({*cue, trigger, event.window, event.swapped});
      jobs.back().trigger.delay_ms = std::min(trigger.delay_ms, longest_delay_ms);
    }
  }
  return jobs;
}

// What a function does to an overlay slot (0 to 7), or to all of them; none when it does nothing to any.
struct SlotChange {
  std::optional<size_t> slot;  // none: all
  bool off = false;
};
std::optional<SlotChange> slot_change(const Trigger& trigger) {
  constexpr std::string_view family = "overlayinput";
  const std::string name = lower_ascii(trimmed(trigger.function));
  if (name == "overlayinputalloff") return SlotChange{{}, true};
  if (!name.starts_with(family) || name.size() == family.size()) return {};
  const char digit = name[family.size()];
  const std::string_view suffix = std::string_view(name).substr(family.size() + 1);
  if (digit < '1' || digit > '8') return {};
  return SlotChange{static_cast<size_t>(digit - '1'), suffix == "off" || suffix == "out"};
}

bool stands_in_slot(App& app, const Job& job, std::optional<size_t> slot) {
  const auto is_own = [&](const auto& item) { return item && item->cue_id == job.cue->id; };
  return std::ranges::any_of(list_channels(app), [&](const ChannelPtr& channel) {
    if (channel->window_number != job.window) return false;
    const OverlaySlots slots = get_overlay_slots(*channel, false);
    return slot ? is_own(slots[*slot]) : std::ranges::any_of(slots, is_own);
  });
}

// Two inputs that cut to each other would flash, which is dangerous for some people: after ten takes within a second
// triggers take nothing more until they have not tried to for a second.
class TakeLimit {
 public:
  bool allows(const Trigger& trigger) {
    constexpr size_t most = 10;
    if (!takes_to_program(trigger.function)) return true;
    std::lock_guard held(lock_);
    const auto now = Clock::now();
    if (!tried_.empty() && now - tried_.back() >= 1s) closed_ = false;
    while (!tried_.empty() && now - tried_.front() >= 1s) tried_.pop_front();
    tried_.push_back(now);
    if (closed_ || tried_.size() <= most) return !closed_;
    closed_ = true;
    warn_of_loop();
    return false;
  }

 private:
  std::mutex lock_;
  std::deque<Clock::time_point> tried_;
  bool closed_ = false;
};

// Where cameras are not sent yet because the audience sees them: a cut has only swapped their inputs into Preview.
Guarded<std::vector<Job>>& held_back() {
  static auto& all = *new Guarded<std::vector<Job>>;
  return all;
}

// They go there when their input is taken. Whatever else happens to it calls that off.
void add_held_back(const std::vector<CueEvent>& events, std::vector<Job>& jobs) {
  auto held = held_back().lock();
  for (const CueEvent& event : events) {
    std::erase_if(*held, [&](const Job& job) {
      if (job.cue->id != event.cue || job.window != event.window) return false;
      if (event.event == "in") jobs.push_back(job);
      return true;
    });
  }
}

void drop_shows_before(const Job& off, std::optional<size_t> slot);

bool is_operators_screen(App& app, std::optional<ScreenId> window) {
  const EngineSnapshotPtr state = app.engine->latest();
  const uint64_t active = app.active_channel;
  return active < state->channels.size() && state->channels[active].window == window;
}

void run_job(App& app, const Job& job) {
  static auto& takes = *new TakeLimit;
  const Trigger& trigger = job.trigger;
  if (trigger.event == "pvw" && recalls_ptz_position(trigger)) {
    // A playlist must not swing the camera that the operator has on air elsewhere.
    if (!is_operators_screen(app, job.window) && is_camera_on_air(app, trigger.input, job.window)) return;
    if (job.swapped && is_camera_on_air(app, trigger.input)) {
      return held_back().lock()->push_back({job.cue, trigger, job.window});
    }
  }
  const auto change = slot_change(trigger);
  if (change && change->off) {
    // An overlay that hides itself must not take off what stands in its place by now.
    if (trigger.event == "ovlIn" && !stands_in_slot(app, job, change->slot)) return;
    drop_shows_before(job, change->slot);
  }
  if (!takes.allows(trigger)) return;
  if (auto done = app.functions.run(trimmed(trigger.function), trigger.input, trigger.value, job.window); !done) {
    log_warn(target, "{}",
             trf("Trigger of \"{}\" ({}): {}", "Trigger của \"{}\" ({}): {}", job.cue->display_name, trigger.function,
                 done.error().full()));
  }
}

// What a job may wait for: a camera that is dead must not hold up the titles of the same moment.
std::string queue_of(const Trigger& trigger) {
  return is_ptz_function(trigger.function) ? "camera " + lower_ascii(trimmed(trigger.input)) : "";
}

// Hands every job on when it is due; those due at the same moment in the order in which they came. One that takes long
// holds up the others for a second at most.
class Timetable {
 public:
  void add(Clock::time_point began, std::vector<Job> jobs) {
    std::lock_guard held(lock_);
    for (Job& job : jobs) {
      job.began = began;
      const auto due = began + std::chrono::milliseconds(job.trigger.delay_ms);
      waiting_.emplace(due, std::move(job));
    }
    changed_.notify_one();
  }

  template <class Test>
  void drop(Test test) {
    std::lock_guard held(lock_);
    std::erase_if(waiting_, [&](const auto& entry) { return test(entry.second); });
  }

  void work(App& app) {
    std::unique_lock held(lock_);
    while (!app.exiting) {
      if (waiting_.empty()) {
        changed_.wait_for(held, 1s);
        continue;
      }
      if (const auto next = waiting_.begin()->first; next > Clock::now()) {
        changed_.wait_until(held, next);
        continue;
      }
      auto job = std::make_shared<Job>(std::move(waiting_.begin()->second));
      waiting_.erase(waiting_.begin());
      due_.run(queue_of(job->trigger), [&app, job] { run_job(app, *job); });
    }
  }

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  std::multimap<Clock::time_point, Job> waiting_;  // keeps the order of equal times
  OrderedTasks due_{run_blocking};
};
Timetable& timetable() {
  static Timetable& only = *new Timetable;
  return only;
}

// An input that has taken a slot off does not put there later what it was to show before.
void drop_shows_before(const Job& off, std::optional<size_t> slot) {
  timetable().drop([&](const Job& job) {
    const auto change = slot_change(job.trigger);
    return job.cue->id == off.cue->id && job.window == off.window && job.began < off.began && change &&
           (!slot || change->slot == slot) && !change->off;
  });
}

// What is shown again stays as long as it does each time: only the newest "off" counts.
void drop_same_off(const Job& newest) {
  const auto change = slot_change(newest.trigger);
  if (!change || !change->off) return;
  timetable().drop([&](const Job& job) {
    return job.cue->id == newest.cue->id && job.window == newest.window && job.trigger == newest.trigger;
  });
}

void dispatch(App& app, Clock::time_point began, const std::vector<CueEvent>& events) {
  std::vector<Job> jobs = jobs_of(app.shared->cues(), events);
  add_held_back(events, jobs);
  if (jobs.empty()) return;
  if (!Run::has_room()) return warn_of_loop();
  auto run = std::make_shared<Run>();
  for (Job& job : jobs) {
    job.run = run;
    drop_same_off(job);
  }
  timetable().add(began, std::move(jobs));
}

void add_program_events(const EngineSnapshot& before, const EngineSnapshot& now, std::vector<CueEvent>& events) {
  for (const ProgramChange& change : program_changes(before, now)) {
    if (change.before) events.push_back({change.before->id, "out", change.window});
    if (change.now) events.push_back({change.now->id, "in", change.window});
  }
}

void add_preview_events(const EngineSnapshot& now, uint64_t active, std::vector<CueEvent>& events) {
  if (active >= now.channels.size()) return;
  const ScreenId window = now.channels[active].window;
  for (const PreviewArrival& arrival : now.previewed) {
    if (arrival.window != window && !arrival.taken) continue;
    events.push_back({arrival.cue, "pvw", arrival.window, arrival.from_program});
  }
}

}  // namespace

void run_triggers(App& app, std::vector<CueEvent> events) {
  if (events.empty()) return;
  run_for_sender("triggers",
                 [&app, began = Clock::now(), events = std::move(events)] { dispatch(app, began, events); });
}

void drop_waiting_triggers() {
  held_back().lock()->clear();
  timetable().drop([](const Job&) { return true; });
}

void start_triggers(App& app, EngineServices& services) {
  start_detached("zuno-triggers", [&app] { timetable().work(app); });
  services.published.push_back([&app](const EngineSnapshotPtr& before, const EngineSnapshotPtr& now) {
    std::vector<CueEvent> events;
    add_preview_events(*now, app.active_channel, events);
    add_program_events(*before, *now, events);
    run_triggers(app, std::move(events));
  });
  services.video_ended.push_back([&app](const VideoEnd& end) {
    if (end.how == FilmEnd::Over) run_triggers(app, {{end.cue->id, "end", end.window}});
  });
  on_overlay_change([&app](const OutputChannel& channel, std::optional<Uuid> left, std::optional<Uuid> came) {
    std::vector<CueEvent> events;
    if (left) events.push_back({*left, "ovlOut", channel.window_number});
    if (came) events.push_back({*came, "ovlIn", channel.window_number});
    run_triggers(app, std::move(events));
  });
}

}  // namespace zuno
