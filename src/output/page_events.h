#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/record.h"
#include "model/render.h"
#include "model/show.h"
#include "output/channels.h"

namespace zuno {

// What the pages of the output windows are sent. `id` is the number of the state that was set, so that a page can say
// which it has drawn.
struct RenderEvent {
  RenderSpec render;
  OutputSettings settings;
  std::optional<InputLayout> layout;
  std::optional<Uuid> cue;  // none when Program is empty
  uint64_t id = 0;
};
struct CurtainEvent {
  std::string mode;
  std::optional<std::string> image;
  uint64_t id = 0;
};
const JsonShape& json_shape(const RenderEvent*);
const JsonShape& json_shape(const CurtainEvent*);

}  // namespace zuno
