#pragma once

#include "state/app.h"

namespace zuno {

void add_title_commands(App& app);

}  // namespace zuno
