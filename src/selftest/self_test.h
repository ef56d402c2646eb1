#pragma once

#include <functional>
#include <string>
#include <vector>

namespace zuno {

struct App;

// The program tests itself: each "--eval-…" on the command line starts a scenario, which works the running program as
// an operator would, looks at what comes of it, writes REPORT.md below poc/evidence of the working directory and ends
// the program. `end_program` gets the exit code and does not return. The last step of set-up calls this.
void start_self_tests(App& app, const std::vector<std::string>& arguments, std::function<void(int)> end_program);

}  // namespace zuno
