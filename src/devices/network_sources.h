#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "base/result.h"

namespace zuno {

// The sources that others, and this program, offer in the network. Both wait; any thread.

// In the library's order. Takes the whole time, so that none is missed.
Result<std::vector<std::string>> list_ndi_sources(std::chrono::milliseconds limit);
// Sorted, each once. Answers as soon as no further one appears, at the latest after this time.
Result<std::vector<std::string>> list_omt_sources(std::chrono::milliseconds limit);

}  // namespace zuno
