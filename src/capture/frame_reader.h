#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

#include "base/geometry.h"
#include "platform/screen_capture.h"

namespace zuno {

// What shows a source now: a part of the screen, a window, or nothing.
using CaptureTarget = std::variant<std::monostate, Rect, WindowId>;

// Turns screen areas and windows into NV12 pictures of one size, for one thread. The picture is kept from call to
// call: nothing is done while the target has not changed, and what cannot be read leaves the picture as it was.
class FrameReader {
 public:
  explicit FrameReader(Size out);

  // False when the target could not be read just now.
  bool read(PixelGrabber& grabber, const CaptureTarget& target);

  // Starts out black.
  const std::vector<uint8_t>& picture() const { return picture_; }

 private:
  Size out_;
  std::vector<uint8_t> picture_;
  CaptureTarget shown_;
  uint64_t version_ = 0;
};

}  // namespace zuno
