#pragma once

namespace zuno {

struct App;

// Enters `ndi_sources`, `omt_sources` and `decklink_devices`.
void add_device_commands(App& app);
// Live inputs may come from NDI and OMT from now on.
void start_device_inputs();

}  // namespace zuno
