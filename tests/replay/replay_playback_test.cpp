/*
 * Plays marked events over what two screens show and checks that each screen returns to what it
 * had. The clips are files of one letter whose end is reported by hand, so a clip ends when the
 * test says so. The engine takes up requests in its own time, which is why results are awaited
 * with shows and eventually and not read once. Two fakes stand in for decks and slide shows.
 */
#include "replay/replay_playback.h"

#include "cast/cast_engine.h"
#include "engine/house.h"
#include "replay/replay_events.h"

namespace zuno {
namespace {

// A deck whose contents are there at once and never outdated, so nothing waits for a real
// presentation to be opened.
class FakeDeck : public DeckView {
 public:
  DeckContentsPtr contents() override { return contents_; }
  void want_picture(uint32_t) override {}
  bool outdated() override { return false; }

 private:
  DeckContentsPtr contents_ = std::make_shared<const DeckContents>(DeckContents{{0, 3}, {}, {"1.png", "2.png"}, {}});
};

// A slide show that is ready at once. It keeps the step of the place it is sent to, so a test can
// see whether it was given the slide alone or the clicked points, too.
class FakeShow : public SlideShow {
 public:
  explicit FakeShow(DeckPlace place) { go_to(place); }
  SlideShowStatus status() override { return status_; }
  void step(bool) override { ++status_.step; }
  void turn(bool) override {}
  void go_to(DeckPlace place) override {
    status_ = {.state = SessionState::Ready, .error = {}, .window = 1, .slide = place.slide, .step = place.step};
  }

 private:
  SlideShowStatus status_;
};

// Two screens that show a picture each, and two events that were marked.
class ReplayPlayback : public House {
 protected:
  void SetUp() override {
    app.cast = std::make_shared<CastEngine>();
    app.outputs = std::make_shared<OutputChannels>();
    // Screen ids begin at 1 and channels at 0, hence the ch + 1 in end_clip.
    for (uint64_t ch = 0; ch < 2; ++ch) app.outputs->append(std::make_shared<OutputChannel>(app, ScreenId{ch + 1}, ch, false));
    start(2);
    std::filesystem::create_directories(replay_folder());
    for (uint32_t id : {1, 2}) {
      const auto clip = std::make_shared<const ClipFile>(replay_folder() / fmt::format("event_{}.mp4", id));
      // One letter is enough: the tests look at which file is on air, not at its pictures.
      std::ofstream(clip->path) << "x";
      replay_state().lock()->events.push_back({.id = id, .name = "", .secs = 8, .angles = {{"Program", clip}}});
    }
    put_on_air(picture("a.png"), 0);
    put_on_air(picture("b.png"), 1);
  }
  // The events own their clips, and the state outlives the test, so it is emptied here for the
  // next one.
  void TearDown() override { *replay_state().lock() = {}; }
  EngineServices services() override {
    EngineServices services = House::services();
    services.playable_video = [](const std::string& path) -> Result<std::string> {
      if (path.ends_with("slow.mp4")) std::this_thread::sleep_for(std::chrono::milliseconds(100));  // the disk is busy
      return path;
    };
    // Comes after playable_video was replaced, so that whatever it builds on that service meets
    // the delay, too.
    follow_replays(app, services);
    services.open_deck = [](const std::string&, uint32_t) { return std::make_unique<FakeDeck>(); };
    services.start_slide_show = [](const SlideShowOrder& order) { return std::make_unique<FakeShow>(order.place); };
    services.can_run_slide_show = [](ScreenId) { return true; };
    return services;
  }

