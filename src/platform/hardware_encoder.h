#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/video_encoder.h"

namespace zuno {

// One way to have pictures encoded by a graphics card.
struct HardwareEncoder {
  std::string name;  // tells it from all others; the operator reads it
  std::function<Result<std::unique_ptr<VideoEncoder>>(const VideoEncoderSettings&)> open;
};

// Those that may work on this machine, the best first.
std::vector<HardwareEncoder> find_hardware_encoders(bool hevc);

// The processor's.
Result<std::unique_ptr<VideoEncoder>> open_software_encoder(const VideoEncoderSettings& settings);

// As open_video_encoder, with these cards. Nobody can try every card there is, so none is trusted: each works on a thread of
// its own, must first encode a few pictures rightly, and is replaced by the next one, at last by the processor, as soon as
// it fails or gives no answer for 2 s. One that did so is not taken again in this run, unless nothing but a card will do.
Result<std::unique_ptr<VideoEncoder>> open_video_encoder(const VideoEncoderSettings& settings, std::vector<HardwareEncoder> cards);

}  // namespace zuno
