#pragma once

#include <string_view>

#include "base/result.h"

namespace zuno {

// Into an open file, however many pieces the system makes of it.
Result<> write_all(int file, std::string_view bytes);

}  // namespace zuno
