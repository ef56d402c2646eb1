/*
 * Plays the show's list on one screen, entry by entry, from a detached thread. A start, stop or
 * jump raises the turn number in the shared Runner and wakes the waiting thread; a thread whose
 * number is out of date can no longer change the status and returns. Turn::run copies the list
 * anew for each entry, puts its input on air, stays until its time or its end, and then goes where
 * Runner::next points. Edits reach a running turn through that field, because save_playlist moves
 * it along with the entries. Each change of the status goes through change_status, which also
 * tells the console.
 */
#include "control/playlist.h"

#include <algorithm>
#include <cmath>
#include <condition_variable>
#include <functional>
#include <future>
#include <mutex>

#include "base/log.h"
#include "base/record_table.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "control/entry_end.h"
#include "engine/media_file.h"
#include "media/file_lists.h"
#include "media/video_copies.h"
#include "output/channels.h"
#include "state/app.h"
#include "state/events.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;
constexpr std::string_view target = "zuno::playlist";
constexpr auto rest = 5s;  // between two tries when nothing can be shown
constexpr auto longest_load = take_limit + 1s;  // the engine itself gives the take up
// Seconds for an entry that has no duration and does not end by itself, such as an image.
constexpr double picture_time = 10;
// Bounds an entry that plays until its end, in case that end is never noticed.
constexpr auto longest_entry = 6h;

// Each start and each stop begins a new turn; the thread of an older one ends by itself.
struct Runner {
  // Guards all the fields below. It is not recursive, so what runs under it must not call
  // change_status, wait_in_turn or playlist_status.
  std::mutex lock;
  std::condition_variable turned;
  uint64_t turn = 0;
  PlaylistStatus status;
  ChannelPtr screen;  // where it plays, or did
  // run() reads this when the entry is over instead of counting on by itself, since an edit may
  // have moved it.
  size_t next = 0;    // the entry after the one on air
  bool gone = false;  // the one on air has been taken out of the list
  std::optional<VideoEnd> film_end;  // the last one on that screen
  std::optional<Uuid> followed;      // the input that another entry replaces when it has come to its end
};
Runner& runner() {
  static Runner& only = *new Runner;
  return only;
}

// Changes the status and tells the console. False, and nothing happens, when the turn is over.
template <class Change>
bool change_status(std::optional<uint64_t> turn, Change change) {
  // Without `turn` the change is made in any case; that is for starts, stops and edits. A playing
  // thread passes its own number, so that it cannot overwrite the status of its successor.
  // `change` runs under the lock and must be short.
  PlaylistStatus status;
  uint64_t number = 0;
  {
    std::lock_guard held(runner().lock);
    if (turn && *turn != runner().turn) return false;
    change(runner());
    status = runner().status;
    // Drawn under the same lock as the change, because the events themselves go out after it and
    // two threads may send theirs crosswise.
    number = next_state_number();
  }
  emit_state("main", "playlist", number, record_to_text(status));
  return true;
}

// False when the turn has ended meanwhile.
bool wait_in_turn(uint64_t turn, Clock::duration time) {
  std::unique_lock held(runner().lock);
  // The predicate is checked before any waiting, so a time of 0 merely asks whether the turn still
  // goes on. A new turn ends a longer wait early through `turned`.
  return !runner().turned.wait_for(held, time, [turn] { return runner().turn != turn; });
}

// Null when the entry's text is no id, or when the show no longer has that input.
CuePtr cue_of(App& app, const PlaylistItem& item) {
  const auto id = parse_uuid(trimmed(item.cue));
  return id ? app.shared->find_cue(*id) : nullptr;
}

