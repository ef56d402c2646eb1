#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <vector>

#include "base/geometry.h"
#include "base/result.h"

struct AVFrame;

namespace zuno {

// Decodes a video file of any container: progressive NV12 pictures with square pixels and the colours of BT.709, upright
// however the camera was held, and 48 kHz stereo sound. Times count from the beginning of the file. One thread at a time.
class VideoReader {
 public:
  struct Options {
    std::optional<Size> box;  // a larger picture is shrunk into it; none keeps the size
    bool borders = false;     // every picture fills the box, with black where it has another shape
    bool sound = false;
    int sound_block = 1024;  // samples
    enum Pictures { Needed, IfAny, None } pictures = Needed;  // the size is 0 without them
  };
  static Result<VideoReader> open(const std::filesystem::path& path, const Options& options);

  VideoReader(VideoReader&&) noexcept;
  VideoReader& operator=(VideoReader&&) noexcept;
  ~VideoReader();

  struct Item {
    AVFrame* frame;  // until the next call
    bool sound;
    double seconds;
  };
  // Pictures and sound about in the order of their times; none at the end of the file.
  Result<std::optional<Item>> next();

  Size size() const;  // of the pictures
  double frame_rate() const;
  double duration() const;  // seconds, 0 when unknown
  bool has_sound() const;

 private:
  struct State;
  explicit VideoReader(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

// A picture of the reader without the gaps between its rows.
void copy_nv12(const AVFrame& picture, std::vector<uint8_t>& into);

// Native size and frame rate.
Result<VideoReader> open_clip_reader(const std::filesystem::path& path);

// What a file really holds, found by decoding all of it.
struct VideoFacts {
  double seconds = 0;
  uint32_t width = 0, height = 0;
  uint64_t frames = 0;
  bool has_audio = false;
};
Result<VideoFacts> open_nv12_source_reader(const std::filesystem::path& path);

}  // namespace zuno
