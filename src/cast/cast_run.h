#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/guarded.h"
#include "capture/frame_reader.h"
#include "cast/audio_source.h"
#include "cast/pipeline_registry.h"

namespace zuno {

std::string_view audio_mode_name(AudioCaptureMode mode);

// What the engine's two threads report about themselves.
struct EngineStatus {
  std::string audio_mode;
  float audio_db = -90;
  float fps = 0;  // ticks really worked off
  std::string encoder;
  std::vector<std::string> encoders;
  bool all_hardware = false;
};

// Tells what shows a source now; called by the video thread at every tick, so it must answer quickly.
using CaptureResolver = std::function<CaptureTarget(const std::string& source)>;

using VideoEncoderFactory = std::function<Result<std::unique_ptr<VideoEncoder>>(const VideoEncoderSettings&)>;

// What a run of the engine works with.
struct EngineParts {
  std::shared_ptr<PipelineRegistry> registry;
  CaptureResolver resolver;
  AudioSourceFactory audio_source;
  VideoEncoderFactory video_encoder;  // for H.264 and HEVC
};

// One run of the cast engine: the clock, and the threads that make all outgoing pictures ("zuno-cast-video") and
// sound ("zuno-cast-audio"). Every pipeline holds the run it was started with; when the last one lets go, the threads
// end. The one who lets go waits for them, so the two threads themselves never hold a run.
class CastRun {
 public:
  using Clock = std::chrono::steady_clock;

  static Result<std::shared_ptr<CastRun>> start(EngineParts parts, uint32_t fps, AudioCaptureMode mode);
  ~CastRun();
  CastRun(const CastRun&) = delete;
  CastRun& operator=(const CastRun&) = delete;

  const EngineParts parts;
  const uint32_t fps;
  const AudioCaptureMode mode;
  const Clock::time_point started = Clock::now();  // time 0 of all pictures and sound
  int64_t now() const { return (Clock::now() - started) / std::chrono::nanoseconds(100); }

  std::atomic<bool> stop{false};
  // All encoders begin anew with their next picture. Pipelines' threads hold it, and never the run.
  const std::shared_ptr<std::atomic<bool>> key_requested = std::make_shared<std::atomic<bool>>(false);
  Guarded<EngineStatus> status;

 private:
  CastRun(EngineParts parts, uint32_t fps, AudioCaptureMode mode)
      : parts(std::move(parts)), fps(fps), mode(mode) {}

  std::thread video_, audio_;
};

void run_video_thread(CastRun& run);
void run_audio_thread(CastRun& run);

}  // namespace zuno