// How many seconds each film plays that the input has, in their order.
std::vector<double> film_lengths(const Cue& cue) {
  std::vector<double> lengths;
  for (const std::string& file : build_list_play_order(cue)) {
    if (is_file(file)) lengths.push_back(get_video_duration(file));
  }
  if (const double whole = cue.list ? 0 : get_video_duration(cue.source); whole > 0) {
    // A film of 60 s with mark_in 5 and mark_out 20 gives 15 s; without mark_out it gives 55 s. A
    // mark_out behind the film's end counts as the end.
    lengths.push_back((cue.mark_out > 0 ? std::min(cue.mark_out, whole) : whole) - cue.mark_in);
  }
  return lengths;
}

// A turn of the playlist, from one entry to the end or until the next turn begins.
class Turn {
 public:
  // `app_` is declared before `screen_` and so is set first, while `screen` has not been moved
  // from yet.
  Turn(ChannelPtr screen, uint64_t turn) : app_(screen->app), screen_(std::move(screen)), turn_(turn) {}

  // `step`: where to look when an entry cannot be shown.
  void run(size_t at, int step) {
    size_t misses = 0;
    for (;;) {
      const Playlist list = app_.shared->show.lock()->playlist;
      const size_t count = list.items.size();
      if (count == 0 || is_screen_gone()) return finish();
      // `misses` counts failures in a row. With three entries the fourth failure gets here: a list
      // that isn't looped ends, a looped one rests before each further try until something can be
      // shown.
      if (misses > count) {
        // A network drive that is away may come back, and perhaps nobody is there to press Start.
        const auto is_in_show = [&](const PlaylistItem& each) { return cue_of(app_, each) != nullptr; };
        if (!list.looped || std::ranges::none_of(list.items, is_in_show)) return finish();
        if (!wait_in_turn(turn_, rest)) return;
      }
      if (at >= count) {
        if (!list.looped && step > 0) return finish();
        // A step back from entry 0 wraps round to the largest size_t and lands here too, so going
        // back continues at the last entry even when the list isn't looped. A start index that is
        // too high ends an unlooped list and begins a looped one at 0.
        at = step > 0 ? 0 : count - 1;
      }
      const PlaylistItem& item = list.items[at];
      const CuePtr cue = cue_of(app_, item);
      // Only an entry whose input exists becomes the present one in the status. If begin() fails,
      // a newer turn owns the status, and this thread leaves without finish().
      if (cue && !begin(at, count)) return;
      if (!cue || !put_on_air(cue, item)) {
        // The film on air was marked as one that gets replaced at its end. As this entry cannot
        // follow it, the mark goes. This is also where the thread leaves when put_on_air failed
        // because the turn is over.
        if (!change_status(turn_, [](Runner& all) { all.followed.reset(); })) return;
        ++misses;
        at += static_cast<size_t>(step);  // below the first one: behind the last
        continue;
      }
      misses = 0;
      // Going back only serves to find an entry that can be shown; from there the list runs
      // forwards.
      step = 1;
      log_info(target, "Playlist {}/{}: {}", at + 1, count, cue->display_name);
      if (!stay(cue, item.duration, list.looped || at + 1 < count)) return;
      std::lock_guard held(runner().lock);
      at = runner().next;
    }
  }

 private:
  bool begin(size_t at, size_t count) {
    return change_status(turn_, [at, count](Runner& all) {
      all.status.index = at;
      all.status.count = count;
      all.status.left = 0;
      all.next = at + 1;
      all.gone = false;
    });
  }

  void finish() {
    const bool mine = change_status(turn_, [](Runner& all) {
      all.status.running = false;
      all.status.remaining = 0;
    });
    if (mine) log_info(target, "{}", tr("Playlist finished", "Playlist chạy xong"));
  }

  bool is_screen_gone() const { return screen_->index == OutputChannel::no_index; }

