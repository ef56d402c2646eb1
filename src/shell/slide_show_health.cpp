/*
 * Turns one sight of the slide show at a time into orders: notices for the operator, the reason
 * for a restart, the lifting of a hold. look goes by the state, to watch_hang while nothing
 * answers and to watch_recovery while a new window is awaited. An order to restart does not enter
 * Recovering by itself; the call of restarted that follows it does. since_ and mark_ mean
 * something else in each state, so both are set anew on the way in. No clock is read here: time
 * comes in from the caller.
 */
#include "shell/slide_show_health.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/text.h"
#include "engine/recovery.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view target = "zuno::watchdog";
constexpr auto first_notice = 2s;
constexpr auto steady_for = 700ms;    // a show that answers for so long has come back
constexpr auto recovery_limit = 45s;
constexpr uint32_t patience_with_work = 3;  // times the limit: a restart would only bring the same work again

int64_t whole_seconds(SlideShowHealth::Clock::duration time) {
  return std::chrono::duration_cast<std::chrono::seconds>(time).count();
}

}  // namespace

void SlideShowHealth::settle(Orders& orders, std::string state, std::string message) {
  orders.notices.push_back({std::move(state), std::move(message), false});
  // The hold is handed over and forgotten in one step, so it is lifted once, and only when there
  // was one.
  orders.lift_hold = std::exchange(held_, false);
  state_ = State::Ok;
}

SlideShowHealth::Notice SlideShowHealth::restarted(uint64_t window, int process, bool held, Clock::time_point now) {
  // await runs even when recovery is spent: it notes the hold, which settle has to lift once
  // Failed ends.
  const Notice notice = await(window, process, held, now);
  return spent_ ? give_up() : notice;
}

SlideShowHealth::Notice SlideShowHealth::await(uint64_t window, int process, bool held, Clock::time_point now) {
  state_ = State::Recovering;
  // A recovery that starts while an earlier hold still stands keeps it, or nobody would lift it.
  held_ = held || held_;
  ended_window_ = window;
  ended_process_ = process;
  since_ = now;
  mark_.reset();
  return {"recovering",
          std::string(tr("Restarting PowerPoint and returning to the current slide…",
                         "Đang khởi động lại PowerPoint và quay về slide đang chiếu…")),
          false};
}

SlideShowHealth::Notice SlideShowHealth::give_up() {
  state_ = State::Failed;
  return {"failed", std::string(recovery_spent_text()), false};
}

SlideShowHealth::Orders SlideShowHealth::look(const Sight& sight) {
  Orders orders;
  spent_ = sight.spent;
  const bool only_busy = !sight.answers && sight.works;
  if (sight.rejected && sight.window && state_ != State::Recovering && !only_busy) {
    if (sight.may_restart) {
      orders.restart = tr("rejected commands for too long (stuck on a dialog?)", "từ chối lệnh quá lâu (kẹt ở hộp thoại?)");
      return orders;
    }
    // The look goes on after this notice, so the operator's force can still order a restart below.
    orders.notices.push_back(
        {"needsConfirm",
         std::string(tr("PowerPoint is stuck on a dialog and rejecting commands. Click “Force restart” to recover the "
                        "slide show.",
                        "PowerPoint đang kẹt ở một hộp thoại và từ chối lệnh. Bấm “Buộc khởi động lại” để khôi phục slide "
                        "show.")),
         true});
  }
  // Whatever went on air instead is to be seen.
  if (!sight.window) {
    if (state_ != State::Ok) settle(orders, "ok", "");
    return orders;
  }
  // With no recovery left, an ended show goes straight to Failed. Recovering is exempt:
  // watch_recovery has its own time limit.
  const bool stays_ended = sight.ended && sight.may_restart && sight.spent && state_ != State::Recovering;
  if (sight.given_up || stays_ended) {
    // Told once on entering Failed, and again when the operator asks for a restart that is not
    // granted here.
    if (state_ != State::Failed || sight.force) orders.notices.push_back(give_up());
  } else if (state_ == State::Recovering) {
    watch_recovery(sight, orders);
  } else if (sight.ended && sight.may_restart && state_ != State::Failed) {
    orders.notices.push_back(await(*sight.window, sight.process, false, sight.now));
  } else if (sight.answers) {
    if (state_ == State::Failed) settle(orders, "ok", "");
    if (state_ == State::Unresponsive) {
      const std::string text(tr("PowerPoint is responding again", "PowerPoint phản hồi trở lại"));
      log_info(target, "{}", text);
      settle(orders, "ok", text);
    }
    if (sight.force) orders.restart = tr("operator requested a restart", "operator yêu cầu khởi động lại");
  } else if (state_ == State::Failed) {
    if (sight.force) orders.restart = tr("operator requested a restart", "operator yêu cầu khởi động lại");
  } else {
    watch_hang(sight, orders);
  }
  return orders;
}

