#include "replay/replay_playback.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <mutex>
#include <utility>

#include "base/log.h"
#include "base/record.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "engine/requests.h"
#include "engine/services.h"
#include "engine/video_reports.h"
#include "model/cue_new.h"
#include "platform/file_scope.h"
#include "state/app.h"
#include "state/events.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr std::string_view input_names[] = {"Replay", "Replay B", "Replay C", "Replay D"};
constexpr auto opening_time = 120ms;  // of a clip that the screen has opened ahead
constexpr auto usual_load = 2500ms;
constexpr auto longest_load = 9s;  // the engine itself gives a take up after 8

enum class Row { A, B, C, D };

Row main_row(ReplayChannels selection) {
  switch (selection) {
    case ReplayChannels::B: return Row::B;
    case ReplayChannels::C: return Row::C;
    case ReplayChannels::D: return Row::D;
    default: return Row::A;
  }
}

double allowed_speed(double speed) { return std::isfinite(speed) ? std::clamp(speed, 0.1, 2.0) : 1; }

std::unexpected<Error> no_event() { return fail(tr("No replay event yet", "Chưa có sự kiện replay")); }

// One play at a time: two at once would show one clip and wait for the end of the other.
std::mutex& playing() {
  static auto* lock = new std::mutex;
  return *lock;
}

bool is_replay_clip(const Cue& cue) { return cue.source.starts_with(replay_folder().string() + "/"); }

InputStyle style_of(const Cue& cue) { return {cue.layout, cue.audio_fx, cue.volume, cue.muted}; }
void give_style(Cue& cue, const InputStyle& style) {
  cue.layout = style.layout;
  cue.audio_fx = style.audio_fx;
  cue.volume = style.volume;
  cue.muted = style.muted;
}

// The input that plays replays on this row: the one used before, one that a run before has left in the show, or a new one.
Result<Cue> replay_input(App& app, Row row, const std::string& clip) {
  const std::string_view name = input_names[static_cast<size_t>(row)];
  const auto known = replay_state().lock()->channels[static_cast<size_t>(row)].cue;
  if (known) {
    if (const CuePtr cue = app.shared->find_cue(*known)) return *cue;
  }
  const std::vector<CuePtr> cues = app.shared->cues();
  for (const CuePtr& cue : cues) {
    if (cue->display_name != name || !is_replay_clip(*cue)) continue;
    Cue found = *cue;
    // That run may have ended with a camera's view in it.
    const std::vector<std::string> angles = app.shared->settings.lock()->replay_inputs;
    const bool is_camera_style = std::ranges::any_of(cues, [&](const CuePtr& one) {
      return std::ranges::find(angles, one->id.text()) != angles.end() && style_of(*one) == style_of(found);
    });
    if (is_camera_style) give_style(found, {});
    return found;
  }
  auto cue = TRY(new_cue_from_path(clip));
  if (!cue) return fail("replay clip");
  cue->display_name = name;
  return std::move(*cue);
}

// A view of a camera has the camera's settings, as it had them live. What the operator has chosen for the replay input
// itself is for Program's pictures, and silences the others, too.
void set_style(Cue& cue, ReplayState::Channel& channel, const CuePtr& camera) {
  InputStyle own = style_of(cue);
  if (channel.camera_style) {
    const auto take_back = [&](auto InputStyle::*part) {  // but for what the operator has changed meanwhile
      if (own.*part == (*channel.camera_style).*part) own.*part = (*channel.own_style).*part;
    };
    take_back(&InputStyle::layout);
    take_back(&InputStyle::audio_fx);
    take_back(&InputStyle::volume);
    take_back(&InputStyle::muted);
  }
  InputStyle wanted = own;
  channel.camera_style.reset();
  if (camera) {
    wanted = style_of(*camera);
    wanted.muted |= own.muted;
    wanted.volume = static_cast<uint8_t>(wanted.volume * own.volume / 100);
    channel.camera_style = wanted;
    channel.own_style = std::move(own);
  }
  give_style(cue, wanted);
}

