/*
 * Plain integer rectangles and sizes, compared by value, with edge tests in which x + w and y + h
 * lie just outside.
 */
#pragma once

#include <cstdint>

namespace zuno {

// A rectangle in virtual-screen pixels (physical, never scaled).
struct Rect {
  int32_t x = 0, y = 0, w = 0, h = 0;
  bool operator==(const Rect&) const = default;
  bool overlaps(const Rect& other) const {
    // Rectangles that merely touch don't overlap: with x = 0, w = 10 and x = 10, 10 < 10 fails.
    return x < other.x + other.w && other.x < x + w && y < other.y + other.h && other.y < y + h;
  }
  bool contains(const Rect& other) const {
    return x <= other.x && y <= other.y && x + w >= other.x + other.w && y + h >= other.y + other.h;
  }
};

struct Size {
  int32_t w = 0, h = 0;
  bool operator==(const Size&) const = default;
};

}  // namespace zuno
