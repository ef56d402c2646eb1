// Slide shows: the presentation program hangs, or is closed by mistake, and the show comes back by itself.

#include <signal.h>

#include <algorithm>
#include <thread>

#include "base/log.h"
#include "base/numbers.h"
#include "output/curtain.h"
#include "platform/process.h"
#include "platform/screen_capture.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"
#include "state/log_ring.h"

namespace zuno::scenario {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

void row(Step& step, bool good, std::string_view name, std::string_view detail) {
  step.passed = step.passed && good;
  step.report += fmt::format("| {} | {} | {} |\n", good ? "PASS" : "**FAIL**", name, detail);
}

// Every 37th pixel both ways, when it is not black.
size_t lit_samples(const std::optional<Picture>& picture) {
  size_t lit = 0;
  for (uint32_t y = 0; picture && y < picture->height(); y += 37) {
    for (uint32_t x = 0; x < picture->width(); x += 37) lit += brightness(picture->at(x, y)) > 30;
  }
  return lit;
}
// The slide reaches the upper and the lower edge as it did before.
bool same_edges(const std::optional<Picture>& before, const std::optional<Picture>& now) {
  if (!before || !now || before->width() != now->width() || before->height() != now->height()) return false;
  for (uint32_t x = now->width() / 8; x < now->width(); x += now->width() / 4) {
    for (uint32_t y : {0u, now->height() - 1}) {
      const auto was = static_cast<int>(brightness(before->at(x, y))), is = static_cast<int>(brightness(now->at(x, y)));
      if (std::abs(was - is) > 12) return false;
    }
  }
  return true;
}

std::optional<Picture> keep(Step& step, std::string_view name) {
  auto seen = look_at_program(step);
  if (seen) keep_picture(step, fmt::format("{}.png", name), *seen);
  return seen;
}

std::optional<WindowId> show_window(const ChannelSnapshot& state) {
  const auto* show = state.program ? std::get_if<RenderNative>(&state.program->render) : nullptr;
  return show ? std::optional(static_cast<WindowId>(show->window)) : std::nullopt;
}
// Until another window shows the slide show; none when that takes longer.
std::optional<ChannelSnapshot> wait_for_new_show(Step& step, WindowId old, std::chrono::seconds limit) {
  const auto is_new = [&](const ChannelSnapshot& state) {
    const auto window = show_window(state);
    return window && *window != old && state.program->info.state == SessionState::Ready && window_exists(*window);
  };
  const auto state = wait_for_channel(step, is_new, limit);
  return state ? std::optional(*state) : std::nullopt;
}

double seconds_since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

// The settings that the checks need, put back however they end.
class QuickRecovery {
 public:
  explicit QuickRecovery(App& app) : app_(app) {
    auto settings = app_.shared->settings.lock();
    auto_ = std::exchange(settings->ppt_auto_recover, true);
    seconds_ = std::exchange(settings->ppt_hang_secs, 4u);
  }
  ~QuickRecovery() {
    auto settings = app_.shared->settings.lock();
    settings->ppt_auto_recover = auto_;
    settings->ppt_hang_secs = seconds_;
  }
  QuickRecovery(const QuickRecovery&) = delete;
  QuickRecovery& operator=(const QuickRecovery&) = delete;

 private:
  App& app_;
  bool auto_;
  uint32_t seconds_;
};

Result<> check_hang(Step& step, const Uuid& cue) {
  const ChannelPtr channel = get_channel(step.app, 0);
  step.app.engine->send(request::ProgramGoto{0, 3});
  const ChannelSnapshot before = TRY(wait_for_channel(step, [&](const ChannelSnapshot& state) {
    return state.program && state.program->cue->id == cue && state.program->info.item_index == 3 &&
           !state.program->info.in_transition;
  }));
  const auto window = show_window(before);
  if (!window) return fail("Program khong phai slide show");
  const int process = process_of_window(*window);
  if (!process) return fail("khong tim thay tien trinh PowerPoint");

  kill(process, SIGSTOP);
  const auto first = keep(step, "17_hang_before");
  step.app.engine->send(request::ProgramCommand{0, Action::NextStep});
  std::this_thread::sleep_for(1500ms);
  const auto frozen = keep(step, "18_hang_frozen");
  CurtainMode during = get_curtain_mode(*channel);
  wait_until([&] { return (during = get_curtain_mode(*channel)) == CurtainMode::Hold; }, 12s);
  auto start = Clock::now();
  const auto back = wait_for_new_show(step, *window, 45s);
  const double needed = seconds_since(start);

  std::vector<size_t> lit;
  std::optional<Picture> last;
  for (int i = 0; i < 8; ++i) {
    std::this_thread::sleep_for(250ms);
    last = keep(step, fmt::format("19_recovered_{}", i));
    lit.push_back(lit_samples(last));
  }
  log_info("zuno::selftest", "SELFTEST khung sau khoi phuc (so diem sang): {}", shown(lit));
  const bool all_lit = std::ranges::all_of(lit, [](size_t count) { return count >= 6; });
  const bool gone = !window_exists(*window);
  if (!gone) (void)kill_process(process);
  row(step, back && back->program->info.item_index == 3, "PowerPoint treo: tu tat va chay lai dung slide 3",
      back ? fmt::format("{:.1f} s, slide {}.{} ({})", needed, back->program->info.item_index, back->program->info.step,
                         back->program->cue->display_name)
           : "khong khoi phuc trong 45 s");
  row(step, gone, "Tien trinh PowerPoint treo da bi tat", fmt::format("pid {}", process));
  std::this_thread::sleep_for(800ms);
  const CurtainMode after = get_curtain_mode(*channel);
  row(step, during == CurtainMode::Hold && after == CurtainMode::None, "HOLD tu bat khi khoi phuc va tu bo khi xong",
      fmt::format("trong luc treo: {}, sau: {}", curtain_mode_name(during), curtain_mode_name(after)));
  row(step, lit_samples(first) >= 6 && lit_samples(frozen) >= 6 && all_lit,
      "Man chieu khong bi den trong suot qua trinh", "");
  return {};
}

// An Escape that reaches the show ends it, and it starts again.
Result<> check_escape(Step& step) {
  const ChannelSnapshot before = TRY(read_channel(step));
  const auto window = show_window(before);
  if (!window) return fail("Program khong phai slide show");
  const auto stood = look_at_program(step);
  TRY(start_program("xdotool", {"key", "--window", std::to_string(*window), "Escape"}));
  const auto start = Clock::now();
  const auto back = wait_for_new_show(step, *window, 30s);
  const uint32_t slide = before.program->info.item_index;
  row(step, back && back->program->info.item_index == slide, "Bam nham Esc: slide show tu chay lai dung slide",
      back ? fmt::format("{:.1f} s, slide {} (truoc do {})", seconds_since(start), back->program->info.item_index, slide)
           : "khong khoi phuc trong 30 s");
  std::optional<Picture> now;
  wait_until([&] { return same_edges(stood, now = look_at_program(step)); }, 3s);
  if (now) keep_picture(step, "20_after_esc.png", *now);
  const bool lies_right = same_edges(stood, now);
  if (!lies_right && stood && now) {
    keep_picture(step, "21_edges_before.png", *stood);
    keep_picture(step, "21_edges_after.png", *now);
  }
  row(step, lies_right, "Slide van sat mep man chieu sau khi chay lai", "");
  return {};
}

unsigned hang_rounds() {
  constexpr unsigned usual = 6;
  const char* text = std::getenv("ZUNO_HANG_ROUNDS");
  return static_cast<unsigned>(read_unsigned(text ? text : "").value_or(usual));
}

}  // namespace

