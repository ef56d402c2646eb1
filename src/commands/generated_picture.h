#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace zuno {

struct Colour {
  uint8_t r = 0, g = 0, b = 0;
  bool operator==(const Colour&) const = default;
};

// Six hexadecimal digits after any number of "#"; anything else gives the stand-in.
Colour parse_hex_colour(std::string_view text, Colour other);

// 1920 x 1080, three bytes a pixel.
struct RgbPicture {
  static constexpr uint32_t width = 1920, height = 1080;
  std::vector<uint8_t> bytes = std::vector<uint8_t>(size_t{width} * height * 3);
  Colour at(uint32_t x, uint32_t y) const {
    const uint8_t* pixel = &bytes[(size_t{y} * width + x) * 3];
    return {pixel[0], pixel[1], pixel[2]};
  }
};

// "gradient" from top to bottom, "bars" (colour bars at 75 %), any other kind the first colour alone.
RgbPicture draw_generated_picture(std::string_view kind, Colour first, Colour second);

Result<> write_png(const RgbPicture& picture, const std::string& path);

}  // namespace zuno
