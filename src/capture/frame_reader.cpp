#include "capture/frame_reader.h"

#include "capture/nv12.h"

namespace zuno {

FrameReader::FrameReader(Size out) : out_(out), picture_(nv12_size(out)) { fill_black(picture_.data(), out_); }

bool FrameReader::read(PixelGrabber& grabber, const CaptureTarget& target) {
  if (std::holds_alternative<std::monostate>(target)) {
    if (shown_ != target) fill_black(picture_.data(), out_);
    shown_ = target;
    return true;
  }
  auto* area = std::get_if<Rect>(&target);
  WindowId window = area ? 0 : std::get<WindowId>(target);
  uint64_t version = grabber.version(window);
  if (shown_ == target && version == version_) return true;

  Result<PixelView> pixels = area ? grabber.grab_screen(*area) : grabber.grab_window(window);
  if (!pixels) return false;
  Size shape = area ? Size{area->w, area->h} : Size{pixels->width, pixels->height};
  convert_to_nv12(*pixels, shape, picture_.data(), out_);
  shown_ = target;
  version_ = version;
  return true;
}

}  // namespace zuno
