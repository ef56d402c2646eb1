/*
 * Checks which rectangle the multiview wall gets from its settings, the monitors, the place where
 * it stands now and the monitors named as taken. Each case is one call without windows or shared
 * state.
 */
#include "output/wall_place.h"

#include <gtest/gtest.h>

namespace zuno {

TEST(WallPlace, CoversNoScreenOfTheShowByItself) {
  const std::vector<MonitorInfo> monitors{
      {"DESK", {0, 0, 1920, 1080}, true}, {"BEAM", {1920, 0, 1280, 720}, false}, {"WALL", {3200, 0, 1280, 720}, false}};
  struct Case {
    MultiviewCfg settings;
    std::optional<Rect> standing;
    WallPlace place;
  };
  const std::optional<Rect> nowhere;
  const WallPlace desk{monitors[0].rect}, beam{monitors[1].rect}, wall{monitors[2].rect};
  const auto window = [](Rect rect) { return WallPlace{rect, true}; };
  // Fullscreen without a monitor passes over the taken BEAM for WALL, or stays on the monitor
  // where it stands; naming BEAM overrides that. A width of 319 is refused and gives 1280x720
  // centred on DESK, at (1920 - 1280) / 2 = 320. The region at 5000 is pulled back until 16
  // columns remain: 3200 + 1280 - 16 = 4464.
  const Case cases[] = {
      {{.mode = "Off"}, nowhere, parked_wall},
      {{.mode = "window", .win_w = 319, .win_h = 400}, nowhere, window({320, 180, 1280, 720})},
      {{.mode = "window", .win_x = 50, .win_y = 60, .win_w = 400, .win_h = 300}, nowhere, window({50, 60, 400, 300})},
      {{.mode = "window", .win_x = 9000, .win_y = 60, .win_w = 400, .win_h = 300}, nowhere, window({760, 390, 400, 300})},
      {{.mode = "window", .win_x = -30000, .win_y = -30000, .win_w = 3840, .win_h = 640}, nowhere,
       WallPlace{{-30000, -30000, 3840, 640}}},
      {{.mode = "fullscreen"}, nowhere, wall},
      {{.mode = "fullscreen"}, Rect{100, 100, 640, 360}, desk},
      {{.mode = "fullscreen", .monitor = "BEAM"}, nowhere, beam},
      {{.mode = "fullscreen", .monitor = "GONE"}, nowhere, parked_wall},
      {{.mode = "fullscreen", .monitor = "WALL", .region = true, .rx = 5000, .ry = -5, .rw = 640, .rh = 9000}, nowhere,
       WallPlace{{4464, 0, 16, 720}}},
      {{.mode = "fullscreen", .monitor = "WALL", .region = true, .rw = 10, .rh = 900}, nowhere, wall},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    EXPECT_EQ(find_wall_place(cases[i].settings, monitors, cases[i].standing, {"BEAM"}), cases[i].place) << "case " << i;
  }
}

TEST(WallPlace, LeavesTheConsoleOfASmallMonitorInReach) {
  // The usual 1280x720 would cover this whole monitor, so the window gets three fifths of each
  // side, 768x432, centred.
  const WallPlace place = find_wall_place({.mode = "window"}, {{"LAPTOP", {0, 0, 1280, 720}, true}}, {}, {});
  EXPECT_EQ(place, (WallPlace{{256, 144, 768, 432}, true}));
}

}  // namespace zuno
