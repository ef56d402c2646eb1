#pragma once

#include <mutex>
#include <shared_mutex>

#include "cast/cast_run.h"
#include "cast/start_pipeline.h"

namespace zuno {

struct CastStatus {
  bool running = false;
  // What its pipelines share for as long as any of them runs.
  uint32_t fps = 0;
  AudioCaptureMode sound = AudioCaptureMode::Off;
  EngineStatus engine;
  std::vector<NamedStatus> outputs;  // sorted by id
};

// Makes pictures and sound for all recordings, streams and sends, which run side by side as named pipelines;
// start_pipeline starts them. Any thread may use it, except the pipelines' own threads for starting and stopping, which
// waits for those.
class CastEngine {
 public:
  ~CastEngine() { stop_all(); }

  // During set-up, before the first start.
  void set_capture_resolver(CaptureResolver resolver) { parts_.resolver = std::move(resolver); }
  void set_audio_source(AudioSourceFactory factory) { parts_.audio_source = std::move(factory); }
  void set_video_encoder(VideoEncoderFactory factory) { parts_.video_encoder = std::move(factory); }

  // Waits until their threads have ended, but for none longer than its order allows. Unknown names are ignored.
  void stop_pipelines(const std::vector<std::string>& names);
  // Also waits for those that others are stopping.
  void stop_all();

  // Null when there is none of that name. Who keeps it can read there how the pipeline ended, also after a stop.
  SharedStatus status_of(const std::string& name) { return parts_.registry->status_of(name); }
  // Registered, also when it has ended by itself.
  bool is_pipeline_running(const std::string& name);
  // Registered and still at work.
  bool is_pipeline_alive(const std::string& name);
  // Something is at work that began with a press of REC or STREAM; sends, which may run all day, don't count.
  bool is_recording_or_streaming();
  // Why this machine cannot encode so, when only its graphics card may do that; anything else it can.
  Result<> try_encoding(const VideoEncodeSettings& settings);
  CastStatus status();

 private:
  friend Result<> start_pipeline(CastEngine& engine, PipelineOrder order, const MakePipelineWork& make_work);
  // The run that a new pipeline belongs to. One that is running keeps its frame rate (10 to 60) and its sound.
  Result<std::shared_ptr<CastRun>> start(uint32_t fps, AudioCaptureMode mode);
  // Registers a pipeline and asks for a key frame, so that its first packets can be used. A pipeline that has the
  // name already is ended.
  void add_pipeline(const std::string& name, PipelineEntry entry);
  std::shared_ptr<CastRun> current_run();

  EngineParts parts_{std::make_shared<PipelineRegistry>(), {}, {},
                     [](const VideoEncoderSettings& settings) { return open_video_encoder(settings); }};
  std::shared_mutex stopping_;  // shared by all who stop pipelines, for as long as they do
  std::mutex start_lock_;
  std::weak_ptr<CastRun> run_;
};

}  // namespace zuno
