#pragma once

#include <functional>

#include "base/json.h"

namespace zuno {

// The recording of single inputs beside Program's (replay/iso_recording.h), as far as recordings of Program and what the
// console shows of everything that goes out need it. Entered during set-up.
struct InputRecording {
  std::function<void()> begin_with_program = [] {};  // does nothing while it runs already
  std::function<void()> end_with_program = [] {};    // leaves alone what the operator started by itself
  std::function<Json()> state = [] { return Json(Json::Array{}); };
};
InputRecording& input_recording();

}  // namespace zuno
