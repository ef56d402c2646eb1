#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/result.h"
#include "platform/screen_capture.h"

namespace zuno {

// A Wayland desktop shows its monitors, and the windows of programs that speak Wayland, to nobody whom its user has not
// allowed to see them. It asks him once for each, in a dialog of its own, and then hands out the pictures. Any thread may call
// these, and none of them waits.

// Whether this is such a desktop. Elsewhere everything can be seen, and nobody is asked.
bool must_screens_be_shared();

struct SharedSource {
  enum class Kind { Monitor, Window } kind = Kind::Monitor;
  std::string name;  // the monitor's device; for a window what the operator calls it, as the desktop tells no title
  auto operator<=>(const SharedSource&) const = default;
};

// One monitor or window, shared for as long as somebody holds it. A monitor that is unplugged comes back by itself.
class ScreenShare {
 public:
  virtual ~ScreenShare() = default;
  // Why no pictures come, for the operator: he has not answered yet, or has said no.
  virtual std::optional<std::string> problem() const = 0;
  // Grows with each picture; 0 before the first.
  virtual uint64_t version() const = 0;
  // The newest picture, null before the first. Its pixels stay as they are while it is held.
  virtual std::shared_ptr<const PixelView> picture() const = 0;
};
using ScreenSharePtr = std::shared_ptr<ScreenShare>;

// The operator has just chosen this source: the desktop asks him, unless it is a monitor that he has allowed before. A window's
// name may stand for another window now.
void ask_for_share(const SharedSource& source);

// Never begins a question. Null for what the operator was never asked for; an error, with what to do, when it can't be had.
Result<ScreenSharePtr> hold_share(const SharedSource& source);

// The one that somebody holds; null without.
ScreenSharePtr find_share(const SharedSource& source);

// During set-up: where the answers are kept for the next run, and who tells the operator what the desktop wants of him, or
// what went wrong. An empty text says that a question is answered.
void set_up_sharing(std::filesystem::path answers, std::function<void(const std::string& text, bool wrong)> tell);

}  // namespace zuno
