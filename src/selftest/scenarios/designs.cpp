// A design from the web: prepared for the audience before it is seen.

#include <thread>

#include "output/design_preparation.h"
#include "output/output_windows.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// What stands on the slides comes first.
std::string page_counter(const Json& state) {
  const Json::Array* counters = state["pos"].as_array();
  return counters && !counters->empty() ? counters->back().text_or("-") : "-";
}

bool is_test_picture(const Picture& seen) { return is_red(seen.average({2, 20, 48, 80})) && is_green(seen.average({52, 20, 98, 80})); }

}  // namespace

Result<> canva(Step& step) {
  step.quoted_log = {"Canva"};
  place_output(step);
  TRY(show_on_program(step, TRY(add_inputs(step, {"selftest_red_green.png"}))[0]));
  TRY(see_program(step, "c_before.png", is_test_picture));

  const std::string& link = step.arguments[0];
  TRY(command(step, "add_sources", {{"paths", Json::Array{link}}}));
  const CuePtr design = step.app.shared->cues().back();
  step.note("Link: {}", link);
  step.note("Trình chiếu: {}", design->source);
  TRY(preview(step, design));
  const auto start = Clock::now();
  TRY(take(step));

  const auto passed = [&] { return std::chrono::duration<double>(Clock::now() - start).count(); };
  const ChannelPtr screen = get_channel(step.app, 0);
  const auto read_page = [&] { return parse_json(read_canva_page_state(*screen)).value_or(Json()); };
  std::string seen_over_time;
  bool early = false, ready = false;
  for (int second = 0; second < 12; ++second) {
    std::this_thread::sleep_for(1s);
    const Json page = read_page();
    const bool full = page["fullscreen"].bool_or(false);
    step.note("{:.1f}s: trang {}{}", passed(), page_counter(page), full ? " (toàn màn hình)" : "");
    const Picture seen = TRY(see_program(step, fmt::format("c{:02}_{}s.png", second, second + 1), {}, 1s));
    const bool old_picture = is_test_picture(seen);
    seen_over_time += fmt::format("{}{:.1f}s:{}", second ? ", " : "", passed(), old_picture ? "anh cu" : "khac");
    early = early || (!old_picture && !full);
    ready = ready || (!old_picture && full && page_counter(page).starts_with("1 "));
  }
  step.check(!early && ready, "Màn chiếu từng giây sau TAKE Canva: {}", seen_over_time);
  step.note("Trang Canva sau 12 s: {}", read_page().dump());

  Picture before = TRY(see_program(step, "n0_first.png"));
  bool turned = true;
  for (const std::string_view file : {"n1_after_next.png", "n2_after_next2.png"}) {
    TRY(press(step, Action::NextStep));
    const auto is_next = [&](const Picture& seen) { return seen.difference(before) > 10; };
    Picture seen = TRY(see_program(step, file, is_next, 3s));
    turned = turned && is_next(seen);
    before = std::move(seen);
  }
  const std::string counter = page_counter(read_page());
  step.check(turned && counter.starts_with("3 "), "Trang Canva sau 2 lần Next: {}", counter);
  return {};
}

Scenarios designs_scenarios() {
  static constexpr Scenario all[] = {{"canva", "Canva", canva, 1}};
  return all;
}

}  // namespace zuno::scenario
