#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/geometry.h"
#include "platform/screen_share.h"

namespace zuno {

// What the desktop asks its user for, in a dialog of its own.
struct PortalQuestion {
  SharedSource::Kind kind = SharedSource::Kind::Monitor;
  std::string token;          // from the last answer: while it holds, nobody is asked
  std::string parent_window;  // "x11:" and the window's number in hex; the dialog stays above it
  std::optional<std::chrono::milliseconds> patience;  // how long the user may take; none = as long as he likes
};

struct PortalAnswer {
  std::shared_ptr<void> session;  // the desktop shares it while this lives
  int pipewire = -1;              // a connection that shows nothing else
  uint32_t node = 0;
  Rect place;         // of the monitor; says which one was chosen
  std::string token;  // for the next time; empty when the user wants to be asked again
};

enum class PortalRefusal { Missing, Refused, Ended };  // no such service; the user said no; nobody has answered

// Waits for the user, so on a thread of its own. The token has been used up afterwards.
std::expected<PortalAnswer, PortalRefusal> ask_portal(const PortalQuestion& question);

}  // namespace zuno
