#pragma once

#include "platform/video_encoder.h"

namespace zuno {

// The time of the pictures of a trial. An encoder may hold some of them back: what comes later with this time is nobody's.
inline constexpr int64_t trial_time = INT64_MIN;

// Has the encoder encode a few pictures, decodes them on the processor and compares. Fails when they are not what they were,
// or when no key picture comes that one could begin with. The encoder can be used afterwards.
Result<> try_encoder(VideoEncoder& encoder, const VideoEncoderSettings& settings);

}  // namespace zuno
