#pragma once

#include <functional>
#include <future>
#include <string_view>

#include "state/commands.h"
#include "state/functions.h"

namespace zuno {

// Calls functions for somebody, and never waits. They run in the caller's order; those that wait for a camera or a drive
// that has gone away hold up the next ones for a second only.
std::shared_future<Result<>> call_in_turn(std::string_view caller, std::function<Result<>()> functions);

// Moves what a fader moves. A busy console may miss a position, and the last one must not be lost, or the mix would stay half
// way: this tries again for some seconds. Only the newest position is to wait meanwhile (base/newest_tasks.h).
Result<> call_for_fader(const FunctionTable& functions, std::string_view function, std::string_view input,
                        std::string_view position);

// The answer of a command that calls functions for its sender: by a key, by a script. What the sender does next comes
// after them: TAKE right after a key that loads Preview takes what the key has loaded. Functions that wait for a recorder
// or the network hold up the sender's other commands only for a moment.
Result<CommandAnswer> call_functions(const CommandArgs& args, std::function<Result<>()> functions);

}  // namespace zuno