  bool put_on_air(const CuePtr& cue, const PlaylistItem& item) {
    const std::string name(is_blank(item.transition) ? "Fade" : trimmed(item.transition));
    // Set before anything is sent. The time limit of wait_for counts from here, and is_over
    // ignores film ends that belong to an earlier take.
    taken_ = Clock::now();
    // A transition goes to the engine as one take. Any other name is run as a function, which
    // needs the input ready in Preview first. If that function fails there is only a warning, and
    // the entry still has its time.
    if (const auto transition = transition_named(name)) {
      return take({.screen = screen_->window_number, .cue = cue, .transition = transition, .from_start = true, .lent = true});
    }
    app_.engine->send(request::LoadPreview{.cue = cue, .index = {}, .screen = screen_->window_number, .lent = true});
    if (!wait_for(cue, &ChannelSnapshot::preview)) return false;
    if (auto done = app_.functions.run(name, "", "", screen_->window_number); !done) log_warn(target, "Playlist: {}", done.error().full());
    return true;
  }

  // True also when the operator has put something else on air meanwhile: it stays for the entry's time.
  bool take(request::TakeCue wanted) {
    const CuePtr cue = wanted.cue;
    app_.engine->send(wanted);
    // Only the repeats sent by `watch` carry this mark, not the first request.
    wanted.again = true;
    const auto last_try = taken_ + longest_load - 2s;  // later it would come when nobody waits for it any more
    std::optional<Uuid> before;                        // on Program
    const auto watch = [&](const ChannelSnapshot& state) {
      const Uuid program = state.program ? state.program->cue->id : Uuid();
      // The first look compares Program with itself and so only notes what is there. Any later
      // change ends the wait with success; an empty Program counts as the null id.
      if (program != before.value_or(program)) return true;
      before = program;
      // His next choice in Preview calls off the take of what still opens. He gets it back afterwards.
      const bool is_off = Clock::now() < last_try && (!state.preview || state.preview->cue->id != cue->id);
      if (is_off && wait_in_turn(turn_, 0s)) app_.engine->send(wanted);
      return false;
    };
    if (wait_for(cue, &ChannelSnapshot::program, watch)) return true;
    // A take that was cut short by a stop or a jump is no failure and isn't logged.
    if (wait_in_turn(turn_, 0s)) {
      log_warn(target, "{}", trf("Playlist: '{}' did not get on air", "Playlist: '{}' không lên hình được", cue->display_name));
    }
    return false;
  }

  // `watch` sees every state before that, and may end the wait.
  bool wait_for(const CuePtr& cue, std::optional<BusState> ChannelSnapshot::* bus,
                const std::function<bool(const ChannelSnapshot&)>& watch = {}) {
    // Asks the engine every 50 ms until the input is ready on `bus`. An error in Preview ends the
    // wait even when Program is watched, because the input opens there. False also when the time
    // is up, the screen is gone or the turn has ended.
    for (const auto end = taken_ + longest_load; Clock::now() < end && !is_screen_gone();) {
      const auto state = app_.engine->query(screen_->window_number);
      const auto is_there = [&](const std::optional<BusState>& shown, SessionState as) {
        return shown && shown->cue->id == cue->id && shown->info.state == as;
      };
      if (state && is_there((*state).*bus, SessionState::Ready)) return true;
      if (state && is_there(state->preview, SessionState::Error)) return false;
      if (state && watch && watch(*state)) return true;
      if (!wait_in_turn(turn_, 50ms)) return false;
    }
    return false;
  }

