/*
 * Tests that a slide show comes back by itself, first after its process is frozen, then after an
 * Escape key. Both checks note the window of the running show, disturb it, and wait for a Ready
 * show that is provably a new one, while pictures of the screen show what the audience saw.
 * Findings go into the CheckTable, and an error is returned only when a check cannot be carried
 * out. Shortened recovery settings hold for both checks and are put back afterwards.
 */
#include "selftest/slide_show_checks.h"

#include <signal.h>

#include <algorithm>
#include <thread>

#include "base/log.h"
#include "output/curtain.h"
#include "platform/process.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"

namespace zuno {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

std::optional<WindowId> show_window(const ChannelSnapshot& state) {
  const auto* show = state.program ? std::get_if<RenderNative>(&state.program->render) : nullptr;
  return show ? std::optional(static_cast<WindowId>(show->window)) : std::nullopt;
}

std::optional<ChannelSnapshot> wait_for_new_show(Step& step, WindowId old, std::chrono::seconds limit, int ended) {
  // A show is new when its window number differs, or when the same number belongs to another
  // process than `ended`. If window 77 of process 500 is followed by window 77 of process 612,
  // only a caller that passes 500 sees it as new; with `ended` 0 the number alone decides.
  const auto is_new = [&](const ChannelSnapshot& state) {
    const auto window = show_window(state);
    if (!window || state.program->info.state != SessionState::Ready || !window_exists(*window)) return false;
    const int process = process_of_window(*window);
    return *window != old || (ended && process && process != ended);
  };
  const auto state = wait_for_channel(step, is_new, limit);
  return state ? std::optional(*state) : std::nullopt;
}

namespace {

// The slide reaches the upper and the lower edge as it did before.
bool same_edges(const std::optional<Picture>& before, const std::optional<Picture>& now) {
  if (!before || !now || before->width() != now->width() || before->height() != now->height()) return false;
  // Samples the top and bottom rows at 1/8, 3/8, 5/8 and 7/8 of the width, for 1920 pixels at x =
  // 240, 720, 1200 and 1680. A difference of up to 12 in brightness is tolerated; a missing
  // picture or another size is a mismatch.
  for (uint32_t x = now->width() / 8; x < now->width(); x += now->width() / 4) {
    for (uint32_t y : {0u, now->height() - 1}) {
      const auto was = static_cast<int>(brightness(before->at(x, y))), is = static_cast<int>(brightness(now->at(x, y)));
      if (std::abs(was - is) > 12) return false;
    }
  }
  return true;
}

// A picture that could not be taken counts as 0 lit samples, so it fails the checks for black
// instead of passing unnoticed.
size_t lit(const std::optional<Picture>& picture) { return picture ? lit_samples(picture->pixels()) : 0; }

std::optional<Picture> keep(Step& step, std::string_view name) {
  auto seen = look_at_program(step);
  if (seen) keep_picture(step, fmt::format("{}.png", name), *seen);
  return seen;
}

double seconds_since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

// The settings that the checks need, put back however they end.
class QuickRecovery {
 public:
  // The lock is held only while the two values are swapped, as the engine needs the settings
  // during the checks. The destructor puts them back on early returns too, over whatever was set
  // in between.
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

Result<> check_hang(Step& step, CheckTable& table, const Uuid& cue) {
  const ChannelPtr channel = get_channel(step.app, 0);
  step.app.engine->send(request::ProgramGoto{first_screen(step), 3});
  // Waits until slide 3 stands still; a freeze in the middle of a transition would spoil the
  // pictures and the slide number compared later.
  const ChannelSnapshot before = TRY(wait_for_channel(step, [&](const ChannelSnapshot& state) {
    return state.program && state.program->cue->id == cue && state.program->info.item_index == 3 &&
           !state.program->info.in_transition;
  }));
  const auto window = show_window(before);
  if (!window) return fail("Program khong phai slide show");
  const int process = process_of_window(*window);
  // Must come before the signal: kill() with process 0 would stop the whole process group of this
  // program.
  if (!process) return fail("khong tim thay tien trinh PowerPoint");

  // SIGSTOP leaves the process and its window in place but lets it answer nothing. From here to
  // the kill below nothing returns early, since that would leave a stopped process behind.
  kill(process, SIGSTOP);
  const auto first = keep(step, "17_hang_before");
  // This step goes to a process that cannot carry it out; after the recovery the check still
  // expects slide 3.
  step.app.engine->send(request::ProgramCommand{first_screen(step), Action::NextStep});
  std::this_thread::sleep_for(1500ms);
  const auto frozen = keep(step, "18_hang_frozen");
  CurtainMode during = get_curtain_mode(*channel);
  // The assignment inside the condition keeps the last mode seen, so the table can name it even
  // when HOLD does not come within 12 s.
  wait_until([&] { return (during = get_curtain_mode(*channel)) == CurtainMode::Hold; }, 12s);
  auto start = Clock::now();
  const MachineTime machine;
  auto back = wait_for_new_show(step, *window, 45s, process);
  const bool in_time = back.has_value();
  // Only a machine short of processor time earns the second wait. `in_time` stays false then, so a
  // show that returns late is also entered as skipped, with its time.
  if (!back && machine.was_short()) back = wait_for_new_show(step, *window, 120s, process);
  const double needed = seconds_since(start);

  std::vector<size_t> samples;
  std::optional<Picture> last;
  // Eight pictures 250 ms apart cover the two seconds after the return, when a short black gap
  // would show. Each needs at least 6 lit samples.
  for (int i = 0; i < 8; ++i) {
    std::this_thread::sleep_for(250ms);
    last = keep(step, fmt::format("19_recovered_{}", i));
    samples.push_back(lit(last));
  }
  log_info("zuno::selftest", "SELFTEST khung sau khoi phuc (so diem sang): {}", shown(samples));
  const bool all_lit = std::ranges::all_of(samples, [](size_t count) { return count >= 6; });
  if (last && all_lit) keep_picture(step, "19_hang_recovered.png", *last);
  // The recovery has to end the frozen process itself. If it did not, the test cleans up here, but
  // `gone` stays false and the check fails.
  const bool gone = wait_for_process(process, 5s);
  if (!gone) (void)kill_process(process);
  constexpr std::string_view name = "PowerPoint treo: tu tat va chay lai dung slide 3";
  if (back)
    table.record(back->program->info.item_index == 3, name,
                 fmt::format("{:.1f} s, slide {}.{} ({})", needed, back->program->info.item_index,
                             back->program->info.step, back->program->cue->display_name));
  else
    table.record(false, name, "khong khoi phuc");
  if (back && !in_time) table.skip(name, fmt::format("{:.1f} s{}", needed, Step::busy_machine(machine)));
  table.record(gone, "Tien trinh PowerPoint treo da bi tat", fmt::format("pid {}", process));
  CurtainMode after = CurtainMode::Hold;
  wait_until([&] { return (after = get_curtain_mode(*channel)) == CurtainMode::None; }, 20s);
  table.record(during == CurtainMode::Hold && after == CurtainMode::None, "HOLD tu bat khi khoi phuc va tu bo khi xong",
               fmt::format("trong luc treo: {}, sau: {}", curtain_mode_name(during), curtain_mode_name(after)));
  table.record(lit(first) >= 6 && lit(frozen) >= 6 && all_lit, "Man chieu khong bi den trong suot qua trinh", "");
  return {};
}

// An Escape that reaches the show ends it, and it starts again.
Result<> check_escape(Step& step, CheckTable& table) {
  const ChannelSnapshot before = TRY(read_channel(step));
  const auto window = show_window(before);
  if (!window) return fail("Program khong phai slide show");
  // Taken before the key is sent: it is the reference for the edges of the restarted show.
  const auto stood = look_at_program(step);
  TRY(start_program("xdotool", {"key", "--window", std::to_string(*window), "Escape"}));
  const auto start = Clock::now();
  const MachineTime machine;
  // No ended process is passed, since nothing is killed here; only another window number counts as
  // the new show.
  auto back = wait_for_new_show(step, *window, 30s);
  const bool in_time = back.has_value();
  if (!back && machine.was_short()) back = wait_for_new_show(step, *window, 120s);
  const uint32_t slide = before.program->info.item_index;
  constexpr std::string_view name = "Bam nham Esc: slide show tu chay lai dung slide";
  if (back)
    table.record(back->program->info.item_index == slide, name,
                 fmt::format("{:.1f} s, slide {} (truoc do {})", seconds_since(start), back->program->info.item_index, slide));
  else
    table.record(false, name, "khong khoi phuc");
  if (back && !in_time) table.skip(name, fmt::format("{:.1f} s{}", seconds_since(start), Step::busy_machine(machine)));
  std::optional<Picture> now;
  // The new show may need time to take its place, so pictures are compared for up to 30 s. `now`
  // keeps the last one for the verdict and the evidence.
  wait_until([&] { return same_edges(stood, now = look_at_program(step)); }, 30s);
  if (now) keep_picture(step, "20_after_esc.png", *now);
  const bool lies_right = same_edges(stood, now);
  if (!lies_right && stood && now) {
    keep_picture(step, "21_edges_before.png", *stood);
    keep_picture(step, "21_edges_after.png", *now);
  }
  table.record(lies_right, "Slide van sat mep man chieu sau khi chay lai", "");
  return {};
}

}  // namespace

Result<> check_slide_show_recovery(Step& step, CheckTable& table, const Uuid& cue) {
  // Has to live across both checks. An error in the first skips the second; a failed entry in the
  // table does not.
  const QuickRecovery quick(step.app);
  TRY(check_hang(step, table, cue));
  return check_escape(step, table);
}

}  // namespace zuno
