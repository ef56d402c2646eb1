#pragma once

#include <string>
#include <string_view>

namespace zuno {

// Stream keys, pass phrases and passwords are stored sealed for the current user, so that a settings file that
// is copied or shown reveals none. Any thread may call these; they never ask the operator anything.

// The text to store; an empty one for an empty secret, and when sealing fails (then nothing is stored: tell the
// operator instead of taking "no password" for an answer).
std::string seal_secret(std::string_view secret);

// The secret behind a stored text; one without the seal's prefix is the secret itself. Empty when it does not
// open here: it was sealed by another user or computer, or is damaged.
std::string unseal_secret(std::string_view stored);

// Something is stored, but it does not open. A service that it should protect must then stay closed.
bool is_secret_lost(std::string_view stored);

}  // namespace zuno
