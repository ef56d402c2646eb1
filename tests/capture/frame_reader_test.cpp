/*
 * Drives the reading of screens and windows against real X windows on a display that belongs to
 * the test. The fixture opens a grabber, the tests draw into windows of known colour, and the
 * grabbed pixels are compared with what was drawn. The later tests put a FrameReader on top, which
 * asks the grabber for a target, keeps a scaled picture and can tell whether that picture is still
 * current. The order of drawing, asking and reading matters, since a reading resets what counts as
 * a change.
 */
#include "capture/frame_reader.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

#include "platform/window_drawing.h"
#include "support/own_display.h"
#include "support/test_window.h"

namespace zuno {
namespace {

constexpr uint32_t red = 0xff0000, green = 0x00ff00, blue = 0x0000ff, white = 0xffffff;

class FrameReaderTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(display_.ready());
    auto opened = open_pixel_grabber();
    ASSERT_TRUE(opened) << opened.error().full();
    grabber_ = std::move(*opened);
  }
  // Returns the colour without its top byte, so the tests need not care what the grabber leaves
  // there. The pitch is in bytes and may exceed four times the width. A failed view is reported as
  // a test failure and gives 0 instead of being dereferenced.
  uint32_t pixel(const Result<PixelView>& view, int x, int y) {
    if (!view) return ADD_FAILURE() << view.error().full(), 0;
    uint32_t value;
    std::memcpy(&value, view->pixels + static_cast<size_t>(y) * view->pitch + static_cast<size_t>(x) * 4, 4);
    return value & 0xffffff;
  }

  OwnDisplay display_;
  std::unique_ptr<PixelGrabber> grabber_;
};

TEST_F(FrameReaderTest, ScreenAreaIsCutToTheScreen) {
  TestWindow window({0, 0, 1280, 720}, {.color = red});
  // The area reaches to 1600x1100, but the screen ends at 1280x720, which leaves 1280 - 1200 = 80
  // columns and 720 - 700 = 20 rows. Pixel (79, 19) is therefore the last one of the view.
  auto view = grabber_->grab_screen({1200, 700, 400, 400});
  EXPECT_EQ(pixel(view, 79, 19), red);
  EXPECT_EQ(view->width, 80);
  EXPECT_EQ(view->height, 20);
  EXPECT_FALSE(grabber_->grab_screen({-32000, -32000, 640, 360}));
}

TEST_F(FrameReaderTest, ScreenGrowsAndShrinksWithItsMonitors) {
  TestWindow window({0, 0, 1280, 720}, {.color = red});
  // xrandr complains about the monitor that is larger, and does it.
  EXPECT_NE(std::system("xrandr --fb 640x360 2>/dev/null"), -1);
  auto view = grabber_->grab_screen({600, 300, 400, 400});
  ASSERT_TRUE(view);
  EXPECT_EQ(view->width, 40);
  // This grabber is opened while the screen is small and must later read an area that lies wholly
  // outside 640x360, so it cannot rely on the size it found at the start.
  auto opened = open_pixel_grabber();
  ASSERT_TRUE(opened);
  EXPECT_EQ(std::system("xrandr --fb 1280x720"), 0);
  EXPECT_EQ(pixel((*opened)->grab_screen({1200, 700, 80, 20}), 79, 19), red);
}

TEST_F(FrameReaderTest, WindowsAreSeenWhenCoveredParkedOrResized) {
  TestWindow covered({100, 100, 300, 200}, {.color = green}), parked({-5000, 50, 3840, 640}, {.color = blue});
  TestWindow cover({0, 0, 1280, 720}, {.color = red});
  grabber_->version(WindowId{covered.id()});  // from here on it keeps a picture of its own
  grabber_->version(WindowId{parked.id()});
  // The drawing happens while one window lies under the cover and the other starts at x = -5000,
  // so a grab that merely cut out a piece of the screen could not show it.
  covered.fill({0, 0, 300, 200}, white);
  parked.fill({0, 0, 1920, 640}, green);

  EXPECT_EQ(pixel(grabber_->grab_window(covered.id()), 299, 199), white);
  EXPECT_EQ(pixel(grabber_->grab_window(parked.id()), 0, 0), green);
  EXPECT_EQ(pixel(grabber_->grab_window(parked.id()), 3839, 639), blue);
  EXPECT_EQ(pixel(grabber_->grab_screen({100, 100, 10, 10}), 0, 0), red);

  covered.resize({500, 400});
  EXPECT_EQ(grabber_->grab_window(covered.id())->width, 500);
  covered.unmap();
  EXPECT_FALSE(grabber_->grab_window(covered.id()));
}

