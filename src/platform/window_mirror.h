#pragma once

#include <memory>

#include "base/geometry.h"
#include "base/result.h"
#include "platform/window_picture.h"

namespace zuno {

// A window that shows what other windows draw, scaled to its own size, a few milliseconds after them: the display copies
// the picture by itself, and no pixel passes through this program. Pointer and keyboard go through it to what lies
// beneath. Any thread may call it.
class WindowMirror {
 public:
  virtual ~WindowMirror() = default;  // closes the window

  // At first out of sight. Whoever places it gives it the size named in show().
  virtual WindowId window() const = 0;
  // Fits the picture into that size and keeps it so from now on. It is drawn when this returns; false when it has none.
  virtual bool show(const WindowPicture& picture, Size size) = 0;
  // Shows nothing new, and costs nothing, until the next show().
  virtual void rest() = 0;
};

// An error when the display cannot scale pictures or tell of changes.
Result<std::unique_ptr<WindowMirror>> open_window_mirror(const std::string& title);

}  // namespace zuno
