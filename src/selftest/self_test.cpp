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

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

struct Scenario {
  std::string_view id;  // "--eval-" and this starts it
  std::string_view title;
  Result<> (*run)(Step&);
  size_t arguments = 0;  // how many words it needs after the switch; it gets all up to the next switch
  std::string_view option = "", folder = "", report = "REPORT.md";  // where they differ from the others'
};

constexpr Scenario scenarios[] = {
    {"quit", "Thoat khi dang chieu", scenario::quit, 1},
    {"ovl", "Overlay", scenario::overlay},
    {"vfade", "FADE video", scenario::video_fade, 2},
    {"video", "Video eval", scenario::video_quality, 1},
    {"vdelay", "Tre hinh / khu xen ke", scenario::picture_delay},
    {"vconv", "Chuyen ma video", scenario::conversion, 1},
    {"play", "Phat video", scenario::play, 1},
    {"ui", "Giao dien", scenario::views},
    {"tbar", "T-Bar", scenario::tbar},
    {"trans", "Chuyen canh", scenario::transitions},
    {"layout", "Vi tri / khoa mau", scenario::layout},
    {"list", "Input danh sach", scenario::file_lists},
    {"multi", "Input nhieu lop", scenario::multi_layer},
    {"marks", "Mark In / Out + chinh mau", scenario::marks},
    {"multiq", "Nhieu chat luong cung luc", scenario::two_qualities},
    {"ofx", "Hieu ung kenh overlay", scenario::overlay_transition},
    {"lut", "LUT", scenario::lut},
    {"hevc", "Ghi HEVC", scenario::hevc},
    {"clean", "Clean feed", scenario::clean_feed},
    {"errpage", "Trang loi tai trang", scenario::error_page},
    {"ilayers", "Lop chong len input", scenario::input_layers},
    {"effects", "Hieu ung input", scenario::effects},
    {"general", "Tab General cua input", scenario::general_options},
    {"ovllayers", "Overlay nhieu lop", scenario::overlay_with_layers},
    {"luma", "Luma key", scenario::luma},
    {"mkv", "Ghi MKV", scenario::mkv},
    {"mtrack", "Ghi nhieu track tieng", scenario::several_sounds},
    {"fsescape", "Thoat FULLSCREEN khi chi co 1 man hinh", scenario::leave_full_screen},
    {"hotplug", "Cam them man hinh", scenario::new_monitor},
    {"merge", "Transition Merge", scenario::merge},
    {"stale", "Sua input khi dang o Preview / Program", scenario::stale},
    {"video2", "Video / input nang cao", scenario::advanced},
    {"vsrc", "Nguon Preview / Input", scenario::hidden_sources},
    {"pdf", "Danh gia PDF", scenario::pdf, 1},
    {"keys", "Phim Next", scenario::next_key, 1, "", "eval_pdf", "KEYS.md"},
    {"pdf", "Bench PDF", scenario::pdf_benchmark, 1, "--bench-pdf", "eval_pdf", "BENCH.md"},
    {"netin", "Input mang", scenario::network_inputs},
    {"rtmpin", "Input RTMP", scenario::rtmp_input},
    {"cam", "Camera input", scenario::camera_input, 1},
    {"stream", "Input mang", scenario::stream_input, 1},
    {"selftest", "Tu kiem thu Zuno", scenario::full_run, 0, "--selftest", "app_selftest"},
};

// The words after the switch: those that the scenario needs, whatever they look like, and more up to the next switch.
std::vector<std::string> values_of(const std::vector<std::string>& words,
                                   std::vector<std::string>::const_iterator option, size_t needed) {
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

void run_scenario(App& app, const Scenario& scenario, std::vector<std::string> arguments) {
  std::error_code ignored;
  const fs::path base = fs::current_path(ignored) / "poc";
  const std::string folder =
      scenario.folder.empty() ? fmt::format("eval_{}", scenario.id) : std::string(scenario.folder);
  Step step(app, base / "evidence" / folder, base / "samples", std::move(arguments));
  if (scenario.report == "REPORT.md") fs::remove_all(step.evidence, ignored);
  fs::create_directories(step.evidence, ignored);

  step.report = fmt::format("# {} (eval-{})\n\n", scenario.title, scenario.id);
  if (auto done = run(scenario, step); !done) step.check(false, "LOI: {}", done.error().full());
  quote_log(step);
  step.report += fmt::format("\nKet qua: {}\n", step.passed ? "PASS" : "FAIL");
  step.keep(scenario.report, std::span(reinterpret_cast<const uint8_t*>(step.report.data()), step.report.size()));
  const ProgramUsage usage = sample_process_usage();
  log_info("zuno::selftest",
           "{}: {}; {:.0f} MB, {} threads, {} open files; {} child processes: {:.0f} MB; {:.0f} s of processor time",
           scenario.id, step.passed ? "PASS" : "FAIL", usage.own.private_mb, usage.own.threads, usage.own.handles,
           usage.child_count, usage.children.private_mb, usage.own.cpu_seconds + usage.children.cpu_seconds);
}

// For trying things out by hand: no report, and the program goes on.
void run_console_script(const std::string& script) {
  wait_for_console(console_ready, 60s);
  log_info("zuno::selftest", "EVAL-JS: {}", script);
  run_script("main", script);
}

}  // namespace

void start_self_tests(App& app, const std::vector<std::string>& arguments, std::function<void()> end_program) {
  for (const Scenario& scenario : scenarios) {
    const std::string option =
        scenario.option.empty() ? fmt::format("--eval-{}", scenario.id) : std::string(scenario.option);
    const auto word = std::ranges::find(arguments, option);
    if (word == arguments.end()) continue;
    // Films are as many as there are; one word alone may look like a switch.
    const size_t needed = scenario.run == scenario::video_quality ? 0 : scenario.arguments;
    auto values = values_of(arguments, word, needed);
    if (values.size() < scenario.arguments) continue;
    start_detached("zuno-selftest", [&app, &scenario, values = std::move(values), end_program] {
      run_scenario(app, scenario, values);
      // Leaving by the console's own exit is part of that story.
      if (scenario.run == scenario::quit) {
        in_console("void invoke('quit_app', {})");
      } else {
        end_program();
      }
    });
  }
  if (const auto word = std::ranges::find(arguments, "--eval-js");
      word != arguments.end() && word + 1 != arguments.end()) {
    start_detached("zuno-selftest", [script = word[1]] { run_console_script(script); });
  }
}

}  // namespace zuno
