/*
 * Puts presentations on the screen and keeps decks ready for it. The handles that callers hold
 * send tasks, and one thread in run() carries these out in turn, then reads the positions of the
 * running shows into their status. A show takes its deck from standby or has it opened in the
 * current office, and when it leaves, the deck can go back to standby with its place. Owners,
 * waiting decks and status are read by other threads and lie behind locks; the running shows,
 * standby and the offices belong to the one thread.
 */
#include "slides/slide_shows.h"

#include <fmt/ranges.h>

#include <algorithm>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/sound.h"
#include "slides/plain_colours.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view target = "zuno::sessions";
constexpr auto looked_after = 250ms;
constexpr auto spare_after = 5s;   // the show has begun undisturbed
constexpr auto spare_again = 60s;  // when it ends by itself
constexpr auto office_start = 5s;   // about as long as another one takes to come
constexpr size_t most_waiting = 4;
constexpr auto refusal_lasts = 10min;

int64_t ms_since(std::chrono::steady_clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

// The caller's end of a show. Its tasks hold the show itself and not the handle, so they may run
// after the handle has gone; the SlideShows has to outlive both.
class SlideShows::Handle : public SlideShow {
 public:
  Handle(SlideShows& shows, ShowPtr show) : shows_(shows), show_(std::move(show)) {}
  ~Handle() override {
    std::erase_if(*shows_.owners_.lock(), [&](const Owner& each) { return each.serial == show_->serial; });
    // Before the task is sent: start_now must find the show here if its turn has not come, and a
    // task that ran first would erase nothing and leave the entry for good.
    shows_.leaving_.lock()->push_back(show_);
    shows_.tasks_.send([&shows = shows_, show = show_] {
      shows.release(show);
      // After the release, which has parked the deck with its place by then, so that goes_on_at
      // finds the place in one list or the other.
      std::erase(*shows.leaving_.lock(), show);
    });
  }
  SlideShowStatus status() override { return show_->status.copy(); }
  void step(bool forward) override {
    shows_.tasks_.send([this_show = show_, &shows = shows_, forward] {
      shows.command(this_show, forward ? "Next" : "Previous", {});
    });
  }
  void turn(bool forward) override {
    shows_.tasks_.send([this_show = show_, &shows = shows_, forward] { shows.turn(this_show, forward); });
  }
  void go_to(DeckPlace place) override {
    shows_.tasks_.send([this_show = show_, &shows = shows_, place] {
      // Held to a million because the member takes signed numbers: 4000000000 would turn into a
      // negative slide.
      shows.command(this_show, "GotoSlide",
                    {static_cast<int32_t>(std::min(place.slide, 1000000u)), static_cast<int32_t>(std::min(place.step, 1000000u))});
    });
  }

 private:
  SlideShows& shows_;
  ShowPtr show_;
};

SlideShows::SlideShows(Preparation& preparation, std::function<void()> changed, std::function<EngineWatch&()> watch)
    : preparation_(preparation), changed_(std::move(changed)), watch_(std::move(watch)) {
  auto tasks = make_channel<Task>();
  tasks_ = std::move(tasks.sender);
  inbox_ = std::move(tasks.receiver);
}

// Returns before anything is opened. The owner is entered here and not in the task, so that work
// already under way on another deck sees that somebody waits.
std::unique_ptr<SlideShow> SlideShows::start(SlideShowOrder order) {
  auto show = std::make_shared<Show>();
  show->order = std::move(order);
  show->serial = ++last_serial_;
  show->status.lock()->slide = show->order.place.slide;
  owners_.lock()->push_back({show->order.screen, show->serial, show->order.path, Clock::now()});
  tasks_.send([this, show] { start_now(show); });
  return std::make_unique<Handle>(*this, show);
}

std::optional<SlideShows::Owner> SlideShows::owner() {
  const auto owners = owners_.lock();
  return owners->empty() ? std::nullopt : std::optional(owners->back());
}

std::optional<ScreenId> SlideShows::screen() {
  const auto newest = owner();
  return newest ? std::optional(newest->screen) : std::nullopt;
}

std::vector<std::string> SlideShows::waiting() { return waiting_.copy().sources; }

// A show that is leaving comes first, as its deck may not be parked yet. The stands are compared
// by folder, which belongs to one version of the file, so a place noted for an older version does
// not count there.
std::optional<DeckPlace> SlideShows::goes_on_at(const PreparedDeck& deck) {
  for (const ShowPtr& show : leaving_.copy()) {
    const SlideShowStatus status = show->status.copy();
    if (show->order.path == deck.source && status.state == SessionState::Ready) return DeckPlace{status.slide, status.step};
  }
  const auto waiting = waiting_.lock();
  const auto stand = std::ranges::find(waiting->stands, deck.folder, &Stand::folder);
  return stand != waiting->stands.end() ? std::optional(stand->place) : std::nullopt;
}

// A wait that ends without a task is followed by the same upkeep as a task, so a show that moves
// by itself is noticed even when nobody sends anything. The loop ends when the channel is closed.
void SlideShows::run() {
  while (true) {
    auto task = inbox_.receive_for(looked_after);
    if (task.state == ReceiveState::Closed) return;
    guarded("slide shows", [&] {
      if (task) (*task)();
      for (const ShowPtr& show : std::vector(shows_)) refresh(*show);
      keep_spare();
      drop_old_versions();
    });
  }
}

// Wakes the caller for real changes only, and after the lock is released, since whoever is woken
// may read the status at once.
void SlideShows::set_status(Show& show, SlideShowStatus status) {
  {
    auto now = show.status.lock();
    if (*now == status) return;
    *now = std::move(status);
  }
  show.order.wake();
}

void SlideShows::set_failed(Show& show, std::string reason) {
  SlideShowStatus status = show.status.copy();
  status.state = SessionState::Error;
  status.error = std::move(reason);
  status.in_transition = false;
  set_status(show, std::move(status));
}

// Starting

// Whether a show on air would go with the office. One that has failed keeps its last picture without it.
bool SlideShows::carries_a_show() {
  return std::ranges::any_of(shows_, [&](const ShowPtr& show) {
    return show->open && show->open->link == link_ && show->status.copy().state != SessionState::Error;
  });
}

// Whether the office should go on with a deck that it opens or starts. Not when another deck has been waited for so long
// that a new office is the quicker way, unless a show on air would go with this one.
bool SlideShows::is_worth_its_time(const std::string& path) {
  if (carries_a_show()) return true;
  // An owner whose show is not in `shows_` still waits for its deck. If the owners want other
  // decks, the answer is yes until the newest has waited for 5 s, then no. It is asked from within
  // a call on the working thread, so `shows_` needs no lock.
  const auto waits_for_it = [&](const Owner& each) {
    const auto has_come = [&](const ShowPtr& show) { return show->serial == each.serial; };
    return each.path == path && std::ranges::none_of(shows_, has_come);
  };
  const auto owners = owners_.lock();
  return owners->empty() || Clock::now() - owners->back().since < office_start || std::ranges::any_of(*owners, waits_for_it);
}

Result<std::unique_ptr<PresenterLink>> SlideShows::start_office() {
  using enum PresenterLink::Purpose;
  // Never that of the office in use: the new one would end it.
  const auto purpose = link_ && link_->purpose() == Shows ? MoreShows : Shows;
  // The empty task does nothing but wake run(), which then reads the positions without waiting out
  // its 250 ms.
  return PresenterLink::start(purpose, [tasks = tasks_] { tasks.send([] {}); });
}

// While a show runs, another office waits, so that one that dies keeps the audience waiting for its deck only. On a busy
// machine the start of an office is the longer half of that.
void SlideShows::keep_spare() {
  if (shows_.empty() || (spare_ && !spare_->gone()) || Clock::now() < next_spare_) return;
  next_spare_ = Clock::now() + spare_again;
  if (auto spare = start_office()) spare_ = std::move(*spare);
}

// Gives the office in use, or replaces it when it has gone or hangs. A call that is_worth_its_time
// gave up leaves the link behind, so this is also how a show that has waited too long gets another
// office.
Result<std::shared_ptr<PresenterLink>> SlideShows::connect() {
  // While a show is on air the watchdog ends an office that hangs. Otherwise nobody would.
  const bool hangs = link_ && !carries_a_show() && link_->is_behind();
  if (link_ && !link_->gone() && !hangs) return link_;
  if (hangs) {
    log_warn(target, "{}", tr("PowerPoint does not answer, restarting", "PowerPoint không trả lời, khởi động lại"));
  } else if (link_) {
    log_warn(target, "{}", tr("PowerPoint was closed, restarting", "PowerPoint đã tắt, khởi động lại"));
  }
  const auto begun = Clock::now();
  const std::string_view context = tr("cannot start LibreOffice Impress", "không khởi động được LibreOffice Impress");
  if (!is_powerpoint_installed()) return fail(context, make_powerpoint_missing_error());
  standby_.clear();  // they went with the office
  publish_waiting();
  if (spare_ && !spare_->gone()) {
    link_ = std::move(spare_);
  } else {
    auto link = start_office();
    if (!link) return fail(context, link.error());
    link_ = std::move(*link);
  }
  // Asked before any deck is opened, so that an office that does not come up is reported as such
  // and not as a fault of the file.
  const auto version = get_powerpoint_version(*link_);
  if (!version) return fail(context, version.error());
  log_info(target, "{}", trf("Connected to PowerPoint {} ({} ms)", "Kết nối PowerPoint {} ({} ms)", *version, ms_since(begun)));
  return link_;
}

// Without a place, at its first slide.
Result<SlideShows::OpenDeck> SlideShows::take_or_open(const std::string& path, std::optional<DeckPlace> place) {
  const auto link = TRY(connect());
  const PreparedDeckPtr deck = TRY(preparation_.open(path, place.value_or(DeckPlace()).slide));
  if (!place) place = DeckPlace{deck->contents.copy()->neighbour(0, true).value_or(1), 0};
  if (lost_ && lost_->folder == deck->folder) lost_.reset();
  // Compared by folder, so that a deck of a replaced version is passed over and the file opened
  // anew. One that is found leaves standby and keeps its presentation; run_deck gives it a new
  // window and view.
  const auto waits = std::ranges::find_if(standby_, [&](const OpenDeck& each) { return each.deck->folder == deck->folder; });
  if (waits != standby_.end()) {
    OpenDeck open = std::move(*waits);
    open.waited = true;
    standby_.erase(waits);
    open.place = *place;
    publish_waiting();
    return open;
  }
  publish_waiting();
  OpenDeck open{deck, link, {}, {}, 0, *place, false, false, Clock::now()};
  const std::string title = valid_utf8(path_stem(path_file_name(path)));
  auto opened = link->invoke_long({"presentations"}, "Open", {file_address(deck->shown), title},
                                  [&] { return is_worth_its_time(path); });
  if (!opened) return fail(trf("open {}", "mở {}", path), why_not_opened(opened.error()));
  open.presentation = TRY(com_value_to_dispatch(*opened));
  return open;
}

Result<> SlideShows::run_deck(OpenDeck& deck, Size size) {
  const DeckContentsPtr contents = deck.deck->contents.copy();
  const std::string clicks = fmt::format("{}", fmt::join(contents->clicks, ","));
  const Dispatch settings{deck.presentation.object + "/settings"};
  // Slides count from 1, the lists from 0: slide 3 is entry 2. Slide 0 would wrap round to a huge
  // index and be treated as a slide without picture or clicks.
  const size_t slide = deck.place.slide - 1;
  const bool has_picture = slide < contents->pictures.size() && !contents->pictures[slide].empty();
  const std::string picture = has_picture ? deck.deck->picture_file(deck.place.slide).string() : "";
  // Whether the slide stands with its clicks done: of 3 clicks, step 2 is not complete and step 3
  // is. A slide whose clicks are not known counts as complete.
  const bool complete = slide >= contents->clicks.size() || deck.place.step >= contents->clicks[slide];
  const Dispatch window = TRY(com_value_to_dispatch(TRY(deck.link->invoke_long(
      settings, "Run",
      {size.w, size.h, static_cast<int32_t>(deck.place.slide), static_cast<int32_t>(deck.place.step), clicks,
       plain_colours(picture, complete)},
      [&] { return is_worth_its_time(deck.deck->source); }))));
  deck.window = TRY(get_int_property(*deck.link, window, "HWND"));
  // Before the view is asked for, so that the link can find the window even if that fails.
  deck.link->note_window(deck.window);
  deck.view = TRY(com_value_to_dispatch(TRY(deck.link->invoke(window, "View"))));
  return {};
}

// The second attempt goes through connect() again and so gets the spare or a fresh office. A
// failure that leaves the office running, as with a damaged file, is not repeated.
Result<SlideShows::OpenDeck> SlideShows::open_and_run(const std::string& path, std::optional<DeckPlace> place, Size size) {
  const auto attempt = [&]() -> Result<OpenDeck> {
    OpenDeck deck = TRY(take_or_open(path, place));
    if (auto running = run_deck(deck, size); !running) {
      // close() would first have to wait for the call that was given up. connect() replaces such
      // an office instead, unless a show on air depends on it.
      if (!deck.link->is_behind()) close(deck);
      return std::unexpected(running.error());
    }
    return deck;
  };
  auto deck = attempt();
  // Now and then an office dies while it opens a deck that the next one opens well.
  if (!deck && link_ && link_->gone()) deck = attempt();
  return deck;
}

Result<> SlideShows::bring_up(Show& show) {
  const auto begun = Clock::now();
  // Opening in advance turns the sound off, so it has to be turned on before the deck starts.
  let_slides_be_heard(true);
  OpenDeck deck = TRY(open_and_run(show.order.path, show.order.place, show.order.size));
  if (deck.waited) {
    log_info(target, "{}", trf("Slide show '{}' resumed from standby at slide {} in {} ms",
                               "Slide show '{}' chiếu tiếp từ trạng thái chờ ở slide {} ({} ms)", show.order.name, deck.place.slide,
                               ms_since(begun)));
  } else {
    log_info(target, "{}", trf("Slide show '{}' ready in {} ms", "Slide show '{}' sẵn sàng trong {} ms", show.order.name,
                               ms_since(begun)));
  }
  show.open = std::move(deck);
  return {};
}

// A handle that goes before this task runs has put its show into `leaving_`; then nothing is
// opened, and release() finds nothing to close. A show that fails to start carries its error and
// does not enter `shows_`.
void SlideShows::start_now(const ShowPtr& show) {
  const std::vector<ShowPtr> leaving = leaving_.copy();
  if (std::ranges::find(leaving, show) != leaving.end()) return;  // before its turn came
  if (auto up = bring_up(*show); !up) return set_failed(*show, up.error().full());
  shows_.push_back(show);
  next_spare_ = Clock::now() + spare_after;
  show->moved_by_us = true;
  refresh(*show);
}

// The end

void SlideShows::close(OpenDeck& deck) {
  if (!deck.link->gone()) (void)deck.link->invoke_long(deck.presentation, "Close", {});
}

// The deck goes to standby if the show was Ready, the office lives and the show lets itself be
// ended. Otherwise it is closed, as its state could not be relied on for the next start.
void SlideShows::release(const ShowPtr& show) {
  std::erase(shows_, show);
  if (!show->open) return;
  OpenDeck deck = std::move(*show->open);
  show->open.reset();
  const SlideShowStatus status = show->status.copy();
  if (status.state != SessionState::Ready || deck.link->gone()) return close(deck);
  // Ended, not paused: a paused show goes on playing its film. It starts again within a moment.
  if (!deck.link->invoke(deck.view, "Exit")) return close(deck);
  deck.place = {status.slide, status.step};
  deck.was_on_air = true;
  park(std::move(deck));
}

// One deck for each file, and four in all. A deck goes to the back when it is parked, so a fifth
// one closes the one that was parked longest ago.
void SlideShows::park(OpenDeck deck) {
  deck.since = Clock::now();
  const auto same = std::ranges::find_if(standby_, [&](const OpenDeck& each) { return each.deck->source == deck.deck->source; });
  if (same != standby_.end()) {
    close(*same);
    standby_.erase(same);
  }
  standby_.push_back(std::move(deck));
  while (standby_.size() > most_waiting) {
    close(standby_.front());
    standby_.pop_front();
  }
  publish_waiting();
}

// A deck that was replaced is opened like any other. Closing the old one can wait for the show on air.
void SlideShows::drop_old_versions() {
  if (shows_.empty()) {
    const auto old = std::ranges::stable_partition(standby_, [](const OpenDeck& each) { return !each.deck->outdated; });
    std::ranges::for_each(old, [&](OpenDeck& each) { close(each); });
    standby_.erase(old.begin(), old.end());
  }
  publish_waiting();
}

// An outdated deck is not offered as waiting, though its place stays known by its folder.
// `changed_` is called for real differences only and after the lock is released, so it may ask for
// the list itself.
void SlideShows::publish_waiting() {
  Waiting now;
  for (const OpenDeck& deck : standby_) {
    if (!deck.deck->outdated) now.sources.push_back(deck.deck->source);
    if (deck.was_on_air) now.stands.push_back({deck.deck->folder, deck.place});
  }
  if (lost_) now.stands.push_back(*lost_);
  {
    auto waiting = waiting_.lock();
    if (*waiting == now) return;
    *waiting = std::move(now);
  }
  changed_();
}

void SlideShows::open_ahead(std::vector<std::string> paths) {
  if (paths.empty()) return;
  // Opens one deck at most: the first that neither waits already nor was refused in the last ten
  // minutes. A file refused at 12:00 is passed over until 12:10.
  tasks_.send([this, paths = std::move(paths)] {
    if (!shows_.empty() || standby_.size() >= most_waiting) return;
    for (const std::string& path : paths) {
      const auto refused = refused_ahead_.find(path);
      if (refused != refused_ahead_.end() && Clock::now() - refused->second < refusal_lasts) continue;
      const bool waits = std::ranges::any_of(standby_, [&](const OpenDeck& each) { return each.deck->source == path; });
      if (!waits) return open_one_ahead(path);
    }
  });
}

void SlideShows::start_office_ahead() {
  tasks_.send([this] {
    if ((link_ && !link_->gone()) || (spare_ && !spare_->gone()) || Clock::now() < next_spare_) return;
    next_spare_ = Clock::now() + spare_again;
    if (auto office = start_office()) spare_ = std::move(*office);
  });
}

void SlideShows::open_one_ahead(const std::string& path) {
  const auto begun = Clock::now();
  let_slides_be_heard(false);  // a film or music begins with its slide
  auto deck = open_and_run(path, {}, {1920, 1080});  // run once, what takes long at the first start is done
  // A deck whose show does not end cannot wait in standby, so it is closed and counts as not
  // opened.
  if (deck && !deck->link->invoke(deck->view, "Exit")) {
    close(*deck);
    deck = fail("Exit");
  }
  if (!deck) {
    // Given up in favour of a show that waits, the deck is not to blame and gets no entry in
    // `refused_ahead_`.
    if (!is_worth_its_time(path)) return;  // it is tried again later
    log_warn("zuno::worker", "{}", trf("Could not open '{}' in advance: {}", "Không mở sẵn được '{}': {}", path,
                                       deck.error().full()));
    refused_ahead_[path] = Clock::now();
    return;
  }
  log_info(target, "{}", trf("PowerPoint '{}' opened and ready (standby) in {} ms",
                             "PowerPoint '{}' đã mở sẵn, chờ chiếu ({} ms)", path_file_name(path), ms_since(begun)));
  park(std::move(*deck));
}

// Running

void SlideShows::command(const ShowPtr& show, std::string_view member, std::vector<ComValue> args) {
  if (!show->open || show->status.copy().state != SessionState::Ready) return;
  // A press waits for those before it, however long a busy office takes, unless the show has left the screen.
  while (show->open->link->is_behind()) {
    // This waits about three seconds for the late answer, so the loop does not spin. It also marks
    // the show as failed when the office has ended, and the check below then leaves the loop.
    refresh(*show);
    const auto newest = owner();
    if (!newest || newest->serial != show->serial || show->status.copy().state != SessionState::Ready) return;
  }
  show->moved_by_us = true;
  const auto done = show->open->link->invoke_step(show->open->view, member, std::move(args));
  if (!done && done.error().hr == ComError::exception) {
    log_warn(target, "{}: {}", show->order.name, done.error().text());
  }
}

// Goes by whole slides, whatever clicks are left. The position is read first because the status
// may be a moment old: a second press must start from slide 5 if the first has just led there from
// 4. Forward without a next slide nothing is sent; back without a previous one, the same slide is
// sent again.
void SlideShows::turn(const ShowPtr& show, bool forward) {
  if (!show->open) return;
  refresh(*show);
  const uint32_t slide = show->status.copy().slide;
  const auto next = show->open->deck->contents.copy()->neighbour(slide, forward);
  if (next || !forward) command(show, "GotoSlide", {static_cast<int32_t>(next.value_or(slide))});
}

void SlideShows::refresh(Show& show) {
  if (!show.open || show.status.copy().state == SessionState::Error) return;
  const auto position = read_slideshow_position(*show.open->link, show.open->view);
  if (!position) return failed_to_read(show, position.error());
  show.refused_since.reset();
  const SlideShowStatus before = show.status.copy();
  SlideShowStatus now = before;
  now.state = SessionState::Ready;
  now.window = show.open->window;
  now.slide = static_cast<uint32_t>(std::max(position->slide, 1));
  now.step = static_cast<uint32_t>(std::max(position->click_index, 0));
  now.steps = static_cast<uint32_t>(std::max(position->click_count, 0));
  now.in_transition = position->busy;
  now.past_end = position->state == 5;
  // `moved_by_us` lasts until the slide next changes, and the exchange uses it up. A press sets
  // it, the change from 4 to 5 clears it, and a later change to 6 without a press is logged. The
  // first reading has no earlier window and is not logged.
  if (now.slide != before.slide && !std::exchange(show.moved_by_us, false) && before.window) {
    log_info(target, "{}", trf("Slide advanced by itself {} -> {} (timing/trigger)", "Slide tự chuyển {} -> {} (timing/trigger)",
                               before.slide, now.slide));
  }
  set_status(show, std::move(now));
}

void SlideShows::failed_to_read(Show& show, const ComError& error) {
  const SlideShowStatus stood = show.status.copy();
  // A refusal may pass, so the place is noted for the other errors only. It is published before
  // set_failed wakes the caller, who may then ask goes_on_at for it.
  if (error.hr != ComError::rejected) {
    lost_ = Stand{show.open->deck->folder, {stood.slide, stood.step}};
    publish_waiting();
  }
  if (error.hr == ComError::show_ended) {
    return set_failed(show, std::string(tr("Slide show was closed (Esc on the screen or PowerPoint was closed)",
                                           "Slide show đã bị đóng (Esc trên màn chiếu hoặc PowerPoint bị tắt)")));
  }
  if (error.hr == ComError::disconnected) {
    return set_failed(show, trf("Lost connection to the slide show: {}", "Mất kết nối slide show: {}", error.text()));
  }
  EngineWatch& watch = watch_();
  const auto now = Clock::now();
  if (!show.refused_since) show.refused_since = now;
  // At least 3 s, whatever is set: 1 becomes 3, 10 stays 10. The time runs from the first refusal
  // since the last good reading.
  const auto limit = std::chrono::seconds(std::max(watch.hang_secs.load(), 3u));
  if (now - *show.refused_since < limit) {
    return log_warn(target, "{}", trf("PowerPoint temporarily busy: {}", "PowerPoint tạm bận: {}", error.text()));
  }
  const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(now - *show.refused_since).count();
  log_error(target, "{}", trf("PowerPoint has rejected commands for {} s (stuck on a dialog?): requesting recovery",
                              "PowerPoint từ chối lệnh {} s liên tục (kẹt ở hộp thoại?): yêu cầu khôi phục", seconds));
  // The show is not marked as failed here; the flag leaves the next step to whoever watches it.
  // The count starts afresh, so the flag is raised again only after another full limit of
  // refusals.
  watch.commands_rejected = true;
  show.refused_since.reset();
}

}  // namespace zuno
