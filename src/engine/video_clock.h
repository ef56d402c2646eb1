#pragma once

#include "engine/requests.h"
#include "engine/services.h"

namespace zuno {

// Tells each overlay page that shows anything how far the video on its screen's Program is; titles count down with
// it. Null while there is no video. Called four times a second.
void send_video_times(EngineHandle& engine, const EngineServices& services);

}  // namespace zuno
