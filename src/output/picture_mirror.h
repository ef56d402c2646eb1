#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/geometry.h"
#include "base/guarded.h"
#include "platform/window_mirror.h"

namespace zuno {

// A picture that is drawn once, in a window out of sight, and shown by any number of screens at the same time: the guest
// of a call, of whom there can be no second page. Each screen has a mirror for Program and one for Preview. Only the thread
// that places windows shows and rests them.
class PictureMirror {
 public:
  WindowId window() const { return window_; }  // 0 until it has shown something
  std::string address() { return address_.copy(); }  // of the picture that it has shown last
  bool has_shown(const std::string& address) { return *address_.lock() == address; }
  // Shows the picture with that address from now on, in that size. False while it has none, or the display cannot do it:
  // then the last one stays.
  bool show(const std::string& address, Size size);
  void rest();

 private:
  std::unique_ptr<WindowMirror> mirror_;
  std::atomic<WindowId> window_{0};
  Guarded<std::string> address_;
};

// Who draws such pictures says which window holds the one with this address; 0 while there is nothing to be seen in it.
// During set-up.
void set_mirrored_pictures(std::function<WindowId(std::string_view address)> window_of);

}  // namespace zuno
