#pragma once

#include <cstdint>
#include <variant>

#include "base/json.h"

namespace zuno {

// What the console asks of a remote-controlled camera; in JSON tagged by "op" ("move", "autoFocus"). Speeds are
// from -1 to 1.
struct PtzMove {
  float pan = 0, tilt = 0;
};
struct PtzZoom {
  float speed = 0;
};
struct PtzStop {};
struct PtzHome {};
struct PtzRecall {
  uint8_t preset = 0;
};
struct PtzSave {
  uint8_t preset = 0;
};
struct PtzAutoFocus {};
using PtzCmd = std::variant<PtzMove, PtzZoom, PtzStop, PtzHome, PtzRecall, PtzSave, PtzAutoFocus>;

const JsonShape& json_shape(const PtzMove*);
const JsonShape& json_shape(const PtzZoom*);
const JsonShape& json_shape(const PtzStop*);
const JsonShape& json_shape(const PtzHome*);
const JsonShape& json_shape(const PtzRecall*);
const JsonShape& json_shape(const PtzSave*);
const JsonShape& json_shape(const PtzAutoFocus*);
const JsonShape& json_shape(const PtzCmd*);

}  // namespace zuno
