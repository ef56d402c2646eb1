#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/geometry.h"
#include "base/result.h"
#include "platform/window_tools.h"

namespace zuno {

struct DecodedPicture {
  std::vector<uint8_t> nv12;  // BT.709, limited range
  Size size;                  // even
  int64_t time = 0;
};

// Turns H.264 or HEVC access units into pictures as soon as they come, in the order in which they are shown. One thread at a
// time. After an error the next key frame can be decoded.
class VideoDecoder {
 public:
  virtual ~VideoDecoder() = default;
  virtual Result<std::vector<DecodedPicture>> decode(std::span<const uint8_t> unit, int64_t show_time) = 0;
};

// Larger pictures are made to fit, and those with long pixels get square ones.
Result<std::unique_ptr<VideoDecoder>> open_video_decoder(bool hevc, Size largest);

// Decodes H.264 of which somebody wants small pictures now and then. One thread at a time.
class SmallPictureDecoder {
 public:
  virtual ~SmallPictureDecoder() = default;
  // An access unit as an Annex B byte stream; after a gap from a key frame on. True when there is a new picture.
  virtual bool decode(std::span<const uint8_t> unit) = 0;
  // The newest picture, as large as fits into `most`.
  virtual Result<BgraImage> picture(Size most) = 0;
};
Result<std::unique_ptr<SmallPictureDecoder>> open_small_picture_decoder();

}  // namespace zuno
