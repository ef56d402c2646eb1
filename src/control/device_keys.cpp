/*
 * Sorts each key or fader message into one that is being taught and one that may run shortcuts.
 * One locked Learning is shared by all callers: `learn_key` opens or closes its waiting time, and
 * tell_device_key checks and updates it while reporting the key to the console. The caller asks
 * tell_device_key first and calls run_device_key only when the answer is false.
 */
#include "control/device_keys.h"

#include <chrono>
#include <map>

#include "base/guarded.h"
#include "state/events.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

struct Learning {
  Clock::time_point until;  // of the console's waiting
  std::string key;          // the last one that was taught
  Clock::time_point heard;
  std::map<std::string, Clock::time_point> told;  // when the console heard of each key last
};
Guarded<Learning>& learning() {
  static auto& only = *new Guarded<Learning>;
  return only;
}

// Each taught message renews `heard`, so a fader whose messages come less than 1 s apart stays
// taught even after `until` has passed. Another key is refused by then. Needs the lock, as it
// changes the state.
bool is_taught(Learning& learning, const std::string& key, Clock::time_point now) {
  constexpr auto rest = 1s;
  const bool goes_on = key == learning.key && now - learning.heard < rest;
  if (now >= learning.until && !goes_on) return false;
  learning.key = key;
  learning.heard = now;
  return true;
}

}  // namespace

bool tell_device_key(const std::string& key, uint8_t value) {
  constexpr auto often_enough = 50ms;  // a fader sends hundreds of values a second
  const auto now = Clock::now();
  auto state = learning().lock();
  const bool taught = is_taught(*state, key, now);
  Clock::time_point& told = state->told[key];
  const bool tells = now - told >= often_enough;
  if (tells) told = now;
  // Released before the event is built and sent, so other devices' threads don't wait for that.
  state.release();
  if (tells) emit_event("main", "midi", Json(Json::Object{{"key", key}, {"value", value}}).dump());
  return taught;
}

void run_device_key(App& app, std::string_view device, const std::string& key) {
  const Json arguments(Json::Object{{"key", key}});
  app.commands.send({.sender = std::string(device), .command = "shortcut_run", .payload = arguments});
}

void add_device_key_commands(App& app) {
  command_adder(app)("learn_key", [](App&, const CommandArgs& args) -> Result<CommandAnswer> {
    const bool on = TRY(args.get<bool>("on"));
    // Switching off sets the clock's zero point, which has passed already. The key taught last
    // still counts as taught until it rests for 1 s.
    learning().lock()->until = on ? Clock::now() + 30s : Clock::time_point();
    return Json();
  });
}

}  // namespace zuno
