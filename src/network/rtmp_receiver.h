#pragma once

#include <string>

#include "network/live_input.h"
#include "network/live_media.h"

namespace zuno {

// Listens for encoders that publish to "rtmp://[host][:port][/app[/key]]". One of them is served at a time; when it has
// been silent for 10 s and another one waits, that one takes its place. The callbacks run on the listener's thread,
// except for the first status.
Result<LiveInput> start_rtmp_ingest(const std::string& address, MediaSink sink, StatusCallback report);

// Plays "rtmp://server/app/stream" (or rtmps) from a server, and connects again for as long as it lives.
Result<LiveInput> start_rtmp_pull(const std::string& address, MediaSink sink, StatusCallback report);

// Whether an address is one to listen on. One of this computer's is, when its port is free or when we listen there.
bool is_rtmp_listener(const std::string& address);

}  // namespace zuno
