#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/geometry.h"

namespace zuno {

// Live inputs in small, for tiles and monitor walls. Each is decoded once while anybody looks, and at low priority: a busy
// machine holds up these pictures, not Program.

// The newest picture of the input with that live key as JPEG, as large as fits; empty while there is none. Never waits:
// whoever goes on asking gets the next ones.
std::vector<uint8_t> live_picture(std::string_view key, Size most);

}  // namespace zuno
