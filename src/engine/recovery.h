#pragma once

#include <chrono>
#include <deque>
#include <string_view>

namespace zuno {

// How often failed slide shows may be started again by themselves: a few times in three minutes, never twice
// within five seconds. Beyond that the operator is asked, once.
class RecoveryBudget {
 public:
  using Clock = std::chrono::steady_clock;
  enum class Answer { Recover, NotYet, Spent, SpentAlready };

  explicit RecoveryBudget(unsigned limit) : limit_(limit) {}
  Answer ask(Clock::time_point now);
  // Whether a show that fails now stays failed.
  bool is_spent(Clock::time_point now);

 private:
  unsigned limit_;
  std::deque<Clock::time_point> recent_;
  bool reported_ = false;
};

// What the operator is told then.
std::string_view recovery_spent_text();

// The limit in the text of ZUNO_RECOVER_BUDGET: a plain number, else 3. Null when it is not set.
unsigned parse_recover_budget(const char* text);

}  // namespace zuno
