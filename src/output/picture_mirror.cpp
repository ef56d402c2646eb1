/*
 * Finds the window that holds a picture and shows the whole of it through a mirror window, which
 * is opened at the first need and then kept. Without a source window the mirror rests.
 */
#include "output/picture_mirror.h"

#include "base/log.h"
#include "platform/window_tools.h"

namespace zuno {

static std::function<WindowId(std::string_view)>& window_of_picture() {
  static std::function<WindowId(std::string_view)> window_of;
  return window_of;
}

bool PictureMirror::show(const std::string& address, Size size) {
  const WindowId source = window_of_picture() ? window_of_picture()(address) : 0;
  if (!source) {
    if (mirror_) mirror_->rest();  // the last picture stands in for it
    return false;
  }
  if (!mirror_) {
    auto opened = open_window_mirror("Zuno picture");
    if (!opened) {
      log_error("zuno::output", "guests cannot be shown: {}", opened.error().full());
      return false;
    }
    mirror_ = std::move(*opened);
    window_ = mirror_->window();
  }
  const auto whole = get_window_rect(source);  // it may have another shape by now
  // The address is noted only after the mirror has taken the picture, so address() and has_shown()
  // go on naming the last one that was shown.
  if (!whole || !mirror_->show({.window = source, .part = Rect{0, 0, whole->w, whole->h}}, size)) return false;
  *address_.lock() = address;
  return true;
}

void PictureMirror::rest() {
  if (mirror_) mirror_->rest();
}

void set_mirrored_pictures(std::function<WindowId(std::string_view address)> window_of) {
  window_of_picture() = std::move(window_of);
}

}  // namespace zuno
