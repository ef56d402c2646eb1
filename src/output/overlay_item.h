#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/record.h"
#include "base/uuid.h"
#include "model/render.h"
#include "platform/file_scope.h"

namespace zuno {

// The content of one overlay slot, as the overlay page draws it.
struct OverlayItem {
  Uuid cue_id;
  std::string name;
  std::string kind;  // "image", "video", "camera", "stream", "web" or "multi"
  std::string src;
  bool loop = false, muted = false;
  std::optional<InputLayout> layout;
  uint8_t volume = 100;
  std::vector<OverlayItem> subs;  // the layers of a "multi", lowest first
  bool paused = false;
  KeptFile file;  // of a film, for as long as it is shown
  bool operator==(const OverlayItem&) const = default;
};
const JsonShape& json_shape(const OverlayItem*);

// The item that shows a cue's own picture.
OverlayItem make_overlay_item(const Cue& cue, const RenderSpec& picture);

using OverlaySlots = std::array<std::optional<OverlayItem>, 8>;

}  // namespace zuno
