// Slide shows: the presentation program hangs, or is closed by mistake, and the show comes back by itself.

#include <algorithm>
#include <thread>

#include "base/log.h"
#include "base/numbers.h"
#include "platform/process.h"
#include "platform/screen_capture.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/scenarios.h"
#include "selftest/slide_show_checks.h"

namespace zuno::scenario {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

double seconds_since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

// Falls back to 6 when the variable is unset or cannot be read as a number. A count of 0 is
// accepted here, but hang() then does not pass.
unsigned hang_rounds() {
  constexpr unsigned usual = 6;
  const char* text = std::getenv("ZUNO_HANG_ROUNDS");
  return static_cast<unsigned>(read_unsigned(text ? text : "").value_or(usual));
}

}  // namespace

// Plays the two decks in turn and has check_slide_show_recovery fill one table over all the
// rounds; the verdict comes from that table.
static Result<> hang(Step& step) {
  const unsigned rounds = hang_rounds();
  place_output(step);
  TRY(add_inputs(step, {"anim_test.pptx", "anim_test_legacy.ppt"}));
  const auto all_checked = [&] {
    return std::ranges::none_of(step.app.shared->cues(), [](const CuePtr& cue) { return cue->health == CueHealth::Unknown; });
  };
  // The outcome is not looked at: after 60 seconds the rounds begin even if some cue's health is
  // still Unknown.
  wait_until(all_checked, 60s);
  const std::vector<CuePtr> cues = step.app.shared->cues();
  step.quoted_log = {"Watchdog stuck", "Watchdog kẹt"};
  CheckTable table;
  const auto play_round = [&](unsigned round) -> Result<> {
    // The remainder makes the rounds alternate: with two cues, rounds 0, 2 and 4 take the first
    // and 1, 3 and 5 the second.
    const CuePtr& cue = cues[round % cues.size()];
    log_info("zuno::selftest", "HANG round {} ({})", round + 1, cue->display_name);
    TRY(show_on_program(step, cue));
    return check_slide_show_recovery(step, table, cue->id);
  };
  Result<> played;
  // A failed round ends the loop but not the function, so the table is still reported and the
  // pictures cleared before the error is returned.
  for (unsigned round = 0; round < rounds && played; ++round) played = play_round(round);
  step.report += table.text();
  // Without the test on rounds, an empty table would pass with 0 of 0.
  step.passed = rounds > 0 && table.passed() == table.count();
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator(step.evidence, ignored)) {
    if (entry.path().extension() == ".png") std::filesystem::remove(entry.path(), ignored);  // of the last round alone
  }
  return played;
}

namespace {

// Milliseconds from a press until the show's window is drawn anew, and how many pictures a second follow.
struct Drawn {
  double first_ms = 0;
  // 0 when the drawing lasted 0.2 s or less, too short to give a rate.
  double per_second = 0;
};
// Counts changes of the window's drawing version after one press. Watching ends 1.5 s after the
// press, or as soon as 120 ms go by without a new drawing. Nothing is returned if the window was
// never redrawn.
std::optional<Drawn> press_and_watch(Step& step, PixelGrabber& grabber, WindowId window, Action action) {
  // Read before the press is sent, so that even an immediate drawing counts as a change.
  uint64_t version = grabber.version(window);
  const auto start = Clock::now();
  std::optional<Clock::time_point> first, last;
  int pictures = 0;
  step.app.engine->send(request::ProgramCommand{first_screen(step), action});
  while (Clock::now() < start + 1500ms && (!last || Clock::now() < *last + 120ms)) {
    grabber.wait_for_drawing(Clock::now() + 5ms);
    const uint64_t now = grabber.version(window);
    // Stores the new version and compares it with the old one in one step; a wake-up without a new
    // drawing is passed over.
    if (std::exchange(version, now) == now) continue;
    last = Clock::now();
    if (!first) first = last;
    ++pictures;
  }
  if (!first) return {};
  const double span = std::chrono::duration<double>(*last - *first).count();
  // Pictures are counted at both ends of the span, so there is one interval fewer: 31 pictures
  // over 0.5 s make 30 / 0.5 = 60 a second.
  return Drawn{std::chrono::duration<double, std::milli>(*first - start).count(), span > 0.2 ? (pictures - 1) / span : 0};
}

// Sorts its own copy. An even count gives the upper of the two middle values, so 1, 2, 3, 4 gives
// 3; an empty list gives 0.
double median(std::vector<double> values) {
  if (values.empty()) return 0;
  std::ranges::sort(values);
  return values[values.size() / 2];
}

}  // namespace

static Result<> measure(Step& step) {
  place_output(step, {}, {0, 0, 1920, 1080});
  const std::vector<CuePtr> cues = TRY(add_inputs(step, {"anim_test.pptx"}));
  const CuePtr still = TRY(add_colour(step, "#203864", "Still"));
  TRY(show_on_program(step, cues[0]));
  std::this_thread::sleep_for(1s);
  const auto window = show_window(TRY(read_channel(step)));
  if (!window) return fail("Program khong phai slide show");
  const auto grabber = TRY(open_pixel_grabber());
  std::vector<double> first, rate;
  for (int round = 0; round < 4; ++round) {
    for (int press = 0; press < 7; ++press) {
      const auto drawn = press_and_watch(step, *grabber, *window, Action::NextStep);
      if (!drawn) continue;
      first.push_back(drawn->first_ms);
      // Steps without a lasting animation have rate 0 and would drag the median down, so they
      // count for the delay alone.
      if (drawn->per_second > 0) rate.push_back(drawn->per_second);
    }
    // Sends the deck back to where ProgramGoto 1 leads, so the next seven presses have steps left
    // to play.
    step.app.engine->send(request::ProgramGoto{first_screen(step), 1});
    std::this_thread::sleep_for(700ms);
  }
  step.check(median(first) < 50, "Next -> picture: median {:.0f} ms ({} presses)", median(first), first.size());
  step.check(median(rate) >= 40, "pictures a second while it moves: median {:.0f}", median(rate));

  // Puts the colour on Program so that the deck leaves it; the time measured next is that of
  // bringing back a deck already opened.
  TRY(show_on_program(step, still));
  std::this_thread::sleep_for(500ms);
  const MachineTime machine;
  auto start = Clock::now();
  TRY(show_on_program(step, cues[0]));
  const double parked = seconds_since(start);
  step.check_speed(machine, parked < 0.5, "parked deck on air: {:.2f} s", parked);

  const auto again = show_window(TRY(read_channel(step)));
  if (!again) return fail("Program khong phai slide show");
  const MachineTime while_away;
  start = Clock::now();
  // The process must be looked up while its window still exists. The old window and process id
  // both go to wait_for_new_show, which looks for a show that is another one.
  const int office = process_of_window(*again);
  TRY(kill_process(office));
  if (!wait_for_new_show(step, *again, 30s, office)) return fail("Slide show khong quay lai");
  const double away = seconds_since(start);
  step.check_speed(while_away, away < 5, "ended program -> same slide: {:.1f} s", away);
  return {};
}

Scenarios presentations_scenarios() {
  static constexpr Scenario all[] = {
      {"hang", "PowerPoint treo lap lai", hang},
      {"slides", "Bench slide show", measure, 0, "--bench-slides", "eval_slides", "BENCH.md"},
  };
  return all;
}

}  // namespace zuno::scenario
