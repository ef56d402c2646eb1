#pragma once

#include <chrono>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/channel.h"
#include "base/guarded.h"
#include "engine/engine_watch.h"
#include "engine/services.h"
#include "slides/preparation.h"
#include "slides/presenter_link.h"

namespace zuno {

// The slide shows that run, and up to four that wait opened. One thread talks to the office; everyone else asks it and
// waits for nothing, however long the office takes or hangs.
class SlideShows {
 public:
  // `changed`: another show waits, or none does any more. `watch`: what the watchdog and this thread tell each other.
  SlideShows(Preparation& preparation, std::function<void()> changed, std::function<EngineWatch&()> watch);

  std::unique_ptr<SlideShow> start(SlideShowOrder order);
  // The screen whose show runs; the next one may already be starting there.
  std::optional<ScreenId> screen();
  std::vector<std::string> waiting();
  // Where this deck's show left the air, when it waits since then or has failed there.
  std::optional<DeckPlace> goes_on_at(const PreparedDeck& deck);
  // Opens the first of these that does not wait already, and could be opened when that was tried last.
  void open_ahead(std::vector<std::string> paths);

  // Starts the office when none runs: the first show then waits for its deck only.
  void start_office_ahead();

  // The body of the thread. Never returns.
  void run();

 private:
  using Clock = std::chrono::steady_clock;
  using Task = std::function<void()>;

  struct OpenDeck {
    PreparedDeckPtr deck;
    std::shared_ptr<PresenterLink> link;  // its windows last as long as this
    Dispatch presentation, view;
    int64_t window = 0;
    DeckPlace place;
    bool waited = false;      // it was on standby
    bool was_on_air = false;  // and goes on where it stood
    Clock::time_point since;
  };
  struct Show {
    SlideShowOrder order;
    uint64_t serial = 0;
    Guarded<SlideShowStatus> status;
    // Of the thread:
    std::optional<OpenDeck> open;
    bool moved_by_us = false;
    std::optional<Clock::time_point> refused_since;
  };
  using ShowPtr = std::shared_ptr<Show>;
  class Handle;
  struct Owner {
    ScreenId screen = no_screen;
    uint64_t serial = 0;
    std::string path;
    Clock::time_point since;
  };
  struct Stand {
    std::filesystem::path folder;  // of the deck
    DeckPlace place;
    bool operator==(const Stand&) const = default;
  };
  struct Waiting {
    std::vector<std::string> sources;
    std::vector<Stand> stands;
    bool operator==(const Waiting&) const = default;
  };

  std::optional<Owner> owner();
  bool carries_a_show();
  bool is_worth_its_time(const std::string& path);
  void open_one_ahead(const std::string& path);
  void start_now(const ShowPtr& show);
  Result<> bring_up(Show& show);
  Result<OpenDeck> open_and_run(const std::string& path, std::optional<DeckPlace> place, Size size);
  Result<std::shared_ptr<PresenterLink>> connect();
  Result<std::unique_ptr<PresenterLink>> start_office();
  void keep_spare();
  Result<OpenDeck> take_or_open(const std::string& path, std::optional<DeckPlace> place);
  Result<> run_deck(OpenDeck& deck, Size size);
  void release(const ShowPtr& show);
  void park(OpenDeck deck);
  void close(OpenDeck& deck);
  void drop_old_versions();
  void publish_waiting();
  void command(const ShowPtr& show, std::string_view member, std::vector<ComValue> args);
  void turn(const ShowPtr& show, bool forward);
  void refresh(Show& show);
  void failed_to_read(Show& show, const ComError& error);
  static void set_status(Show& show, SlideShowStatus status);
  static void set_failed(Show& show, std::string reason);

  Preparation& preparation_;
  std::function<void()> changed_;
  std::function<EngineWatch&()> watch_;
  Sender<Task> tasks_;
  Receiver<Task> inbox_;
  Guarded<std::vector<Owner>> owners_;  // the newest last; one that does not come leaves the place to the one before
  Guarded<Waiting> waiting_;
  Guarded<std::vector<ShowPtr>> leaving_;  // their cue may be back in Preview before the office has ended them
  std::atomic<uint64_t> last_serial_{0};

  // Of the thread:
  std::shared_ptr<PresenterLink> link_;
  std::unique_ptr<PresenterLink> spare_;
  Clock::time_point next_spare_;
  std::vector<ShowPtr> shows_;
  std::deque<OpenDeck> standby_;
  std::map<std::string, Clock::time_point> refused_ahead_;
  std::optional<Stand> lost_;  // the last show that failed
};

}  // namespace zuno
