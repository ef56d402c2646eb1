/*
 * Runs serve_midi on its own thread against controllers made of two channels: what a test puts
 * into news is read as coming from the devices, and each light that is sent comes out of lights.
 * The functions bound to the keys write each successful call to said_, so a test moves keys and
 * then reads what was run. Waits end after ten seconds with "nothing", so an absent call fails the
 * comparison instead of hanging.
 */
#include "control/midi_control.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>
#include <semaphore>
#include <thread>

#include "base/channel.h"
#include "control/device_keys.h"
#include "control/shortcuts.h"
#include "state/ask_console.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using What = MidiNews::What;

// In shortcuts these are written midi:note:0:36, midi:cc:1:7 and midi:cc:0:20.
constexpr MidiKey pad{MidiKey::Kind::Note, 0, 36}, fader{MidiKey::Kind::Control, 1, 7}, knob{MidiKey::Kind::Control, 0, 20};

// What the tests do in place of the controllers' hands and eyes.
struct FakeControllers : MidiConnection {
  std::vector<MidiNews> wait() override {
    auto next = news.receiver.receive();
    return next ? std::move(*next) : std::vector<MidiNews>();
  }
  // An empty batch ends a wait() that is blocked, without reporting a movement.
  void wake() override { news.sender.send({}); }
  bool send(const MidiPort& port, MidiKey key, uint8_t value) override {
    // The exchange clears the flag, so one send is refused and the next one passes.
    if (is_busy.exchange(false)) return false;
    lights.sender.send(fmt::format("{} {} {}", port.client, midi_key_name(key), value));
    return true;
  }

  Channel<std::vector<MidiNews>> news = make_channel<std::vector<MidiNews>>();
  Channel<std::string> lights = make_channel<std::string>();
  std::atomic<bool> is_busy = false;
};

class MidiControl : public testing::Test {
 protected:
  MidiControl() {
    for (const char* name : {"Say", "SetFader", "SetVolume"}) {
      // The captures refer to objects on the heap and not to the fixture, as a task of the pool
      // may still run this after the fixture is gone.
      app_.functions.add(name, [name, &begins = begins_, &misses = misses_, &said = said_](const FunctionCall& call) -> Result<> {
        if (name == std::string_view("SetFader")) begins.acquire();
        if (misses > 0 && misses--) return fail(console_is_silent());
        said.sender.send(fmt::format("{} {} {}", name, call.input, call.value));
        return {};
      });
    }
    add_shortcut_commands(app_);
    add_device_key_commands(app_);
    served_ = std::thread([this] { serve_midi(app_, device_); });
    device_.news.sender.send({{What::PluggedIn, {24, 0, "Pads", true, true}}});
  }
  ~MidiControl() override {
    // The flag must be set before the news is sent, since the news is what wakes the thread to see
    // it. The thread has to be joined while device_ still exists.
    app_.exiting = true;
    device_.news.sender.send({{What::PulledOut, {24, 0}}});
    served_.join();
    // The wanted lights are held outside the fixture, so they are cleared for the next test.
    light_midi_keys({});
  }

  void bind(std::vector<Shortcut> shortcuts) { app_.shared->show.lock()->shortcuts = std::move(shortcuts); }
  void move(MidiKey key, std::vector<uint8_t> values) {
    for (uint8_t value : values) device_.news.sender.send({{What::Moved, {24, 0}, key, value}});
  }
  std::string said() { return said_.receiver.receive_for(10s).item.value_or("nothing"); }
  std::string lit() { return device_.lights.receiver.receive_for(10s).item.value_or("nothing"); }

  App& app_ = *new App;  // tasks of the pool may still use it
  Channel<std::string>& said_ = *new Channel<std::string>(make_channel<std::string>());
  std::counting_semaphore<>& begins_ = *new std::counting_semaphore<>(0);
  std::atomic<int>& misses_ = *new std::atomic<int>(0);
  FakeControllers device_;
  std::thread served_;
};

TEST_F(MidiControl, PadsAndSwitchesRunShortcuts) {
  bind({{"midi:note:0:36", " Say ", "pad", "1"}, {"midi:cc:0:20", "Say", "switch", "2"}});
  move(pad, {100, 0});
  EXPECT_EQ(said(), "Say pad 1");
  // Of these five values 100 and 90 run the shortcut, as each follows a low one; 120 comes while
  // the switch is already on.
  move(knob, {0, 100, 120, 30, 90});
  move(pad, {1});
  EXPECT_EQ(said(), "Say switch 2");
  EXPECT_EQ(said(), "Say switch 2");
  EXPECT_EQ(said(), "Say pad 1") << "in the order in which the device sent them";
}