  // False when the turn has ended.
  bool stay(const CuePtr& cue, float duration, bool has_next) {
    const auto arrived = Clock::now();
    // A film or list with duration 0 plays to its end, and an image with 0 stays 10 s. With a
    // duration of 30 each of them stays 30 s. NaN counts as no duration and gives 10 s, for films
    // as well.
    const bool until_end = !(duration > 0) && !std::isnan(duration) && (cue->kind == SourceKind::Video || cue->list);
    const auto time = until_end ? Clock::duration(longest_entry)
                                : std::chrono::duration_cast<Clock::duration>(
                                      std::chrono::duration<double>(duration > 0 ? std::min<double>(duration, 1e6) : picture_time));
    // Marked only when another entry comes behind it; the last film of an unlooped list is not
    // reported as followed.
    change_status(turn_, [&](Runner& all) { all.followed = until_end && has_next ? std::optional(cue->id) : std::nullopt; });
    EntryEnd end(cue, cue->kind == SourceKind::Image ? arrived : taken_);
    // Shared with the task, which may still be looking when the entry is already over. It is read
    // here only after the future is ready, so the two never touch it at the same time.
    const auto lengths = std::make_shared<std::vector<double>>();
    std::future<void> looked_up;  // their drive may take its time
    if (until_end && cue->kind == SourceKind::Video) looked_up = start_blocking([=] { *lengths = film_lengths(*cue); });
    Clock::time_point told;
    for (auto now = arrived; now - arrived < time && !is_screen_gone() && !(until_end && is_over(cue, end, now));
         now = Clock::now()) {
      if (looked_up.valid() && looked_up.wait_for(0s) == std::future_status::ready) {
        // An empty future is no longer valid, so the lengths are handed over once.
        looked_up = {};
        end.set_lengths(*lengths);
      }
      // The console hears of the remaining time about twice a second, though the loop turns every
      // 50 ms to catch the end.
      if (now - told > 500ms) {
        told = now;
        const float remaining = until_end ? -1.0f : std::chrono::duration<float>(time - (now - arrived)).count();
        const float left = until_end && !is_on_air(cue) ? static_cast<float>(std::max(end.left().value_or(0), 0.0)) : 0;
        const bool goes_on = change_status(turn_, [&](Runner& all) {
          all.status.remaining = remaining;
          all.status.left = left;
        });
        if (!goes_on) return false;
      }
      // The last wait is cut to what is left, so that an entry with a fixed time doesn't run up to
      // 50 ms over.
      if (!wait_in_turn(turn_, std::min<Clock::duration>(50ms, time - (now - arrived)))) return false;
    }
    // True also when the screen has gone; run() notices that in its next round and finishes.
    return wait_in_turn(turn_, 0s);
  }

  std::optional<BusState> program() const {
    const auto state = app_.engine->latest();
    const auto channel = std::ranges::find(state->channels, screen_->window_number, &ChannelSnapshot::window);
    return channel == state->channels.end() ? std::nullopt : channel->program;
  }
  bool is_on_air(const CuePtr& cue) const {
    const auto shown = program();
    return shown && shown->cue->id == cue->id;
  }

  bool is_over(const CuePtr& cue, EntryEnd& end, Clock::time_point now) const {
    app_.engine->poll();  // it looks by itself four times a second: too late for a mark
    {
      std::lock_guard held(runner().lock);
      const auto& film = runner().film_end;
      // The same input may stand in the list twice. The end of its earlier showing has an older
      // `taken` and must not end this one.
      if (film && film->cue->id == cue->id && film->taken >= taken_) return true;
    }
    const auto shown = program();
    const auto* film = shown ? std::get_if<RenderVideo>(&shown->render) : nullptr;
    const std::string page = window_label("program", *screen_);
    return end.is_over(shown, film ? find_video_report(page, film->path) : find_video_report(page), now);
  }

  App& app_;
  const ChannelPtr screen_;
  const uint64_t turn_;
  Clock::time_point taken_;
};

void begin_turn(const ChannelPtr& screen, size_t index, int step) {
  uint64_t turn = 0;
  change_status(std::nullopt, [&](Runner& all) {
    turn = ++all.turn;
    all.screen = screen;
    all.status.running = true;
    all.status.index = index;
    all.next = index + 1;
    all.gone = false;
  });
  // Wakes the thread of the previous turn. It may still run for a moment beside the new one, but
  // change_status refuses it from here on.
  runner().turned.notify_all();
  start_detached("zuno-playlist", [screen, turn, index, step] { Turn(screen, turn).run(index, step); });
}

Result<CommandAnswer> playlist_set(App& app, const CommandArgs& args) {
  return JsonText{record_to_text(save_playlist(app, TRY(args.get<Playlist>("playlist"))))};
}

