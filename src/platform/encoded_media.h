#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace zuno {

// What encoders make. The bytes are shared by everyone who receives them and never change. Times count in units of
// 100 ns on the line of whoever feeds the encoder.
using SharedBytes = std::shared_ptr<const std::vector<uint8_t>>;

// One picture: an H.264 or HEVC access unit as an Annex B byte stream, a ProRes frame or a JPEG image. There are no
// B-frames, so pictures are decoded in the order they are shown.
struct EncodedVideoPacket {
  SharedBytes data;
  int64_t time = 0;
  bool key = false;
};

// One raw AAC LC frame: 1024 samples of 48 kHz stereo, no ADTS header.
struct AacPacket {
  SharedBytes data;
  int64_t time = 0;
};

}  // namespace zuno
