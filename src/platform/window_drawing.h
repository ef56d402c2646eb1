#pragma once

#include <cstdint>

#include "platform/window_picture.h"

namespace zuno {

// Another number whenever something may have been drawn there since the last question. Ask first, then take the picture:
// what is drawn in between is in it. Any thread.
uint64_t count_drawings(const WindowPicture& target);

}  // namespace zuno
