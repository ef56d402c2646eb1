#pragma once

#include <string>

#include "cast/cast_engine.h"

namespace zuno {

// One destination, ready to be sent to.
struct StreamStart {
  std::string id;     // the pipeline is called "stream:" and this
  PipelineKind kind = PipelineKind::Stream;
  std::string label;  // for the operator
  std::string url;    // rtmp://, rtmps:// or srt:// with its options
  std::string key;
  VideoEncodeSettings video;
  bool filler = false;           // keep to the bit rate when the pictures need less
  std::shared_ptr<void> source;  // kept for as long as the stream runs
};

// Starts sending; the connection is made, and made again, by the stream itself. A running stream of that name ends.
Result<> start_stream_pipeline(CastEngine& cast, uint32_t fps, AudioCaptureMode mode, StreamStart start);

}  // namespace zuno
