#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace zuno {

// Decides, four times a second, what is to be done about the slide show on air: it may hang, refuse every command, or be
// on its way back. It looks and answers; the watchdog acts.
class SlideShowHealth {
 public:
  using Clock = std::chrono::steady_clock;
  struct Sight {
    Clock::time_point now;
    std::optional<uint64_t> window;  // of the slide show that a screen shows
    int process = 0;                 // of the program behind it; 0 once that is gone
    bool answers = false;            // the program behind it does
    bool works = false;              // it keeps the processor busy: with a film, which it answers nothing before
    bool embedded = false;           // it stands in the screen's own window
    bool ended = false;              // the show has, and its last picture stands until the engine has taken it again
    bool force = false;              // the operator asked for a restart
    bool rejected = false;           // it has refused commands for too long
    bool may_restart = true;         // automatic recovery is on, and no file of the operator's is open
    bool asks_first = false;         // it is on, but such a file is open
    bool spent = false;              // it has been recovered too often: the next time nobody brings it back
    bool given_up = false;           // it has ended for good
    uint32_t hang_secs = 8;
  };
  // For the console's banner, which offers a restart where that may help.
  struct Notice {
    std::string state, message;
    bool can_force = false;
    bool operator==(const Notice&) const = default;
  };
  struct Orders {
    std::vector<Notice> notices;
    std::optional<std::string> restart;  // why
    bool lift_hold = false;              // the one that the restart put up
  };

  Orders look(const Sight& sight);
  // This program has been ended, and its window goes with it; `held`: the screen shows its last picture until the show is
  // back. Answers what to tell the operator.
  Notice restarted(uint64_t window, int process, bool held, Clock::time_point now);

 private:
  enum class State { Ok, Unresponsive, Recovering, Failed };
  Notice await(uint64_t window, int process, bool held, Clock::time_point now);
  Notice give_up();
  void settle(Orders& orders, std::string state, std::string message);
  void watch_hang(const Sight& sight, Orders& orders);
  void watch_recovery(const Sight& sight, Orders& orders);

  State state_ = State::Ok;
  bool spent_ = false;
  bool held_ = false;           // Recovering, Failed
  bool asked_ = false;          // Unresponsive: the operator was asked to confirm
  uint64_t ended_window_ = 0;   // Recovering
  int ended_process_ = 0;       // Recovering
  Clock::time_point since_;     // Unresponsive: of the hang; Recovering: of the restart
  std::optional<Clock::time_point> mark_;  // Unresponsive: the last notice; Recovering: it answers since
};

}  // namespace zuno
