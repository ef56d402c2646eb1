#pragma once

#include "calls/call_server.h"

namespace zuno {

// Made from the files in ui/call when the program is built.
GuestPage built_in_guest_page();

}  // namespace zuno
