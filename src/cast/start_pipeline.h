#pragma once

#include <chrono>
#include <functional>
#include <variant>

#include "cast/audio_source.h"
#include "cast/pipeline.h"

namespace zuno {

class CastEngine;  // cast_engine.h

// What is to go out, and how.
struct PipelineOrder {
  std::string name;  // it is found and stopped by this; one of the same name that is at work ends first
  PipelineKind kind = PipelineKind::Recording;
  std::string label;             // for the operator
  std::string thread;            // the name of its thread
  std::shared_ptr<void> source;  // what must exist as long as it runs: the answer of prepare_capture_source
  // Encoded pictures with encoded sound; uncompressed ones with raw sound; or raw sound alone.
  std::variant<std::monostate, VideoEncodeSettings, PictureRequest> picture;
  bool multitrack = false;      // beside encoded pictures: microphones and program sound also as tracks of their own
  bool before_master = false;   // its sound is that which goes into the Master: it will be heard through the Master again
  size_t queue = stream_queue;  // packets that may wait for the thread; raw frames have a short queue of their own
  // What the engine begins with when nothing runs yet.
  uint32_t fps = 30;
  AudioCaptureMode sound = AudioCaptureMode::App;
  // How long a stop waits for the thread; none = until it has ended, as files need it. A thread that outlasts its time
  // keeps what it uses, and ends by itself.
  std::optional<std::chrono::milliseconds> end_limit = std::chrono::seconds(1);
};

// What the thread works with.
struct PipelineParts {
  Receiver<PipelineMessage> packets;     // with encoded pictures
  Receiver<RawFrameMessage> raw_frames;  // else
  VideoEncodeSettings video;             // as ordered, within the limits that all have
  PictureRequest raw_picture;            // the same
  // The engine's: one that ran already keeps what it has.
  uint32_t fps = 0;
  AudioCaptureMode sound = AudioCaptureMode::Off;
  std::chrono::steady_clock::time_point started;  // time 0 of all packets
  std::function<void()> request_key_frame;
  std::shared_ptr<std::atomic<bool>> stop;  // to be looked at every 200 ms
  SharedStatus status;                      // for what the operator should know; the thread's end is noted for it
};

// Opens what the pipeline writes or sends to, and answers the thread's work. When it fails, nothing is started.
using MakePipelineWork = std::function<Result<std::function<void()>>(PipelineParts parts)>;

// The one door for everything that goes out: recordings, streams, sends. Any thread but the user interface's and those
// of pipelines.
Result<> start_pipeline(CastEngine& engine, PipelineOrder order, const MakePipelineWork& make_work);

}  // namespace zuno
