#pragma once

#include "shell/arguments.h"

namespace zuno {

// `zuno --stackdump 1234 stacks.txt` starts nothing: it writes down where each thread of another Zuno stands, one that
// hangs as a rule. The file stays empty when that cannot be seen; the reason goes to the standard error output.
bool is_stack_dump(const Arguments& arguments);
void run_stack_dump(const Arguments& arguments);

}  // namespace zuno