  ChannelPtr screen(uint64_t ch) { return get_channel(app, ch); }
  testing::AssertionResult shows(uint64_t ch, const std::string& name) {
    return eventually([&] { return file_of(query(ch).program->render) == name; });
  }
  // Reports second 8 of 8 and no longer playing, which is how the end of a clip looks. The path is
  // read from the screen first, so the report names the clip that is on air.
  void end_clip(uint64_t ch) {
    const std::string clip = video_on(ch).path;
    std::this_thread::sleep_for(std::chrono::milliseconds(160));  // reports right after a take are about the time before it
    report(ch + 1, clip, 8, 8, false);
  }
};

TEST_F(ReplayPlayback, EveryScreenPlaysItsOwnAndReturnsToWhatItShowed) {
  // Event 1 and then event 2 at half speed. The other screen starts and ends a replay of its own
  // in between, which must not disturb this queue.
  ASSERT_TRUE(play_replay_queue(screen(0), {{1, 0}, {2, 0}}, 0.5, true, true));
  ASSERT_TRUE(shows(0, "event_1.mp4"));
  ASSERT_TRUE(play_replay(screen(1), {.event = 1}));
  ASSERT_TRUE(shows(1, "event_1.mp4"));
  end_clip(0);
  EXPECT_TRUE(shows(0, "event_2.mp4"));
  end_clip(1);
  EXPECT_TRUE(shows(1, "b.png"));
  end_clip(0);
  EXPECT_TRUE(shows(0, "a.png"));
}

TEST_F(ReplayPlayback, AnEmptyScreenIsBlackAgain) {
  // With no program there is nothing to return to, so the end of the clip has to leave the program
  // empty.
  send(request::EndProgram{screen_id()});
  ASSERT_TRUE(play_replay(screen(0), {.event = 1}));
  ASSERT_TRUE(shows(0, "event_1.mp4"));
  end_clip(0);
  EXPECT_TRUE(eventually([&] { return !query().program; }));
}

TEST_F(ReplayPlayback, ACamerasViewLooksAndSoundsAsItsInputDid) {
  const auto camera = cue(SourceKind::Stream, "rtmp://:1935/live");
  camera->layout = InputLayout{.rotate = 180};
  camera->muted = true;
  const auto clip = std::make_shared<const ClipFile>(replay_folder() / "event_1_cam0.mp4");
  std::ofstream(clip->path) << "x";
  replay_state().lock()->events[0].angles.push_back({"Camera", clip, camera});
  // Goes back to angle 0 at the end, to see that the camera's rotation and mute do not stay on the
  // program's view.
  for (const size_t angle : {0, 1, 0}) {
    ASSERT_TRUE(play_replay(screen(0), {.event = 1, .angle = angle}));
    ASSERT_TRUE(shows(0, angle ? "event_1_cam0.mp4" : "event_1.mp4"));
    const CuePtr shown = query().program->cue;
    EXPECT_EQ(shown->layout, angle ? camera->layout : std::nullopt);
    EXPECT_EQ(shown->muted, angle == 1);
  }
}

TEST_F(ReplayPlayback, PreviewNeverReturnsToAFilmThatIsGone) {
  // The film waits ready in preview when its event is deleted. Playing event 2 must then not leave
  // a cue in preview whose file is gone; another one whose file exists will do.
  ASSERT_TRUE(play_replay(screen(0), {.event = 1, .to_program = false}));
  ASSERT_TRUE(eventually([&] { return query().preview && query().preview->info.state == SessionState::Ready; }));
  delete_replay_event(app, 1);
  ASSERT_TRUE(play_replay(screen(0), {.event = 2}));
  ASSERT_TRUE(shows(0, "event_2.mp4"));
  EXPECT_TRUE(eventually([&] { return query().preview && std::filesystem::exists(query().preview->cue->source); }));
}

TEST_F(ReplayPlayback, HighlightsOnAirGoOnAsTheyAreWhileAnEventIsPreviewed) {
  ASSERT_TRUE(play_replay_queue(screen(0), {{1, 0}, {2, 0}}, 0.25, true, true));
  ASSERT_TRUE(shows(0, "event_1.mp4"));
  // Event 1 is on air at 0.25 and in preview at other speeds, so the two must be kept apart
  // although they show the same file.
  for (const float speed : {1.0f, 0.5f}) {
    ASSERT_TRUE(play_replay(screen(0), {.event = 1, .speed = speed, .to_program = false}));
    EXPECT_TRUE(eventually([&] {
      const auto preview = query().preview;
      // film points into preview, so that copy has to live as long as the pointer is used.
      const auto* film = preview ? std::get_if<RenderVideo>(&preview->render) : nullptr;
      return film && film->rate == speed;
    }));
    EXPECT_EQ(video_on().rate, 0.25f);
  }
  // The queue has survived both previews and moves on to its second event.
  end_clip(0);
  EXPECT_TRUE(shows(0, "event_2.mp4"));
}

TEST_F(ReplayPlayback, TheOtherViewComesToPreviewOnceTheFirstIsOnAir) {
  ReplayEvent slow{.id = 3, .name = "", .secs = 8, .angles = {}};
  // The name event_3_slow.mp4 ends in what playable_video holds up by 100 ms, so the camera's view
  // would be first if nothing kept it back.
  for (const char* view : {"slow", "camera"}) {
    const auto clip = std::make_shared<const ClipFile>(replay_folder() / fmt::format("event_3_{}.mp4", view));
    std::ofstream(clip->path) << "x";
    slow.angles.push_back({view, clip});
  }
  replay_state().lock()->events.push_back(slow);
  select_replay_channel(app, "AB");
  ASSERT_TRUE(play_replay(screen(0), {.event = 1}));
  ASSERT_TRUE(shows(0, "event_1.mp4"));
  ASSERT_TRUE(play_replay(screen(0), {.event = 3}));
  // Program and preview are judged from one snapshot; a later query could find the program caught
  // up and hide a wrong order.
  ChannelSnapshot now;
  ASSERT_TRUE(eventually([&] {
    now = query();
    return now.preview && now.preview->cue->source.ends_with("event_3_camera.mp4");
  }));
  EXPECT_EQ(file_of(now.program->render), "event_3_slow.mp4");
}

TEST_F(ReplayPlayback, ReturnsToWhatAReplayTakenByHandCameInThePlaceOf) {
  ASSERT_TRUE(play_replay(screen(0), {.event = 1}));
  ASSERT_TRUE(shows(0, "event_1.mp4"));
  end_clip(0);
  ASSERT_TRUE(shows(0, "a.png"));
  put_on_air(picture("c.png"));
  ASSERT_TRUE(play_replay(screen(0), {.event = 1, .to_program = false}));
  ASSERT_TRUE(eventually([&] { return query().preview && query().preview->info.state == SessionState::Ready; }));
  // Taken by hand, event 1 replaces c.png without play_replay putting it on air. Event 2 follows
  // it, and its end must lead to c.png: neither to a.png, where the first replay returned, nor to
  // event 1.
  take();
  ASSERT_TRUE(shows(0, "event_1.mp4"));
  ASSERT_TRUE(play_replay(screen(0), {.event = 2}));
  ASSERT_TRUE(shows(0, "event_2.mp4"));
  end_clip(0);
  EXPECT_TRUE(shows(0, "c.png"));
}

TEST_F(ReplayPlayback, TheFilmsOfAMultiViewGoOnWhereTheyWere) {
  const auto film = cue(SourceKind::Video, file("film.mp4"));
  // The view names its layer by id, so the film has to be in the show to be found.
  app.shared->show.lock()->cues.push_back(film);
  const auto view = cue(SourceKind::Image, "");
  view->layers = {{film->id, {}}};
  put_on_air(view);
  // The pointer leads into a static copy and holds only until the next call, which overwrites it.
  const auto film_in_view = [&]() -> const RenderVideo* {
    static RenderSpec render;
    render = query().program->render;
    const auto* multi = std::get_if<RenderMulti>(&render);
    return multi && !multi->items.empty() ? std::get_if<RenderVideo>(&multi->items[0].render) : nullptr;
  };
  ASSERT_TRUE(eventually([&] { return film_in_view(); }));
  const std::string path = film_in_view()->path;
  std::this_thread::sleep_for(std::chrono::milliseconds(160));  // what is reported right after a take is about the time before it
  // The film is 40 s into its 90 and playing. A return that began it anew would ask for a place
  // before 40.
  report(1, path, 40, 90, true);
  ASSERT_TRUE(play_replay(screen(0), {.event = 1}));
  ASSERT_TRUE(shows(0, "event_1.mp4"));
  end_clip(0);
  EXPECT_TRUE(eventually([&] { return film_in_view() && film_in_view()->seek_to >= 40; }));
}

TEST_F(ReplayPlayback, ASlideComesBackWithThePointsThatWereClickedIn) {
  const auto deck = cue(SourceKind::PowerPoint, file("deck.pptx"));
  deck->start_index = 2;
  const auto stands_at = [&](uint32_t step) {
    return eventually([&] {
      const auto program = query().program;
      return program->cue->id == deck->id && program->info.item_index == 2 && program->info.step == step;
    });
  };
  put_on_air(deck);
  // One click on the slide, so the deck stands at step 1 when the replay covers it.
  send(request::ProgramCommand{screen_id(), Action::NextStep});
  ASSERT_TRUE(stands_at(1));
  ASSERT_TRUE(play_replay(screen(0), {.event = 1}));
  ASSERT_TRUE(shows(0, "event_1.mp4"));
  end_clip(0);
  // Nobody clicks a second time, so the step must have been remembered along with the slide.
  EXPECT_TRUE(stands_at(1));
}

}  // namespace
}  // namespace zuno
