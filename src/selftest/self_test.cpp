/*
 * Turns words of the command line into scenario runs. Each scenario table is walked, and a
 * scenario whose option appears gets a detached thread that waits for the windows, lets the
 * scenario work on a Step, and writes the report. The verdict gathers in that Step, which only its
 * own thread touches. Afterwards the thread either hands an exit code to `end_program` or asks the
 * console to quit.
 */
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
#include "selftest/process_usage.h"
#include "selftest/scenarios.h"
#include "state/log_ring.h"

namespace zuno {

namespace scenario {
// The list in scenario_tables.inc is expanded twice: here into a declaration per table, below into
// the array of their addresses. An entry added there is thus declared and registered at once.
#define SCENARIO_TABLE(name) Scenarios name();
#include "scenario_tables.inc"
#undef SCENARIO_TABLE
}  // namespace scenario

namespace {

constexpr Scenarios (*tables[])() = {
#define SCENARIO_TABLE(name) scenario::name,
#include "scenario_tables.inc"
#undef SCENARIO_TABLE
};

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// The words after the switch: those that the scenario needs, whatever they look like, and more up to the next switch.
std::vector<std::string> values_of(const std::vector<std::string>& words,
                                   std::vector<std::string>::const_iterator option, size_t needed) {
  // The first `needed` words are taken even if they begin with "--"; min keeps the iterator inside
  // the vector. With `--eval-x --a b --c` and needed 1, the search starts at `b` and stops at
  // `--c`, which gives `--a` and `b`.
  const auto others = option + 1 + std::min(static_cast<ptrdiff_t>(needed), words.end() - option - 1);
  const auto end = std::find_if(others, words.end(), [](const std::string& word) { return word.starts_with("--"); });
  return {option + 1, end};
}

void quote_log(Step& step) {
  if (step.quoted_log.empty()) return;
  std::vector<std::string> lines;
  for (const LogEntry& entry : recent_logs()) {
    const auto is_in_it = [&](std::string_view word) { return entry.msg.find(word) != std::string::npos; };
    if (std::ranges::any_of(step.quoted_log, is_in_it)) lines.push_back(entry.msg);
  }
  step.note("Nhat ky: {}", fmt::join(lines, " | "));
}

constexpr std::string_view console_ready = "typeof S === 'object' && S.ready";

// The console gets 60 s, then each Program window up to 30 s in turn. A script that cannot be
// evaluated counts as "not loaded yet" and is asked again.
bool wait_for_windows(App& app) {
  if (!wait_for_console(console_ready, 60s)) return false;
  return std::ranges::all_of(list_channels(app), [](const ChannelPtr& channel) {
    const std::string label = window_label("program", *channel);
    return wait_until(
        [&] { return evaluate_script(label, "document.readyState === 'complete'").value_or(Json()).bool_or(false); },
        30s);
  });
}

Result<> run(const Scenario& scenario, Step& step) {
  if (!wait_for_windows(step.app)) return fail("khong co cua so main");
  return scenario.run(step);
}

// Answers the exit code.
int run_scenario(App& app, const Scenario& scenario, std::vector<std::string> arguments) {
  std::error_code ignored;
  const fs::path base = fs::current_path(ignored) / "poc";
  const std::string folder =
      scenario.folder.empty() ? fmt::format("eval_{}", scenario.id) : std::string(scenario.folder);
  Step step(app, base / "evidence" / folder, base / "samples", std::move(arguments));
  // Old evidence is cleared only by a scenario that writes REPORT.md; one with another report name
  // leaves what already lies in the folder.
  if (scenario.report == "REPORT.md" && !scenario.keeps_files) fs::remove_all(step.evidence, ignored);
  fs::create_directories(step.evidence, ignored);

  step.report = fmt::format("# {} (eval-{})\n\n", scenario.title, scenario.id);
  // An error becomes a failed check instead of ending the run, so the log lines, the verdict and
  // the report still follow.
  if (auto done = run(scenario, step); !done) step.check(false, "LOI: {}", done.error().full());
  quote_log(step);
  step.report += fmt::format("\nKet qua: {}\n", step.passed ? "PASS" : "FAIL");
  step.keep(scenario.report, std::span(reinterpret_cast<const uint8_t*>(step.report.data()), step.report.size()));
  const ProgramUsage usage = sample_process_usage();
  log_info("zuno::selftest",
           "{}: {}; {:.0f} MB, {} threads, {} open files; {} child processes: {:.0f} MB; {:.0f} s of processor time",
           scenario.id, step.passed ? "PASS" : "FAIL", usage.own.private_mb, usage.own.threads, usage.own.handles,
           usage.child_count, usage.children.private_mb, usage.own.cpu_seconds + usage.children.cpu_seconds);
  // The report is already written here: trouble while leaving shows only in the log and the exit
  // code. Without a leaving step the code is 0 whatever the verdict.
  if (!scenario.leave) return 0;
  if (auto left = scenario.leave(step); !left) {
    log_warn("zuno::selftest", "{}: {}", scenario.id, left.error().full());
    step.passed = false;
  }
  return step.passed ? 0 : 1;
}

void start_if_asked(App& app, const Scenario& scenario, const std::vector<std::string>& arguments,
                    const std::function<void(int)>& end_program) {
  const std::string option =
      scenario.option.empty() ? fmt::format("--eval-{}", scenario.id) : std::string(scenario.option);
  const auto word = std::ranges::find(arguments, option);
  if (word == arguments.end()) return;
  auto values = values_of(arguments, word, scenario.any_number ? 0 : scenario.arguments);
  // Too few values: the scenario does not start, and the program goes on as usual.
  if (values.size() < scenario.arguments) return;
  // The thread is detached and holds `app` and `scenario` by reference, so both must outlive it;
  // the values and `end_program` are its own copies.
  start_detached("zuno-selftest", [&app, &scenario, values = std::move(values), end_program] {
    const int code = run_scenario(app, scenario, values);
    if (scenario.leaves_itself) {
      in_console("void invoke('quit_app', {})");
    } else {
      end_program(code);
    }
  });
}

}  // namespace

void start_self_tests(App& app, const std::vector<std::string>& arguments, std::function<void(int)> end_program) {
  for (const auto table : tables) {
    for (const Scenario& scenario : table()) start_if_asked(app, scenario, arguments, end_program);
  }
}

}  // namespace zuno
