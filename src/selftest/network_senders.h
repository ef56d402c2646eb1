#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "base/result.h"
#include "network/live_input.h"
#include "platform/encoded_media.h"
#include "platform/sockets.h"

namespace zuno {

// What sends to the program's network inputs on the same machine, so that no outside source is needed. Each function is
// the body of a thread.

// Pictures in the order in which they are shown, the first at time 0.
using TestClip = std::vector<EncodedVideoPacket>;
// 640 x 360 with 25 pictures a second: plain grey with a white bar that moves to the right.
Result<TestClip> encode_test_clip(bool hevc, uint8_t grey, uint32_t seconds);

// An encoder with a moving picture and silent sound, which publishes to rtmp://127.0.0.1:port/live with the key "cam1"
// for 20 s at most.
Result<> run_fake_camera(uint16_t port, const StopFlag& stop);

// The clip again and again, as a transport stream in RTP datagrams to a port of 127.0.0.1.
void run_rtp_ts_sender(const TestClip& clip, const StopFlag& stop, uint16_t port, bool hevc);

// Serves the clip to everybody who asks to play, again and again.
void run_rtmp_play_server(ListenerPtr listener, std::shared_ptr<const TestClip> clip, StopFlag stop);

struct HlsTestFiles {
  std::vector<std::vector<uint8_t>> ts_segments;    // three
  std::vector<uint8_t> init;                        // of the encrypted ones
  std::vector<std::vector<uint8_t>> mp4_segments;   // three, encrypted
  std::vector<uint8_t> key;
};
// "/cmaf/index.m3u8" is the encrypted stream, any other playlist the plain one.
void run_hls_test_server(ListenerPtr listener, const HlsTestFiles& files, const StopFlag& stop);

// One direction of a connection through a proxy. While `stalled`, nothing passes and the connection stays; both sides are
// cut off as soon as `cuts` is no longer `cuts_before`.
void run_relay_pump(ConnectionPtr source, std::shared_ptr<const std::atomic<uint64_t>> cuts, ConnectionPtr destination,
                    std::shared_ptr<const std::atomic<bool>> stalled, uint64_t cuts_before);

}  // namespace zuno