// The file of a deleted event goes once no screen needs it.
void drop_left_clips(App& app, ClipPtr left) {
  constexpr auto longest_take = 30s;  // while one is on its way, Preview does not show what it will come back to
  const auto state_of_screens = app.engine->latest();
  const auto is_shown = [&](const ClipPtr& clip) {
    const auto shows = [&](const std::optional<BusState>& bus) { return bus && bus->cue && bus->cue->source == clip->path.string(); };
    return std::ranges::any_of(state_of_screens->channels, [&](const ChannelSnapshot& one) { return shows(one.preview) || shows(one.program); });
  };
  std::vector<ReplayState::LeftClip> dropped;  // without the lock
  auto state = replay_state().lock();
  auto& all = state->left_clips;
  if (left) all.push_back({std::move(left), Clock::now()});
  for (auto& one : all) {
    if (is_shown(one.clip)) one.seen = Clock::now();
  }
  const auto gone = std::ranges::partition(all, [&](const auto& one) { return Clock::now() - one.seen <= longest_take; });
  std::ranges::move(gone, std::back_inserter(dropped));
  all.erase(gone.begin(), gone.end());
}

struct Prepared {
  CuePtr cue;
  ClipPtr clip;
};
// Points the row's input at the clip.
Result<Prepared> prepare_input(App& app, Row row, const ReplayItem& item, double speed, bool to_program) {
  ReplayAngle angle;
  {
    auto state = replay_state().lock();
    const ReplayEvent* event = state->find_event(item.event);
    if (!event) return no_event();
    angle = event->angle_or_first(item.angle);
  }
  const ClipPtr& clip = angle.clip;
  Cue cue = TRY(replay_input(app, row, clip->path.string()));
  cue.source = clip->path.string();
  cue.speed = static_cast<float>(allowed_speed(speed));
  cue.auto_play = true;
  cue.loop_video = false;
  cue.mark_in = cue.mark_out = 0;
  std::erase_if(cue.triggers, [](const Trigger& trigger) { return trigger.event == "end"; });  // what follows is ours to say
  cue.opts.no_proxy = true;  // gone before a lighter copy is made
  set_style(cue, replay_state().lock()->channels[static_cast<size_t>(row)], angle.input);
  auto shared = std::make_shared<const Cue>(std::move(cue));
  if (!app.shared->store_cue(shared)) app.shared->show.lock()->cues.push_back(shared);
  ClipPtr before;
  {
    auto state = replay_state().lock();
    auto& channel = state->channels[static_cast<size_t>(row)];
    channel.cue = shared->id;
    before = std::exchange(channel.clip, clip);
  }
  if (before != clip) drop_left_clips(app, before);
  app.shared->autosave_and_emit_show();
  // A screen that has this clip open already does not open it anew for another speed. It may be on air.
  if (before == clip && to_program) app.engine->send(request::CueUpdated{shared});
  return Prepared{std::move(shared), clip};
}

std::optional<ChannelSnapshot> shown_on(const EngineSnapshot& state, ScreenId window) {
  const auto found = std::ranges::find(state.channels, window, &ChannelSnapshot::window);
  return found == state.channels.end() ? std::nullopt : std::optional(*found);
}
std::optional<ChannelSnapshot> shown_on(const ChannelPtr& screen) {
  return shown_on(*screen->app.engine->latest(), screen->window_number);
}

// Where this screen is to return to: what is on Program, or was there before the replays that are.
void note_way_back(const std::optional<ChannelSnapshot>& shown) {
  if (!shown) return;
  std::optional<LeftProgram> left;
  if (shown->program) {
    const Cue& cue = *shown->program->cue;
    if (replay_state().lock()->is_replay_input(cue.id)) return;
    const SessionInfo& info = shown->program->info;
    left = LeftProgram{shown->program->cue, info.item_index};
    left->toggled = info.supports_play && !cue.layers && info.playing != cue.auto_play;
    // A running slide show goes on by itself where it was, at the same click; one shown as still pictures does not.
    const bool goes_on = std::holds_alternative<RenderNative>(shown->program->render) && cue.start_index <= 1;
    if (info.position_known && !goes_on) left->item = info.item_index;
    if (cue.kind == SourceKind::PowerPoint && cue.input_layers.empty()) left->inner_place = {info.step};
    if (const auto* film = std::get_if<RenderVideo>(&shown->program->own_render())) {
      const auto report = find_video_report(window_label("program", shown->window), film->path);
      if (report) left->position = report->position_now();
    }
  }
  replay_state().lock()->screens[shown->window].left = left;
}
void note_way_back(const ChannelPtr& screen) {
  const auto shown = screen->app.engine->query(screen->window_number, 1s);
  note_way_back(shown ? shown : shown_on(screen));  // it is busy: what it told last
}

