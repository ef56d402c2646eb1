#pragma once

#include <string>

#include "network/live_input.h"
#include "network/live_media.h"

namespace zuno {

// Receives by SRT: as "srt://:port" it waits for senders, as "srt://host:port" it fetches the stream from there. The sink
// gets the payloads in the order in which they were sent; the callbacks run on the receiver's thread, except for the
// first status.
Result<LiveInput> start_srt_input(const std::string& address, TsSink sink, StatusCallback report);

}  // namespace zuno
