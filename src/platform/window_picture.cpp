/*
 * Reads a window's picture, cuts out the wanted part and blends an overlay window over it. The
 * overlay is kept between reads and fetched again only when its version or window changes. Without
 * anything to blend, the result is a view of the grabber's own pixels; otherwise it points into
 * together_, which the next blending overwrites.
 */
#include "platform/window_picture.h"

#include <algorithm>
#include <cstring>

namespace zuno {

namespace {
// The part of the window that there is: after a change of size the picture may still be the old one.
PixelView cut(PixelView pixels, const Rect& part) {
  // Of a picture 800 wide, a part at x 700 with width 300 leaves 100 columns; one at -50 with
  // width 200 starts at 0 and leaves 150. A part wholly outside leaves none, which read() reports
  // as an error.
  const int32_t left = std::clamp(part.x, 0, pixels.width), top = std::clamp(part.y, 0, pixels.height);
  pixels.pixels += static_cast<size_t>(top) * pixels.pitch + static_cast<size_t>(left) * 4;
  pixels.width = std::clamp(part.x + part.w - left, 0, pixels.width - left);
  pixels.height = std::clamp(part.y + part.h - top, 0, pixels.height - top);
  return pixels;
}

bool is_empty(const uint8_t* row, size_t length) {
  return std::all_of(row, row + length, [](uint8_t value) { return value == 0; });
}
}  // namespace

Result<PixelView> WindowPictureReader::read(PixelGrabber& grabber, const WindowPicture& target) {
  if (target.overlay != 0) read_overlay(grabber, target.overlay);
  PixelView pixels = TRY(grabber.grab_window(target.window));
  if (target.part) pixels = cut(pixels, *target.part);
  if (pixels.width < 1 || pixels.height < 1) return fail("the window has no picture now");
  // An overlay of another size than the cut picture is left out, as is one that could not be read:
  // its size is empty.
  const bool is_covered = target.overlay != 0 && overlay_.size == Size{pixels.width, pixels.height};
  return is_covered && overlay_.first < overlay_.end ? lay_over(pixels) : pixels;
}

void WindowPictureReader::read_overlay(PixelGrabber& grabber, WindowId overlay) {
  // Asked before the grab: what is drawn in between is at worst fetched once more, never missed.
  const uint64_t version = grabber.version(overlay);
  if (overlay_.window == overlay && overlay_.version == version) return;
  overlay_.window = overlay;
  overlay_.version = version;
  overlay_.size = {};
  Result<PixelView> seen = grabber.grab_window(overlay);
  if (!seen || !seen->has_opacity) return;
  const size_t length = static_cast<size_t>(seen->width) * 4;
  overlay_.size = {seen->width, seen->height};
  overlay_.pixels.resize(length * static_cast<size_t>(seen->height));
  // An empty range until a row has content. If only rows 900 and 950 do, it becomes 900 to 951,
  // and lay_over blends no row outside it.
  overlay_.first = seen->height;
  overlay_.end = 0;
  for (int32_t y = 0; y < seen->height; ++y) {
    uint8_t* row = overlay_.pixels.data() + static_cast<size_t>(y) * length;
    std::memcpy(row, seen->pixels + static_cast<size_t>(y) * seen->pitch, length);
    if (is_empty(row, length)) continue;
    overlay_.first = std::min(overlay_.first, y);
    overlay_.end = y + 1;
  }
}

PixelView WindowPictureReader::lay_over(const PixelView& below) {
  const size_t length = static_cast<size_t>(below.width) * 4;
  together_.resize(length * static_cast<size_t>(below.height));
  for (int32_t y = 0; y < below.height; ++y) {
    uint8_t* row = together_.data() + static_cast<size_t>(y) * length;
    std::memcpy(row, below.pixels + static_cast<size_t>(y) * below.pitch, length);
    if (y < overlay_.first || y >= overlay_.end) continue;
    const uint8_t* over = overlay_.pixels.data() + static_cast<size_t>(y) * length;
    for (size_t i = 0; i < length; i += 4) {
      const uint32_t rest = 255u - over[i + 3];
      if (rest == 255) continue;
      // The overlay's colours already contain their opacity, so only what is below gets scaled,
      // rounded to the nearest. Colour 128 at opacity 128 over 200 gives 128 + 100 = 228.
      for (size_t c = i; c < i + 3; ++c) row[c] = static_cast<uint8_t>(over[c] + (row[c] * rest + 127) / 255);
    }
  }
  return {together_.data(), length, below.width, below.height, false};
}

}  // namespace zuno
