/*
 * Checks the drawing pen: that presses from several threads are all counted, and that a drawing is
 * cleared when the page under it changes. Both tests build an App without a running engine and
 * register the ink commands on it. The second also plays the engine's part by calling the
 * published-state service itself.
 */
#include "titles/ink.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "engine/requests.h"
#include "output/channels.h"
#include "state/events.h"

namespace zuno {

TEST(Ink, EveryPressOfThePenCounts) {
  App app;
  app.outputs = std::make_shared<OutputChannels>();
  add_ink_commands(app);
  // An odd number of presses. Four threads make 8004, an even number, so the pen ends up off; 2001
  // more leave it on. A single lost press would turn the result round.
  const auto press = [&] {
    for (int i = 0; i < 2001; ++i) EXPECT_TRUE(app.functions.run("Pen", "", ""));
  };
  std::vector<std::thread> senders;
  for (int i = 0; i < 4; ++i) senders.emplace_back(press);
  for (std::thread& each : senders) each.join();
  EXPECT_FALSE(get_ink_state().on);
  press();
  EXPECT_TRUE(get_ink_state().on);
}

TEST(Ink, ADrawingGoesWithItsPageBesideASpeaker) {
  App app;
  app.outputs = std::make_shared<OutputChannels>();
  // The channel carries the same screen number as the window in the snapshot below.
  app.outputs->append(std::make_shared<OutputChannel>(app, ScreenId{7}, 0, false));
  const auto board = std::make_shared<EngineBoard>();
  app.engine = std::make_shared<EngineHandle>(make_channel<PostedRequest>().sender, board);
  add_ink_commands(app);
  EngineServices services;
  add_ink_services(app, services);
  int cleared = 0;
  set_event_sink([&](std::string, std::string event, std::string json) { cleared += event == "ink" && json.contains("clear"); });

  const auto view = std::make_shared<Cue>();
  const auto show_page = [&](const char* path) {
    auto state = std::make_shared<EngineSnapshot>();
    // The page is the second picture beside a camera, so it has to be found inside the
    // combination.
    RenderMulti picture{{{RenderCamera{}, {}}, {RenderImage{path, {}}, {}}}};
    state->channels.push_back({.program = BusState{view, {}, picture}, .window = ScreenId{7}});
    *board->latest.lock() = state;
    services.published.front()(state, state);
  };
  show_page("zupage:3");
  ASSERT_TRUE(app.commands.find("ink_report")->body(CommandArgs("ink_report", {Json(Json::Object{{"strokes", 1}}), {}}, "overlay-7")));
  // Showing the same page again must keep the strokes; going from zupage:3 to zupage:4 clears them
  // once.
  show_page("zupage:3");
  EXPECT_EQ(cleared, 0);
  show_page("zupage:4");
  EXPECT_EQ(cleared, 1);
  // The sink holds a reference to the local counter and must be gone before the counter is.
  set_event_sink({});
}

}  // namespace zuno
