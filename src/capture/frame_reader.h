#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <variant>
#include <vector>

#include "base/geometry.h"
#include "capture/pixel_scaler.h"
#include "platform/screen_capture.h"

namespace zuno {

// A window's own picture, whatever covers it, with that of a transparent one laid over it.
struct WindowPicture {
  WindowId window = 0;
  WindowId overlay = 0;  // 0 = none; one that has no picture now is left out
  std::optional<double> upright;  // only the 9:16 slice at this position, in percent
  bool operator==(const WindowPicture&) const = default;
};

// What shows a source now: a part of the screen, a window, or nothing.
using CaptureTarget = std::variant<std::monostate, Rect, WindowPicture>;

// Turns screen areas and windows into NV12 pictures of one size, for one thread. The picture is kept from call to
// call: nothing is done while the target has not changed, and what cannot be read leaves the picture as it was.
class FrameReader {
 public:
  explicit FrameReader(Size out);

  // Nothing was drawn there since the last read().
  bool is_current(PixelGrabber& grabber, const CaptureTarget& target) const;
  // False when the target could not be read just now. `still_there` is asked once the pixels of a screen area are
  // taken: when the source had gone from there, they are something else's and dropped.
  bool read(PixelGrabber& grabber, const CaptureTarget& target, const std::function<bool()>& still_there = {});

  // Starts out black.
  const std::vector<uint8_t>& picture() const { return picture_; }

 private:
  bool read_screen(PixelGrabber& grabber, Rect area, const std::function<bool()>& still_there);
  bool read_window(PixelGrabber& grabber, const WindowPicture& target);
  // Fits a source of that shape into the picture; `pixels` may be only the part of it that could be read.
  void show(const PixelView& pixels, Size shape);
  // The window's pixels with the overlay's on top.
  PixelView lay_over(PixelGrabber& grabber, const PixelView& window, WindowId overlay);

  Size out_;
  std::vector<uint8_t> picture_;
  CaptureTarget shown_;
  uint64_t version_ = 0;
  PixelScaler scaler_;
  std::vector<uint8_t> below_;
};

}  // namespace zuno
