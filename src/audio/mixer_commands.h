#pragma once

#include "state/app.h"

namespace zuno {

// What the mixer panel shows: the settings of the mixer with all levels of this moment.
Json mixer_state(App& app);

void add_mixer_commands(App& app);

}  // namespace zuno
