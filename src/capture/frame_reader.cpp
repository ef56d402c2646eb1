/*
 * Keeps one NV12 picture up to date with a screen area, a window, a desktop share or nothing.
 * read() compares the target and its version with those of the last success, gets the pixels in
 * the way that suits the target, and hands them to show(), which fits, scales and converts them.
 * The target and version are stored after a success, so a failed read is tried again on the next
 * call.
 */
#include "capture/frame_reader.h"

#include "capture/nv12.h"

namespace zuno {

// Black is also the picture of an empty target, whose version is 0, so a new reader is already
// current for it.
FrameReader::FrameReader(Size out) : out_(out), picture_(nv12_size(out)) { fill_black(picture_.data(), out_); }

namespace {

uint64_t target_version(PixelGrabber& grabber, const CaptureTarget& target) {
  if (auto* area = std::get_if<Rect>(&target)) return grabber.version(*area);
  if (auto* share = std::get_if<ScreenSharePtr>(&target)) return (*share)->version();
  auto* window = std::get_if<WindowPicture>(&target);
  if (!window) return 0;
  // A change in either window alone changes the sum.
  return grabber.version(window->window) + (window->overlay != 0 ? grabber.version(window->overlay) : 0);
}

}  // namespace

bool FrameReader::is_current(PixelGrabber& grabber, const CaptureTarget& target) const {
  return shown_ == target && target_version(grabber, target) == version_;
}

bool FrameReader::read(PixelGrabber& grabber, const CaptureTarget& target) {
  // Taken before the pixels: if something is drawn during the grab, the stored version is already
  // old and the next call reads again.
  uint64_t version = target_version(grabber, target);
  if (shown_ == target && version == version_) return true;
  if (auto* area = std::get_if<Rect>(&target)) {
    if (!read_screen(grabber, *area)) return false;
  } else if (auto* window = std::get_if<WindowPicture>(&target)) {
    if (!read_window(grabber, *window)) return false;
  } else if (auto* share = std::get_if<ScreenSharePtr>(&target)) {
    if (!read_share(**share)) return false;
  } else {
    fill_black(picture_.data(), out_);
  }
  shown_ = target;
  version_ = version;
  return true;
}

bool FrameReader::read_screen(PixelGrabber& grabber, Rect area) {
  Result<PixelView> pixels = grabber.grab_screen(area);
  if (!pixels) return false;
  show(*pixels, {area.w, area.h});
  return true;
}

bool FrameReader::read_window(PixelGrabber& grabber, const WindowPicture& target) {
  Result<PixelView> seen = windows_.read(grabber, target);
  if (!seen) return false;
  PixelView pixels = *seen;
  if (target.upright) {
    Rect slice = upright_slice({0, 0, pixels.width, pixels.height}, *target.upright);
    // The start moves by 4 bytes a pixel while the pitch still spans the whole row, so the rows
    // stay aligned.
    pixels.pixels += static_cast<size_t>(slice.x) * 4;
    pixels.width = slice.w;
  }
  show(pixels, {pixels.width, pixels.height});
  return true;
}

bool FrameReader::read_share(const ScreenShare& share) {
  const std::shared_ptr<const PixelView> pixels = share.picture();
  if (!pixels) return false;
  show(*pixels, {pixels->width, pixels->height});
  return true;
}

void FrameReader::show(const PixelView& pixels, Size shape) {
  Rect area = fit_area(shape, out_);
  // A very narrow source can round down to nothing: 1x2000 in 1280x720 gets a width of 720 / 2000
  // = 0.
  if (area.w > 0 && area.h > 0) {
    convert_to_nv12(scaler_.scale(pixels, {area.w, area.h}), picture_.data(), out_);
  } else {
    fill_black(picture_.data(), out_);
  }
}

}  // namespace zuno
