#pragma once

#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

#include "base/geometry.h"
#include "capture/pixel_scaler.h"
#include "platform/screen_capture.h"
#include "platform/screen_share.h"
#include "platform/window_picture.h"

namespace zuno {

// What shows a source now: a part of the screen, a window, what the desktop shares with us, or nothing.
using CaptureTarget = std::variant<std::monostate, Rect, WindowPicture, ScreenSharePtr>;

// Turns screen areas and windows into NV12 pictures of one size, for one thread. The picture is kept from call to
// call: nothing is done while the target has not changed, and what cannot be read leaves the picture as it was.
class FrameReader {
 public:
  explicit FrameReader(Size out);

  // Nothing was drawn there since the last read().
  bool is_current(PixelGrabber& grabber, const CaptureTarget& target) const;
  // False when the target could not be read just now.
  bool read(PixelGrabber& grabber, const CaptureTarget& target);

  // Starts out black.
  const std::vector<uint8_t>& picture() const { return picture_; }

 private:
  bool read_screen(PixelGrabber& grabber, Rect area);
  bool read_window(PixelGrabber& grabber, const WindowPicture& target);
  bool read_share(const ScreenShare& share);
  // Fits a source of that shape into the picture; `pixels` may be only the part of it that could be read.
  void show(const PixelView& pixels, Size shape);

  Size out_;
  std::vector<uint8_t> picture_;
  CaptureTarget shown_;
  uint64_t version_ = 0;
  PixelScaler scaler_;
  WindowPictureReader windows_;
};

}  // namespace zuno
