#include "cast/input_recording.h"

namespace zuno {

InputRecording& input_recording() {
  static auto* only = new InputRecording;  // threads use it until the process ends
  return *only;
}

}  // namespace zuno
