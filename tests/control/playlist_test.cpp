/*
 * Checks where a playlist stands after its entries were edited, how a running one reacts to what
 * the engine shows, and when an entry is over. The running playlist talks to a thread that plays
 * the engine: it answers each query with state_ and passes each take to on_take_, which changes
 * state_ as the test wants. The EntryEnd tests need no threads and no waiting, as they hand over
 * the time themselves.
 */
#include "control/playlist.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/channel.h"
#include "control/entry_end.h"
#include "engine/requests.h"
#include "output/channels.h"
#include "state/app.h"
#include "state/save_queue.h"
#include "temporary_folder.h"

namespace zuno {

using namespace std::chrono_literals;

TEST(Playlist, FollowsTheEntryOnAirThroughAnEdit) {
  const auto list = [](std::string_view cues) {
    std::vector<PlaylistItem> items;
    for (char cue : cues) items.push_back({std::string(1, cue), 0, ""});
    return items;
  };
  struct Case {
    const char *before, *after;
    size_t at;
    PlaceAfterEdit expected;
  };
  // Expected are the place of the entry on air, empty if it is gone, and the one that comes next,
  // which may lie just behind the end. In ABAB the second B is on air; ABA keeps only the first B,
  // so there is no place and next is 3.
  const Case cases[] = {
      {"ABC", "ABC", 1, {1, 2}},
      {"ABC", "BC", 1, {0, 1}},      // one that has been played is gone
      {"ABC", "AC", 1, {{}, 1}},     // the one on air is: C comes next
      {"ABC", "XABC", 1, {2, 3}},
      {"ABC", "ACB", 1, {2, 3}},     // moved down
      {"ABAB", "ABA", 3, {{}, 3}},
      {"ABC", "", 1, {{}, 0}},
  };
  for (const Case& each : cases) {
    EXPECT_EQ(place_after_edit(list(each.before), list(each.after), each.at), each.expected) << each.before << " -> " << each.after;
  }
}

namespace {

// A screen whose engine does with each take what the test says.
class PlaylistOnAir : public testing::Test {
 protected:
  void SetUp() override {
    setenv("ZUNO_DATA_DIR", folder_.path().c_str(), 1);
    auto requests = make_channel<PostedRequest>();
    app_->engine = std::make_shared<EngineHandle>(std::move(requests.sender), std::make_shared<EngineBoard>());
    screen_ = std::make_shared<OutputChannel>(*app_, ScreenId{0}, 0, false);
    engine_ = std::thread([this, requests = std::move(requests.receiver)]() mutable { work(requests); });
  }
  void TearDown() override {
    // The playlist goes first, as it still asks the engine. The engine's thread can be joined only
    // after the stop, and saving has to be done while folder_ still exists.
    stop_playlist();
    app_->engine->stop();
    engine_.join();
    wait_until_saved();
  }

  void work(Receiver<PostedRequest>& requests) {
    for (auto got = requests.receive(); got; got = requests.receive()) {
      if (auto* query = std::get_if<request::Query>(&got->request)) query->reply.send(state_);
      // on_take_ runs on the same thread that answers queries, so state_ needs no lock. A test has
      // to set on_take_ before it starts the playlist.
      if (auto* take = std::get_if<request::TakeCue>(&got->request)) on_take_(*take, ++takes_);
      if (auto* stop = std::get_if<request::Stop>(&got->request)) {
        stop->reply.send(Done{});
        return;
      }
    }
  }

  static BusState shown(const CuePtr& cue, SessionState state) {
    BusState bus{cue, {}, {}};
    bus.info.state = state;
    return bus;
  }
  // Until this many takes were asked for; false when the playlist has ended before.
  bool plays_on_to(int take, const std::vector<CuePtr>& cues, bool looped) {
    app_->shared->show.lock()->cues = cues;
    // Without cues the entry gets a new id, which no input of the show has.
    save_playlist(*app_, {{{(cues.empty() ? *new_uuid() : cues[0]->id).text(), 0, "Cut"}}, looped});
    start_playlist(screen_, 0);
    while (takes_ < take && playlist_status().running) std::this_thread::sleep_for(2ms);
    return takes_ >= take;
  }
  static CuePtr picture() {
    auto cue = std::make_shared<Cue>();
    cue->id = *new_uuid();
    cue->kind = SourceKind::Image;
    return cue;
  }

