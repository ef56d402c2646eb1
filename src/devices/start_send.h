#pragma once

#include "cast/cast_engine.h"
#include "devices/frame_output.h"

namespace zuno {

// What is to be sent uncompressed, and under which name.
struct SendOrder {
  std::string pipeline;  // it's found and stopped by this name; a send that has it already ends first
  PipelineKind kind = PipelineKind::NdiSend;
  std::string label;   // for the operator
  std::string thread;  // the name of its thread
  PictureRequest picture;
  std::shared_ptr<void> source;  // the answer of prepare_capture_source
  bool with_sound = true;
  // What the engine begins with when nothing runs yet.
  uint32_t fps = 30;
  AudioCaptureMode sound = AudioCaptureMode::App;
};

// Starts a pipeline that sends all that comes to the output, and opens it again whenever it's lost. Fails when it can't be
// opened; one that takes longer than a moment for that goes on without anybody waiting. For the same threads as
// start_pipeline.
Result<> start_send(CastEngine& engine, SendOrder order, OpenFrameOutput open);

}  // namespace zuno
