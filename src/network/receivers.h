#pragma once

#include <string>

#include "network/live_input.h"

namespace zuno {

// The receivers of network inputs, one for each kind of address. What is wrong with the address comes back at once, all
// else as the channel's status: they never give up.

// An MPEG transport stream in datagrams, with or without RTP, also of a multicast group.
Result<LiveInput> open_udp_input(const LiveChannelPtr& channel, const std::string& address);

// Waits for a sender or calls it (srt_input.h).
Result<LiveInput> open_srt_input(const LiveChannelPtr& channel, const std::string& address);

// Listens for encoders, or plays from a server (rtmp_receiver.h).
Result<LiveInput> open_rtmp_input(const LiveChannelPtr& channel, const std::string& address);

// A camera's stream, over TCP.
Result<LiveInput> open_rtsp_input(const LiveChannelPtr& channel, const std::string& address);

// Follows a playlist (HLS), or reads one endless answer of a web server. Transport streams and fragmented MP4.
Result<LiveInput> open_hls_input(const LiveChannelPtr& channel, const std::string& address);

}  // namespace zuno