// It is the clip, and the take, that we have put there.
bool is_ours(const ReplayScreen& screen, const Cue& cue, Clock::time_point taken) {
  const auto& ours = screen.on_air;
  return ours && cue.source == ours->clip->path.string() && taken >= ours->since && taken <= ours->since + longest_load;
}

// The operator's next input in Preview calls off a take that still opens its source. A clip of ours would stand still on
// air then: ask again.
void take(const ChannelPtr& screen, request::TakeCue wanted) {
  const uint64_t number = ++replay_state().lock()->screens[screen->window_number].takes;
  const auto before = shown_on(screen);
  screen->app.engine->send(wanted);
  if (!before || !before->program || !is_replay_clip(*before->program->cue)) return;
  const std::string old = before->program->cue->source;
  if (old == wanted.cue->source) return;
  wanted.again = true;  // what the operator takes meanwhile comes on air
  start_detached("zuno-replay-take", [screen, wanted = std::move(wanted), old, number] {
    for (const auto end = Clock::now() + longest_load; Clock::now() < end;) {
      std::this_thread::sleep_for(usual_load);
      const auto now = shown_on(screen);
      const bool is_newest = replay_state().lock()->screens[screen->window_number].takes == number;
      if (!is_newest || !now || !now->program || now->program->cue->source != old) return;
      if (!now->preview || now->preview->cue->id != wanted.cue->id) screen->app.engine->send(wanted);
    }
  });
}

Result<> go_back(const ChannelPtr& screen) {
  App& app = screen->app;
  const auto left = replay_state().lock()->screens[screen->window_number].left;
  if (!left) {  // Program was empty
    const auto now = shown_on(screen);
    if (now && now->program && is_replay_clip(*now->program->cue)) app.engine->send(request::EndProgram{screen->window_number});
    return {};
  }
  CuePtr cue = app.shared->find_cue(left->cue->id);
  if (!cue) cue = left->cue;
  take(screen, {.screen = screen->window_number, .cue = cue, .transition = Transition::Cut, .item = left->item,
                .position = left->position, .inner_place = left->inner_place, .lent = true, .returns = true});
  // It comes back as it was left, whatever else a take does with it. The engine keeps these until it is on air.
  if (left->position && cue->opts.restart) app.engine->send(request::VideoControl{VideoSeek{*left->position}, screen->window_number, true});
  if (left->toggled) app.engine->send(request::ProgramCommand{screen->window_number, Action::PlayPause});
  return {};
}

Result<> play_next(const ChannelPtr& screen);

bool shows(const ChannelPtr& screen, const ClipPtr& clip) {
  const auto now = shown_on(screen);
  return now && now->program && now->program->cue->source == clip->path.string();
}

// How long the clip on air still plays; none while nobody knows.
std::optional<Clock::duration> time_left(const ChannelPtr& screen, const ReplayOnAir& on_air) {
  const auto film = find_video_report(window_label("program", *screen), on_air.clip->path.string());
  if (!film || film->arrived < on_air.since || !film->playing || film->duration <= 0 || film->rate <= 0) return {};
  const double seconds = (film->duration - film->position_now()) / film->rate;
  return std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(seconds));
}

// Opening a film is most of what a take lasts, above all on a busy machine: the screen's page does it unseen, before anybody
// asks for the clip. Null: none is expected.
void open_ahead(const OutputChannel& screen, const ClipPtr& clip) {
  RenderSpec film = RenderNone{};
  if (clip) {
    // As the take will find it: by then nobody need look into the file any more.
    const std::string path = clip->path.string();
    film = RenderVideo{.path = path_for_pages(screen.app.playable_file(path).value_or(path)), .muted = true};
  }
  emit_event(window_label("program", screen), "open-ahead", record_to_text(film));
}

