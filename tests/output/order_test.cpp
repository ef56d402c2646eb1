/*
 * Races threads against each other on one screen and then checks the events sent to the pages, not
 * just the stored state. Each test repeats its race many times or holds one thread at a chosen
 * point, so that a stale message sent late would show up as the last one. Events are collected by
 * the fixture under its own lock, and every round joins its threads before judging the result.
 */
#include "output/curtain.h"
#include "output/change_input.h"
#include "output/overlays.h"
#include "output/status.h"
#include "output_fixture.h"

// Several threads change one screen at once. Whoever sends last, the pages end with what was asked for last.

namespace zuno {
namespace {

struct Order : OutputTest {
  // Runs all of them at the same moment.
  static void at_once(const std::vector<std::function<void()>>& actions) {
    // Outlives the threads: `threads` is declared later, so it is destroyed first, and that joins
    // them all before at_once returns. Callers can therefore capture their locals by reference.
    std::atomic<bool> go{false};
    std::vector<std::jthread> threads;
    for (const auto& action : actions) {
      threads.emplace_back([&go, &action] {
        while (!go) std::this_thread::yield();
        action();
      });
    }
    // Released only when every thread exists, or the first actions would be over before the last
    // ones start.
    go = true;
  }
};

TEST_F(Order, EditsOfTheOldInputNeverBringItBackNorTakeAwayTheTransition) {
  OutputChannel& screen = add_screen({100, 100, 640, 360});
  // Six edits of the old cue, with zooms from 1.1 to 1.6, race with the take of the new picture.
  // Whichever way they interleave, the old picture must not be the last one sent.
  for (int round = 0; round < 200; ++round) {
    CuePtr old = make_cue(SourceKind::Image), next = make_cue(SourceKind::Image);
    ASSERT_TRUE(set_program_render(screen, RenderImage{"/old.png"}, old));
    forget_events();
    std::vector<std::function<void()>> actions{
        [&] { ASSERT_TRUE(set_program_render(screen, RenderImage{"/new.png"}, next, Transition::Wipe)); }};
    for (int i = 1; i <= 6; ++i) {
      actions.emplace_back([&screen, &old, i] {
        // A copy with the same id, as an edit of a cue that may already have left the screen.
        Cue edited = *old;
        edited.layout = InputLayout{.zoom = 1.0f + static_cast<float>(i) / 10};
        refresh_output_for_cue(screen, edited);
      });
    }
    at_once(actions);
    // last_event takes `lock` itself, so it has to come before the guard below; the mutex is not
    // recursive.
    EXPECT_EQ(last_event(window_label("program", screen), "render")["render"]["path"].text_or(""), "/new.png");
    std::lock_guard held(lock);
    // The first message with the new picture must carry the wipe. If an edit got a plain one out
    // earlier, the page would switch without the transition.
    auto arrival = std::ranges::find_if(events, [](const Event& event) {
      return event.name == "render" && event.payload["render"]["path"].text_or("") == "/new.png";
    });
    ASSERT_NE(arrival, events.end());
    EXPECT_EQ(arrival->payload["settings"]["transition"].text_or(""), "Wipe");
  }
}

TEST_F(Order, OverlaysSwitchedOnTogetherAreAllOnAir) {
  OutputChannel& screen = add_screen({100, 100, 640, 360});
  for (int round = 0; round < 100; ++round) {
    std::vector<std::function<void()>> actions;
    // Each thread fills a slot of its own, so a lost update shows as an empty slot in the last
    // message.
    for (size_t slot = 0; slot < 4; ++slot) {
      OverlayItem item{*new_uuid(), "Logo", "image", "/logo.png", false, true, std::nullopt, 0, {}};
      actions.emplace_back([&screen, slot, item] { set_overlay_slot(screen, slot, false, item); });
    }
    at_once(actions);
    for (const auto& [window, event] : {std::pair(window_label("overlay", screen), "overlays"),
                                        std::pair(std::string("main"), "output-status")}) {
      const Json told = last_event(window, event);
      // The overlay page gets the bare array, the console an object that holds it.
      const Json& slots = told.as_array() ? told : told["overlays"];
      for (size_t slot = 0; slot < 4; ++slot) EXPECT_TRUE((*slots.as_array())[slot].as_object()) << event << ' ' << slot;
    }
    // Emptied again, or the next round would pass on what this one left behind.
    for (size_t slot = 0; slot < 4; ++slot) set_overlay_slot(screen, slot, false, {});
  }
}

TEST_F(Order, TheCurtainThatWasAskedForLastHangs) {
  OutputChannel& screen = add_screen({100, 100, 640, 360});
  std::atomic<bool> ended{false};
  // Plays the curtain page by confirming the id of the latest curtain message every millisecond,
  // or 0 before there is one.
  std::jthread page([&] {  // draws what it is told at once
    while (!ended) {
      const Json told = last_event(window_label("curtain", screen), "curtain");
      curtain_page_shown(screen, static_cast<uint64_t>(told["id"].number_or(0)));
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  });
  for (int round = 0; round < 60; ++round) {
    ASSERT_TRUE(set_curtain(screen, CurtainMode::Black));
    // Runs on its own thread because the next press has to come while this call may still be at
    // work.
    std::jthread restore([&] { EXPECT_TRUE(set_curtain(screen, CurtainMode::None)); });
    ASSERT_TRUE(eventually([&] { return get_curtain_mode(screen) == CurtainMode::None; }));
    // The delay grows by 80 microseconds a round, from 0 to 4720, so the press meets the restore
    // at different stages.
    std::this_thread::sleep_for(std::chrono::microseconds(round * 80));  // the second press, up to 5 ms later
    ASSERT_TRUE(set_curtain(screen, CurtainMode::Still));
    // Joined before the check, so that nothing the restore still sends can come after it
    // unnoticed.
    restore.join();
    EXPECT_EQ(last_event(window_label("curtain", screen), "curtain")["mode"].text_or(""), "Still");
    EXPECT_EQ(last_event("main", "output-status")["curtain"].text_or(""), "Still");
  }
  // The page thread stops only on this flag, and its destructor joins it when the test ends.
  ended = true;
}

TEST_F(Order, AStillPictureThatTookLongDoesNotFallOverTheRunningShow) {
  OutputChannel& screen = add_screen({100, 100, 640, 360});
  screen.state.lock()->settings.still_image = "/proc/self/exe";
  std::atomic<bool> asked{false}, read{false};
  // Holds the Still request at the point where its picture is being prepared, until `read` is set
  // or the fixture's 30 seconds run out.
  app.displayable_image = [&](const std::string& path) {
    asked = true;
    eventually([&] { return read.load(); });
    return path;
  };
  std::jthread still([&] { EXPECT_TRUE(set_curtain(screen, CurtainMode::Still)); });
  ASSERT_TRUE(eventually([&] { return asked.load(); }));
  // Both are asked for while Still is stuck, so None is the latest wish. Still must return success
  // later without hanging its curtain.
  ASSERT_TRUE(set_curtain(screen, CurtainMode::Black));
  ASSERT_TRUE(set_curtain(screen, CurtainMode::None));
  read = true;
  still.join();
  EXPECT_EQ(get_curtain_mode(screen), CurtainMode::None);
}

TEST_F(Order, TheConsoleKnowsEveryScreenAsItIs) {
  for (int i = 0; i < 3; ++i) add_screen({100 * i, 100, 320, 180});
  const auto channels = list_channels(app);
  for (int round = 0; round < 100; ++round) {
    forget_events();
    const std::string name = "Name " + std::to_string(round);
    std::vector<std::function<void()>> actions;
    for (const ChannelPtr& channel : channels) {
      // `all` is true just for the first action, which sends the whole list while the others send
      // their own screen's status. A list put together before a rename but sent after that
      // screen's status would bring the old name back.
      actions.emplace_back([&channel, &name, all = actions.empty()] {
        channel->state.lock()->settings.name = name;
        all ? emit_outputs(channel->app) : emit_output_status(*channel);
      });
    }
    at_once(actions);
    // Replays the messages in order of arrival. The names start empty, so a screen that nothing
    // was sent about fails too.
    std::vector<std::string> names(3);  // as the console's page keeps them
    std::lock_guard held(lock);
    for (const Event& event : events) {
      if (event.name == "output-status") names[size_t(event.payload["ch"].number_or(0))] = event.payload["name"].text_or("");
      if (event.name != "outputs") continue;
      for (size_t i = 0; i < 3; ++i) names[i] = (*event.payload.as_array())[i]["name"].text_or("");
    }
    EXPECT_THAT(names, testing::Each(name));
  }
}

}  // namespace
}  // namespace zuno
