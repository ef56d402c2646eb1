#include "selftest/self_test.h"

#include <algorithm>
#include <string_view>
#include <system_error>

#include "base/log.h"
#include "base/thread.h"
#include "engine/requests.h"
#include "output/channels.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/scenarios.h"

namespace zuno {

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

struct Scenario {
  std::string_view id;  // "--eval-" and this starts it
  std::string_view title;
  Result<> (*run)(Step&);
  size_t arguments = 0;  // how many words it needs after the switch; it gets all up to the next switch
};

constexpr Scenario scenarios[] = {
    {"play", "Phat video", scenario::play, 1},
    {"vfade", "FADE video", scenario::video_fade, 2},
    {"marks", "Mark In / Out + chinh mau", scenario::marks},
    {"vconv", "Chuyen ma video", scenario::conversion, 1},
    {"lut", "LUT", scenario::lut},
    {"effects", "Hieu ung input", scenario::effects},
};

// The words after the switch, as far as they belong to it.
std::vector<std::string> values_of(const std::vector<std::string>& words, std::vector<std::string>::const_iterator option) {
  const auto end = std::find_if(option + 1, words.end(), [](const std::string& word) { return word.starts_with("--"); });
  return {option + 1, end};
}

bool wait_for_windows(App& app) {
  if (!wait_for_console("typeof S === 'object' && S.ready", 60s)) return false;
  return std::ranges::all_of(list_channels(app), [](const ChannelPtr& channel) {
    const std::string label = window_label("program", *channel);
    return wait_until([&] { return evaluate_script(label, "document.readyState === 'complete'").value_or(Json()).bool_or(false); }, 30s);
  });
}

Result<> run(const Scenario& scenario, Step& step) {
  if (!wait_for_windows(step.app)) return fail("khong co cua so main");
  return scenario.run(step);
}

void run_scenario(App& app, const Scenario& scenario, std::vector<std::string> arguments) {
  std::error_code ignored;
  const fs::path base = fs::current_path(ignored) / "poc";
  Step step(app, base / "evidence" / fmt::format("eval_{}", scenario.id), base / "samples", std::move(arguments));
  fs::remove_all(step.evidence, ignored);
  fs::create_directories(step.evidence, ignored);

  step.report = fmt::format("# {} (eval-{})\n\n", scenario.title, scenario.id);
  if (auto done = run(scenario, step); !done) step.check(false, "LOI: {}", done.error().full());
  step.report += fmt::format("\nKet qua: {}\n", step.passed ? "PASS" : "FAIL");
  step.keep("REPORT.md", std::span(reinterpret_cast<const uint8_t*>(step.report.data()), step.report.size()));
  log_info("zuno::selftest", "{}: {}", scenario.id, step.passed ? "PASS" : "FAIL");
}

}  // namespace

void start_self_tests(App& app, const std::vector<std::string>& arguments, std::function<void()> end_program) {
  for (const Scenario& scenario : scenarios) {
    const auto option = std::ranges::find(arguments, fmt::format("--eval-{}", scenario.id));
    if (option == arguments.end()) continue;
    auto values = values_of(arguments, option);
    if (values.size() < scenario.arguments) continue;
    start_detached("zuno-selftest", [&app, &scenario, values = std::move(values), end_program] {
      run_scenario(app, scenario, values);
      end_program();
    });
  }
}

}  // namespace zuno
