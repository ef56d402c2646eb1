#pragma once

#include <vector>

#include "containers/pipeline_message.h"
#include "platform/audio_encoder.h"
#include "platform/video_encoder.h"

namespace zuno {

// Pictures and sound as a recording receives them: 30 pictures a second with a key frame every second, each followed
// by the sound up to its time. The first picture has the time `start`, the sound begins a little earlier.
inline std::vector<PipelineMessage> encoded_clip(int pictures, bool hevc, int64_t start = 0, bool tracks = false) {
  VideoEncoderSettings wanted;
  wanted.width = 320;
  wanted.height = 180;
  wanted.kbps = 300;
  wanted.keyframe_secs = 1;
  wanted.hevc = hevc;
  auto video = open_video_encoder(wanted).value();
  auto sound = open_aac_encoder(128, static_cast<uint64_t>(start) * 48 / 10'000).value();
  std::vector<PipelineMessage> clip;
  std::vector<uint8_t> picture(320 * 180 * 3 / 2, 128);
  std::vector<int16_t> samples(1600 * 2);
  for (int n = 0; n < pictures; ++n) {
    std::fill(picture.begin(), picture.begin() + 320 * 180, static_cast<uint8_t>(16 + n * 5 % 200));
    auto pictures_out = video->encode(picture, start + int64_t{n} * 10'000'000 / 30).value();
    clip.insert(clip.end(), pictures_out.begin(), pictures_out.end());
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<int16_t>(i * 37 % 2000);
    auto sound_out = sound->encode(samples).value();
    for (auto& packet : sound_out) {
      clip.push_back(packet);
      if (!tracks) continue;
      clip.push_back(TrackAacPacket{SoundTrack::Microphones, packet});
      clip.push_back(TrackAacPacket{SoundTrack::Program, packet});
    }
  }
  return clip;
}

}  // namespace zuno
