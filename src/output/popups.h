#pragma once

#include "output/channels.h"

namespace zuno {

// Whether a pop-up of another program lies over the picture on this channel's monitor and should go beneath it. One that
// comes up again and again keeps its place: a picture that flickers is worse. For the thread that guards the windows' order.
bool is_under_popup(OutputChannel& channel);

}  // namespace zuno
