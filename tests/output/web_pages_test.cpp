/*
 * Follows web pages between Preview and Program, checking what is seen by grabbing a pixel and
 * what is heard by the mute flag. A screen has two web windows that trade roles, so a page made
 * ready in Preview can go on air in the window it already has. Placing runs on another thread, so
 * the tests wait with `shows`, `gets_heard` or `wait_until_arranged` before judging. The fake
 * pages report their loads by themselves unless a test clears that hook, and the Program page
 * reports drawing only when a test calls `program_page_drew`.
 */
#include "output/page_commands.h"
#include "output/arrange.h"
#include "output/change_input.h"
#include "output/status.h"
#include "output/web_pages.h"
#include "output/window_order.h"

#include "output/output_fixture.h"

namespace zuno {
namespace {

const std::string a = "https://example.org/a", b = "https://example.org/b", c = "https://example.org/c";

struct WebPages : OutputTest {
  OutputChannel* screen = nullptr;
  std::map<std::string, CuePtr> cues;

  void SetUp() override {
    OutputTest::SetUp();
    // Covers the point 400, 300 that `on_screen` samples.
    screen = &add_screen({100, 100, 640, 360});
  }
  // As the engine does it.
  Result<> take(const std::string& url) {
    // One cue for each address, so taking an address again is a take of the same cue.
    if (!cues.contains(url)) cues[url] = make_cue(SourceKind::WebPage, url);
    return set_program_render(*screen, RenderBrowser{url}, cues[url]);
  }
  Result<> end_program() { return set_program_render(*screen, RenderNone{}, nullptr); }
  void preview(const std::string& url) {
    if (url.empty()) set_preview_web_page(*screen, RenderNone{});
    else set_preview_web_page(*screen, RenderBrowser{url});
  }
  // The page that the audience sees; empty when it is the Program page.
  std::string on_screen() {
    // The bytes come as blue, green, red. The colours are those that the fake create_web_window
    // gives each kind of window, so they tell which window is on top and thereby whose address to
    // return.
    auto pixel = grab_screen_rect({400, 300, 1, 1}, 1, 1);
    uint32_t color = pixel->bytes[2] << 16 | pixel->bytes[1] << 8 | pixel->bytes[0];
    if (color == 0x008080) return fake_web_windows().page(window_label("canva", *screen));
    if (color == 0x808000) return fake_web_windows().page(window_label("canvapvw", *screen));
    return color == 0x800000 ? "" : "something else";
  }
  bool shows(const std::string& url) { return eventually([&] { return on_screen() == url; }); }
  bool is_heard(const std::string& url) {
    // Asked anew each time, since the window that serves Program changes with the takes.
    const std::string label = web_window_label(*screen, false);
    return fake_web_windows().page(label) == url && !fake_web_windows().muted(label);
  }
  bool gets_heard(const std::string& url) { return eventually([&] { return is_heard(url); }); }
  void program_page_drew() {
    // Read in a statement of its own, so the state is unlocked again before the report is made.
    // The number must be the current one, as the page confirms a particular render.
    const uint64_t number = screen->state.lock()->render_number;
    program_page_shown(*screen, number);
  }
};

TEST_F(WebPages, APageFromPreviewGoesOnAirAndComesBackWithoutLoadingAgain) {
  preview(a);
  ASSERT_TRUE(eventually([&] { return fake_web_windows().page(web_window_label(*screen, true)) == a; }));
  const std::string label = web_window_label(*screen, true);
  // Counted before the take; the same count at the end proves that the page went on air, off and
  // back to Preview without a navigation.
  const size_t visits = fake_web_windows().visits(label);
  ASSERT_TRUE(take(a));
  // The window itself changes its role, so the label that was Preview's is now Program's.
  EXPECT_EQ(web_window_label(*screen, false), label);
  EXPECT_TRUE(shows(a));
  EXPECT_TRUE(gets_heard(a));
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_NE(fake_web_windows().page(web_window_label(*screen, true)), a) << "nobody asked for it in Preview";
  // The edit is a copy with the same id, as in the program. The mute is checked without waiting,
  // so it must be in force when the refresh returns.
  Cue muted = *cues[a];
  muted.muted = true;
  refresh_output_for_cue(*screen, muted);
  EXPECT_FALSE(is_heard(a));

  ASSERT_TRUE(end_program());
  program_page_drew();
  EXPECT_TRUE(shows(""));
  EXPECT_TRUE(eventually([&] { return fake_web_windows().muted(label); }));
  // Cleared first, so that the request for `a` is a new one and has to find the window that still
  // holds it.
  preview("");
  preview(a);
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(web_window_label(*screen, true), label);
  EXPECT_EQ(fake_web_windows().visits(label), visits);
}

TEST_F(WebPages, TheOperatorNoLongerTypesIntoAPageThatGoesOnAir) {
  add_output_page_commands(app);
  preview(a);
  ASSERT_TRUE(wait_until_arranged());
  // Switches the operator's typing on for Preview of screen 0. The take must then end it by itself
  // and tell the console once.
  const CommandArgs interact("web_interact", {Json(Json::Object{{"ch", 0}, {"on", true}}), {}}, "main");
  ASSERT_TRUE(app.commands.find("web_interact")->body(interact));
  ASSERT_TRUE(take(a));
  EXPECT_TRUE(eventually([&] { return count_events("main", "web-interact-ended") == 1; }));
}

TEST_F(WebPages, TakeEndTakeNeverEndsOnABlankPage) {
  preview(a);
  ASSERT_TRUE(wait_until_arranged());
  // Repeated because the page has to survive each end of the program, hidden and muted in its
  // window, to be shown again.
  for (int i = 0; i < 4; ++i) {
    ASSERT_TRUE(take(a));
    ASSERT_TRUE(shows(a)) << i;
    EXPECT_TRUE(gets_heard(a)) << i;
    ASSERT_TRUE(end_program());
    program_page_drew();
    ASSERT_TRUE(shows("")) << i;
  }
}

TEST_F(WebPages, APageKeptFromEarlierGoesBackToPreviewWhileAnotherIsOnAir) {
  ASSERT_TRUE(take(a));
  ASSERT_TRUE(shows(a));
  ASSERT_TRUE(end_program());
  program_page_drew();
  preview(b);
  ASSERT_TRUE(wait_until_arranged());
  ASSERT_TRUE(take(b));
  ASSERT_TRUE(shows(b));
  // The window that kept `a` has to serve Preview again without disturbing `b` in the other one.
  preview(a);
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_TRUE(shows(b));
  EXPECT_TRUE(eventually([&] { return fake_web_windows().page(web_window_label(*screen, true)) == a; }));
  ASSERT_TRUE(take(a));
  EXPECT_TRUE(shows(a));
}

TEST_F(WebPages, PreviewNeverShowsAnEarlierPageInPlaceOfTheOneThatWasTaken) {
  // Preview needs a tile on the console, or there would be no place where a wrong page could
  // appear.
  screen->state.lock()->preview_tile = Rect{800, 500, 320, 180};
  ASSERT_TRUE(take(a));
  ASSERT_TRUE(shows(a));
  preview(b);
  ASSERT_TRUE(wait_until_arranged());
  ASSERT_TRUE(take(b));  // with "swap" switched off
  ASSERT_TRUE(shows(b));
  // After the take the other window still holds `a`, which Preview did not ask for. Window 0 means
  // that nothing is shown there until the reload below puts `b` into it.
  EXPECT_EQ(find_window_order(*screen).preview_page.window, 0u);
  ASSERT_TRUE(navigate_web_page(*screen, true, "reload"));
  ASSERT_TRUE(wait_until_arranged());
  const std::string label = web_window_label(*screen, true);
  EXPECT_EQ(find_window_order(*screen).preview_page.window, native_window(label));
  EXPECT_EQ(fake_web_windows().page(label), b);
}

TEST_F(WebPages, AnotherPageReplacesTheOneOnAirOnlyOnceItIsDrawn) {
  ASSERT_TRUE(take(a));
  ASSERT_TRUE(shows(a));
  fake_web_windows().on_loaded({});  // the next pages are slow
  // Three ways from `a` to `c`: directly, by way of `b`, and by way of an ended program. In all of
  // them `a` has to stay in sight and `c` silent until `c` reports its load.
  for (std::string before : {"", "another page", "nothing"}) {
    if (!before.empty()) {
      ASSERT_TRUE(before == "nothing" ? end_program() : take(b));
    }
    ASSERT_TRUE(take(c));
    // Moves the deadline for the leaving page into the past, to show that running out of time does
    // not uncover a page that is not drawn.
    screen->state.lock()->leaving->until -= std::chrono::minutes(5);  // as if it took that long
    arrange_output_windows(*screen);
    ASSERT_TRUE(wait_until_arranged());
    EXPECT_EQ(on_screen(), a) << before;
    EXPECT_FALSE(is_heard(c)) << before;
    web_page_loaded(app, web_window_label(*screen, false));
    ASSERT_TRUE(shows(c)) << before;
    EXPECT_TRUE(gets_heard(c)) << before;
    // Puts `a` back on air for the next round. Its load is reported by hand too, as the hook is
    // still cleared.
    ASSERT_TRUE(take(a));
    ASSERT_TRUE(wait_until_arranged());
    web_page_loaded(app, web_window_label(*screen, false));
    ASSERT_TRUE(shows(a));
  }
}

TEST_F(WebPages, APageThatIsDrawnWhileItsVolumeIsSetIsHeard) {
  fake_web_windows().on_loaded({});
  ASSERT_TRUE(take(a));
  ASSERT_TRUE(wait_until_arranged());
  std::atomic<bool> drawn = false;
  // Reports the page as drawn from inside the volume script, at the moment when
  // set_web_page_volume is half done. The exchange lets this happen once, so volume scripts that
  // follow from the report do not start it again.
  fake_web_windows().on_script([&](std::string_view script) {
    if (!script.contains("__zunoVol") || drawn.exchange(true)) return;
    web_page_loaded(app, web_window_label(*screen, false));
    EXPECT_TRUE(gets_heard(a));
  });
  set_web_page_volume(*screen);
  fake_web_windows().on_script({});
  EXPECT_TRUE(drawn);
  // Checked after the call as well: it must not put back the mute that was in force when it began.
  EXPECT_TRUE(is_heard(a));
}

// It loads itself anew while its address does not answer.
TEST_F(WebPages, APageThatFailsIsLoadedAgainWhenItIsTakenAgain) {
  ASSERT_TRUE(take(a));
  ASSERT_TRUE(shows(a));
  const std::string label = web_window_label(*screen, false);
  const size_t visits = fake_web_windows().visits(label);
  // The false reports a failed load. The address is the same as before, so only that failure can
  // make the next take navigate again.
  web_page_loaded(app, label, false);
  ASSERT_TRUE(take(a));
  EXPECT_TRUE(eventually([&] { return fake_web_windows().visits(label) == visits + 1; }));
  EXPECT_TRUE(shows(a));
}

TEST_F(WebPages, APageThatWasNotWantedForAMomentIsShownWhenItIsTaken) {
  // The placing thread is busy with another screen.
  std::atomic<bool> busy = false, go_on = false;
  // Keeps the placing thread inside the other screen's preparation until `go_on` is set, so it
  // sees none of the changes made meanwhile until they are all in.
  set_design_preparation([&](App&, const std::string&, uint64_t) {
    busy = true;
    eventually([&] { return go_on.load(); });
  });
  OutputChannel& other = add_screen({800, 100, 640, 360});
  ASSERT_TRUE(take(c));
  ASSERT_TRUE(shows(c));
  preview(a);
  ASSERT_TRUE(wait_until_arranged());
  set_preview_web_page(other, RenderBrowser{"https://canva.example/design/1"});
  ASSERT_TRUE(eventually([&] { return busy.load(); }));
  // `a` is dropped and wanted again before the thread can act on either. The take must not rely on
  // a window state that was never carried out.
  preview(b);
  preview(a);
  ASSERT_TRUE(take(a));
  go_on = true;
  EXPECT_TRUE(shows(a));
  ASSERT_TRUE(wait_until_arranged());
  // The hook refers to locals of this test, so it is removed once the placing is done.
  set_design_preparation({});
}

TEST_F(WebPages, ADesignThatIsReloadedIsPreparedAgain) {
  std::atomic<int> prepared = 0;
  set_design_preparation([&](App&, const std::string&, uint64_t) { ++prepared; });
  preview("https://canva.example/design/1");
  ASSERT_TRUE(eventually([&] { return prepared == 1; }));
  // Marked ready first, so that the last check shows the reload taking that back.
  mark_web_page_ready(app, web_window_label(*screen, true));
  ASSERT_TRUE(navigate_web_page(*screen, true, "reload"));
  EXPECT_TRUE(eventually([&] { return prepared == 2; }));
  EXPECT_FALSE(screen->state.lock()->web.preview().ready());
  set_design_preparation({});
}

TEST_F(WebPages, QuickChangesEndOnTheLast) {
  for (int i = 0; i < 10; ++i) {
    // These three takes follow each other without a wait, so placing may still be busy with one
    // when the next arrives.
    ASSERT_TRUE(take(a));
    ASSERT_TRUE(take(b));
    ASSERT_TRUE(take(a));
    ASSERT_TRUE(shows(a));
    ASSERT_TRUE(take(b));
    ASSERT_TRUE(shows(b));
  }
  EXPECT_TRUE(gets_heard(b));
}

TEST_F(WebPages, ABadAddressLeavesTheRunningProgramAlone) {
  ASSERT_TRUE(take(a));
  ASSERT_TRUE(shows(a));
  forget_events();
  // No host, no scheme, and a blank inside the host. Each must be refused before anything of the
  // running program changes, which the absent render event and the unchanged cue show.
  for (std::string url : {"https://", "no address", "https://exa mple.org/"}) {
    auto refused = take(url);
    ASSERT_FALSE(refused) << url;
    EXPECT_THAT(refused.error().text, testing::StartsWith("Invalid web address: "));
    preview(url);  // and cannot be made ready in Preview either
  }
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(on_screen(), a);
  EXPECT_TRUE(is_heard(a));
  EXPECT_EQ(count_events(window_label("program", *screen), "render"), 0u);
  EXPECT_EQ(screen->state.lock()->program_cue, cues[a]);
}

TEST_F(WebPages, APageWantedBeforeItsWindowExistsIsLoadedOnceItDoes) {
  // Preview's window is missing, so `a` is only remembered as wanted. The take has to load it in
  // the other window, and the wish is met when the window is made later.
  destroy_web_window(window_label("canvapvw", *screen));
  preview(a);
  ASSERT_TRUE(wait_until_arranged());
  ASSERT_TRUE(take(a));  // not from a window that is not there
  EXPECT_TRUE(shows(a));
  EXPECT_EQ(web_window_label(*screen, false), window_label("canva", *screen));
  create_extra_windows(*screen);
  EXPECT_TRUE(eventually([&] { return fake_web_windows().page(window_label("canvapvw", *screen)) == a; }));
}

TEST_F(WebPages, AnOldPictureIsNotSeenBetweenAWebPageAndTheNextPicture) {
  ASSERT_TRUE(take(a));
  ASSERT_TRUE(shows(a));
  // Nothing reports the picture as drawn yet, so the web page must keep covering the Program page
  // until program_page_drew.
  ASSERT_TRUE(set_program_render(*screen, RenderImage{"/x.png"}, make_cue(SourceKind::Image)));
  ASSERT_TRUE(wait_until_arranged());
  EXPECT_EQ(on_screen(), a);  // the Program page still shows what was there before
  program_page_drew();
  EXPECT_TRUE(shows(""));
}

TEST_F(WebPages, ASilentProgramPageHoldsNothingUp) {
  ASSERT_TRUE(take(a));
  ASSERT_TRUE(shows(a));
  ASSERT_TRUE(end_program());  // and the page never says that it has drawn that
  preview(b);
  // Without a report the web page still has to leave within the 30 seconds that `shows` waits, and
  // its window must be free for later pages.
  EXPECT_TRUE(shows(""));
  EXPECT_TRUE(eventually([&] { return fake_web_windows().page(web_window_label(*screen, true)) == b; }));
  ASSERT_TRUE(take(b));
  EXPECT_TRUE(shows(b));
}

}  // namespace
}  // namespace zuno
