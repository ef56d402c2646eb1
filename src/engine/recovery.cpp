#include "engine/recovery.h"

#include <charconv>
#include <utility>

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
  if (!text) return usual;
  std::string_view digits = text;
  if (digits.starts_with('+')) digits.remove_prefix(1);
  unsigned limit = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), limit);
  return error == std::errc() && end == digits.data() + digits.size() ? limit : usual;
}

}  // namespace zuno
