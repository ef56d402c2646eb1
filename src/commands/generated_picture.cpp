#include "commands/generated_picture.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

#include "base/strings.h"

namespace zuno {

namespace {

constexpr uint32_t width = 1920, height = 1080;

// The three bands of the colour bars, from the top: the last row of each and its blocks from left to right.
constexpr Colour dark{19, 19, 19};
constexpr std::array<Colour, 7> upper_bars{{{191, 191, 191}, {191, 191, 0}, {0, 191, 191}, {0, 191, 0},
                                            {191, 0, 191}, {191, 0, 0}, {0, 0, 191}}};
constexpr std::array<Colour, 7> middle_bars{{{0, 0, 191}, dark, {191, 0, 191}, dark, {0, 191, 191}, dark,
                                             {191, 191, 191}}};
constexpr std::array<Colour, 6> lower_bars{{{0, 33, 76}, {255, 255, 255}, {50, 0, 106}, dark, {9, 9, 9}, dark}};

Colour bar_at(uint32_t x, uint32_t y) {
  if (y < 723) return upper_bars[7 * x / width];
  if (y < 810) return middle_bars[7 * x / width];
  return lower_bars[x / 320];
}

uint8_t blend(uint8_t from, uint8_t to, uint32_t row) {
  const float value = static_cast<float>(from) + (static_cast<float>(to) - static_cast<float>(from)) *
                                                     static_cast<float>(row) / static_cast<float>(height - 1);
  return static_cast<uint8_t>(std::clamp(std::round(value), 0.0f, 255.0f));
}

}  // namespace

Colour parse_hex_colour(std::string_view text, Colour other) {
  text = trimmed(text);
  while (text.starts_with('#')) text.remove_prefix(1);
  uint32_t value = 0;
  auto [end, problem] = std::from_chars(text.data(), text.data() + text.size(), value, 16);
  if (text.size() != 6 || text.front() == '-' || problem != std::errc() || end != text.data() + text.size()) return other;
  return {static_cast<uint8_t>(value >> 16), static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
}

BgraImage draw_generated_picture(std::string_view kind, Colour first, Colour second) {
  BgraImage picture{.bytes = std::vector<uint8_t>(size_t{4} * width * height), .width = width, .height = height};
  uint8_t* out = picture.bytes.data();
  for (uint32_t y = 0; y < height; ++y) {
    const Colour row = kind == "gradient" ? Colour{blend(first.r, second.r, y), blend(first.g, second.g, y),
                                                   blend(first.b, second.b, y)}
                                          : first;
    for (uint32_t x = 0; x < width; ++x) {
      const Colour colour = kind == "bars" ? bar_at(x, y) : row;
      *out++ = colour.b;
      *out++ = colour.g;
      *out++ = colour.r;
      *out++ = 255;
    }
  }
  return picture;
}

}  // namespace zuno
