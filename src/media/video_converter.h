#pragma once

#include <functional>
#include <string>

#include "media/conversion_queue.h"

namespace zuno {

struct ConverterEvents {
  std::function<bool()> casting;                              // a recording or a stream runs: proxies wait
  std::function<void(const std::string& path)> state_changed;  // worth showing to the operator; at most every 3 s
  // A video that could not play now can, or never will.
  std::function<void(const std::string& path, bool can_play)> ended;
};

// The body of the one thread that makes playable copies; ends when the queue is closed. A copy appears under its
// name only when it is whole; what a failed or interrupted job has written is deleted.
void convert_videos(ConversionQueue& queue, const ConverterEvents& events);

}  // namespace zuno
