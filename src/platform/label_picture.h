#pragma once

#include <cstdint>
#include <string_view>

#include "platform/window_tools.h"

namespace zuno {

struct KeyColour {
  uint8_t red = 0, green = 0, blue = 0;
  bool operator==(const KeyColour&) const = default;
};

// A square of one colour with a white text in its middle, as a key with a display shows it: in the console's font, in
// as many lines as it takes, and "…" for what finds no place. Any thread, while the desktop is there.
BgraImage draw_label(uint32_t size, KeyColour colour, std::string_view text);

}  // namespace zuno