  TemporaryFolder folder_;
  App* app_ = new App;  // threads may still use it
  ChannelPtr screen_;
  std::thread engine_;
  ChannelSnapshot state_;  // the engine's own
  std::function<void(const request::TakeCue&, int)> on_take_ = [this](const request::TakeCue& take, int) {
    state_.preview = shown(take.cue, SessionState::Error);
  };
  std::atomic<int> takes_ = 0;
};

}  // namespace

TEST_F(PlaylistOnAir, GoesOnWhenWhatItCouldNotShowIsBack) {
  EXPECT_FALSE(plays_on_to(1, {}, true)) << "its inputs have left the show";
  EXPECT_FALSE(plays_on_to(2, {picture()}, false));
  // The count would otherwise go on from the run before and reach 3 too early.
  takes_ = 0;
  EXPECT_TRUE(plays_on_to(3, {picture()}, true)) << "a drive may be away for a moment";
}

TEST_F(PlaylistOnAir, IsNotHeldUpByWhatTheOperatorChoosesInPreview) {
  on_take_ = [&, chosen = picture()](const request::TakeCue& take, int number) {
    // The first take finds another input ready in Preview. That is no failure of the entry, so the
    // playlist has to ask a second time, although it is not looped.
    if (number == 1) state_.preview = shown(chosen, SessionState::Ready);
    else state_.program = shown(take.cue, SessionState::Ready);
  };
  const auto start = std::chrono::steady_clock::now();
  EXPECT_TRUE(plays_on_to(2, {picture()}, false));
  EXPECT_LT(std::chrono::steady_clock::now() - start, 8s);
}

namespace {

struct Film {
  // end is built from the two members declared before it, so their order matters. It takes
  // this->cue because the parameter of that name has been moved from.
  explicit Film(Cue cue, EntryEnd::Clock::duration ago = 1s)
      : start(EntryEnd::Clock::now() - ago), cue(std::make_shared<const Cue>(std::move(cue))), end(this->cue, start) {
    program.emplace();
    program->cue = this->cue;
  }
  bool at(EntryEnd::Clock::duration time, double position, bool playing = true) {
    VideoReport report{"", 10, position, playing, 1};
    return end.is_over(program, report, start + time);
  }

  EntryEnd::Clock::time_point start;
  CuePtr cue;
  EntryEnd end;
  std::optional<BusState> program;
};

Cue film_cue() {
  Cue cue;
  cue.id = new_uuid().value();
  cue.kind = SourceKind::Video;
  return cue;
}

}  // namespace

TEST(EntryEnd, OfAFilmThatWasReplacedGoesByTheClock) {
  Film film(film_cue(), 60s);
  EXPECT_FALSE(film.at(1s, 5));
  // At 50 s the film still stands at 5 of its 10 s, so 5 s are left and it ends at 55 s: not yet
  // at 53, over at 56.
  EXPECT_FALSE(film.at(50s, 5, false)) << "a pause does not count";
  film.program.reset();
  EXPECT_FALSE(film.end.is_over({}, {}, film.start + 53s));
  EXPECT_TRUE(film.end.is_over({}, {}, film.start + 56s));

  Film never_begun(film_cue());
  // A film that nothing is reported of is given up, here between 14 and 16 s after its start.
  EXPECT_FALSE(never_begun.end.is_over(never_begun.program, {}, never_begun.start + 14s));
  EXPECT_TRUE(never_begun.end.is_over(never_begun.program, {}, never_begun.start + 16s));

  Film of_unknown_length(film_cue());
  // The length is 0, but the report shows the film playing, so it is not given up like one that
  // never began.
  const VideoReport report{"", 0, 16, true, 1};
  EXPECT_FALSE(of_unknown_length.end.is_over(of_unknown_length.program, report, of_unknown_length.start + 17s));
}

TEST(EntryEnd, OfAListThatWasReplacedCountsAllItsFilms) {
  Cue list = film_cue();
  list.list = ListCfg{{"a", "b"}, 0, false};
  Film film(list, 60s);
  film.end.set_lengths({10, 20});
  // At 1 s the first film has 5 s left and the second its full 20, so the list ends at 26 s.
  EXPECT_FALSE(film.at(1s, 5));
  EXPECT_FALSE(film.end.is_over({}, {}, film.start + 20s));
  EXPECT_TRUE(film.end.is_over({}, {}, film.start + 28s));
}

TEST(EntryEnd, GivesEachPhotoItsTime) {
  Cue photos = film_cue();
  photos.kind = SourceKind::Image;
  photos.list = ListCfg{{"a", "b", "c"}, 5, false};
  EntryEnd end(std::make_shared<const Cue>(photos), {});
  // Three photos of 5 s each make 15 s from the start.
  EXPECT_FALSE(end.is_over({}, {}, EntryEnd::Clock::time_point(14s)));
  EXPECT_TRUE(end.is_over({}, {}, EntryEnd::Clock::time_point(15s)));

  // It begins at the second photo, and one is missing.
  photos.start_index = 2;
  Film shorter(photos, 0s);
  shorter.program->info.item_count = 2;
  // Of two photos only the second is still to be shown, which takes 5 s. This call also hands over
  // the count of 2, which the next one, without a program, does not.
  EXPECT_FALSE(shorter.end.is_over(shorter.program, {}, shorter.start + 4s));
  EXPECT_TRUE(shorter.end.is_over({}, {}, shorter.start + 5s));
}

}  // namespace zuno
