#include "cast/cast_engine.h"

#include <algorithm>

namespace zuno {

namespace {

// How much later than its picture the sound comes out of its encoder.
constexpr std::chrono::milliseconds sound_delay{140};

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

void CastEngine::stop_pipelines(const std::vector<std::string>& names) {
  bool waits_for_sound = false;
  for (const std::string& name : names) {
    SharedStatus status = parts_.registry->status_of(name);
    if (!status) continue;
    auto held = status->lock();
    held->pictures_ended = true;
    waits_for_sound |= !held->ended();
  }
  if (waits_for_sound) std::this_thread::sleep_for(sound_delay);
  for (const std::string& name : names) {
    if (auto entry = parts_.registry->take(name)) end(std::move(*entry));
  }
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
