#pragma once

#include <string>
#include <string_view>

#include "base/result.h"
#include "model/cue.h"

namespace zuno {

struct App;

// What the console and the program's own scenarios do with calls. Any thread; neither waits.

// Adds an input for the guest and one for the guest's voice, which follows it; the answer is the guest's link.
Result<std::string> create_call(App& app, std::string_view room, std::string_view key, std::string_view name, uint64_t screen);
// An empty password keeps the stored one, as long as there is an address.
Result<> set_call_relay(App& app, std::string_view url, std::string_view user, std::string_view password);

// The mixer's strip for a guest's voice. One for each room, however many inputs show it; it follows the first.
Result<> add_call_voice(App& app, const std::string& room, const Cue& cue);
// The strip goes by the input's name, unless the operator has given it one.
void rename_call_voice(App& app, const Cue& before, const Cue& after);

void add_call_commands(App& app);

}  // namespace zuno