TEST_F(FrameReaderTest, EveryDrawingIsNoticedAndNothingElse) {
  TestWindow window({0, 0, 200, 200}, {.color = green}), neighbour({600, 0, 200, 200}, {.color = green});
  CaptureTarget screen(Rect{0, 0, 300, 300}), whole(WindowPicture{window.id()});
  for (const CaptureTarget& target : {screen, whole}) {
    FrameReader reader({64, 36});
    EXPECT_FALSE(reader.is_current(*grabber_, target));
    EXPECT_TRUE(reader.read(*grabber_, target));
    for (int i = 0; i < 5; ++i) {
      EXPECT_TRUE(reader.is_current(*grabber_, target));
      // The neighbour begins at x = 600, outside the 300x300 area and outside the grabbed window,
      // so its drawing must leave both targets current.
      neighbour.fill({i, 0, 1, 1}, white);
      EXPECT_TRUE(reader.is_current(*grabber_, target));
      window.fill({i, 0, 1, 1}, white);
      EXPECT_FALSE(reader.is_current(*grabber_, target));
      EXPECT_TRUE(reader.read(*grabber_, target));
    }
  }
}

TEST_F(FrameReaderTest, EveryDrawingIsCountedAlsoWhenNoPictureIsTakenBetween) {
  TestWindow window({0, 0, 200, 200}, {.color = green});
  // The counter is compared with its last value only. No picture is taken in the loop, so noticing
  // a change must not depend on a reading in between.
  uint64_t before = count_drawings({window.id()});
  for (const uint32_t colour : {red, white, red, white}) {
    window.fill({0, 0, 200, 200}, colour);
    const uint64_t now = count_drawings({window.id()});
    EXPECT_NE(now, before);
    before = now;
  }
}

TEST_F(FrameReaderTest, OverlayLiesOverTheWindowWhereItIsOpaque) {
  TestWindow window({0, 0, 640, 360}, {.color = white});
  TestWindow overlay({0, 0, 640, 360}, {.color = 0x80000000, .transparent = true});  // half black
  // Colour 0 has no opacity, so the left half shows the white window with luma 235. On the right
  // 0x80 covers 128/255 of the white, which leaves 16 + 219 * 127/255, about 125.
  overlay.fill({0, 0, 320, 360}, 0);
  FrameReader reader({64, 36});
  ASSERT_TRUE(reader.read(*grabber_, WindowPicture{window.id(), overlay.id()}));
  EXPECT_EQ(reader.picture()[0], 235);
  EXPECT_EQ(reader.picture()[63], 125);
  overlay.unmap();
  ASSERT_TRUE(reader.read(*grabber_, WindowPicture{window.id(), overlay.id()}));
  EXPECT_EQ(reader.picture()[63], 235);
}

TEST_F(FrameReaderTest, PictureStaysWhenTheWindowCannotBeReadAndTurnsBlackWithoutATarget) {
  FrameReader reader({64, 36});
  EXPECT_EQ(reader.picture().front(), 16);
  {
    TestWindow window({0, 0, 640, 360}, {.color = white});
    EXPECT_TRUE(reader.read(*grabber_, WindowPicture{window.id()}));
    EXPECT_EQ(reader.picture().front(), 235);
    window.unmap();
    EXPECT_FALSE(reader.read(*grabber_, WindowPicture{window.id()}));
    EXPECT_EQ(reader.picture().front(), 235);
  }
  // Having no target counts as a successful reading, unlike the unmapped window above, which kept
  // its old picture. Black is luma 16 at the front and neutral chroma 128 at the back.
  EXPECT_TRUE(reader.read(*grabber_, std::monostate{}));
  EXPECT_EQ(reader.picture().front(), 16);
  EXPECT_EQ(reader.picture().back(), 128);
}

}  // namespace
}  // namespace zuno
