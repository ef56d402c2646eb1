#pragma once

#include <string>

#include "output/channels.h"

namespace zuno {

// Raises the curtain (black, the frozen picture, the still image) or lowers it, and returns when it stands.
// When the picture cannot be frozen nothing changes. Not on the UI thread.
Result<> set_curtain(OutputChannel& channel, CurtainMode mode);
// Writes what the output shows to its Hold picture and answers the file.
Result<std::string> capture_hold_frame(OutputChannel& channel);
// Freezes the picture by itself, unless a curtain is up already.
void hold_automatically(OutputChannel& channel);
// The curtain's page has drawn what it was sent last.
void curtain_page_shown(std::string_view label, std::string_view mode, std::string_view image);

}  // namespace zuno
