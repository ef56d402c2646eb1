#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/geometry.h"
#include "base/result.h"
#include "platform/window_tools.h"

namespace zuno {

// Rows of 32-bit pixels, bytes in the order blue, green, red, and then opacity (the colours already weighted with it)
// or nothing.
struct PixelView {
  const uint8_t* pixels = nullptr;
  size_t pitch = 0;  // bytes from row to row
  int32_t width = 0, height = 0;
  bool has_opacity = false;
};

// Reads pictures from the X server over a connection of its own, through shared memory. One thread uses a grabber;
// the pixels stay valid until its next call. None of the calls waits for another program.
class PixelGrabber {
 public:
  virtual ~PixelGrabber() = default;

  // The part of `area` that lies on the screen; an error when none does.
  virtual Result<PixelView> grab_screen(Rect area) = 0;
  // The whole window, also while others cover it or it lies outside the screen. Windows that are not mapped have no
  // picture.
  virtual Result<PixelView> grab_window(WindowId window) = 0;
  // Numbers that grow whenever something was drawn in the window, or in that part of the screen, so that a picture that
  // did not change need not be taken again. Ask first, then take the picture: what is drawn in between is in it. They
  // grow at every call where the server cannot tell.
  virtual uint64_t version(WindowId window) = 0;
  virtual uint64_t version(Rect area) = 0;
  // Waits until something may have been drawn in what was asked about before, or until that time.
  virtual void wait_for_drawing(std::chrono::steady_clock::time_point until) = 0;
};

// An error when there is no display or it offers no shared memory.
Result<std::unique_ptr<PixelGrabber>> open_pixel_grabber();

// The server can give pictures of covered windows.
bool is_window_capture_supported();

}  // namespace zuno
