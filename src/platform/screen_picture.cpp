/*
 * Takes a picture of a part of the screen or of a window and scales it to the wanted size. Both
 * functions borrow a grabber from one shared pool, read, scale and give it back. After a failed
 * reading the grabber is destroyed instead, so that a later call can open a fresh connection.
 */
#include <algorithm>
#include <cstring>
#include <memory>
#include <mutex>

#include "platform/picture_scaling.h"
#include "platform/screen_capture.h"
#include "platform/window_picture.h"
#include "platform/window_tools.h"

namespace zuno {

namespace {
// Grabbers at rest: a thread takes one and gives it back, so that several grab side by side.
struct Pool {
  std::mutex lock;
  std::vector<std::unique_ptr<PixelGrabber>> idle;

  std::unique_ptr<PixelGrabber> take() {
    {
      std::lock_guard held(lock);
      if (!idle.empty()) {
        auto grabber = std::move(idle.back());
        idle.pop_back();
        return grabber;
      }
    }
    // Opened without holding the lock, so that other threads can still take and return theirs
    // meanwhile.
    return open_pixel_grabber().value_or(nullptr);
  }
  void give_back(std::unique_ptr<PixelGrabber> grabber) {
    std::lock_guard held(lock);
    // Four at most stay at rest; a further one is closed when this returns.
    if (idle.size() < 4) idle.push_back(std::move(grabber));
  }
};

Pool& pool() {
  static Pool& all = *new Pool;  // outlives every thread
  return all;
}
}  // namespace

std::optional<BgraImage> grab_screen_rect(Rect area, int32_t width, int32_t height) {
  if (area.w < 1 || area.h < 1 || width < 1 || height < 1) return std::nullopt;
  std::unique_ptr<PixelGrabber> grabber = pool().take();
  if (!grabber) return std::nullopt;
  auto seen = grabber->grab_screen(area);
  if (!seen) return std::nullopt;  // and let the grabber go: its connection may be broken

  PixelView view = *seen;
  std::vector<uint8_t> whole;
  if (view.width < area.w || view.height < area.h) {  // a part lies outside the screen
    size_t pitch = size_t{4} * static_cast<size_t>(area.w);
    // Starts as zeros, so what lies outside the screen becomes black. An area at x = -100, y = 0
    // that is 400 wide gets 300 columns, copied from byte 400 of each row on.
    whole.resize(pitch * static_cast<size_t>(area.h));
    size_t offset = pitch * static_cast<size_t>(std::max(-area.y, 0)) + size_t{4} * static_cast<size_t>(std::max(-area.x, 0));
    for (int32_t y = 0; y < view.height; ++y) {
      auto row = static_cast<size_t>(y);
      std::memcpy(whole.data() + offset + row * pitch, view.pixels + row * view.pitch, size_t{4} * static_cast<size_t>(view.width));
    }
    view = {whole.data(), pitch, area.w, area.h};
  }
  BgraImage image{scale_picture(view, {width, height}), static_cast<uint32_t>(width), static_cast<uint32_t>(height)};
  // Only now: the view may point into the grabber's memory, which the next thread's grab would
  // overwrite.
  pool().give_back(std::move(grabber));
  return image;
}

std::optional<BgraImage> grab_window_picture(const WindowPicture& target, int32_t width, int32_t height) {
  std::unique_ptr<PixelGrabber> grabber = target.window && width > 0 && height > 0 ? pool().take() : nullptr;
  if (!grabber) return std::nullopt;
  WindowPictureReader reader;
  auto seen = reader.read(*grabber, target);
  if (!seen) return std::nullopt;
  BgraImage image{scale_picture(*seen, {width, height}), static_cast<uint32_t>(width), static_cast<uint32_t>(height)};
  pool().give_back(std::move(grabber));
  return image;
}

}  // namespace zuno
