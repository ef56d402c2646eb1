#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "base/log.h"
#include "selftest/step.h"

namespace zuno {

// Findings with names, each a row of a table in the report and a line of the log.
class CheckTable {
 public:
  void record(bool good, std::string_view name, std::string detail = "") {
    add(good ? "PASS" : "FAIL", good ? "PASS" : "**FAIL**", name, std::move(detail));
    passed_ += good;
    ++count_;
  }
  // A figure of speed: one that is missed while the machine had no time for us is skipped.
  void record_speed(const MachineTime& machine, bool good, std::string_view name, std::string detail) {
    if (!good && machine.was_short())
      skip(name, detail + Step::busy_machine(machine));
    else
      record(good, name, std::move(detail));
  }
  // What this machine does not allow to be checked.
  void skip(std::string_view name, std::string why) {
    skipped_ += fmt::format("- BO QUA: {}: {}\n", name, why);
    add("SKIP", "BO QUA", name, std::move(why));
  }

  int passed() const { return passed_; }
  int count() const { return count_; }
  std::string text() const {
    return "| | Kiem thu | Chi tiet |\n|---|---|---|\n" + rows_ + (skipped_.empty() ? "" : "\n" + skipped_);
  }

 private:
  void add(std::string_view logged, std::string_view verdict, std::string_view name, std::string detail) {
    log_info("zuno::selftest", "SELFTEST {} {} :: {}", logged, name, detail);
    std::ranges::replace(detail, '|', '/');  // it would begin a new column
    rows_ += fmt::format("| {} | {} | {} |\n", verdict, name, detail);
  }

  std::string rows_, skipped_;
  int passed_ = 0, count_ = 0;
};

}  // namespace zuno
