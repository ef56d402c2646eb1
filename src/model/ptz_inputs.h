#pragma once

#include <set>
#include <string_view>
#include <vector>

#include "model/show.h"

namespace zuno {

// Which of a show's inputs show which of its remote-controlled cameras.

// By id or name, in the order of the list; the first one for an empty text. Null when there is none.
const PtzCam* find_ptz_camera(const std::vector<PtzCam>& cameras, std::string_view key);

// Whether a trigger's or key's function works on a camera; its input is the camera then.
bool is_ptz_function(std::string_view function);
// Whether a trigger sends its camera to a stored position.
bool recalls_ptz_position(const Trigger& trigger);

// The camera's own input, those that send it to a position when Preview shows them, and the virtual copies of these.
std::set<Uuid> inputs_of_camera(const ShowFile& show, const PtzCam& camera);

// With the inputs that virtual copies among them are of, and the cameras' own inputs for their other ones: a microphone
// follows the camera, wherever it looks.
std::vector<Uuid> with_own_inputs_of_cameras(const ShowFile& show, std::vector<Uuid> cues);

}  // namespace zuno
