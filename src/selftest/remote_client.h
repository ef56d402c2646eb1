#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace zuno {

// Asks the program's own web port as a control program on this computer does. Under the name of the program's reader of
// tables and streams it would run no function.
struct RemoteAnswer {
  int status = 0;
  std::string body;
};
Result<RemoteAnswer> ask_remote_control(uint16_t port, std::string_view target, std::string_view headers = "");

}  // namespace zuno
