#pragma once

namespace zuno {

struct App;

// Recording of single inputs, the cameras of the console's page, and the virtual camera.
void add_iso_commands(App& app);

}  // namespace zuno
