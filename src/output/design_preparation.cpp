/*
 * Prepares a freshly loaded design for the audience: it gets the page to present, hides the
 * controls, turns back to the first page and then marks the page ready. prepare_designs installs
 * the callback that starts one Preparation for each request, bound to a window label and a page
 * generation. The generation is compared again between the steps, because the window may receive
 * another page during any of the pauses. If presenting does not succeed in time, the page is
 * marked ready all the same, with its controls hidden.
 */
#include "output/design_preparation.h"

#include <charconv>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "output/arrange.h"
#include "output/design_page.h"
#include "output/output_windows.h"
#include "output/placing.h"
#include "output/web_pages.h"
#include "platform/web_window.h"
#include "state/app.h"

namespace zuno {

namespace {
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// One page in one window. As soon as the window holds another one, nothing more is done to it.
class Preparation {
 public:
  Preparation(App& app, std::string label, uint64_t generation) : app_(app), label_(std::move(label)), generation_(generation) {}

  void run() {
    if (!present()) {
      // present() answers false both when its time is over and when the page has been replaced.
      // Only the first may go on to mark the window ready.
      if (!is_current()) return;
      hide_design_controls(label_);
      if (!is_current()) return;
      mark_web_page_ready(app_, label_);
      log_warn("zuno::output", "{}", tr("Canva: could not switch to presentation mode (not signed in / no permission?) - showing the page as is",
                                        "Canva: không vào được chế độ trình chiếu (chưa đăng nhập / không có quyền xem?) - đang hiện nguyên trang"));
      return;
    }
    std::this_thread::sleep_for(300ms);  // the site builds its presentation
    hide_controls();
    // This comes before the ready mark because a ready page may be seen, and the audience would
    // watch the pages being turned back.
    go_to_first_page();
    if (!is_current()) return;
    mark_web_page_ready(app_, label_);
    log_info("zuno::output", "{}{:.1f} s", tr("Canva: presentation mode after ", "Canva: đã vào chế độ trình chiếu sau "), passed());
  }

 private:
  // Work begun for generation 4 ends as soon as the window holds generation 5, or when the program
  // exits.
  bool is_current() const { return !app_.exiting && web_page_generation(label_, false) == generation_; }
  double passed() const { return std::chrono::duration<double>(Clock::now() - start_).count(); }

  bool present() {
    // passed() counts from start_, which wait_for_site() moves forward on every "left", so time
    // spent waiting for the site is not charged.
    while (passed() < 15) {
      std::this_thread::sleep_for(400ms);
      if (!is_current()) return false;
      keep_windows_in_order();
      std::string answer = ask_design_to_present(label_);
      if (answer == "left") wait_for_site();
      // No page does anything with this key. It arrives some moments after it was sent.
      if (answer == "key" && is_current()) press_key(label_, "F13");
      // Asks up to ten times, 20 ms apart. The question itself makes the click once the page has
      // noticed the key, so asking quickly keeps the click within the short time for which the key
      // counts.
      for (int i = 0; i < 10 && answer == "key" && is_current(); ++i) {
        std::this_thread::sleep_for(20ms);
        answer = ask_design_to_present(label_);
      }
      if (answer == "fs") return is_current();
    }
    return false;
  }

  // The page has its 15 s once it is there, however long its site takes to answer.
  void wait_for_site() {
    start_ = Clock::now();
    // start_ has just been set to now, so the difference is the whole wait since the request. The
    // notice is given once at most, and only for a page on Program.
    if (told_ || start_ - asked_ < longest_page_load || !channel_on_air()) return;
    told_ = true;
    tell_that_page_is_late();
  }

  ChannelPtr channel_on_air() const {
    ChannelPtr channel = find_channel_by_web_label(app_, label_);
    // Null also for a channel that was found but has this window on Preview.
    return channel && label_ == web_window_label(*channel, false) ? channel : nullptr;
  }

  // A page that fills its screen may come above others.
  void keep_windows_in_order() {
    const ChannelPtr channel = channel_on_air();
    if (channel && !check_window_stacking(*channel)) arrange_output_windows(*channel);
  }

  void hide_controls() {
    const auto end = Clock::now() + 3s;
    while (is_current() && Clock::now() < end) {
      // Repeated because a page loaded in the meantime lacks the script; where it already runs,
      // the call does nothing. After 3 s the preparation goes on even if controls are still seen.
      hide_design_controls(label_);
      std::this_thread::sleep_for(150ms);
      if (!has_design_controls(label_)) return;
    }
  }

  void go_to_first_page() {
    // The counter is read again after each pass, since a key sent need not have turned a page. "4
    // / 12" gives 4 and three presses of ArrowLeft.
    for (int pass = 0; pass < 3 && is_current(); ++pass) {
      const std::string text = design_page_number(label_);
      unsigned page = 0;
      std::from_chars(text.data(), text.data() + text.size(), page);
      // A missing or unreadable counter leaves page at 0 and ends here, as does page 1, where
      // nothing is left to turn.
      if (page < 2 || page > 1000) return;
      for (; page > 1 && is_current(); --page) {
        press_key(label_, "ArrowLeft");
        std::this_thread::sleep_for(40ms);
      }
      std::this_thread::sleep_for(600ms);
    }
  }

  App& app_;
  const std::string label_;
  const uint64_t generation_;
  const Clock::time_point asked_ = Clock::now();
  // Must stay declared after asked_, because members are initialised in the order of their
  // declaration.
  Clock::time_point start_ = asked_;  // of the page
  bool told_ = false;
};
}  // namespace

void prepare_designs() {
  set_design_preparation([](App& app, const std::string& label, uint64_t generation) {
    // The label is copied into the task, but the App is only referenced and has to outlive it.
    run_blocking([&app, label, generation] { Preparation(app, label, generation).run(); });
  });
}

std::string read_canva_page_state(OutputChannel& channel) { return describe_design_page(web_window_label(channel, false)); }

}  // namespace zuno
