#pragma once

#include <functional>
#include <string>
#include <vector>

namespace zuno {

// "What is on air or runs?", asked before the program ends or restarts by itself, and to keep the computer awake. The answer
// names it for the operator and is empty when nothing would be missed. What runs all day, such as the sends of screens, does not count.
std::vector<std::string> what_runs();

// During set-up: enters what of a feature counts. Asked every second, on any thread.
void add_running(std::function<std::vector<std::string>()> names);

}  // namespace zuno
