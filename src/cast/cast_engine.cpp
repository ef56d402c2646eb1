#include "cast/cast_engine.h"

#include <algorithm>

namespace zuno {

namespace {

// Ends a pipeline that nobody can find any more. Its queues close, its thread works off what is queued.
void end(PipelineEntry entry) {
  *entry.stop = true;
  entry.packets.close();
  entry.raw_frames.close();
  if (entry.thread.joinable()) entry.thread.join();
}

}  // namespace

Result<std::shared_ptr<EngineRun>> CastEngine::start(uint32_t fps, AudioCaptureMode mode) {
  std::lock_guard held(start_lock_);
  if (std::shared_ptr<EngineRun> running = run_.lock()) return running;
  std::shared_ptr<EngineRun> run = TRY(EngineRun::start(parts_, std::clamp(fps, 10u, 60u), mode));
  run_ = run;
  return run;
}

void CastEngine::add_pipeline(const std::string& name, PipelineEntry entry) {
  std::shared_ptr<EngineRun> run = entry.engine;
  if (auto previous = parts_.registry->put(name, std::move(entry))) end(std::move(*previous));
  if (run) run->key_requested = true;
}

void CastEngine::stop_pipeline(const std::string& name) {
  if (auto entry = parts_.registry->take(name)) end(std::move(*entry));
}

void CastEngine::stop_all() {
  for (const std::string& name : parts_.registry->names()) stop_pipeline(name);
}

bool CastEngine::is_pipeline_running(const std::string& name) { return parts_.registry->status_of(name) != nullptr; }

bool CastEngine::is_pipeline_alive(const std::string& name) {
  SharedStatus status = parts_.registry->status_of(name);
  return status && !status->lock()->ended();
}

CastStatus CastEngine::status() {
  CastStatus status;
  std::shared_ptr<EngineRun> run;  // outlives the lock: letting go of the last hold waits for the engine's threads
  {
    std::lock_guard held(start_lock_);
    run = run_.lock();
  }
  if (run) {
    status.running = true;
    status.engine = run->status.copy();
  }
  status.outputs = parts_.registry->statuses();
  return status;
}

}  // namespace zuno
