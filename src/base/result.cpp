/*
 * Looks an errno value up in the system category; the Error has no causes.
 */
#include "base/result.h"

#include <system_error>

namespace zuno {

Error system_error(int code) { return Error(std::system_category().message(code)); }

}  // namespace zuno
