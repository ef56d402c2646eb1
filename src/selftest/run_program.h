#pragma once

#include <string>
#include <vector>

#include "base/result.h"

namespace zuno {

// Runs a program to its end; what it wrote to its output and to its error output, as it came.
Result<std::string> run_process_capture(const std::string& program, const std::vector<std::string>& arguments);

}  // namespace zuno
