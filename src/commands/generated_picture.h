#pragma once

#include <cstdint>
#include <string_view>

#include "platform/window_tools.h"

namespace zuno {

struct Colour {
  uint8_t r = 0, g = 0, b = 0;
  bool operator==(const Colour&) const = default;
};

// Six hexadecimal digits after any number of "#"; anything else gives the stand-in.
Colour parse_hex_colour(std::string_view text, Colour other);

// 1920 x 1080: "gradient" from top to bottom, "bars" (colour bars at 75 %), any other kind the first colour alone.
BgraImage draw_generated_picture(std::string_view kind, Colour first, Colour second);

// The same size: a studio's wall with two strips of light, above a floor with lines.
BgraImage draw_studio();

}  // namespace zuno
