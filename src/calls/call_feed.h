#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "audio/input_capture.h"
#include "base/guarded.h"

namespace zuno {

// What passes between the program and the page of one call: the guest's sound comes, the show's sound goes, and the page
// says how the connection stands. Made by the connection or by the mixer's input, whichever is first. Any thread.
class CallFeed : public std::enable_shared_from_this<CallFeed> {
 public:
  // As the page last said it: "waiting", or the state of its connection ("connected").
  std::string status() { return status_.copy(); }
  void set_status(std::string status) { *status_.lock() = std::move(status); }

  void add_guest_sound(const int16_t* samples, size_t frames);
  // For an input of the mixer; true while the guest is there.
  SoundDeviceUse hear_guest(SoundReceiver receiver);
  // The guest has been heard during the last 2 s.
  bool is_active() const;
  // Whoever keeps the connection calls this now and then, and at its end.
  void look_for_guest() { is_there_ = is_active() || status() == "connected"; }

  // The last 300 ms that went to the guest.
  void note_returned(const std::vector<int16_t>& samples);
  std::vector<int16_t> returned();

 private:
  using Clock = std::chrono::steady_clock;
  struct Listener {
    std::shared_ptr<CallFeed> feed;
    SoundReceiver receiver;
  };

  Guarded<std::string> status_{"waiting"};
  std::atomic<Clock::time_point> last_heard_{Clock::time_point()};
  std::atomic<bool> is_there_{false};
  Guarded<std::vector<std::weak_ptr<const Listener>>> listeners_;
  Guarded<std::deque<int16_t>> returned_;
};
using CallFeedPtr = std::shared_ptr<CallFeed>;

// Made when the room has none yet.
CallFeedPtr get_call_feed(std::string_view room);
// Null when it has none.
CallFeedPtr find_call_feed(std::string_view room);

struct CallStatus {
  std::string text;
  bool active = false;
};
std::optional<CallStatus> get_call_status(std::string_view room);

}  // namespace zuno
