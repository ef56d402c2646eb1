#pragma once

#include <gmock/gmock.h>

#include <condition_variable>
#include <set>
#include <thread>

#include "base/log.h"
#include "output/arrange.h"
#include "output/channel_management.h"
#include "output/output_windows.h"
#include "output/placing.h"
#include "output/program.h"
#include "output/web_pages.h"
#include "state/app.h"
#include "state/events.h"
#include "support/fake_web_windows.h"
#include "support/own_display.h"
#include "temporary_folder.h"

namespace zuno {

// A program with a console and one or more screens; the windows are the fake ones. The tests of one process share an
// X server, as threads of the program keep their connection to it, and each leaves it empty.
struct OutputTest : testing::Test {
  TemporaryFolder folder;
  App& app = *new App;  // threads that end with the process may still look at it

  struct Event {
    std::string window, name;
    Json payload;
  };
  std::mutex lock;
  std::vector<Event> events;
  std::set<std::string> monitors;

  void SetUp() override {
    static OwnDisplay& display = *new OwnDisplay("1600x900x24");  // ends with the process
    ASSERT_TRUE(display.ready());
    setenv("ZUNO_DATA_DIR", folder.path().c_str(), 1);
    setenv("ZUNO_NO_BG", "extra", 1);  // add_screen makes all windows at once
    app.outputs = std::make_shared<OutputChannels>();
    start_placing_windows();
    set_event_sink([this](std::string window, std::string name, std::string json) {
      std::lock_guard held(lock);
      events.push_back({std::move(window), std::move(name), parse_json(json).value_or(Json("not JSON"))});
    });
    fake_web_windows().on_loaded([&app = app](const std::string& label) { web_page_loaded(app, label); });
    set_initial_outputs_ready();
    // Windows never count from 0 here, as they don't when another test of the process was there before.
    static const ChannelPtr first = new_output_channel_state(app, 0, {});
    close_host_window(first->host_window);
    ASSERT_TRUE(create_web_window({.label = "main", .rect = Rect{0, 0, 1600, 900}}));
    if (!compositor()) {
      compositor() = std::make_unique<TestWindow>(Rect{-100, -100, 10, 10});
      compositor()->pose_as_compositor();
    }
    ASSERT_TRUE(eventually(has_compositing_manager));  // one that comes while the program runs is trusted after 3 s
  }
  void TearDown() override {
    app.exiting = true;
    set_event_sink({});
    set_log_sink({});
    fake_web_windows().on_loaded({});
    wait_until_arranged();
    for (const ChannelPtr& channel : list_channels(app)) close_host_window(channel->host_window);
    fake_web_windows().close_all();
    while (!monitors.empty()) remove_monitor(*monitors.begin());
  }

  // What makes this a desktop with a compositing manager.
  static std::unique_ptr<TestWindow>& compositor() {
    static auto& window = *new std::unique_ptr<TestWindow>;
    return window;
  }

  // Monitors as xrandr describes them; `output` is "screen" for the first one and "none" for others.
  void add_monitor(const std::string& name, const std::string& place, const std::string& output = "none") {
    ASSERT_EQ(std::system(fmt::format("xrandr --setmonitor {} {} {}", name, place, output).c_str()), 0);
    monitors.insert(name);
  }
  void remove_monitor(std::string name) {
    ASSERT_EQ(std::system(("xrandr --delmonitor " + name).c_str()), 0);
    monitors.erase(name);
  }

  // A screen with all its windows, at a place of its own.
  OutputChannel& add_screen(Rect rect) {
    OutputSettings settings;
    settings.window_x = rect.x;
    settings.window_y = rect.y;
    settings.window_w = rect.w;
    settings.window_h = rect.h;
    ChannelPtr channel = new_output_channel_state(app, list_channels(app).size(), settings);
    EXPECT_TRUE(create_output_windows(channel->window_number));
    app.outputs->append(channel);
    create_extra_windows(*channel);
    EXPECT_TRUE(wait_until_arranged());
    return *channel;
  }

  // These wait for a state, not for a time.
  static constexpr std::chrono::seconds limit{30};
  static bool wait_until_arranged() { return zuno::wait_until_arranged(limit); }
  template <class Condition>
  static bool eventually(Condition condition) {
    for (auto end = std::chrono::steady_clock::now() + limit; !condition();) {
      if (std::chrono::steady_clock::now() > end) return false;
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    return true;
  }

  size_t count_events(std::string_view window, std::string_view name) {
    std::lock_guard held(lock);
    return static_cast<size_t>(std::ranges::count_if(events, [&](const Event& event) { return event.window == window && event.name == name; }));
  }
  Json last_event(std::string_view window, std::string_view name) {
    std::lock_guard held(lock);
    for (auto event = events.rbegin(); event != events.rend(); ++event) {
      if (event->window == window && event->name == name) return event->payload;
    }
    return {};
  }
  void forget_events() {
    std::lock_guard held(lock);
    events.clear();
  }
};

inline CuePtr make_cue(SourceKind kind, std::string source = "") {
  auto cue = std::make_shared<Cue>();
  cue->id = *new_uuid();
  cue->kind = kind;
  cue->source = std::move(source);
  return cue;
}

}  // namespace zuno
