#pragma once

#include <functional>
#include <string>

#include "base/log.h"

namespace zuno {

// Takes every line of the log: into the day's file, into the ring of recent lines, and to the console as the
// event `log` once it is there. Informational lines of libraries are dropped. Called first of all, once.
void install_logger();

bool is_logged(LogLevel level, std::string_view target);

}  // namespace zuno
