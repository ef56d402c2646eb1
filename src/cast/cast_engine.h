#pragma once

#include <mutex>

#include "cast/engine_run.h"

namespace zuno {

struct CastStatus {
  bool running = false;
  EngineStatus engine;
  std::vector<NamedStatus> outputs;  // sorted by id
};

// The one cast engine of the process: it makes pictures and sound for all recordings, streams and sends, which run
// side by side as named pipelines. Any thread may use it, except the pipelines' own threads for starting and
// stopping, which waits for those.
class CastEngine {
 public:
  ~CastEngine() { stop_all(); }

  // During set-up, before the first start.
  void set_capture_resolver(CaptureResolver resolver) { parts_.resolver = std::move(resolver); }
  void set_audio_source(AudioSourceFactory factory) { parts_.audio_source = std::move(factory); }

  // The run that a new pipeline belongs to. One that is running keeps its frame rate (10 to 60) and its sound.
  Result<std::shared_ptr<EngineRun>> start(uint32_t fps, AudioCaptureMode mode);

  // Registers a pipeline and asks for a key frame, so that its first packets can be used. A pipeline that has the
  // name already is ended first.
  void add_pipeline(const std::string& name, PipelineEntry entry);
  // Waits until their threads have ended. Unknown names are ignored.
  void stop_pipelines(const std::vector<std::string>& names);
  void stop_all() { stop_pipelines(parts_.registry->names()); }

  // Registered, also when it has ended by itself.
  bool is_pipeline_running(const std::string& name);
  // Registered and still at work.
  bool is_pipeline_alive(const std::string& name);
  CastStatus status();

 private:
  std::shared_ptr<EngineRun> current_run();

  EngineParts parts_{std::make_shared<PipelineRegistry>(), {}, {}};
  std::mutex start_lock_;
  std::weak_ptr<EngineRun> run_;
};

}  // namespace zuno
