/*
 * Checks how list_wanted_sends() turns settings, screens and live inputs into the list of outputs
 * that should run, and how can_go_on() decides which running ones may stay. The tests fill in
 * settings, ask for the list and compare pipelines, targets and sources in order. Where outputs
 * already run, an earlier list is passed in or compared, because names and restarts depend on what
 * was there before.
 */
#include "devices/wanted_sends.h"

#include <gmock/gmock.h>

namespace zuno {
namespace {

using testing::ElementsAre;

// One text per send, so that a failed match shows pipeline, target and source together.
std::vector<std::string> listed(const std::vector<WantedSend>& sends) {
  std::vector<std::string> texts;
  for (const WantedSend& send : sends) texts.push_back(send.pipeline + " " + send.target + " " + send.source);
  return texts;
}

CuePtr live_input(const std::string& name, const std::string& source) {
  auto cue = std::make_shared<Cue>();
  cue->id = *new_uuid();
  cue->kind = SourceKind::Stream;
  cue->display_name = name;
  cue->source = source;
  return cue;
}

TEST(WantedSends, AScreenKeepsItsNumberAndNoTwoSourcesHaveOneName) {
  OutputSettings stage, hall;
  stage.name = " Stage ";
  stage.ndi = stage.omt = true;
  hall.ndi = hall.omt = true;
  hall.ndi_name = "Zuno Stage";
  hall.decklink = "Mini";
  hall.decklink_mode = "";
  CastConfig config;
  config.ndi_name = "  ";
  // Blank names fall back to "Zuno", and " Stage " is trimmed. The hall's NDI name is taken by
  // then and gets a 2; for OMT, where that name isn't used, the unnamed second screen is "Zuno 2".
  // Pipelines carry the screen's id, not its place. The third screen wants nothing and adds
  // nothing.
  const auto sends = list_wanted_sends(config, true, {{ScreenId{4}, stage}, {ScreenId{7}, hall}, {ScreenId{9}, {}}}, {});
  EXPECT_THAT(listed(sends), ElementsAre("ndi Zuno pgm:0", "ndiout:4 Zuno Stage pgm:0@4", "omtout:4 Zuno Stage pgm:0@4",
                                         "ndiout:7 Zuno Stage 2 pgm:0@7", "omtout:7 Zuno 2 pgm:0@7",
                                         "dlout:7 Mini pgm:0@7"));
  EXPECT_EQ(sends.back().mode, "1080p30");
}

TEST(WantedSends, ARunningSourceKeepsItsName) {
  OutputSettings unnamed, hall;
  unnamed.ndi = hall.ndi = true;
  hall.ndi_name = "Hall";
  CastConfig config;
  config.ndi_name = "Hall";
  config.ndi_inputs = true;
  const CuePtr first = live_input("Cam", "rtsp://a"), second = live_input("Cam", "rtsp://b");
  RunningSends running;
  // The first list, without the Program's NDI send, gives "Hall", "Zuno 2", "Zuno 3", "Zuno - Cam"
  // and "Zuno - Cam 2".
  for (const WantedSend& send : list_wanted_sends(config, false, {{ScreenId{1}, hall}, {ScreenId{2}, unnamed}, {ScreenId{3}, unnamed}}, {first, second})) {
    running[send.pipeline] = send;
  }
  // The NDI button is pressed, a screen removed, an input dragged.
  const auto sends = list_wanted_sends(config, true, {{ScreenId{1}, hall}, {ScreenId{3}, unnamed}, {ScreenId{4}, unnamed}}, {second, first}, running);
  std::vector<std::string> names;
  for (const WantedSend& send : sends) names.push_back(send.target);
  // The Program comes first but finds "Hall" in use. Screen 3 keeps "Zuno 3" although it is now
  // the second, so screen 4, now the third, becomes "Zuno 3 2". The dragged inputs keep their
  // names in the new order.
  EXPECT_THAT(names, ElementsAre("Hall 2", "Hall", "Zuno 3", "Zuno 3 2", "Zuno - Cam 2", "Zuno - Cam"));
}

TEST(WantedSends, OnlyASrtAddressInSmallLettersIsOne) {
  for (const auto& [address, sends] : {std::pair("srt://host:9", true), {"  srt://host:9 ", true}, {"SRT://host:9", false},
                                       {"rtmp://host/app", false}, {"", false}}) {
    OutputSettings screen;
    screen.srt = true;
    screen.srt_url = address;
    EXPECT_EQ(list_wanted_sends({}, false, {{ScreenId{0}, screen}}, {}).size(), sends ? 1u : 0u) << address;
  }
}

TEST(WantedSends, GoOnWhileTheirScreenGetsAnotherNameAndCardsWithAnyCommonSize) {
  OutputSettings screen;
  screen.name = "Stage";
  screen.ndi = screen.srt = true;
  screen.ndi_name = "Chosen";
  screen.srt_url = "srt://host:9";
  screen.decklink = "Mini";
  CastConfig config;
  const auto before = list_wanted_sends(config, false, {{ScreenId{4}, screen}}, {});
  ASSERT_EQ(before.size(), 3u);
  const auto go_on = [&] {
    const auto now = list_wanted_sends(config, false, {{ScreenId{4}, screen}}, {});
    std::vector<std::string> names;
    // Compares by position, which works because the changes below leave the same three sends in
    // the same order.
    for (size_t i = 0; i < now.size(); ++i) {
      if (can_go_on(before[i], now[i])) names.push_back(now[i].pipeline);
    }
    return names;
  };
  screen.name = "Hall";
  EXPECT_THAT(go_on(), ElementsAre("ndiout:4", "dlout:4", "stream:srtout:4"));
  // NDI and SRT carry the output's size and must start again; the card goes on.
  config.out_width = 1280;
  EXPECT_THAT(go_on(), ElementsAre("dlout:4"));
}

TEST(WantedSends, InputsBeginAnewWithAnotherSource) {
  CastConfig config;
  config.ndi_inputs = true;
  // An odd width is rounded down to an even one, 1281 to 1280.
  config.out_width = 1281;
  const CuePtr camera = live_input("Cam", "rtsp://a"), desktop = live_input("Desk", "desk://monitor/1");
  const auto before = list_wanted_sends(config, false, {}, {camera, desktop});
  ASSERT_EQ(before.size(), 1u);
  EXPECT_EQ(before[0].target, "Zuno - Cam");
  EXPECT_EQ(before[0].width, 1280u);
  auto changed = std::make_shared<Cue>(*camera);
  changed->volume = 3;
  // The volume isn't part of a send. The desktop can be left out here because it gave no send
  // before either.
  EXPECT_EQ(list_wanted_sends(config, false, {}, {changed}), before);
  changed->source = "rtsp://b";
  EXPECT_NE(list_wanted_sends(config, false, {}, {changed}), before);
}

}  // namespace
}  // namespace zuno
