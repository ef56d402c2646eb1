/*
 * Keeps the times of recent recoveries and decides from them whether another may start, reporting
 * a spent budget once until a recovery is granted again.
 */
#include "engine/recovery.h"

#include <utility>

#include "base/numbers.h"
#include "base/strings.h"
#include "base/text.h"

namespace zuno {

using namespace std::chrono_literals;

bool RecoveryBudget::is_spent(Clock::time_point now) {
  while (!recent_.empty() && now - recent_.front() > 180s) recent_.pop_front();
  // A limit of 0 counts as spent even with no start recorded.
  return recent_.size() >= limit_;
}

RecoveryBudget::Answer RecoveryBudget::ask(Clock::time_point now) {
  const bool spent = is_spent(now);
  if (!recent_.empty() && now - recent_.back() < 5s) return Answer::NotYet;
  // With a limit of 3 and starts at 0, 60 and 120 s, a call at 150 s gets Spent and the next
  // SpentAlready; at 181 s the first start has aged out and Recover is granted.
  if (!spent) {
    recent_.push_back(now);
    reported_ = false;
    return Answer::Recover;
  }
  return std::exchange(reported_, true) ? Answer::SpentAlready : Answer::Spent;
}

std::string_view recovery_spent_text() {
  return tr("Auto-recovered 3 times in 3 minutes - auto-recovery stopped. Select the cue and TAKE again manually.",
            "Đã tự khôi phục 3 lần trong 3 phút - dừng tự khôi phục. Chọn cue và TAKE lại thủ công.");
}

unsigned parse_recover_budget(const char* text) {
  constexpr unsigned usual = 3;
  if (!text || trimmed(text) != text) return usual;
  return static_cast<unsigned>(read_unsigned(text).value_or(usual));
}

}  // namespace zuno
