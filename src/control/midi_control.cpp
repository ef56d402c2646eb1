/*
 * Serves all MIDI controllers from one thread, which waits for news, acts on it and then brings
 * the lights up to date. Controllers turns presses into shortcut runs and fader moves into
 * function calls, and remembers which lights each device was sent. Other threads touch only the
 * locked Midi: they read the ports, or store the wanted lights and wake the connection so that the
 * loop comes round. serve_midi enters the connection there before its loop and takes it out at the
 * end.
 */
#include "control/midi_control.h"

#include <algorithm>
#include <array>
#include <map>
#include <thread>

#include "base/guarded.h"
#include "base/log.h"
#include "base/newest_tasks.h"
#include "base/numbers.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "control/device_keys.h"
#include "state/function_calls.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

using Lights = std::map<MidiKey, bool>;

// What the thread shares with others.
struct Midi {
  std::vector<MidiPort> ports;
  Lights lights;
  // Makes light_midi_keys wake the thread even when the wanted lights are the same, which is how a
  // failed light is tried again.
  bool lights_wait = false;  // for a device that took nothing
  bool lights_again = false;
  // Null unless serve_midi runs. Used for waking only under the lock, so it can't be withdrawn
  // between the test and the call.
  MidiConnection* connection = nullptr;
};
Guarded<Midi>& midi() {
  static auto& only = *new Guarded<Midi>;
  return only;
}

// The member pointer picks the flag that counts, so one loop lists both inputs and outputs.
std::vector<std::string> names_of(bool MidiPort::* able) {
  std::vector<std::string> names;
  const auto shared = midi().lock();
  for (const MidiPort& port : shared->ports) {
    if (port.*able) names.push_back(port.name);
  }
  return names;
}

// The largest value of a function that follows a fader; none for those that a press runs.
std::optional<unsigned> range_of(const Shortcut& shortcut) {
  const std::string name = lower_ascii(trimmed(shortcut.function));
  if (name == "setfader") return 255;
  if (name == "setvolume" || name == "setmastervolume") return 100;
  return {};
}

// Used by the MIDI thread alone, so its members need no lock; what others need is in Midi.
class Controllers {
 public:
  Controllers(App& app, MidiConnection& connection) : app_(app), connection_(connection) {}

  void take(const std::vector<MidiNews>& news) {
    for (const MidiNews& each : news) {
      if (each.what == MidiNews::What::Moved) {
        move(each);
      } else {
        plug(each);
      }
    }
    const size_t inputs = list_midi_inputs().size();
    // Stores the new count and compares the old one, so a line is logged only when the count
    // changes. It starts at 0: without any device nothing is logged.
    if (std::exchange(inputs_, inputs) == inputs) return;
    log_info("zuno_cast::midi", "{}", trf("MIDI: {} input device(s) open", "MIDI: đang mở {} thiết bị vào", inputs));
  }

  void bring_lights() {
    // Copies the wishes and clears the request under one lock, then sends without it, so a slow
    // device doesn't hold up light_midi_keys.
    const auto [wanted, again] = [] {
      auto shared = midi().lock();
      return std::pair(shared->lights, std::exchange(shared->lights_again, false));
    }();
    bool waits = false;
    for (Lit& device : lit_) {
      // Forgetting a key's state makes light() send it again even if it is unchanged. Keys that
      // are no longer wanted stay remembered, so that the loop below can still put them out.
      if (again) std::erase_if(device.keys, [&](const auto& shown) { return wanted.contains(shown.first); });
      // `|=` doesn't stop at the first failure: the other keys are still tried.
      for (const auto& [key, on] : wanted) waits |= !light(device, key, on);
      // A copy, as light() writes to device.keys.
      const Lights shown = device.keys;
      for (const auto& [key, on] : shown) {
        if (on && !wanted.contains(key)) waits |= !light(device, key, false);
      }
    }
    midi().lock()->lights_wait = waits;
  }

 private:
  struct Lit {
    MidiPort port;
    Lights keys;
  };

  // Whether the key shows `on` now. After a failed send the remembered state stays as it was, so
  // the next round tries again.
  bool light(Lit& device, MidiKey key, bool on) {
    const auto shown = device.keys.find(key);
    if (shown != device.keys.end() && shown->second == on) return true;
    if (!connection_.send(device.port, key, on ? 127 : 0)) return false;
    device.keys[key] = on;
    return true;
  }

  void plug(const MidiNews& news) {
    const auto is_it = [&](const MidiPort& port) { return port.is(news.port); };
    // The port is removed for plugging in, too. A device that comes back thus starts with no
    // remembered lights and is sent all of them, and is never listed twice.
    std::erase_if(lit_, [&](const Lit& each) { return is_it(each.port); });
    if (news.what == MidiNews::What::PluggedIn && news.port.has_lights) lit_.push_back({news.port, {}});
    auto shared = midi().lock();
    std::erase_if(shared->ports, is_it);
    if (news.what == MidiNews::What::PluggedIn) shared->ports.push_back(news.port);
  }

