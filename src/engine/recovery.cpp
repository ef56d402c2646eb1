#include "engine/recovery.h"

#include <utility>

#include "base/numbers.h"
#include "base/strings.h"

namespace zuno {

using namespace std::chrono_literals;

RecoveryBudget::Answer RecoveryBudget::ask(Clock::time_point now) {
  while (!recent_.empty() && now - recent_.front() > 180s) recent_.pop_front();
  if (!recent_.empty() && now - recent_.back() < 5s) return Answer::NotYet;
  if (recent_.size() < limit_) {
    recent_.push_back(now);
    reported_ = false;
    return Answer::Recover;
  }
  return std::exchange(reported_, true) ? Answer::SpentAlready : Answer::Spent;
}

unsigned parse_recover_budget(const char* text) {
  constexpr unsigned usual = 3;
  if (!text || trimmed(text) != text) return usual;
  return static_cast<unsigned>(read_unsigned(text).value_or(usual));
}

}  // namespace zuno
