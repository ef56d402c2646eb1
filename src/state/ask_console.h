#pragma once

#include <string_view>

#include "base/json.h"
#include "base/result.h"

namespace zuno {

// For what the console's page does itself: the T-bar, the user's scripts. Sends it an event and waits for its answer, at
// most a second; without one nothing has happened, as the page drops what it reads later. While the page stays silent
// nobody else waits for it: a fader sends fifty times a second, and a cut may come after it. Never the UI thread.
Result<> ask_console(std::string_view event, Json::Object payload);
// The error when no answer came: asked again later, it may do what was wanted.
std::string_view console_is_silent();

// The page's answer, its command `console_answer`: {ask, error}, where an error is a text for the operator. It passes all
// that the page has called before, as one of those calls may be waiting for it. A page that has just loaded answers the
// question 0.
inline constexpr std::string_view console_answer_command = "console_answer";
void take_console_answer(const Json& answer);

}  // namespace zuno
