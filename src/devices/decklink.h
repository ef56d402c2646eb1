#pragma once

#include <string>
#include <vector>

#include "devices/card_format.h"
#include "devices/frame_output.h"

namespace zuno {

// SDI cards. A small program beside Zuno drives each one that plays, through GStreamer's plug-in and the maker's driver:
// whatever goes wrong there costs that one output, and it's started again.

// Their names, at most 16, or why there can't be any. Waits for the driver.
Result<std::vector<std::string>> list_decklink_devices();
// Fails when there is none of that name, or can't be any.
Result<> find_decklink_device(const std::string& device);

// Plays to the card of that name, in a mode of `decklink_modes` whose size the pictures have. Waits until it plays.
Result<std::unique_ptr<FrameOutput>> open_decklink_output(const std::string& device, const DecklinkMode& mode);

}  // namespace zuno