ClipPtr next_clip(const OutputChannel& screen) {
  auto state = replay_state().lock();
  const auto& queue = state->screens[screen.window_number].queue;
  if (!queue || queue->items.empty()) return nullptr;
  const ReplayItem next = queue->items.front();
  const ReplayEvent* event = state->find_event(next.event);
  return event ? event->angle_or_first(next.angle).clip : nullptr;
}

// The next clip is asked for so much before this one ends that no picture stands still.
void take_next_in_time(const ChannelPtr& screen, const ReplayOnAir& on_air) {
  const auto is_present = [&] {
    auto state = replay_state().lock();
    const ReplayScreen& here = state->screens[screen->window_number];
    return here.on_air && here.on_air->since == on_air.since && here.queue && !here.queue->items.empty();
  };
  bool was_there = false, is_next_open = false, is_next_sure = false;
  while (is_present()) {
    // The operator has put something else on air, or it never came.
    const bool is_there = shows(screen, on_air.clip);
    if (!is_there && (was_there || Clock::now() - on_air.since > longest_load)) return;
    was_there = is_there;
    const auto left = time_left(screen, on_air);
    if (left && !std::exchange(is_next_open, true)) open_ahead(*screen, next_clip(*screen));  // not while this one opens
    // A mark, or the pointer over another event, has the screen open that one instead.
    if (left && *left < 1s && !std::exchange(is_next_sure, true)) open_ahead(*screen, next_clip(*screen));
    if (!left || *left > opening_time) {
      std::this_thread::sleep_for(left ? std::min<Clock::duration>(*left - opening_time, 50ms) : 50ms);
      continue;
    }
    std::lock_guard one_at_a_time(playing());
    if (!is_present() || !shows(screen, on_air.clip)) return;
    if (auto done = play_next(screen); !done) log_warn(replay_target, "Replay: {}", done.error().full());
    return;
  }
}

// With the lock of all plays held.
Result<> play(const ChannelPtr& screen, Row row, const ReplayItem& item, double speed, bool to_program, bool back) {
  App& app = screen->app;
  const Prepared prepared = TRY(prepare_input(app, row, item, speed, to_program));
  if (!to_program) {
    app.engine->send(request::LoadPreview{prepared.cue, {}, screen->window_number});
    app.engine->send(request::VideoControl{VideoSpeed{prepared.cue->speed}, screen->window_number, false});
  } else {
    const ReplayOnAir on_air{prepared.clip, Clock::now(), replay_state().lock()->next_id};
    std::optional<ReplayOnAir> before = on_air;
    bool more = false;
    {
      auto state = replay_state().lock();
      ReplayScreen& here = state->screens[screen->window_number];
      here.on_air.swap(before);
      here.back = back;
      more = here.queue && !here.queue->items.empty();
    }
    if (more) start_detached("zuno-replay-next", [screen, on_air] { take_next_in_time(screen, on_air); });
    take(screen, {.screen = screen->window_number, .cue = prepared.cue, .transition = Transition::Cut, .from_start = true, .lent = true});
  }
  emit_replay_state(app);
  return {};
}

// Once the first view is on air, the next one goes to Preview: loaded there before, it would call the take off.
void follow_replay_channel_b(const ChannelPtr& screen, const ReplayOnAir& first, const ReplayItem& next, double speed) {
  const auto is_there = [&] {
    const auto now = screen->app.engine->query(screen->window_number, 1s);  // the same clip may have been on air before the take
    return now && !now->coming && now->program && now->program->cue->source == first.clip->path.string();
  };
  for (const auto end = Clock::now() + take_limit; Clock::now() < end && !is_there(); std::this_thread::sleep_for(80ms)) {
    if (!shown_on(screen)) return;
  }
  std::lock_guard one_at_a_time(playing());
  const auto on_air = replay_state().lock()->screens[screen->window_number].on_air;
  if (!on_air || on_air->since != first.since) return;  // it is over, or another event plays
  if (auto done = play(screen, Row::B, next, speed, false, false); !done) {
    log_warn(replay_target, "Replay B: {}", done.error().full());
  }
}

