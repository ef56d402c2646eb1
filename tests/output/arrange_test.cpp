/*
 * Checks which window ends up on top by reading single pixels from the screen. The program,
 * overlay, curtain and console windows have one colour each, so the colour at a point names the
 * window seen there. A test places outputs with add_screen, changes them through calls such as
 * set_overlay_slot, set_curtain or apply_output_settings, and then reads a point inside the
 * output. Arranging may finish after the call returns, so most reads follow wait_until_arranged or
 * poll with eventually. Tests in which the console is raised or hidden run zorder_guard_loop on a
 * thread, which they end by setting app.exiting before the join.
 */
#include "output/arrange.h"

#include "base/log.h"
#include "output/channel_management.h"
#include "output/curtain.h"
#include "output/monitor_watch.h"
#include "output/output_capture.h"
#include "output/output_fixture.h"
#include "output/overlays.h"
#include "output/placing.h"
#include "output/status.h"
#include "state/running.h"

namespace zuno {
namespace {

struct Arrange : OutputTest {
  // Grabs a rectangle of one pixel and puts its bytes together as 0xRRGGBB. The bytes come in the
  // order blue, green, red: 0x56, 0x34, 0x12 give 0x123456, which can be compared with the colours
  // below and with those of a TestWindow.
  uint32_t color_at(int x, int y) {
    auto pixel = grab_screen_rect({x, y, 1, 1}, 1, 1);
    return pixel->bytes[2] << 16 | pixel->bytes[1] << 8 | pixel->bytes[0];
  }
  static constexpr uint32_t program = 0x800000, overlay = 0x008000, curtain = 0x000080, console = 0x808080;

