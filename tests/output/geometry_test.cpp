/*
 * Checks where an output lands and how large its picture is, for given settings, monitors and
 * console tiles. The fixture holds one active channel and two monitors, and the tests change its
 * settings in place before computing again. No window is opened, as these are pure calculations on
 * the channel's state.
 */
#include "output/geometry.h"

#include <gtest/gtest.h>

#include "output/channel_management.h"
#include "state/app.h"

namespace zuno {
namespace {

struct Geometry : testing::Test {
  App app;
  OutputChannel channel{app, ScreenId{0}, 0, false};
  // Must stay declared after `channel`, which it refers into. The lock is released once the
  // reference is bound.
  OutputSettings& settings = channel.state.lock()->settings;  // one thread only

  Geometry() {
    channel.active = true;
    channel.state.lock()->monitors = {{"A", {0, 0, 2560, 1440}, true}, {"B", {2560, 0, 1920, 1200}, false}};
  }
  OutputRect output() { return compute_output_rect(channel, *channel.state.lock()); }
};

// The picture is centred in what the aspect leaves over: 1920x1080 in 1920x1200 leaves 120 rows,
// so y is 60. For 9:16 the width is 1200 * 9 / 16 = 675 and x is 622.5, cut to 622. The 100x50
// case shows two lower limits, 320x180 for the size and 160x90 for the window.
TEST_F(Geometry, APictureFillsItsOutputAsFarAsItsAspectAllows) {
  struct Case {
    int w, h;
    Aspect aspect;
    Size size;
    Rect content;
  };
  for (const Case& each : {Case{1920, 1200, Aspect::R16x9, {1920, 1080}, {0, 60, 1920, 1080}},
                           Case{1280, 1024, Aspect::R4x3, {1280, 960}, {0, 32, 1280, 960}},
                           Case{1920, 1200, Aspect::R9x16, {675, 1200}, {622, 0, 675, 1200}},
                           Case{1920, 1200, Aspect::Full, {1920, 1200}, {0, 0, 1920, 1200}},
                           Case{100, 50, Aspect::Full, {320, 180}, {0, 0, 160, 90}}}) {
    settings.window_w = each.w;
    settings.window_h = each.h;
    settings.aspect = each.aspect;
    EXPECT_EQ(compute_output_size(channel), each.size) << each.w << "x" << each.h;
    EXPECT_EQ(compute_content_rect(channel), each.content) << each.w << "x" << each.h;
  }
}

TEST_F(Geometry, WithoutAScreenOfItsOwnTheAspectGivesTheSize) {
  // Landscape and portrait alike are 1080 high here; 9:16 gives 607.5, which becomes 608.
  for (auto [aspect, size] : {std::pair{Aspect::R16x9, Size{1920, 1080}}, {Aspect::R4x3, Size{1440, 1080}},
                              {Aspect::Full, Size{1920, 1080}}, {Aspect::R9x16, Size{608, 1080}}}) {
    settings.aspect = aspect;
    EXPECT_EQ(compute_output_size(channel), size);
  }
}

// Settings pile up from step to step, so each new result also shows which rule wins over those
// already set.
TEST_F(Geometry, TheFirstRuleThatAppliesPlacesTheOutput) {
  // 2560 - 640 - 16 = 1904 and 1440 - 360 - 64 = 1016.
  EXPECT_EQ(output().rect, (Rect{1904, 1016, 640, 360}));  // the corner of the console's monitor
  channel.state.lock()->program_tile = Rect{10, 20, 64, 35};
  EXPECT_EQ(output().rect, (Rect{1904, 1016, 640, 360}));  // too small to be a picture
  channel.state.lock()->program_tile = Rect{10, 20, 640, 360};
  EXPECT_EQ(output().rect, (Rect{10, 20, 640, 360}));
  // The tile stays set but no longer counts for an inactive channel, which is parked far off every
  // monitor.
  channel.active = false;
  EXPECT_EQ(output().rect, (Rect{-32000, -32000, 640, 360}));
  settings.window_w = 100;
  settings.window_h = 50;
  settings.window_x = -5;
  EXPECT_EQ(output().rect, (Rect{-5, 0, 160, 90}));
  settings.monitor = "B";
  EXPECT_EQ(output().rect, (Rect{2560, 0, 1920, 1200}));
  // Monitor names are case-sensitive, and an unknown one parks the output instead of falling back
  // to the window's place.
  settings.monitor = "b";
  EXPECT_EQ(output().rect, (Rect{-32000, -32000, 1280, 720}));
  EXPECT_FALSE(output().placed);
}

TEST_F(Geometry, AVirtualChannelHasASaneSizeOffEveryScreen) {
  // Each side is clamped by itself: 100 rises to 320 and 5000 drops to 2160.
  ChannelPtr first = new_virtual_channel_state(app, 100, 5000), second = new_virtual_channel_state(app, 1920, 1080);
  EXPECT_GE(format_as(first->window_number), 1000u);
  EXPECT_EQ(get_output_settings(*first).name, "virtual " + std::to_string(format_as(first->window_number)));
  EXPECT_EQ(get_output_rect(*first), (Rect{-24000, -24000, 320, 2160}));
  EXPECT_NE(second->window_number, first->window_number);
  EXPECT_TRUE(second->detached);
}

}  // namespace
}  // namespace zuno