Result<> play_next(const ChannelPtr& screen) {
  std::optional<ReplayItem> item;
  ReplayQueue queue;
  Row row = Row::A;
  {
    auto state = replay_state().lock();
    auto& waiting = state->screens[screen->window_number].queue;
    if (!waiting) return {};
    // An event that was deleted meanwhile is passed over.
    auto& items = waiting->items;
    while (!items.empty() && !state->find_event(items.front().event)) items.pop_front();
    if (!items.empty()) {
      item = items.front();
      items.pop_front();
    }
    queue = *waiting;
    if (queue.items.empty()) waiting.reset();
    row = main_row(state->selection);
  }
  if (!item) return queue.to_program && queue.back ? go_back(screen) : Result<>();
  return play(screen, row, *item, queue.speed, queue.to_program, queue.back);
}

// What was just seen is often wanted again, unless something newer was marked meanwhile. Not before the screen has returned.
void open_again(const ChannelPtr& screen, const ReplayOnAir& over) {
  for (const auto end = Clock::now() + longest_load; shows(screen, over.clip) && Clock::now() < end;) {
    std::this_thread::sleep_for(50ms);
  }
  {
    auto state = replay_state().lock();
    if (state->screens[screen->window_number].on_air || state->next_id != over.next_id) return;
  }
  open_ahead(*screen, over.clip);
}

// When the operator shows a replay by hand, or something else, nothing follows.
void after_clip(App& app, const VideoEnd& end) {
  std::lock_guard one_at_a_time(playing());
  const ChannelPtr screen = find_channel(app, end.window);
  if (!screen) return;
  bool more = false, back = false;
  std::optional<ReplayOnAir> over;
  {
    auto state = replay_state().lock();
    ReplayScreen& here = state->screens[end.window];
    if (!is_ours(here, *end.cue, end.taken)) return;
    more = here.queue && here.queue->to_program;
    back = here.back;
    here.on_air.swap(over);
  }
  const Result<> done = more ? play_next(screen) : back ? go_back(screen) : Result<>();
  if (!done) log_warn(replay_target, "Replay: {}", done.error().full());
  if (!more && back) start_detached("zuno-replay-open", [screen, over = *over] { open_again(screen, over); });
  emit_replay_state(app);
}

// It comes in the place of something, too. Where the screen returns to after ours is noted before they are taken.
bool is_replay_taken_by_hand(const ProgramChange& change) {
  if (!change.now) return false;
  auto state = replay_state().lock();
  return state->is_replay_input(change.now->id) && !is_ours(state->screens[change.window], *change.now, Clock::now());
}

}  // namespace

Result<> play_replay(const ChannelPtr& screen, const ReplayWish& wish) {
  std::lock_guard one_at_a_time(playing());
  App& app = screen->app;
  ReplayChannels selection;
  ReplayItem item{0, wish.angle};
  size_t angles = 1;
  {
    auto state = replay_state().lock();
    const ReplayEvent* event = state->find_event(wish.event);
    if (!event) return no_event();
    item.event = event->id;
    angles = event->angles.size();
    selection = state->selection;
    auto& queue = state->screens[screen->window_number].queue;
    if (wish.to_program || (queue && !queue->to_program)) queue.reset();  // those on air go on beside Preview
  }
  if (wish.to_program) note_way_back(screen);
  const Row row = main_row(selection);
  TRY(play(screen, row, item, wish.speed, wish.to_program, wish.back));
  const auto other = [&](size_t further) { return ReplayItem{item.event, (wish.angle + further) % angles}; };
  if (selection == ReplayChannels::All) {
    (void)prepare_input(app, Row::C, other(2), wish.speed, wish.to_program);
    (void)prepare_input(app, Row::D, other(3), wish.speed, wish.to_program);
    emit_replay_state(app);
  }
  if (wish.to_program && (selection == ReplayChannels::AB || selection == ReplayChannels::All)) {
    const ReplayOnAir first = *replay_state().lock()->screens[screen->window_number].on_air;
    start_detached("zuno-replay-b", [screen, first, next = other(1), speed = wish.speed] {
      follow_replay_channel_b(screen, first, next, speed);
    });
  }
  return {};
}

