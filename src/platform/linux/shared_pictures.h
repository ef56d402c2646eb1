#pragma once

#include <cstdint>
#include <memory>

#include "base/result.h"
#include "platform/screen_capture.h"

namespace zuno {

// The pictures that PipeWire hands out of one monitor or window. The desktop sends one only when something was drawn there.
class SharedPictures {
 public:
  // Takes over the connection, which shows nothing else.
  static Result<std::shared_ptr<SharedPictures>> open(int connection, uint32_t node);
  // Whether PipeWire runs.
  static bool can_come();
  virtual ~SharedPictures() = default;

  virtual uint64_t version() const = 0;  // 0 before the first picture; grows with each
  // Whether pictures can still come. `Broken`: PipeWire has gone; `Ended`: the monitor was unplugged, the window closed, or the
  // user shares it no longer.
  enum class State { Alive, Broken, Ended };
  virtual State state() const = 0;
  // Never waits for the desktop and copies nothing: the pixels lie where it has written them, and are its again once nobody
  // holds them. Any thread.
  virtual std::shared_ptr<const PixelView> newest() = 0;
};

}  // namespace zuno
