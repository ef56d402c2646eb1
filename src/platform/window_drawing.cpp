/*
 * Adds up the drawing counts of a window and its overlay, with one grabber that all threads share
 * under a lock.
 */
#include "platform/window_drawing.h"

#include <memory>
#include <mutex>

#include "platform/screen_capture.h"

namespace zuno {

uint64_t count_drawings(const WindowPicture& target) {
  static std::mutex& lock = *new std::mutex;
  static std::unique_ptr<PixelGrabber>& grabber = *new std::unique_ptr<PixelGrabber>;
  static uint64_t unknown = UINT64_MAX;
  std::lock_guard held(lock);
  if (!grabber) grabber = open_pixel_grabber().value_or(nullptr);
  // Without a grabber each answer differs from the one before, so that no caller takes an old
  // picture for current. The next call tries to open one again.
  if (!grabber) return --unknown;
  return grabber->version(target.window) + (target.overlay != 0 ? grabber->version(target.overlay) : 0);
}

}  // namespace zuno
