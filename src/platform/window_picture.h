#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/geometry.h"
#include "platform/screen_capture.h"

namespace zuno {

// What a window draws, or a part of it, with a transparent window of that part's size laid over it. Whatever covers the
// two on the screen is not in it, and they may lie outside every monitor. A Wayland desktop shows X programs nothing but
// the pictures of windows, so what is recorded, sent or mirrored is put together from ours.
struct WindowPicture {
  WindowId window = 0;
  WindowId overlay = 0;            // 0 = none; one that has no picture now is left out
  std::optional<Rect> part;        // in the window; none = all of it
  std::optional<double> upright;   // of that, only the 9:16 slice at this position, in percent
  bool operator==(const WindowPicture&) const = default;
};

// Reads such pictures for one thread; keeps its memory, and the overlay's picture while nothing is drawn there.
class WindowPictureReader {
 public:
  // Valid until the next call to this or to the grabber. The slice is left to the caller.
  Result<PixelView> read(PixelGrabber& grabber, const WindowPicture& target);

 private:
  void read_overlay(PixelGrabber& grabber, WindowId overlay);
  PixelView lay_over(const PixelView& below);

  struct Overlay {
    WindowId window = 0;
    uint64_t version = 0;
    Size size;
    std::vector<uint8_t> pixels;
    int32_t first = 0, end = 0;  // rows in which there is anything to see
  } overlay_;
  std::vector<uint8_t> together_;
};

// Scaled to the size asked; none when the window has no picture now. Any thread.
std::optional<BgraImage> grab_window_picture(const WindowPicture& target, int32_t width, int32_t height);

}  // namespace zuno
