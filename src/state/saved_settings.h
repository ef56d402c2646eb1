#pragma once

#include <functional>

#include "model/settings.h"

namespace zuno {

// While the program runs, a feature may keep large parts of its settings to itself. It enters here, during set-up, what
// puts them into the copy that is written to the file.
void complete_saved_settings(std::function<void(AppSettings&)> put_in);

}  // namespace zuno