void SlideShowHealth::watch_hang(const Sight& sight, Orders& orders) {
  if (state_ == State::Ok) {
    since_ = sight.now;
    mark_.reset();
    asked_ = false;
    state_ = State::Unresponsive;
  }
  const int64_t elapsed = whole_seconds(sight.now - since_);
  // With hang_secs at 8 an idle program gets 8 s and a busy one 24. The limit follows the present
  // sight, so it drops back when the work stops.
  const int64_t limit = sight.hang_secs * (sight.works ? patience_with_work : 1);
  // The operator's force needs neither the wait nor may_restart.
  if (sight.force || (sight.may_restart && elapsed >= limit)) {
    orders.restart = trf("not responding for {} s", "không phản hồi {} s", elapsed);
    return;
  }
  if (sight.now - since_ >= first_notice && (!mark_ || sight.now - *mark_ >= 1s)) {
    if (!mark_) log_warn(target, "{}", tr("PowerPoint is not responding", "PowerPoint không phản hồi"));
    // What is left is rounded down, too: the restart never comes later than it says.
    const int64_t left = std::max<int64_t>(whole_seconds(std::chrono::seconds(limit) - (sight.now - since_)), 0);
    // After 2.5 s of a limit of 8 s this says 5. There is no countdown once spent is set, because
    // restarted then gives up.
    const std::string suffix = sight.may_restart && !sight.spent ? trf(" Auto-restart in {} s.", " Tự khởi động lại sau {} s.", left) : "";
    orders.notices.push_back({"unresponsive",
                              trf("PowerPoint is not responding ({} s).{}", "PowerPoint không phản hồi ({} s).{}", elapsed, suffix),
                              true});
    mark_ = sight.now;
  }
  // Asks once in each hang: asked_ is cleared only when a new one begins.
  if (!sight.asks_first || asked_ || elapsed < limit) return;
  asked_ = true;
  log_warn(target, "{}", tr("PowerPoint is hung but has another user file open: waiting for operator confirmation",
                            "PowerPoint treo nhưng đang mở tệp khác của người dùng: chờ operator xác nhận"));
  orders.notices.push_back(
      {"needsConfirm",
       std::string(tr("PowerPoint is hung but has another file open (possibly unsaved). Click “Force restart” if you "
                      "accept losing unsaved changes.",
                      "PowerPoint treo nhưng đang mở tệp khác (có thể chưa lưu). Bấm “Buộc khởi động lại” nếu chấp nhận "
                      "mất thay đổi chưa lưu.")),
       true});
}

void SlideShowHealth::watch_recovery(const Sight& sight, Orders& orders) {
  // A new program's window may have the number of the one that is gone.
  const bool is_new = *sight.window != ended_window_ || (sight.process && sight.process != ended_process_);
  // The old window's number passes only with a known process that differs: after window 7 of
  // process 500, window 7 of process 612 is new. A process of 0 proves nothing.
  const bool is_back = is_new && sight.embedded && sight.answers;
  if (is_back) {
    if (!mark_) mark_ = sight.now;
    // With looks every 250 ms, the fourth in a row that answers, at 750 ms, ends the recovery. The
    // limit of 45 s is not checked meanwhile, so an answer at 44.9 s still gets its chance.
    if (sight.now - *mark_ < steady_for) return;
    const double seconds = std::chrono::duration<double>(sight.now - since_).count();
    const std::string text = trf("Slide show recovered after {:.1f} s", "Đã khôi phục slide show sau {:.1f} s", seconds);
    log_info(target, "{}", text);
    return settle(orders, "recovered", text);
  }
  mark_.reset();
  if (sight.now - since_ <= recovery_limit) return;
  const std::string text(
      tr("Could not recover PowerPoint. The screen is on HOLD — pick another cue and TAKE, or press BLACK.",
         "Không khôi phục được PowerPoint. Màn chiếu đang HOLD — chọn cue khác và TAKE, hoặc bấm BLACK."));
  log_error(target, "{}", text);
  orders.notices.push_back({"failed", text, true});
  // held_ stays set, so the hold is lifted when Failed is settled.
  state_ = State::Failed;
}

}  // namespace zuno
