#pragma once

#include <string>
#include <string_view>

namespace zuno {

// Who is heard over HTTP, beside the password itself. Any thread.

// Whether that is a name of this computer, with or without a port, or no name at all.
bool is_name_of_this_computer(std::string_view host);

// After ten wrong passwords an address learns only once a second that another one is wrong, until it gives the right one or
// is quiet for a minute: this waits for its turn. The log names it.
void wait_for_guesser(const std::string& address);
void note_password(const std::string& address, bool right);

}  // namespace zuno
