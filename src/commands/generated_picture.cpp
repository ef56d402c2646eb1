/*
 * Computes 1920 x 1080 pictures pixel by pixel: a plain colour, a gradient, colour bars or a
 * studio. The two drawing functions walk the rows from the top and each row from the left, choose
 * a colour for the place and append it with `put`. `parse_hex_colour` turns text into the kind of
 * colour they work with.
 */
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

// Integer division picks the block: with seven bars, x = 274 gives 1918 / 1920 = 0 and x = 275
// gives 1925 / 1920 = 1. `x` must stay below `width`, or the index leaves the array.
Colour bar_at(uint32_t x, uint32_t y) {
  if (y < 723) return upper_bars[7 * x / width];
  if (y < 810) return middle_bars[7 * x / width];
  return lower_bars[x / 320];
}

// Row 0 gives `from` and row 1079 gives `to`; from 0 to 255, row 540 gives 127.6, rounded to 128.
uint8_t blend(uint8_t from, uint8_t to, uint32_t row) {
  const float value = static_cast<float>(from) + (static_cast<float>(to) - static_cast<float>(from)) *
                                                     static_cast<float>(row) / static_cast<float>(height - 1);
  return static_cast<uint8_t>(std::clamp(std::round(value), 0.0f, 255.0f));
}

// Both count from 0 to 1, from the left and from the top.
Colour studio_at(float across, float down) {
  const auto colour = [](float red, float green, float blue) {
    const auto value = [](float one) { return static_cast<uint8_t>(std::clamp(one, 0.0f, 255.0f)); };
    return Colour{value(red), value(green), value(blue)};
  };
  constexpr float floor_begins = 0.68f;
  if (down < floor_begins) {
    const bool in_strip = down > 0.08f && down < 0.62f &&
                          std::min(std::abs(across - 0.12f), std::abs(across - 0.88f)) < 0.012f;
    const float strip = in_strip ? 120.0f : 0.0f;
    // Falls from 1 in the middle to 0 at about 0.45 to either side; squaring it makes the glow
    // fade out softly.
    const float near_middle = std::max(0.0f, 1 - std::abs((across - 0.5f) * 2.2f));
    const float glow = 40 * near_middle * near_middle;
    return colour(30 * down + 12 + 0.4f * glow + 0.3f * strip, 40 * down + 22 + 0.7f * glow + 0.7f * strip,
                  70 * down + 48 + glow + strip);
  }
  const float nearness = (down - floor_begins) / (1 - floor_begins);
  // The divisor grows from 0.2 at the wall to 1 at the bottom: at the right edge `place` goes from
  // 15 to 3, so the lines, which lie at whole numbers, spread out towards the viewer.
  const float place = (across - 0.5f) / (0.8f * nearness + 0.2f) * 6;  // the lines run towards the wall
  const bool on_line = std::abs(place - std::round(place)) < (nearness + 1) * 0.03f;
  const float light = 50 * nearness + 40 + (on_line ? 25.0f : 0.0f);
  return colour(0.55f * light, 0.7f * light, light);
}

BgraImage empty_picture() {
  return {.bytes = std::vector<uint8_t>(size_t{4} * width * height), .width = width, .height = height};
}

// Writes one opaque pixel in the order blue, green, red, alpha and returns where the next one
// goes.
uint8_t* put(uint8_t* out, Colour colour) {
  *out++ = colour.b;
  *out++ = colour.g;
  *out++ = colour.r;
  *out++ = 255;
  return out;
}

}  // namespace

Colour parse_hex_colour(std::string_view text, Colour other) {
  text = trimmed(text);
  while (text.starts_with('#')) text.remove_prefix(1);
  uint32_t value = 0;
  auto [end, problem] = std::from_chars(text.data(), text.data() + text.size(), value, 16);
  // The length is tested first, so `front` never sees an empty text. `from_chars` stops at the
  // first character that is no hexadecimal digit, so the end must have been reached too.
  if (text.size() != 6 || text.front() == '-' || problem != std::errc() || end != text.data() + text.size()) return other;
  // For "ff8000" this gives 255, 128 and 0: each cast keeps the lowest eight bits.
  return {static_cast<uint8_t>(value >> 16), static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
}

BgraImage draw_generated_picture(std::string_view kind, Colour first, Colour second) {
  BgraImage picture = empty_picture();
  uint8_t* out = picture.bytes.data();
  for (uint32_t y = 0; y < height; ++y) {
    const Colour row = kind == "gradient" ? Colour{blend(first.r, second.r, y), blend(first.g, second.g, y),
                                                   blend(first.b, second.b, y)}
                                          : first;
    for (uint32_t x = 0; x < width; ++x) {
      out = put(out, kind == "bars" ? bar_at(x, y) : row);
    }
  }
  return picture;
}

BgraImage draw_studio() {
  BgraImage picture = empty_picture();
  uint8_t* out = picture.bytes.data();
  for (uint32_t y = 0; y < height; ++y) {
    for (uint32_t x = 0; x < width; ++x) {
      out = put(out, studio_at(static_cast<float>(x) / width, static_cast<float>(y) / height));
    }
  }
  return picture;
}

}  // namespace zuno
