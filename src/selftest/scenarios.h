#pragma once

#include <cstddef>
#include <span>
#include <string_view>

#include "base/result.h"
#include "selftest/step.h"

namespace zuno {

// One of the operator's stories. An error ends it.
struct Scenario {
  std::string_view id;  // "--eval-" and this starts it
  std::string_view title;
  Result<> (*run)(Step&);
  size_t arguments = 0;  // how many words it needs after the switch; it gets all up to the next switch
  std::string_view option = "", folder = "", report = "REPORT.md";  // where they differ from the others'
  bool any_number = false;     // of words, as many as there are: the first one, too, may be the next switch
  bool keeps_files = false;    // what an earlier run left in its folder stays
  bool leaves_itself = false;  // by the console's own exit, which is part of the story
  // Puts something on air once the report is written; the program then ends in the middle of it, with the exit code 1
  // when a check failed. Without it the report alone tells that.
  Result<> (*leave)(Step&) = nullptr;
};

// Each file of scenarios/ ends with a table of its stories, which <file name>_scenarios() in the namespace
// zuno::scenario hands out; the build finds it there. What they need to run in the tests stands beside
// tests/scenarios/run.mjs.
using Scenarios = std::span<const Scenario>;

}  // namespace zuno
