#pragma once

#include <fmt/format.h>

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "selftest/process_usage.h"
#include "state/app.h"

namespace zuno {

// One run of a scenario: what it works with, and its report. For the scenario's thread alone.
class Step {
 public:
  Step(App& app, std::filesystem::path evidence, std::filesystem::path samples, std::vector<std::string> arguments)
      : app(app), evidence(std::move(evidence)), samples(std::move(samples)), arguments(std::move(arguments)) {}

  App& app;
  const std::filesystem::path evidence;  // pictures and files that people may look at afterwards
  const std::filesystem::path samples;
  const std::vector<std::string> arguments;

  // What was seen.
  template <class... Args>
  void note(fmt::format_string<Args...> text, Args&&... args) {
    report += "- " + fmt::format(text, std::forward<Args>(args)...) + "\n";
  }
  // The same, judged: one that is not good makes the whole run fail.
  template <class... Args>
  void check(bool good, fmt::format_string<Args...> text, Args&&... args) {
    note(text, std::forward<Args>(args)...);
    passed = passed && good;
  }
  // The same for a figure of speed: one that is missed while the machine had no time for us is skipped.
  template <class... Args>
  void check_speed(const MachineTime& machine, bool good, fmt::format_string<Args...> text, Args&&... args) {
    if (!good && machine.was_short())
      skip(fmt::format(text, std::forward<Args>(args)...) + busy_machine(machine));
    else
      check(good, text, std::forward<Args>(args)...);
  }
  // How long the audience or the operator waited for something. Only what we waited for a processor is taken off.
  template <class... Args>
  void check_time(const MachineTime& machine, std::chrono::duration<double> took, std::chrono::duration<double> limit,
                  fmt::format_string<Args...> text, Args&&... args) {
    if (took >= limit && took - machine.longest_wait() < limit)
      check_speed(machine, false, text, std::forward<Args>(args)...);
    else
      check(took < limit, text, std::forward<Args>(args)...);
  }
  static std::string busy_machine(const MachineTime& machine) {
    return fmt::format(" (may ban: cho bo xu ly {:.1f} lan thoi gian chay)", machine.waiting());
  }
  // What this machine does not allow to be checked.
  void skip(std::string_view why) { note("BO QUA: {}", why); }
  // The report ends with the lines of the program's log that hold one of these words.
  std::vector<std::string_view> quoted_log;
  // Writes a file into the evidence folder; whether it is there.
  bool keep(std::string_view file, std::span<const uint8_t> bytes) const;

  std::string report;
  bool passed = true;
  uint64_t screen = 0;  // the one on which hands.h works and eyes.h looks
};

// Hands and eyes are on another screen for as long as this lives.
class OnScreen {
 public:
  OnScreen(Step& step, uint64_t screen) : step_(step), before_(std::exchange(step.screen, screen)) {}
  ~OnScreen() { step_.screen = before_; }
  OnScreen(const OnScreen&) = delete;
  OnScreen& operator=(const OnScreen&) = delete;

 private:
  Step& step_;
  const uint64_t before_;
};

ScreenId first_screen(const Step& step);

// Asks every 50 ms; false after `limit`.
bool wait_until(const std::function<bool()>& reached, std::chrono::milliseconds limit);

}  // namespace zuno