Result<CommandAnswer> playlist_cmd(App& app, const CommandArgs& args) {
  const auto word = TRY(args.get<std::string>("cmd"));
  const auto index = TRY(args.get<std::optional<uint64_t>>("index"));
  const ChannelPtr screen = TRY(screen_of(app, FunctionCall()));  // the one that the console works on
  if (word == "start") start_playlist(screen, index.value_or(0));
  else if (word == "stop") stop_playlist();
  else if (word == "next") jump_playlist(screen, 1);
  else if (word == "prev") jump_playlist(screen, -1);
  else return fail("unknown playlist command");
  // The status right after the command: a started entry may still be opening.
  return JsonText{record_to_text(playlist_status())};
}

}  // namespace

const JsonShape& json_shape(const PlaylistStatus*) {
  static const RecordTable<PlaylistStatus> table("PlaylistStatus", {
      field<&PlaylistStatus::running>("running"),
      field<&PlaylistStatus::index>("index"),
      field<&PlaylistStatus::count>("count"),
      field<&PlaylistStatus::remaining>("remaining"),
      unless_default<&PlaylistStatus::left>("left"),
  });
  return table;
}

void start_playlist(const ChannelPtr& screen, uint64_t index) { begin_turn(screen, index, 1); }

void stop_playlist() {
  ChannelPtr screen;
  // The higher turn number is what ends the thread; `running` only tells the others. The screen is
  // copied out so that the engine is called without the lock.
  change_status(std::nullopt, [&](Runner& all) {
    screen = all.screen;
    ++all.turn;
    all.status.running = false;
    all.status.remaining = 0;
  });
  runner().turned.notify_all();
  // The next entry may still be opening.
  if (screen) screen->app.engine->send(request::EndLoan{screen->window_number});
}

// Only the sign of `offset` counts. A running playlist stays on its own screen, and `screen` is
// used only when it is stopped.
void jump_playlist(const ChannelPtr& screen, int offset) {
  const size_t count = screen->app.shared->show.lock()->playlist.items.size();
  if (count == 0) return;
  size_t index = offset > 0 ? 0 : count - 1;
  ChannelPtr where = screen;
  {
    std::lock_guard held(runner().lock);
    const Runner& all = runner();
    // The entry on air stands at next - 1, so the one before it is next - 2, or next - 1 when the
    // one on air was taken out. Twice the count keeps the sum from falling below 0: with five
    // entries and the first on air, 1 + 10 - 2 = 9, and 9 % 5 = 4 is the last.
    const size_t before = std::min(all.next, count) + 2 * count - (all.gone ? 1 : 2);
    if (all.status.running) {
      index = (offset > 0 ? all.next : before) % count;
      where = all.screen;
    }
  }
  begin_turn(where, index, offset > 0 ? 1 : -1);
}

PlaylistStatus playlist_status() {
  std::lock_guard held(runner().lock);
  return runner().status;
}

PlaceAfterEdit place_after_edit(const std::vector<PlaylistItem>& before, const std::vector<PlaylistItem>& after, size_t at) {
  // No entry stood there, so there is nothing to follow; `next` merely stays within the new list.
  if (at >= before.size()) return {std::nullopt, std::min(at, after.size())};
  const size_t shorter = std::min(before.size(), after.size());
  // What lies between the equal ends is what the edit has changed. The second loop stops at
  // `shorter - start`, so that no entry is counted at both ends.
  size_t start = 0, end = 0;  // how many are the same at both ends
  while (start < shorter && before[start] == after[start]) ++start;
  while (end < shorter - start && before[before.size() - 1 - end] == after[after.size() - 1 - end]) ++end;
  const auto found_at = [](size_t place) { return PlaceAfterEdit{place, place + 1}; };
  if (at < start) return found_at(at);
  // Behind the change everything shifts by the difference in size. When A B C D becomes A X B C D,
  // the C at 2 is found at 2 + 5 - 4 = 3.
  if (at >= before.size() - end) return found_at(at + after.size() - before.size());
  std::optional<size_t> nearest;
  const auto distance = [at](size_t place) { return place > at ? place - at : at - place; };
  for (size_t i = start; i < after.size() - end; ++i) {
    // Within the change an entry is known by its input alone, so one with a new duration or
    // transition is still found. Of several the nearest counts, and of two equally near the
    // earlier.
    if (after[i].cue == before[at].cue && (!nearest || distance(i) < distance(*nearest))) nearest = i;
  }
  // Removed: what stands behind the change comes next. When A B C D E becomes A E while D at 3 is
  // on air, `next` is min(3, 2 - 1) = 1, which is E.
  return nearest ? found_at(*nearest) : PlaceAfterEdit{std::nullopt, std::min(at, after.size() - end)};
}