static Result<> hang(Step& step) {
  const unsigned rounds = hang_rounds();
  place_output(step);
  TRY(add_inputs(step, {"anim_test.pptx", "anim_test_legacy.ppt"}));
  const auto all_checked = [&] {
    return std::ranges::none_of(step.app.shared->cues(), [](const CuePtr& cue) { return cue->health == CueHealth::Unknown; });
  };
  wait_until(all_checked, 60s);
  const std::vector<CuePtr> cues = step.app.shared->cues();
  step.report += "| | Muc | Chi tiet |\n|---|---|---|\n";
  for (unsigned round = 0; round < rounds; ++round) {
    const CuePtr& cue = cues[round % cues.size()];
    log_info("zuno::selftest", "HANG round {} ({})", round + 1, cue->display_name);
    TRY(show_on_program(step, cue));
    const QuickRecovery quick(step.app);
    TRY(check_hang(step, cue->id));
    TRY(check_escape(step));
  }
  step.passed = step.passed && rounds > 0;
  step.quoted_log = {"Watchdog stuck", "Watchdog kẹt"};
  return {};
}

namespace {

// Milliseconds from a press until the show's window is drawn anew, and how many pictures a second follow.
struct Drawn {
  double first_ms = 0;
  double per_second = 0;
};
std::optional<Drawn> press_and_watch(Step& step, PixelGrabber& grabber, WindowId window, Action action) {
  uint64_t version = grabber.version(window);
  const auto start = Clock::now();
  std::optional<Clock::time_point> first, last;
  int pictures = 0;
  step.app.engine->send(request::ProgramCommand{0, action});
  while (Clock::now() < start + 1500ms && (!last || Clock::now() < *last + 120ms)) {
    grabber.wait_for_drawing(Clock::now() + 5ms);
    const uint64_t now = grabber.version(window);
    if (std::exchange(version, now) == now) continue;
    last = Clock::now();
    if (!first) first = last;
    ++pictures;
  }
  if (!first) return {};
  const double span = std::chrono::duration<double>(*last - *first).count();
  return Drawn{std::chrono::duration<double, std::milli>(*first - start).count(), span > 0.2 ? (pictures - 1) / span : 0};
}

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
      if (drawn->per_second > 0) rate.push_back(drawn->per_second);
    }
    step.app.engine->send(request::ProgramGoto{0, 1});
    std::this_thread::sleep_for(700ms);
  }
  step.check(median(first) < 50, "Next -> picture: median {:.0f} ms ({} presses)", median(first), first.size());
  step.check(median(rate) >= 40, "pictures a second while it moves: median {:.0f}", median(rate));

  TRY(show_on_program(step, still));
  std::this_thread::sleep_for(500ms);
  auto start = Clock::now();
  TRY(show_on_program(step, cues[0]));
  const double parked = seconds_since(start);
  step.check(parked < 0.5, "parked deck on air: {:.2f} s", parked);

  const auto again = show_window(TRY(read_channel(step)));
  if (!again) return fail("Program khong phai slide show");
  start = Clock::now();
  TRY(kill_process(process_of_window(*again)));
  const auto back = wait_for_new_show(step, *again, 30s);
  step.check(back && seconds_since(start) < 5, "ended program -> same slide: {:.1f} s", seconds_since(start));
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
