#pragma once

#include <string>
#include <utility>
#include <vector>

#include "platform/video_encoder.h"

namespace zuno {

// Which of the codec library's encoders is opened, and how, beside what its user wants of every encoder.
struct LibavEncoderChoice {
  std::string codec;  // as the library names it
  std::string name;   // as the operator reads it
  std::vector<std::pair<std::string, std::string>> options;  // those that it doesn't know are ignored
  bool hardware = false;
  std::string render_device;  // into whose memory the pictures go first, where the encoder takes no others
};

Result<std::unique_ptr<VideoEncoder>> open_libav_encoder(const VideoEncoderSettings& wanted, const LibavEncoderChoice& choice);

}  // namespace zuno
