#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace zuno {

// What receivers get out of a network input. Times count in units of 100 ns on the sender's line.

// One access unit as an Annex B byte stream; a key frame brings its parameter sets. Encoders that hold pictures back for
// better compression send them in another order than they are shown in: then the two times differ.
struct VideoFrame {
  std::vector<uint8_t> data;
  int64_t decode_time = 0, show_time = 0;
  bool key = false, hevc = false;
};

struct AudioFormat {
  std::vector<uint8_t> config = {0x11, 0x90};  // the AudioSpecificConfig: AAC LC, 48 kHz, stereo
  uint32_t rate = 48'000, channels = 2;
  bool operator==(const AudioFormat&) const = default;
};

// One raw AAC frame, 1024 samples of the format that came before it.
struct AudioFrame {
  std::vector<uint8_t> data;
  int64_t time = 0;
};

// Sound has come that the pages cannot play: its codec ("MP2"), or none when it stands in a playlist of its own.
struct UnplayableSound {
  std::string codec;
};

using FeedPacket = std::variant<VideoFrame, AudioFormat, AudioFrame, UnplayableSound>;
using MediaSink = std::function<void(FeedPacket)>;             // on the receiver's thread, one packet at a time
using TsSink = std::function<void(std::span<const uint8_t>)>;  // the same for pieces of a transport stream
using StatusCallback = std::function<void(std::string)>;       // any thread

}  // namespace zuno
