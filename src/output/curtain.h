#pragma once

#include <string>

#include "output/channels.h"

namespace zuno {

// Raises the curtain (black, the frozen picture, the still image) or lowers it, and returns when it stands.
// When the picture cannot be frozen nothing changes, nor when another curtain is chosen before the picture is there. Not on
// the UI thread.
Result<> set_curtain(OutputChannel& channel, CurtainMode mode);
// Freezes the picture by itself, unless a curtain is up already.
Result<> hold_automatically(OutputChannel& channel);
// The same with a picture of the output taken before; returns when it stands.
void hold_picture(OutputChannel& channel, std::string image);
// Ends that. What the operator has chosen since stands, also when its picture is still on its way.
void lift_hold(OutputChannel& channel);
// Writes what the output shows to its Hold picture and answers the file.
Result<std::string> capture_hold_frame(OutputChannel& channel);

// Sends the curtain's page its state again.
void resend_curtain(OutputChannel& channel);
// The page has drawn the curtain event with that number, or a later one.
void curtain_page_shown(OutputChannel& channel, uint64_t id);

}  // namespace zuno
