#pragma once

#include <functional>
#include <future>
#include <string_view>

#include "state/commands.h"

namespace zuno {

// Calls functions for somebody, and never waits. They run in the caller's order; those that wait for a camera or a drive
// that has gone away hold up the next ones for a second only.
std::shared_future<Result<>> call_in_turn(std::string_view caller, std::function<Result<>()> functions);

// The answer of a command that calls functions for its sender: by a key, by a script. What the sender does next comes
// after them: TAKE right after a key that loads Preview takes what the key has loaded. Functions that wait for a recorder
// or the network hold up the sender's other commands only for a moment.
Result<CommandAnswer> call_functions(const CommandArgs& args, std::function<Result<>()> functions);

}  // namespace zuno
