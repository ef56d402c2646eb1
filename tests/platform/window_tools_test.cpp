/*
 * Works on X windows in a display made for each test and checks the effect by asking for
 * positions, stacking order and the colours of single pixels. TestWindow puts up plain coloured
 * windows that stand for those of other programs; hosts take such windows in, and mirrors copy
 * what they draw. Hosts and mirrors do part of their work later, so several checks poll for a
 * limited time before they judge.
 */
#include "platform/window_tools.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/monitors.h"
#include "platform/window_mirror.h"
#include "support/own_display.h"
#include "support/test_window.h"

namespace zuno {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct WindowTools : testing::Test {
  OwnDisplay display;
  // The check stands here because a fatal assertion cannot be used in a constructor.
  void SetUp() override { ASSERT_TRUE(display.ready()); }

  // A pixel's bytes come as blue, green, red, so red moves up 16 bits to give 0xRRGGBB. A failed
  // grab gives 0xdead, a colour that no test window has.
  static uint32_t color_at(int x, int y) {
    auto pixel = grab_screen_rect({x, y, 1, 1}, 1, 1);
    if (!pixel) return 0xdead;
    return pixel->bytes[2] << 16 | pixel->bytes[1] << 8 | pixel->bytes[0];
  }
};

TEST_F(WindowTools, ListsMonitorsAsTheyComeAndGo) {
  // Each monitor is given as width/millimetres x height/millimetres + x + y: 640 by 720 pixels,
  // the second starting where the first ends.
  ASSERT_EQ(std::system("xrandr --setmonitor LEFT 640/169x720/190+0+0 screen && "
                        "xrandr --setmonitor RIGHT 640/169x720/190+640+0 none"), 0);
  auto monitors = list_monitors();
  ASSERT_EQ(monitors.size(), 2u);
  EXPECT_EQ(monitors[0].device, "LEFT");
  EXPECT_EQ(monitors[1], (MonitorInfo{"RIGHT", {640, 0, 640, 720}, false}));
  EXPECT_TRUE(monitors[0].primary);  // the server named none
  ASSERT_EQ(std::system("xrandr --delmonitor RIGHT"), 0);
  EXPECT_EQ(list_monitors().size(), 1u);
}

TEST_F(WindowTools, AMonitorWithALooseCableLeavesTheOthersTheirNames) {
  // Makes a monitor 320 pixels wide at the given x, so 0, 320 and 640 stand side by side.
  const auto set = [](const char* name, int x, const char* output) {
    return std::system(fmt::format("xrandr --setmonitor {} 320/85x720/190+{}+0 {}", name, x, output).c_str()) == 0;
  };
  // Each look also updates the names that list_monitors remembers, so the looks are steps of the
  // test and not only checks.
  const auto name_at = [](int x) {
    const auto monitors = list_monitors();
    const auto found = std::ranges::find(monitors, x, [](const MonitorInfo& monitor) { return monitor.rect.x; });
    return found == monitors.end() ? "" : found->device;
  };
  // As the X server of a Wayland desktop counts them.
  ASSERT_TRUE(set("XWAYLAND0", 0, "screen") && set("XWAYLAND1", 320, "none") && set("XWAYLAND2", 640, "none"));
  while (list_monitors().empty()) continue;  // the first look may still go to the X server of the test before
  EXPECT_EQ(name_at(320), "XWAYLAND1");
  ASSERT_EQ(std::system("xrandr --delmonitor XWAYLAND1"), 0);
  EXPECT_EQ(name_at(640), "XWAYLAND2");
  ASSERT_TRUE(set("XWAYLAND3", 320, "none"));
  // The server now calls it XWAYLAND3, but it stands where XWAYLAND1 stood beside its known
  // neighbours, and so gets that name back.
  EXPECT_EQ(name_at(320), "XWAYLAND1");
  EXPECT_EQ(name_at(640), "XWAYLAND2");
  // Both have lost their power. The right one is back first, and stands where the left one stood.
  ASSERT_EQ(std::system("xrandr --delmonitor XWAYLAND2 && xrandr --delmonitor XWAYLAND3"), 0);
  ASSERT_TRUE(set("XWAYLAND4", 320, "none"));
  // Alone at 320 it cannot be told which of the two it is, so it goes by the server's name.
  EXPECT_EQ(name_at(320), "XWAYLAND4");
  ASSERT_EQ(std::system("xrandr --delmonitor XWAYLAND4"), 0);
  ASSERT_TRUE(set("XWAYLAND4", 640, "none") && set("XWAYLAND5", 320, "none"));
  // With both places filled again the places decide: 5 at 320 is XWAYLAND1, and 4 at 640 is
  // XWAYLAND2.
  EXPECT_EQ(name_at(320), "XWAYLAND1");
  EXPECT_EQ(name_at(640), "XWAYLAND2");
}

TEST_F(WindowTools, PlacesAndStacksWithoutTouchingTheRest) {
  TestWindow red({0, 0, 200, 200}, {.color = 0xff0000}), green({0, 0, 200, 200}, {.color = 0x00ff00});
  TestWindow blue({0, 0, 200, 200}, {.color = 0x0000ff});
  // Later windows lie on top, so from above the order is blue, green, red. The numbers are places
  // counted from the top, and an unknown window has none.
  EXPECT_THAT(list_top_windows({red.id(), blue.id(), 12345}), ElementsAre(2, 0, std::nullopt));

  place_window(red.id(), {10, 10, 100, 100}, Placement::AboveOther, green.id());
  // Red moved to just above green, not to the very top: blue, red, green.
  EXPECT_THAT(list_top_windows({red.id(), green.id(), blue.id()}), ElementsAre(1, 2, 0));
  place_window(blue.id(), {10, 10, 100, 100}, Placement::BelowOther, green.id());
  EXPECT_THAT(list_top_windows({red.id(), green.id(), blue.id()}), ElementsAre(0, 1, 2));
  // Changes the rectangle but not the order, so red still covers green at 50,50.
  place_window(green.id(), {10, 10, 100, 100}, Placement::MoveOnly);
  EXPECT_EQ(get_window_rect(green.id()), (Rect{10, 10, 100, 100}));
  EXPECT_EQ(color_at(50, 50), 0xff0000u);
  place_window(green.id(), {10, 10, 100, 100}, Placement::Topmost);
  EXPECT_EQ(color_at(50, 50), 0x00ff00u);
  hide_window(green.id());
  EXPECT_EQ(color_at(50, 50), 0xff0000u);
  EXPECT_FALSE(is_window_shown(green.id()));
  EXPECT_TRUE(is_window_shown(blue.id()));
  blue.mark_minimised();
  EXPECT_FALSE(is_window_shown(blue.id()));
}

TEST_F(WindowTools, FindsWindowsByClassTitleAndProcess) {
  TestWindow deck({0, 0, 300, 200}, {.title = "Deck - Slide Show", .name = "show", .process = 7, .managed = true});
  TestWindow small({0, 0, 100, 300}, {.title = "Small", .name = "show", .managed = true});
  TestWindow blank({0, 0, 300, 300}, {.title = "  ", .name = "editor", .managed = true});
  TestWindow menu({0, 0, 300, 300}, {.title = "Menu", .name = "editor"});
  // Any of the classes will do, and the title matches in part and regardless of case.
  EXPECT_EQ(find_window({.classes = {"other", "show"}, .title_part = "deck"}), deck.id());
  EXPECT_EQ(find_window({.classes = {"show"}}), small.id());  // the topmost
  EXPECT_EQ(find_window({.classes = {"show"}, .process = 7}), deck.id());
  // A class has to match as a whole.
  EXPECT_EQ(find_window({.classes = {"sho"}}), 0u);

  // One of four is offered: small is only 100 pixels wide, blank has nothing but spaces for a
  // title, and menu is not managed.
  auto capturable = list_capturable_windows();
  ASSERT_EQ(capturable.size(), 1u);
  EXPECT_EQ(capturable[0].title, "Deck - Slide Show");
  EXPECT_THAT(describe_windows_in_rect({0, 0, 10, 10}), HasSubstr("[show] 'Deck - Slide Show' Rect { x: 0, y: 0, w: 300, h: 200 }"));
}

TEST_F(WindowTools, GrabsAndScalesWhatIsOnTheScreen) {
  TestWindow left({0, 0, 40, 40}, {.color = 0xff0000}), right({20, 0, 20, 40}, {.color = 0x0000ff});
  auto small = grab_screen_rect({0, 0, 40, 40}, 4, 2);
  ASSERT_TRUE(small);
  // Four bytes for each of 4 by 2 pixels.
  EXPECT_EQ(small->bytes.size(), 4u * 4 * 2);
  EXPECT_EQ(small->bytes[2], 255);       // red on the left
  // Pixel 3 of the first row starts at byte 12, and blue is its first byte.
  EXPECT_EQ(small->bytes[3 * 4 + 0], 255);  // blue on the right
  auto mixed = grab_screen_rect({0, 0, 40, 40}, 1, 1);
  // Scaling down averages: half red and half blue give 127.5 each, cut to 127.
  EXPECT_EQ(mixed->bytes[0], 127);
  EXPECT_EQ(mixed->bytes[2], 127);

  auto beyond = grab_screen_rect({-20, 0, 40, 40}, 40, 40);  // half of it lies left of the screen
  ASSERT_TRUE(beyond);
  EXPECT_EQ(beyond->bytes[2], 0);
  // The grab starts at -20, so column 20 shows x 0 of the screen, where the red window begins; the
  // columns before it stay black.
  EXPECT_EQ(beyond->bytes[20 * 4 + 2], 255);
  EXPECT_FALSE(grab_screen_rect({0, 0, 0, 40}, 4, 4));
  // A part outside the screen is filled with black, but a rectangle wholly outside is refused.
  EXPECT_FALSE(grab_screen_rect({-32000, -32000, 1280, 720}, 4, 4));
}

TEST_F(WindowTools, AHostHoldsOneForeignWindowAtATime) {
  auto host = create_host_window("Host");
  ASSERT_TRUE(host);
  TestWindow first({0, 0, 50, 50}, {.color = 0xff0000}), second({0, 0, 50, 50}, {.color = 0x00ff00});
  request_host_placement(host->window, {100, 100, 200, 200}, Placement::Topmost);
  ASSERT_TRUE(embed_in_host_window(host->window, first.id()));
  EXPECT_EQ(get_child_window(host->window), first.id());
  EXPECT_EQ(get_window_rect(first.id()), (Rect{100, 100, 200, 200}));
  // The window was 50 wide and now fills the host, which reaches from 100 to 300; unscaled it
  // would end at 150.
  EXPECT_EQ(color_at(290, 290), 0xff0000u);

  ASSERT_TRUE(embed_in_host_window(host->window, second.id()));
  EXPECT_EQ(get_child_window(host->window), second.id());
  // The window that had to give way is not closed but parked far off the screen.
  EXPECT_EQ(get_window_rect(first.id()), (Rect{-32000, -32000, 1280, 720}));
  request_host_placement(host->window, {0, 0, 60, 60}, Placement::Topmost);
  // A failed embedding leaves the second window where it is. It is answered after the placement
  // requested before it, so the new size can be checked straight away.
  EXPECT_FALSE(embed_in_host_window(host->window, 12345));
  EXPECT_EQ(get_window_rect(second.id()), (Rect{0, 0, 60, 60}));

  // The show's window belongs to another program: it outlives its host.
  close_host_window(host->window);
  for (int i = 0; i < 200 && window_exists(host->window); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_FALSE(window_exists(host->window));
  EXPECT_TRUE(window_exists(second.id()));
}

TEST_F(WindowTools, AFrozenHostOutlivesItsShow) {
  auto host = create_host_window("Host");
  ASSERT_TRUE(host);
  request_host_placement(host->window, {100, 100, 200, 200}, Placement::Topmost);
  {
    TestWindow show({0, 0, 50, 50}, {.color = 0xff0000});
    ASSERT_TRUE(embed_in_host_window(host->window, show.id()));
    freeze_host_window(host->window);
    EXPECT_FALSE(embed_in_host_window(host->window, 12345));  // answers once the picture is kept
  }
  // The host hears of the window's end a little later, so this allows up to 2 seconds.
  for (int i = 0; i < 200 && get_child_window(host->window); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(get_child_window(host->window), 0u);
  EXPECT_EQ(color_at(200, 200), 0xff0000u);
}

TEST_F(WindowTools, ChangesOnTheScreenWakeTheWaitingThread) {
  // Uses up the changes left from the display's start until 50 ms pass without one; otherwise an
  // old change could satisfy the check below.
  while (wait_for_window_change(std::chrono::milliseconds(50))) {
  }
  TestWindow window({0, 0, 10, 10});
  EXPECT_TRUE(wait_for_window_change(std::chrono::seconds(5)));
}

TEST_F(WindowTools, EndsProcessesAndSaysWhenItCannot) {
  pid_t child = fork();
  if (child == 0) {
    pause();
    _exit(0);
  }
  EXPECT_TRUE(kill_process(child));
  int status = 0;
  // Until it is waited for, a dead child keeps its process id and could still be signalled, so the
  // second attempt would not fail.
  waitpid(child, &status, 0);
  EXPECT_TRUE(WIFSIGNALED(status));
  auto gone = kill_process(child);
  ASSERT_FALSE(gone);
  EXPECT_THAT(gone.error().text, testing::StartsWith("OpenProcess " + std::to_string(child)));
}

// No fixture here, since that brings a display of its own.
TEST(WindowToolsWithoutDisplay, DoNothing) {
  unsetenv("DISPLAY");
  EXPECT_TRUE(list_monitors().empty());
  EXPECT_FALSE(create_host_window("Host"));
  EXPECT_FALSE(grab_screen_rect({0, 0, 10, 10}, 1, 1));
  // Has no result to check; it only has to return.
  place_window(1, {}, Placement::Topmost);
  EXPECT_FALSE(is_window_responsive(0));
}

TEST_F(WindowTools, AMirrorFollowsWhatOtherWindowsDraw) {
  // Far off the screen, so the mirror has to take its picture from the windows themselves.
  TestWindow film({-24000, -24000, 800, 600}, {.color = 0xff0000});
  TestWindow titles({-24000, -24000, 800, 450}, {.color = 0, .transparent = true});
  auto mirror = open_window_mirror("mirror");
  ASSERT_TRUE(mirror);
  const Rect tile{100, 100, 200, 200};
  // Polls for up to 5 seconds, because the mirror draws some time after the change.
  const auto becomes = [](int x, int y, uint32_t colour) {
    for (int i = 0; i < 1000 && color_at(x, y) != colour; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return color_at(x, y) == colour;
  };
  // The lower part of the film's window, 16:9, in a square.
  ASSERT_TRUE((*mirror)->show({.window = film.id(), .overlay = titles.id(), .part = Rect{0, 150, 800, 450}}, {tile.w, tile.h}));
  place_window((*mirror)->window(), tile, Placement::Topmost);
  EXPECT_TRUE(becomes(200, 200, 0xff0000));
  // 800 by 450 fits into 200 by 200 at a quarter of its size, 200 by 112.5. Centred, it covers y
  // 143.75 to 256.25 on the screen, so 120 lies in the black above it.
  EXPECT_TRUE(becomes(200, 120, 0));  // beside the picture
  // The upper left quarter of the part shown: x 100 to 200 and y 143.75 to 200 on the screen,
  // which holds 110,150 but not 290,150.
  film.fill({0, 150, 400, 225}, 0x00ff00);
  EXPECT_TRUE(becomes(110, 150, 0x00ff00));
  EXPECT_TRUE(becomes(290, 150, 0xff0000));
  // The top byte is the opacity. The overlay is laid over the part shown and not over the whole
  // film window: its y 400 lands at 143.75 + 100, so the strip reaches from 243.75 to 256.25 and
  // holds 253.
  titles.fill({0, 400, 800, 50}, 0xff0000ff);
  EXPECT_TRUE(becomes(200, 253, 0x0000ff));
  EXPECT_TRUE(becomes(110, 150, 0x00ff00));

  film.unmap();  // what follows is another window
  // Also 16:9, so it is enlarged to the same area as the film before it.
  TestWindow next({0, 0, 64, 36}, {.color = 0xffffff});
  ASSERT_TRUE((*mirror)->show({.window = next.id()}, {tile.w, tile.h}));
  EXPECT_TRUE(becomes(110, 150, 0xffffff));
  EXPECT_FALSE((*mirror)->show({.window = 12345}, {tile.w, tile.h}));
}

}  // namespace
}  // namespace zuno
