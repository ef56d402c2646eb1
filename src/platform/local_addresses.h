#pragma once

#include <string>
#include <vector>

namespace zuno {

// The addresses of this computer in the networks that it's connected to, in digits, as they are now.
std::vector<std::string> local_addresses();

}  // namespace zuno
