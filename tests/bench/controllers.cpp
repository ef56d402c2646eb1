// rooms: control
// What panels and MIDI controllers cost at rest, and how far the last position of a fast fader is behind it:
// bench_controllers [seconds]. With a panel that may be opened its key xk:1 blinks, and each change is told: an own device
// that tells when it was lit (uhid, in a virtual machine) shows how soon a light follows, and what a steady show writes.
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <thread>

#include "base/channel.h"
#include "control/activators.h"
#include "control/midi_control.h"
#include "control/panels.h"
#include "control/shortcuts.h"
#include "support/processor_seconds.h"
#include "temporary_folder.h"

using namespace zuno;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

double wall_clock() { return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count(); }

void measure_rest(std::string_view what, std::chrono::seconds time) {
  const double before = processor_seconds();
  std::this_thread::sleep_for(time);
  fmt::print("{}: {:.3f} % of a core\n", what, 100 * (processor_seconds() - before) / double(time.count()));
}

// A thread that only looks at the clock as often.
void measure_reference(std::chrono::seconds time) {
  std::atomic<bool> ends{false};
  std::thread idle([&] {
    while (!ends) std::this_thread::sleep_for(300ms);
  });
  measure_rest("a thread that does nothing three times a second", time);
  ends = true;
  idle.join();
}

void blink(std::atomic<bool>& recording, std::chrono::seconds steady) {
  for (int i = 0; i < 20; ++i) {
    std::this_thread::sleep_for(700ms + i * 37ms);  // at any moment between two looks
    recording = !recording;
    fmt::print("{:.3f} recording {}\n", wall_clock(), recording.load());
  }
  std::this_thread::sleep_for(1s);
  fmt::print("{:.3f} steady from here\n", wall_clock());
  std::this_thread::sleep_for(steady);
  fmt::print("{:.3f} to here\n", wall_clock());
}

struct FastFader : MidiConnection {
  std::vector<MidiNews> wait() override {
    auto next = news.receiver.receive();
    return next ? std::move(*next) : std::vector<MidiNews>();
  }
  void wake() override { news.sender.send({}); }
  bool send(const MidiPort&, MidiKey, uint8_t) override { return true; }
  Channel<std::vector<MidiNews>> news = make_channel<std::vector<MidiNews>>();
};

// The T-bar answers once a picture.
void measure_fader(App& app, std::atomic<int>& position) {
  auto& fader = *new FastFader;
  std::thread(serve_midi, std::ref(app), std::ref(fader)).detach();
  std::vector<double> late;
  for (int run = 0; run < 10; ++run) {
    const uint8_t last = run % 2 ? 0 : 127;
    auto next = Clock::now();
    for (int i = 0; i < 1000; ++i) {
      const auto value = static_cast<uint8_t>(i == 999 ? last : i * 7 % 127);
      fader.news.sender.send({{MidiNews::What::Moved, {24, 0}, {MidiKey::Kind::Control, 0, 7}, value}});
      std::this_thread::sleep_until(next += 1ms);
    }
    const auto sent = Clock::now();
    while (position != (last ? 255 : 0)) std::this_thread::sleep_for(100us);
    late.push_back(std::chrono::duration<double, std::milli>(Clock::now() - sent).count());
  }
  std::ranges::sort(late);
  fmt::print("1000 positions a second, the T-bar takes 16 ms for each: the last one is there after {:.1f} ms, at worst {:.1f}\n",
             late[late.size() / 2], late.back());
}

}  // namespace

int main(int count, char** arguments) {
  const TemporaryFolder folder;
  setenv("ZUNO_DATA_DIR", folder.path().c_str(), 1);
  setvbuf(stdout, nullptr, _IOLBF, 0);
  const std::chrono::seconds time(count > 1 ? std::atoi(arguments[1]) : 60);
  auto& app = *new App;
  static std::atomic<bool> recording{false};
  static std::atomic<int> position{-1};
  app.show_state = [](Freshness) {
    ShowState state;
    state.recording = recording;
    return state;
  };
  app.functions.add("SetFader", [](const FunctionCall& call) -> Result<> {
    std::this_thread::sleep_for(16ms);
    position = std::atoi(call.value.c_str());
    return {};
  });
  app.functions.add("Say", [](const FunctionCall& call) -> Result<> {
    fmt::print("{:.3f} {}\n", wall_clock(), call.value);
    return {};
  });
  add_shortcut_commands(app);
  {
    auto show = app.shared->show.lock();
    show->activators = {{"xk:1", "Recording", "", ""}, {"midi:note:0:60", "Recording", "", ""}};
    show->shortcuts = {{"midi:cc:0:7", "SetFader", "", ""}, {"xk:1", "Say", "", "the panel's key"}, {"midi:note:0:60", "Say", "", "the pad"}};
  }
  measure_reference(time);
  start_panels(app);
  start_midi(app);
  start_activators(app);
  std::this_thread::sleep_for(3s);
  fmt::print("{} panels, {} MIDI inputs\n", open_panels().size(), list_midi_inputs().size());
  if (open_panels().empty() && list_midi_inputs().empty()) {
    measure_rest("at rest", time);
    measure_fader(app, position);
  } else {
    blink(recording, time);
  }
  std::fflush(nullptr);
  _exit(0);
}
