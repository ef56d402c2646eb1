#pragma once

#include "output/channels.h"

namespace zuno {

// Toggle takes off what the slot shows already, and puts anything else in its place.
enum class OverlaySwitch { Show, Hide, Toggle };

// Switches overlay slot `slot` (0 to 7) of a channel's Program or Preview; without a cue it hides. May wait for the
// cue's file or network input: what the operator chooses for the slot meanwhile stands.
Result<> switch_overlay(OutputChannel& channel, uint64_t slot, bool preview, const CuePtr& cue, OverlaySwitch wanted);
// Takes off all overlays of Program.
void clear_overlays(OutputChannel& channel);

}  // namespace zuno