  // Each call makes a new id, so two slots filled from it hold two different items, although
  // everything else about them is the same.
  static OverlayItem picture() { return {*new_uuid(), "Logo", "image", "/logo.png", false, false, {}, 100, {}}; }
};

TEST_F(Arrange, EveryOutputIsAStackOverTheConsole) {
  // The first output covers x 100 to 499 and the second x 600 to 999, both y 100 to 324. So (300,
  // 200) lies in the first, (800, 200) in the second, and (550, 200) in the gap, where the console
  // must show.
  OutputChannel &first = add_screen({100, 100, 400, 225}), &second = add_screen({600, 100, 400, 225});
  EXPECT_EQ(color_at(300, 200), program);
  EXPECT_EQ(color_at(800, 200), program);
  EXPECT_EQ(color_at(550, 200), console);
  set_overlay_slot(first, 0, false, picture());
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(color_at(300, 200), overlay);
  EXPECT_EQ(color_at(800, 200), program);
  // The colour is read straight afterwards, without a wait: set_curtain has to return only when
  // the curtain is already up.
  ASSERT_TRUE(set_curtain(first, CurtainMode::Black));
  EXPECT_EQ(color_at(300, 200), curtain);
  EXPECT_TRUE(check_window_stacking(first));
  EXPECT_TRUE(check_window_stacking(second));

  // Released, nothing of it is left on the screen, and all of it comes back.
  set_output_released(first, true);
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(color_at(300, 200), console);
  EXPECT_TRUE(check_window_stacking(first));
  set_output_released(first, false);
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(color_at(300, 200), curtain);
  // The overlay was never taken out of its slot, so lifting the curtain must bring it back without
  // setting it again.
  ASSERT_TRUE(set_curtain(first, CurtainMode::None));
  EXPECT_EQ(color_at(300, 200), overlay);
}

TEST_F(Arrange, AClickThatRaisesTheConsoleDoesNotBuryAnOutput) {
  OutputChannel& screen = add_screen({100, 100, 400, 225});
  // The loop runs until app.exiting is set. The lambda uses the fixture's app, so the thread has
  // to be joined before the test ends.
  std::thread guard([&] { zorder_guard_loop(app); });
  for (int i = 0; i < 5; ++i) {
    // This lays the console over the whole output, as a click on it would. Nothing here calls
    // arrange_output_windows, so only the guard can bring the output up again; the rounds show
    // that it does so more than once.
    place_window(native_window("main"), {0, 0, 1600, 900}, Placement::Topmost);
    EXPECT_TRUE(eventually([&] { return color_at(300, 200) == program; })) << i;
  }
  app.exiting = true;
  guard.join();
  EXPECT_TRUE(check_window_stacking(screen));
}

TEST_F(Arrange, AMinimisedConsoleTakesThePictureInItsProgramTileAlong) {
  // An empty rectangle gives the first output no place of its own. Its program_tile then decides
  // where it stands, here x 100 to 499 and y 100 to 324, around the point (300, 200). The second
  // has its own place and must not follow the console.
  OutputChannel &tile = add_screen({0, 0, 0, 0}), &window = add_screen({600, 100, 400, 225});
  tile.state.lock()->program_tile = Rect{100, 100, 400, 225};
  std::thread guard([&] { zorder_guard_loop(app); });
  const WindowId main = native_window("main");
  for (int i = 0; i < 2; ++i) {
    place_window(main, {0, 0, 1600, 900}, Placement::Topmost);
    EXPECT_TRUE(eventually([&] { return color_at(300, 200) == program; }));
    hide_window(main);
    // 0 is the bare desktop. The console's grey would mean that the console is still there, and
    // the program colour that the tile stayed behind without it.
    EXPECT_TRUE(eventually([&] { return color_at(300, 200) == 0; }));
    EXPECT_EQ(color_at(800, 200), program);
  }
  app.exiting = true;
  guard.join();
  EXPECT_TRUE(check_window_stacking(window));
}

TEST_F(Arrange, OtherProgramsMayCoverAnOutputWithoutAMonitorButNotADetachedOne) {
  OutputChannel& screen = add_screen({100, 100, 400, 225});
  // A window of another process that covers x 0 to 799 and y 0 to 599, and with it the whole
  // output. Arranging must leave it on top as long as the output is not detached.
  TestWindow browser({0, 0, 800, 600}, {.color = 0x123456, .process = 1});
  arrange_output_windows(screen);
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(color_at(300, 200), 0x123456u);
  screen.detached = true;
  arrange_output_windows(screen);
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(color_at(300, 200), program);
}

TEST_F(Arrange, AnOutputWithoutAMonitorIsRecordedInFullSizeWithWhatLiesOverIt) {
  OutputChannel& screen = add_screen({0, 0, 0, 0});
  screen.state.lock()->program_tile = Rect{100, 100, 400, 225};
  arrange_output_windows(screen);
  ASSERT_TRUE(eventually([&] { return color_at(300, 200) == program; }));
  // Shrinks the picture that a recording would take to one pixel and returns its colour, or 0
  // while there is no picture to find or to grab, so that eventually can go on asking. With clean
  // set, the overlay must be missing from it.
  auto recorded = [&](bool clean) -> uint32_t {
    const auto shown = find_output_picture(screen, clean);
    auto picture = shown ? grab_window_picture(*shown, 1, 1) : std::nullopt;
    if (!picture) return 0;
    // The picture has the full width of 1920, not the 400 of the tile.
    EXPECT_EQ(shown->part->w, 1920);
    return static_cast<uint32_t>(picture->bytes[2] << 16 | picture->bytes[1] << 8 | picture->bytes[0]);
  };
  {
    // The output is drawn in full size for as long as held lives. Meanwhile its tile is empty and
    // the console shows there; the end of this block gives the output back to its tile. The
    // overlay is set in between, so it must be in the recording first and in the tile afterwards.
    auto held = draw_in_full_size(screen.shared_from_this(), {1920, 1080});
    EXPECT_EQ(color_at(300, 200), console);
    EXPECT_TRUE(build_output_status(screen).aside);
    set_overlay_slot(screen, 0, false, picture());
    EXPECT_TRUE(eventually([&] { return recorded(false) == overlay; }));
    EXPECT_EQ(recorded(true), program);
  }
  EXPECT_TRUE(eventually([&] { return color_at(300, 200) == overlay; }));
}

TEST_F(Arrange, TheProgramTileShowsWhatTheAudienceSees) {
  OutputChannel &first = add_screen({100, 100, 400, 225}), &second = add_screen({600, 100, 400, 225});
  // The point (400, 700) lies in the tile, which covers x 300 to 619 and y 600 to 779, and below
  // both outputs, which end at y 324. What is read here can therefore only come from the tile, the
  // console or what covers them.
  const auto tile_becomes = [&](uint32_t colour) { return eventually([&] { return color_at(400, 700) == colour; }); };
  // Both channels get a cue and the same tile, because the tile shows the active channel and the
  // test switches between them. The second has neither overlay nor curtain, so the switch can be
  // told by the colour.
  for (OutputChannel* screen : {&first, &second}) {
    auto state = screen->state.lock();
    state->program_cue = make_cue(SourceKind::Image);
    state->program_tile = Rect{300, 600, 320, 180};
  }
  std::thread guard([&] { zorder_guard_loop(app); });
  arrange_output_windows(first);
  EXPECT_TRUE(tile_becomes(program));
  // The value for a missing event is the opposite of the one awaited, here and where the tile goes
  // away. An event that was never sent can't pass for the right answer.
  EXPECT_TRUE(eventually([&] { return last_event("main", "pgm-monitor").bool_or(false); }));
  set_overlay_slot(first, 0, false, picture());
  EXPECT_TRUE(tile_becomes(overlay));
  ASSERT_TRUE(set_curtain(first, CurtainMode::Black));
  EXPECT_TRUE(tile_becomes(curtain));
  set_active_channel(app, 1);
  EXPECT_TRUE(tile_becomes(program));
  set_active_channel(app, 0);
  EXPECT_TRUE(tile_becomes(curtain));

  // It stays between the console and what covers the console.
  place_window(native_window("main"), {0, 0, 1600, 900}, Placement::Topmost);
  EXPECT_TRUE(tile_becomes(curtain));
  {
    // The browser covers x 200 to 999 and y 500 to 899 and so the tile. It is destroyed at the end
    // of the block, before the console is hidden, so that 0 can be read there afterwards.
    TestWindow browser({200, 500, 800, 400}, {.color = 0x123456, .process = 1});
    arrange_output_windows(first);
    ASSERT_TRUE(wait_until_arranged());
    EXPECT_EQ(color_at(400, 700), 0x123456u);
  }
  hide_window(native_window("main"));
  EXPECT_TRUE(tile_becomes(0));
  EXPECT_TRUE(eventually([&] { return !last_event("main", "pgm-monitor").bool_or(true); }));
  place_window(native_window("main"), {0, 0, 1600, 900}, Placement::Topmost);
  EXPECT_TRUE(tile_becomes(curtain));

  // Where the console shows something itself, it is out of the way.
  const auto gives_way = [&](auto change) {
    auto before = first.state.lock()->program_tile;
    change(*first.state.lock());
    arrange_output_windows(first);
    const bool gone = tile_becomes(console);
    first.state.lock()->program_tile = before;
    arrange_output_windows(first);
    return gone && tile_becomes(curtain);
  };
  EXPECT_TRUE(gives_way([](ChannelState& state) { state.program_tile = Rect{-32000, -32000, 640, 360}; }));
  EXPECT_TRUE(gives_way([](ChannelState& state) { state.program_tile = Rect{300, 200, 320, 500}; }));  // meets the output
  // With no cue on Program there is nothing for the tile to show. This comes last because
  // gives_way would not put the cue back.
  first.state.lock()->program_cue.reset();
  arrange_output_windows(first);
  EXPECT_TRUE(tile_becomes(console));
  app.exiting = true;
  guard.join();
}

TEST_F(Arrange, AMonitorThatGoesAndComesBackTakesOnlyItsOwnOutputAlong) {
  // The geometry is width/millimetres x height/millimetres + x + y. LEFT covers x 0 to 799 and
  // RIGHT x 800 to 1599, so (10, 10) tells what is on LEFT and (810, 10) what is on RIGHT.
  add_monitor("LEFT", "800/200x900/200+0+0", "screen");
  add_monitor("RIGHT", "800/200x900/200+800+0");
  // Counts only the two messages about RIGHT, one for the loss and one for the return. It is
  // atomic because the watch may log from another thread than the one that reads it here.
  std::atomic<int> lines = 0;
  set_log_sink([&](LogLevel, std::string_view, std::string_view message) { lines += message == "Output screen lost RIGHT" || message == "Output screen RIGHT reconnected"; });
  OutputChannel &left = add_screen({100, 100, 400, 225}), &right = add_screen({0, 0, 0, 0});
  OutputSettings settings;
  settings.monitor = "RIGHT";
  settings.aspect = Aspect::Full;
  apply_output_settings(right, settings);
  set_overlay_slot(right, 0, false, picture());
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(color_at(810, 10), overlay);

  static std::atomic<int> changes = 0;  // as the walls that stand in a screen's place hear of them
  on_outputs_changed([](App&) { ++changes; });
  start_monitor_watch(app);
  // Only RIGHT goes. The output on it must vanish and be reported lost, with one log line and one
  // call to the listener, while the left output keeps its place and its status.
  remove_monitor("RIGHT");
  EXPECT_TRUE(eventually([&] { return color_at(810, 10) == console; }));
  EXPECT_TRUE(eventually([&] { return changes == 1; }));
  EXPECT_TRUE(build_output_status(right).lost);
  EXPECT_THAT(*build_output_status(right).warning, testing::StartsWith("OUTPUT SCREEN LOST RIGHT"));
  EXPECT_EQ(color_at(300, 200), program);
  EXPECT_FALSE(build_output_status(left).lost);
  EXPECT_EQ(lines, 1);

  // The settings are not applied again: the output has to find its way back by the name of its
  // monitor, with its overlay still in the slot.
  add_monitor("RIGHT", "800/200x900/200+800+0");
  EXPECT_TRUE(eventually([&] { return color_at(810, 10) == overlay; }));
  EXPECT_TRUE(eventually([&] { return changes == 2; }));
  EXPECT_EQ(lines, 2);

  // A lost output that gets another monitor is seen there at once.
  remove_monitor("RIGHT");
  // The loss has to be noticed before the new settings are applied; otherwise this would only be a
  // move between two monitors and not the rescue of a lost output.
  EXPECT_TRUE(eventually([&] { return build_output_status(right).lost; }));
  settings.monitor = "LEFT";
  apply_output_settings(right, settings);
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(color_at(10, 10), overlay);
}

TEST_F(Arrange, TheConsoleSeesAnOutputThatLiesOffTheScreen) {
  // The output covers x -5000 to -4601, so no pixel of it is on the screen. The picture has to
  // come from its windows and not from a grab of the screen.
  OutputChannel& screen = add_screen({-5000, 0, 400, 225});
  EXPECT_TRUE(eventually([&] { return capture_output_jpeg(screen, 320, 180).has_value(); }));
}

TEST_F(Arrange, AMonitorUnpluggedBeforeTheStartIsReportedAsLost) {
  OutputSettings settings;
  settings.monitor = "RIGHT";
  // No monitor RIGHT has been added and no watch is running, so the channel must find out by
  // itself, while it is being made, that its monitor is missing.
  ChannelPtr screen = new_output_channel_state(app, 0, settings);
  EXPECT_TRUE(build_output_status(*screen).lost);
  EXPECT_TRUE(build_output_status(*screen).warning);
}

TEST_F(Arrange, AnIdleDesktopDoesNotGoBlankWhileAnythingRuns) {
  add_screen({100, 100, 400, 225});
  // Reports a running recording until app.exiting is set, and nothing from then on.
  add_running([&app = app] { return app.exiting ? std::vector<std::string>() : std::vector<std::string>{"a recording"}; });
  // Starts the X screen saver at once, with a picture instead of a blank screen. It covers the
  // output, which the next check makes sure of; only then does the colour below prove that the
  // watch has ended it.
  ASSERT_EQ(std::system("xset s noblank s 600 600 s activate"), 0);
  EXPECT_NE(color_at(300, 200), program);
  start_monitor_watch(app);
  EXPECT_TRUE(eventually([&] { return color_at(300, 200) == program; }));
}

TEST_F(Arrange, ClearingOneSlotDoesNotCutAnotherShort) {
  OutputChannel& screen = add_screen({100, 100, 400, 225});
  // Slot 0 fades for 1000 ms and slot 1 is cut at once. The window must outlast the longer one,
  // 1000 + 900 = 1900 ms, even though slot 1 is cleared second; the check at the end allows 50 ms
  // less.
  app.shared->show.lock()->overlay_fx = {{"fade", 1000}, {"cut", 0}};
  set_overlay_slot(screen, 0, false, picture());
  set_overlay_slot(screen, 1, false, picture());
  ASSERT_TRUE(eventually([&] { return color_at(300, 200) == overlay; }));
  // Drops the events sent while the slots were filled, so that the count below holds only those of
  // the clearing: two for three calls.
  forget_events();
  auto cleared = std::chrono::steady_clock::now();
  set_overlay_slot(screen, 0, false, std::nullopt);
  set_overlay_slot(screen, 1, false, std::nullopt);
  set_overlay_slot(screen, 1, false, std::nullopt);  // nothing changes, nothing is sent
  EXPECT_EQ(count_events(window_label("overlay", screen), "overlays"), 2u);
  EXPECT_TRUE(eventually([&] { return color_at(300, 200) == program; }));
  auto stayed = std::chrono::steady_clock::now() - cleared;
  EXPECT_GE(stayed, std::chrono::milliseconds(1850));  // 1000 of the longer fade and 900
}

TEST_F(Arrange, WithoutACompositorAnOverlayDoesNotBlackenThePicture) {
  OutputChannel& screen = add_screen({100, 100, 400, 225});
  set_overlay_slot(screen, 0, false, picture());
  ASSERT_TRUE(eventually([&] { return color_at(300, 200) == overlay; }));
  std::thread guard([&] { zorder_guard_loop(app); });
  place_window(native_window("main"), {0, 0, 1600, 900}, Placement::Topmost);
  ASSERT_TRUE(eventually([&] { return color_at(300, 200) == overlay; }));  // the guard is at work
  // Without a compositor a window can't be transparent, and an empty part of the overlay would
  // show black. The overlay therefore has to leave the screen, and filling another slot must not
  // bring it back.
  compositor().reset();
  EXPECT_TRUE(eventually([&] { return color_at(300, 200) == program; }));
  set_overlay_slot(screen, 1, false, picture());
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(color_at(300, 200), program);
  app.exiting = true;
  guard.join();
}

TEST_F(Arrange, TheCurtainFallsOnlyOnceItsPictureIsThere) {
  OutputChannel& screen = add_screen({100, 100, 400, 225});
  // set_curtain with Hold waits for the curtain's page to report its picture, and that report
  // comes from this test. On the same thread the two would wait for each other, so the call gets
  // its own.
  std::thread hold([&] { EXPECT_TRUE(set_curtain(screen, CurtainMode::Hold)); });
  ASSERT_TRUE(eventually([&] { return count_events(window_label("curtain", screen), "curtain") == 1; }));
  EXPECT_EQ(color_at(300, 200), program);
  for (std::string_view kind : {"curtain", "overlay"}) {  // their pages have drawn themselves in the size of the screen
    EXPECT_EQ(get_window_rect(channel_window_handle(screen, kind)), (Rect{-32000, -32000, 400, 225})) << kind;
  }
  Json event = last_event(window_label("curtain", screen), "curtain");
  EXPECT_EQ(event["mode"].text_or(""), "Hold");
  EXPECT_TRUE(std::filesystem::exists(event["image"].text_or("")));
  // The id from the event tells which curtain the report is for. It lets set_curtain return on the
  // other thread, after which the curtain must be up.
  curtain_page_shown(screen, static_cast<uint64_t>(event["id"].number_or(0)));
  hold.join();
  EXPECT_EQ(color_at(300, 200), curtain);
  EXPECT_EQ(build_output_status(screen).curtain, "Hold");

  // Nothing to freeze: the curtain stays as it is.
  set_output_released(screen, true);
  auto refused = set_curtain(screen, CurtainMode::Hold);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().text, "cannot capture the output");
}

TEST_F(Arrange, ASlideShowThatCannotBeHadLeavesTheRunningProgramAlone) {
  OutputChannel& screen = add_screen({100, 100, 400, 225});
  // The window covers x 0 to 299 and y 0 to 199, so (300, 200) is just outside it. Its colour can
  // appear there only when the show has been moved into the output.
  TestWindow show({0, 0, 300, 200}, {.color = 0xabcdef, .process = 1});
  ASSERT_TRUE(set_program_render(screen, RenderNative{static_cast<int64_t>(show.id())}, make_cue(SourceKind::PowerPoint)));
  EXPECT_TRUE(eventually([&] { return color_at(300, 200) == 0xabcdef; }));
  forget_events();
  // 12345 stands for a window that can't be had. The call has to fail before anything is changed:
  // the old show stays in sight and the program page gets no render event.
  EXPECT_FALSE(set_program_render(screen, RenderNative{12345}, make_cue(SourceKind::PowerPoint)));
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(color_at(300, 200), 0xabcdefu);
  EXPECT_EQ(count_events(window_label("program", screen), "render"), 0u);

  // Off Program it waits, alive and far outside.
  ASSERT_TRUE(set_program_render(screen, RenderNone{}, nullptr));
  EXPECT_TRUE(eventually([&] { return get_window_rect(show.id())->x < -10000; }));
}

TEST_F(Arrange, TheLastSlideStaysUntilTheNextPictureIsDrawn) {
  OutputChannel& screen = add_screen({100, 100, 400, 225});
  // Held by pointer so that the test can destroy the window in the middle, as happens when a show
  // ends.
  auto show = std::make_unique<TestWindow>(Rect{0, 0, 300, 200}, TestWindow::Look{.color = 0xabcdef, .process = 1});
  ASSERT_TRUE(set_program_render(screen, RenderNative{static_cast<int64_t>(show->id())}, make_cue(SourceKind::PowerPoint)));
  EXPECT_TRUE(eventually([&] { return color_at(300, 200) == 0xabcdef; }));
  ASSERT_TRUE(wait_until_arranged());
  ASSERT_TRUE(set_program_render(screen, RenderImage{"/a.png"}, make_cue(SourceKind::Image)));
  const WindowId ended = show->id();
  show.reset();  // the engine ends it at once
  ASSERT_TRUE(eventually([&] { return !window_exists(ended); }));
  // The window is gone, yet its colour is still there: what is seen is a picture kept of the last
  // slide. It stays until the page reports the new render as drawn.
  EXPECT_EQ(color_at(300, 200), 0xabcdefu);
  // The number is read in a statement of its own, so that the lock on the state is released before
  // program_page_shown is called.
  const uint64_t number = screen.state.lock()->render_number;
  program_page_shown(screen, number);
  EXPECT_TRUE(eventually([&] { return color_at(300, 200) == program; }));
}

TEST_F(Arrange, ASlideShowThatWasNeverSeenDoesNotCoverWhatFollowsIt) {
  OutputChannel& screen = add_screen({100, 100, 400, 225});
  // While the output is released, the slide show never reaches the screen, so there is no last
  // slide to keep. The image must then be seen as soon as the output returns, without the page
  // having reported anything.
  set_output_released(screen, true);
  TestWindow show({0, 0, 300, 200}, {.color = 0xabcdef, .process = 1});
  ASSERT_TRUE(set_program_render(screen, RenderNative{static_cast<int64_t>(show.id())}, make_cue(SourceKind::PowerPoint)));
  ASSERT_TRUE(wait_until_arranged());
  ASSERT_TRUE(set_program_render(screen, RenderImage{"/a.png"}, make_cue(SourceKind::Image)));
  set_output_released(screen, false);
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(color_at(300, 200), program);
}

}  // namespace
}  // namespace zuno
