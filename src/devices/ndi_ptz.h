#pragma once

#include "model/ptz_cmd.h"
#include "model/show.h"

namespace zuno {

// Steers a camera by way of the NDI source that its `host` names. Cameras with the same source share a connection, which
// stays for a while after the last command. A source that can't be steered takes three seconds to say so, and holds up
// no other. Any thread.
Result<> send_ndi_ptz_cmd(const PtzCam& camera, const PtzCmd& cmd);

// Ends the connections; commands on their way are still sent.
void close_all_ndi_ptz_links();

}  // namespace zuno
