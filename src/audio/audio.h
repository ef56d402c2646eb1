#pragma once

#include "state/app.h"

namespace zuno {

// During set-up, after the cast engine is made: recordings and sends get the sound of the show.
void set_up_audio(App& app);

}  // namespace zuno
