#include "cast/cast_engine.h"

#include <algorithm>

namespace zuno {

namespace {

// How much later than its picture the sound comes out of its encoder.
constexpr std::chrono::milliseconds sound_delay{140};

// Ends pipelines that nobody can find any more. Their queues close, their threads work off what is queued, side by
// side: each destination of a stream may take a moment for its goodbye.
void end(std::vector<PipelineEntry> entries) {
  for (PipelineEntry& entry : entries) {
    *entry.stop = true;
    entry.packets.close();
    entry.raw_frames.close();
  }
  for (PipelineEntry& entry : entries) {
    if (entry.thread.joinable()) entry.thread.join();
  }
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
  std::vector<PipelineEntry> previous;
  if (auto entry_before = parts_.registry->put(name, std::move(entry))) previous.push_back(std::move(*entry_before));
  end(std::move(previous));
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
  std::vector<PipelineEntry> ended;
  for (const std::string& name : names) {
    if (auto entry = parts_.registry->take(name)) ended.push_back(std::move(*entry));
  }
  end(std::move(ended));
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