PlaylistStatus save_playlist(App& app, Playlist playlist) {
  std::erase_if(playlist.items, [](const PlaylistItem& item) { return is_blank(item.cue); });
  for (PlaylistItem& item : playlist.items) {
    // Negative, infinite and NaN durations become 0, which stay() takes as none given.
    if (!std::isfinite(item.duration) || item.duration < 0) item.duration = 0;
  }
  const std::vector<PlaylistItem> after = playlist.items;
  // Swaps the lists under the show's lock and hands the old one out. That lock is released before
  // change_status takes the runner's, so the two are never held together here.
  const std::vector<PlaylistItem> before = [&] {
    auto show = app.shared->show.lock();
    std::swap(show->playlist, playlist);
    return std::move(playlist.items);
  }();
  change_status(std::nullopt, [&](Runner& all) {
    all.status.count = after.size();
    if (!all.status.running) return;
    const PlaceAfterEdit moved = place_after_edit(before, after, all.status.index);
    all.next = moved.next;
    // Once set, this stays through later edits until another entry begins, since `index` no longer
    // points at what is on air.
    all.gone |= !moved.place;
    all.status.index = moved.place.value_or(moved.next ? moved.next - 1 : 0);
  });
  app.shared->autosave_and_emit_show();  // takes its time, in which an entry may end
  return playlist_status();
}

void follow_films(EngineServices& services) {
  services.is_followed_at_end = [](const Uuid& cue, ScreenId window) {
    std::lock_guard held(runner().lock);
    const Runner& all = runner();
    return all.status.running && all.followed == cue && all.screen && all.screen->window_number == window;
  };
  services.video_ended.push_back([](const VideoEnd& end) {
    std::lock_guard held(runner().lock);
    // Noted for any film on that screen; is_over compares the input and the time of the take.
    // Nobody is woken, as stay() looks again within 50 ms.
    if (runner().screen && runner().screen->window_number == end.window) runner().film_end = end;
  });
}

void add_playlist_commands(App& app) {
  const auto add = command_adder(app);
  add("playlist_set", playlist_set);
  add("playlist_cmd", playlist_cmd);
  const auto function = [&app](std::string_view name, auto act) {
    // These functions run on the screen that the call names, while stopping needs none. `app` is
    // held by reference and must outlive its functions.
    app.functions.add(name, [&app, act](const FunctionCall& call) -> Result<> {
      act(TRY(screen_of(app, call)));
      return {};
    });
  };
  function("StartPlayList", [](const ChannelPtr& screen) { start_playlist(screen, 0); });
  function("NextPlayListEntry", [](const ChannelPtr& screen) { jump_playlist(screen, 1); });
  function("PreviousPlayListEntry", [](const ChannelPtr& screen) { jump_playlist(screen, -1); });
  app.functions.add("StopPlayList", [](const FunctionCall&) -> Result<> {
    stop_playlist();
    return {};
  });
  app.playlist_runs = [] { return playlist_status().running; };
}

}  // namespace zuno
