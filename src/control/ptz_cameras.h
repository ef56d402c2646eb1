#pragma once

#include "base/newest_tasks.h"
#include "model/ptz_cmd.h"
#include "state/app.h"

namespace zuno {

// The show's remote-controlled cameras. Each has a queue and a connection of its own, so a dead camera holds up no
// other; a stick's newest position replaces those that still wait, and a stop all of them.

// By id or name; the first one for an empty text.
Result<PtzCam> find_ptz_camera(App& app, std::string_view key);
// Whether the audience sees it on any screen but the one with this window number: full, in a box, as an overlay, by any of
// its inputs.
bool is_camera_on_air(App& app, std::string_view key, std::optional<ScreenId> except = {});

// Puts the command behind those that the camera has not had yet. Any thread, never waits. `holder` holds a button or a
// stick down for it, and may go before letting go.
NewestTasks::Outcome queue_ptz_cmd(const PtzCam& camera, const PtzCmd& cmd, std::string_view holder = {});
// The same, and waits until it is sent. A camera that can't be reached takes 1.5 s.
Result<> send_ptz_cmd(const PtzCam& camera, const PtzCmd& cmd);
// Stops the cameras that still move for this holder; without one, all that move. Never waits.
std::vector<NewestTasks::Outcome> stop_cameras(std::string_view holder = {});
void stop_cameras_not_in(const ShowFile& show);
// Stops all, and the next command to any camera connects anew.
void close_ptz_links();

// Stores the list; cameras without an id or an address are left out. What names a camera that now has another name,
// in triggers and shortcuts, gets the new one.
void set_ptz_cameras(App& app, std::vector<PtzCam> cameras);

// Stores the camera's present position under that number and makes an input of it: a copy of the camera's own, which
// sends the camera there whenever Preview shows it. Answers the new input's name.
Result<std::string> add_ptz_preset_input(App& app, std::string_view camera, uint8_t preset);

// Enters `ptz_set`, `ptz_cmd` and `ptz_preset_input`, and the functions that begin with "PTZ". From then on a camera
// that still moves is stopped when its show is closed or the program ends.
void add_ptz_commands(App& app);
void add_ptz_functions(App& app);

}  // namespace zuno
