#pragma once

#include <string>

#include "base/result.h"

namespace zuno {

// Whether the web service behind design cues can be reached; true until a check has failed.
bool is_online();
// Body of the thread that checks it every 5 s and logs changes only. Never returns.
void connectivity_loop();

// Whether a TCP connection can be opened within 3 s. Waits for the name service too.
bool can_connect(const std::string& host, uint16_t port);

}  // namespace zuno
