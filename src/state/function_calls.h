#pragma once

#include <functional>

#include "state/commands.h"

namespace zuno {

// The answer of a command that calls functions for its sender: by a key, by a script. They run in their order, and what
// the sender does next comes after them: TAKE right after a key that loads Preview takes what the key has loaded.
// Functions that wait for a recorder or the network hold up the sender's other commands only for a moment.
Result<CommandAnswer> call_functions(const CommandArgs& args, std::function<Result<>()> functions);

}  // namespace zuno
