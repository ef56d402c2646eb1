#include "capture/frame_reader.h"

#include "capture/nv12.h"

namespace zuno {

FrameReader::FrameReader(Size out) : out_(out), picture_(nv12_size(out)) { fill_black(picture_.data(), out_); }

namespace {

uint64_t target_version(PixelGrabber& grabber, const CaptureTarget& target) {
  if (auto* area = std::get_if<Rect>(&target)) return grabber.version(*area);
  auto* window = std::get_if<WindowPicture>(&target);
  if (!window) return 0;
  return grabber.version(window->window) + (window->overlay != 0 ? grabber.version(window->overlay) : 0);
}

}  // namespace

bool FrameReader::is_current(PixelGrabber& grabber, const CaptureTarget& target) const {
  return shown_ == target && target_version(grabber, target) == version_;
}

bool FrameReader::read(PixelGrabber& grabber, const CaptureTarget& target, const std::function<bool()>& still_there) {
  uint64_t version = target_version(grabber, target);
  if (shown_ == target && version == version_) return true;
  if (auto* area = std::get_if<Rect>(&target)) {
    if (!read_screen(grabber, *area, still_there)) return false;
  } else if (auto* window = std::get_if<WindowPicture>(&target)) {
    if (!read_window(grabber, *window)) return false;
  } else {
    fill_black(picture_.data(), out_);
  }
  shown_ = target;
  version_ = version;
  return true;
}

bool FrameReader::read_screen(PixelGrabber& grabber, Rect area, const std::function<bool()>& still_there) {
  Result<PixelView> pixels = grabber.grab_screen(area);
  if (!pixels || (still_there && !still_there())) return false;
  show(*pixels, {area.w, area.h});
  return true;
}

bool FrameReader::read_window(PixelGrabber& grabber, const WindowPicture& target) {
  Result<PixelView> grabbed = grabber.grab_window(target.window);
  if (!grabbed) return false;
  PixelView pixels = target.overlay == 0 ? *grabbed : lay_over(grabber, *grabbed, target.overlay);
  if (target.upright) {
    Rect slice = upright_slice({0, 0, pixels.width, pixels.height}, *target.upright);
    pixels.pixels += static_cast<size_t>(slice.x) * 4;
    pixels.width = slice.w;
  }
  show(pixels, {pixels.width, pixels.height});
  return true;
}

void FrameReader::show(const PixelView& pixels, Size shape) {
  Rect area = fit_area(shape, out_);
  if (area.w > 0 && area.h > 0) {
    convert_to_nv12(scaler_.scale(pixels, {area.w, area.h}), picture_.data(), out_);
  } else {
    fill_black(picture_.data(), out_);
  }
}

PixelView FrameReader::lay_over(PixelGrabber& grabber, const PixelView& window, WindowId overlay) {
  below_.assign(window.pixels, window.pixels + window.pitch * static_cast<size_t>(window.height));
  PixelView result = window;
  result.pixels = below_.data();
  Result<PixelView> top = grabber.grab_window(overlay);
  if (!top || !top->has_opacity || top->width != window.width || top->height != window.height) return result;
  for (size_t i = 0; i < below_.size(); i += 4) {
    const uint8_t* over = top->pixels + i;
    uint32_t rest = 255u - over[3];
    if (rest == 255) continue;
    for (size_t c = 0; c < 3; ++c) below_[i + c] = static_cast<uint8_t>(over[c] + (below_[i + c] * rest + 127) / 255);
  }
  return result;
}

}  // namespace zuno