  void move(const MidiNews& news) {
    const bool is_pad = news.key.kind == MidiKey::Kind::Note;
    // A pad's release: it is neither told to the console nor run, so one touch counts once.
    if (is_pad && news.value == 0) return;
    const std::string key = midi_key_name(news.key);
    const bool taught = tell_device_key(key, news.value);
    // A control bound to a fader function never gets to is_press, so it runs no shortcuts.
    // move_fader is asked even while the control is taught, to tell the two kinds apart, and
    // is_press then still records the value, so the next press is judged rightly.
    const bool pressed = is_pad || (!move_fader(key, news.value, taught) && is_press(key, news.value));
    if (pressed && !taught) run_device_key(app_, fmt::format("midi {}:{}", news.port.client, news.port.number), key);
  }

  // Whether it is one: a control that only runs functions is a switch.
  bool move_fader(const std::string& key, uint8_t value, bool taught) {
    std::vector<Shortcut> bound;
    {
      // Copied in a block of its own, so the show is unlocked before any task is set.
      auto show = app_.shared->show.lock();
      std::ranges::copy_if(show->shortcuts, std::back_inserter(bound),
                           [&](const Shortcut& each) { return each.key == key && range_of(each); });
    }
    for (const Shortcut& each : bound) {
      if (taught) break;
      const unsigned range = *range_of(each);
      // The T-bar knows by its name a fader that has to come back first.
      const std::string input = range == 255 ? key : each.input;
      // Scales 0 to 127 to the function's range, rounded to the nearest: with a range of 100, 64
      // gives (6400 + 63) / 127 = 50, and 127 gives 100.
      const std::string position = std::to_string((value * range + 63) / 127);
      NewestTasks& fader = faders_.try_emplace({key, each.function, each.input}, run_blocking).first->second;
      // The task may run after this call has returned, so it holds copies of the texts. Only `app`
      // is a reference and must outlive it.
      fader.set("position", [&app = app_, function = std::string(trimmed(each.function)), input, position] {
        return call_for_fader(app.functions, function, input, position);
      });
    }
    return !bound.empty();
  }

  // A press is the step from below 64 to 64 or more. The values 0, 100, 127, 30, 64 give two
  // presses, at 100 and at the last 64. A control not heard before counts as having been at 0.
  bool is_press(const std::string& key, uint8_t value) {
    constexpr uint8_t down = 64;
    const uint8_t before = std::exchange(switches_[key], value);
    return value >= down && before < down;
  }

  App& app_;
  MidiConnection& connection_;
  std::vector<Lit> lit_;
  std::map<std::array<std::string, 3>, NewestTasks> faders_;  // by key and what it moves: each goes at its own pace
  std::map<std::string, uint8_t> switches_;    // their last values
  size_t inputs_ = 0;
};

}  // namespace

std::string midi_key_name(MidiKey key) {
  return fmt::format("midi:{}:{}:{}", key.kind == MidiKey::Kind::Note ? "note" : "cc", key.channel, key.number);
}

std::optional<MidiKey> read_midi_key(std::string_view name) {
  constexpr std::string_view notes = "midi:note:", controls = "midi:cc:";
  const bool is_note = name.starts_with(notes);
  if (!is_note && !name.starts_with(controls)) return {};
  const std::string_view numbers = name.substr((is_note ? notes : controls).size());
  // Without a colon, npos + 1 would wrap to 0, and "7" would be read as both channel and number.
  // The limit makes `colon` the last index, 0 here, which leaves both parts empty.
  const size_t colon = std::min(numbers.find(':'), numbers.size() - 1);
  // The limits of 15 and 127 make the casts to uint8_t below lossless.
  const auto channel = read_unsigned(numbers.substr(0, colon), 15);
  const auto number = read_unsigned(numbers.substr(colon + 1), 127);
  if (!channel || !number) return {};
  const auto kind = is_note ? MidiKey::Kind::Note : MidiKey::Kind::Control;
  return MidiKey{kind, static_cast<uint8_t>(*channel), static_cast<uint8_t>(*number)};
}

std::vector<std::string> list_midi_inputs() { return names_of(&MidiPort::has_keys); }
std::vector<std::string> list_midi_outputs() { return names_of(&MidiPort::has_lights); }

void light_midi_keys(const ActivatorStates& states) {
  Lights lights;
  for (const auto& [name, lit] : states) {
    // Names of other devices' keys, such as "sd:3", are passed over.
    if (const auto key = read_midi_key(name)) lights[*key] = lit;
  }
  auto shared = midi().lock();
  if (lights == shared->lights && !shared->lights_wait) return;
  shared->lights = std::move(lights);
  if (shared->connection) shared->connection->wake();
}

void light_midi_keys_again() {
  auto shared = midi().lock();
  shared->lights_again = true;
  if (shared->connection) shared->connection->wake();
}

void serve_midi(App& app, MidiConnection& connection) {
  midi().lock()->connection = &connection;
  Controllers controllers(app, connection);
  while (!app.exiting) {
    controllers.take(connection.wait());
    controllers.bring_lights();
  }
  // With no light wanted, the last round puts out whatever is still lit. It has to come before the
  // connection is withdrawn.
  light_midi_keys({});
  controllers.bring_lights();
  midi().lock()->connection = nullptr;
}

void start_midi(App& app) {
  // The thread is detached and holds `app` by reference, so `app` must live as long as it runs.
  start_detached("zuno-midi", [&app] {
    // The system may load its sequencer only with the first device.
    std::unique_ptr<MidiConnection> connection;
    while (!app.exiting && !(connection = open_midi())) std::this_thread::sleep_for(3s);
    if (connection) serve_midi(app, *connection);
  });
}

}  // namespace zuno
