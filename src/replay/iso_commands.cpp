/*
 * Registers ISO recording, camera pictures and the virtual camera with the program in one call.
 */
#include "replay/iso_commands.h"

#include "replay/camera_pictures.h"
#include "replay/iso_recording.h"
#include "replay/virtual_camera.h"
#include "state/app.h"

namespace zuno {

void add_iso_commands(App& app) {
  add_iso_recording(app);
  add_camera_picture_commands(app);
  add_virtual_camera_commands(app);
}

}  // namespace zuno
