#pragma once

#include <string>
#include <vector>

namespace zuno {

// Switches that only try something out: without a report or a verdict, each on a thread of its own.
//   --eval-js SCRIPT   runs a script in the console
//   --eval-gpu MODE    restarts the program in this graphics mode; "show" opens the settings
//   --eval-crash       writes where nothing is, after 8 s
//   --eval-enc-race    opens and works several video encoders at the same moment, round after round, and ends the program;
//                      ZUNO_RACE_ROUNDS, ZUNO_RACE_THREADS and ZUNO_RACE_HEVC=1 change it
// `browser_arguments` are those that this run has.
void start_trials(const std::vector<std::string>& arguments, const std::string& browser_arguments);

}  // namespace zuno
