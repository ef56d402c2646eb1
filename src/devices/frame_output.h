#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "cast/pipeline.h"

namespace zuno {

// Where uncompressed pictures and sound go: a source in the network, a card. Opened, used and closed by the one thread
// that sends to it (start_send.h), which may wait here as long as it must: nothing else does.
class FrameOutput {
 public:
  virtual ~FrameOutput() = default;

  // Every picture has the size of the format. An error means that the output is lost: it's closed, and opened again
  // after a while.
  virtual Result<> send_picture(const RawPicture& picture) = 0;
  virtual Result<> send_sound(const RawSound& sound) = 0;
  // False while nobody looks, where that can be told: no pictures are made for it then.
  virtual bool is_wanted() { return true; }
  // How many receive it; 0 where nobody can tell.
  virtual uint32_t connections() { return 0; }
  // Where it is found, for the operator; empty when there is nothing to tell.
  virtual std::string address() { return {}; }
};

struct FrameFormat {
  uint32_t width = 0, height = 0;  // even
  uint32_t fps = 0;                // at which pictures come
};

using OpenFrameOutput = std::function<Result<std::unique_ptr<FrameOutput>>(const FrameFormat& format)>;

}  // namespace zuno
