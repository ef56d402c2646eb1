#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "capture/frame_reader.h"
#include "cast/cast_run.h"

namespace zuno {

// The newest picture of every source and size that is asked for, as NV12. Each is taken once a tick, however many
// encoders and sends use it. For the video thread.
class SourcePictures {
 public:
  explicit SourcePictures(const CaptureResolver& resolver) : resolver_(resolver) {}

  // Forgets the pictures that none of `wanted` uses.
  void keep_only(const std::vector<PictureRequest>& wanted);
  // Brings these up to date. What cannot be read keeps its last picture; a source that shows nothing turns black.
  // Sources where nothing was drawn since the last time are given until `patience` to do so: a video whose pictures
  // come about when ours are taken would else be caught now before, now after its change, one picture twice and the
  // next never.
  void capture(const std::vector<PictureRequest>& due, std::chrono::steady_clock::time_point patience);
  // Null before the first capture.
  const std::vector<uint8_t>* find(const PictureRequest& request) const;

 private:
  PixelGrabber* grabber();

  const CaptureResolver& resolver_;
  std::unique_ptr<PixelGrabber> grabber_;
  std::chrono::steady_clock::time_point next_try_{};
  std::map<PictureRequest, FrameReader> readers_;
};

}  // namespace zuno
