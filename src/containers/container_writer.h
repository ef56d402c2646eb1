#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "containers/pipeline_message.h"

namespace zuno {

enum class Container : uint8_t { Mp4, Mov, Ts, Avi, Mkv, MovProRes };

enum class ProResProfile : uint8_t { None, Proxy, Lt, Standard, Hq };

struct ContainerSettings {
  Container container = Container::Mp4;
  uint32_t width = 0, height = 0, fps = 30;
  uint32_t video_kbps = 0, audio_kbps = 160;
  bool hevc = false;
  ProResProfile prores = ProResProfile::None;  // for MovProRes
  bool sound = true;
  bool multitrack = false;  // MP4 and MOV: a track each for the microphones and the program sound
  // MP4 and MOV: the film begins then. The pictures from the key frame on are only there to decode what follows.
  std::optional<int64_t> shown_from;
};

// Puts bytes at a place of the file. Headers are written again at the end, so places repeat. Without bytes it asks that
// everything before is on the disk before anything that follows, whatever order the system would choose.
using WriteAt = std::function<Result<>(uint64_t offset, std::vector<uint8_t> bytes)>;

// One file of a recording. The first key frame with parameter sets is time 0 of the file: pictures before it and
// sound older than it are dropped, and so is silently every kind of message that the container does not store. What
// is written so far can be played at any moment, so that a crash costs a second and not the show.
class ContainerWriter {
 public:
  virtual ~ContainerWriter() = default;
  virtual Result<> write(const PipelineMessage& message) = 0;
  // Writes the index and the final headers. Nothing is written when no picture ever came.
  virtual Result<> finish() = 0;
};

// Lower case, without a dot.
std::string_view container_extension(Container container);

Result<std::unique_ptr<ContainerWriter>> make_container_writer(const ContainerSettings& settings, WriteAt write);

}  // namespace zuno