Result<> play_replay_queue(const ChannelPtr& screen, std::vector<ReplayItem> items, double speed, bool to_program, bool back) {
  if (items.empty()) {
    return fail(tr("No events to play - mark some highlights first", "Chưa có sự kiện để phát - hãy đánh dấu highlight trước"));
  }
  std::lock_guard one_at_a_time(playing());
  if (to_program) note_way_back(screen);
  replay_state().lock()->screens[screen->window_number].queue =
      ReplayQueue{{items.begin(), items.end()}, allowed_speed(speed), to_program, back};
  return play_next(screen);
}

Result<> play_replay_angles(const ChannelPtr& screen, std::optional<uint32_t> event, double speed, bool to_program, bool back) {
  std::vector<ReplayItem> items;
  {
    auto state = replay_state().lock();
    const ReplayEvent* found = state->find_event(event);
    if (!found) return no_event();
    for (size_t angle = 0; angle < found->angles.size(); ++angle) items.push_back({found->id, angle});
  }
  return play_replay_queue(screen, std::move(items), speed, to_program, back);
}

Result<> play_next_replay_event(const ChannelPtr& screen) {
  std::lock_guard one_at_a_time(playing());
  return play_next(screen);
}

void open_replay(const OutputChannel& screen, std::optional<uint32_t> event, size_t angle) {
  ClipPtr clip;
  {
    auto state = replay_state().lock();
    if (const ReplayEvent* found = state->find_event(event)) clip = found->angle_or_first(angle).clip;
  }
  open_ahead(screen, clip);
}

void set_replay_speed(App& app, double speed) {
  speed = allowed_speed(speed);
  std::vector<Uuid> inputs;
  {
    auto state = replay_state().lock();
    for (auto& [window, screen] : state->screens) {
      if (screen.queue) screen.queue->speed = speed;
    }
    for (const auto& channel : state->channels) {
      if (channel.cue) inputs.push_back(*channel.cue);
    }
  }
  for (const Uuid& input : inputs) {
    const CuePtr cue = app.shared->find_cue(input);
    if (!cue) continue;
    auto edited = std::make_shared<Cue>(*cue);
    edited->speed = static_cast<float>(speed);
    app.shared->store_cue(edited);
    app.engine->send(request::CueUpdated{std::move(edited)});
  }
}

void select_replay_channel(App& app, std::string_view text) {
  const std::string word = lower_ascii(text);
  replay_state().lock()->selection = word == "b"                      ? ReplayChannels::B
                                     : word == "ab"                   ? ReplayChannels::AB
                                     : word == "c"                    ? ReplayChannels::C
                                     : word == "d"                    ? ReplayChannels::D
                                     : word == "all" || word == "abcd" ? ReplayChannels::All
                                                                      : ReplayChannels::A;
  emit_replay_state(app);
}

void follow_replays(App& app, EngineServices& services) {
  services.video_ended.push_back([&app](const VideoEnd& end) {
    if (end.how == FilmEnd::Again) return;
    if (!is_ours(replay_state().lock()->screens[end.window], *end.cue, end.taken)) return;  // like most films
    run_blocking([&app, end] { after_clip(app, end); });
  });
  services.beneath_replay = [](ScreenId window, const Uuid& cue) -> std::optional<ProgramState> {
    auto state = replay_state().lock();
    if (!state->is_replay_input(cue)) return {};
    const auto& left = state->screens[window].left;
    return left ? ProgramState{left->cue->id, left->shown_item} : ProgramState();
  };
  services.published.push_back([](const EngineSnapshotPtr& before, const EngineSnapshotPtr& now) {
    for (const ProgramChange& change : program_changes(*before, *now)) {
      if (is_replay_taken_by_hand(change)) note_way_back(shown_on(*before, change.window));
    }
  });
}

}  // namespace zuno