TEST_F(MidiControl, AFaderNeverFallsBehind) {
  bind({{"midi:cc:1:7", "setfader", "", ""}, {"midi:cc:1:7", "SetVolume", "Mic", ""}, {"midi:note:0:36", "Say", "", "all read"}});
  std::vector<uint8_t> way(128);
  for (size_t i = 0; i < way.size(); ++i) way[i] = static_cast<uint8_t>(i);
  move(fader, way);  // the T-bar takes nothing yet
  move(pad, {1});
  std::string last;
  while ((last = said()) != "Say  all read") ASSERT_TRUE(last.starts_with("SetVolume Mic ")) << last;
  // There are as many permits as positions, so no SetFader is left waiting, however many of them
  // are run.
  begins_.release(128);
  std::vector<std::string> positions;
  while (positions.empty() || !positions.back().ends_with(" 255")) {
    positions.push_back(said());
    ASSERT_NE(positions.back(), "nothing");
  }
  // While a SetFader is held up, newer positions replace the one that waits, so 128 movements end
  // in three calls at most. The last value, 127, arrives as 255.
  EXPECT_LE(std::ranges::count_if(positions, [](const auto& each) { return each.starts_with("SetFader"); }), 3);
  EXPECT_EQ(positions.back(), "SetFader midi:cc:1:7 255");
}

TEST_F(MidiControl, TheLastPositionOutlastsABusyConsole) {
  bind({{"midi:cc:1:7", "SetFader", "", ""}});
  misses_ = 2;
  // Each try takes a permit before misses_ is looked at, so two failures and one success need
  // three.
  begins_.release(3);
  move(fader, {127});
  EXPECT_EQ(said(), "SetFader midi:cc:1:7 255");
}

TEST_F(MidiControl, AKeyThatIsTaughtRunsNothing) {
  bind({{"midi:note:0:36", "Say", "", "pad"}, {"midi:cc:1:7", "SetVolume", "", ""}, {"midi:cc:0:20", "Say", "", "switch"}});
  const auto learn = [&](bool on) { ASSERT_TRUE(app_.commands.run("learn_key", Json(Json::Object{{"on", on}}))); };
  learn(true);
  move(pad, {100});
  move(fader, {10, 20});
  device_.news.sender.send({{What::PluggedIn, {25, 0, "Mark", true, true}}});
  light_midi_keys({{"midi:note:0:1", true}});
  EXPECT_EQ(lit(), "24 midi:note:0:1 127");
  EXPECT_EQ(lit(), "25 midi:note:0:1 127");  // the new device is known, so all before it was read
  learn(false);
  move(fader, {30});  // still the same movement
  move(knob, {127});
  // The switch is the first to be heard: the pad and the fader ran nothing while a key was taught,
  // nor did the fader's 30 after it.
  EXPECT_EQ(said(), "Say  switch");
}

TEST_F(MidiControl, EveryDeviceShowsAllLights) {
  // Channels end at 15 and notes at 127, so 16:1 and 0:128 light nothing, nor does a key of
  // another kind of device.
  light_midi_keys({{"midi:note:0:36", true}, {"midi:cc:1:7", false}, {"midi:note:16:1", true}, {"midi:note:0:128", true}, {"xk:1", true}});
  EXPECT_EQ(lit(), "24 midi:note:0:36 127");
  EXPECT_EQ(lit(), "24 midi:cc:1:7 0");
  // Out for a moment: it is back under the same number, and dark.
  device_.news.sender.send({{What::PulledOut, {24, 0}}, {What::PluggedIn, {24, 0, "Pads", true, true}}});
  EXPECT_EQ(lit(), "24 midi:note:0:36 127");
  EXPECT_EQ(lit(), "24 midi:cc:1:7 0");
  light_midi_keys_again();
  EXPECT_EQ(lit(), "24 midi:note:0:36 127");
  EXPECT_EQ(lit(), "24 midi:cc:1:7 0");
  device_.is_busy = true;
  light_midi_keys({{"midi:cc:1:7", true}});
  EXPECT_EQ(lit(), "24 midi:note:0:36 0") << "a light whose activator is gone goes out";
  std::optional<std::string> late;
  for (int i = 0; i < 1000 && !late; ++i) {
    light_midi_keys({{"midi:cc:1:7", true}});  // as it is told again and again
    late = device_.lights.receiver.receive_for(10ms).item;
  }
  EXPECT_EQ(late, "24 midi:cc:1:7 127");
}

}  // namespace
}  // namespace zuno
