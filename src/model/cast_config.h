#pragma once

#include "model/settings.h"

namespace zuno {

// The recording and streaming configuration of a new installation: two recorders, three destinations.
CastConfig default_cast_config();
// "Stream n"; only the first is enabled.
StreamDest new_stream_dest(int32_t number);

// Brings a configuration from outside (settings file, console) into its fixed shape: the single recorder of the
// older form moves into the lists, which then hold exactly two recorders, the first enabled, and exactly three
// destinations. A second run changes nothing.
void migrate_cast_config(CastConfig& config);

}  // namespace zuno
