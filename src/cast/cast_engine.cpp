#include "cast/cast_engine.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"

namespace zuno {

namespace {

// How much later than its picture the sound comes out of its encoder.
constexpr std::chrono::milliseconds sound_delay{140};
// On a busy machine the encoders for editing formats have a second of pictures in work.
constexpr std::chrono::milliseconds longest_picture_delay{1000};

// Waits for a thread that outlasts its time, where it keeps nobody. All that it may still use lives until then; the
// engine, which it never uses, does not: it would hold its frame rate and sound for whoever starts next.
void leave_behind(PipelineEntry entry) {
  const std::string name = entry.status->copy().name;
  log_message(LogLevel::Warn, "zuno_cast::cast",
              trf("\"{}\" has not ended in time; nobody waits for it", "\"{}\" chưa kết thúc kịp; không chờ nữa", name));
  entry.engine.reset();
  auto kept = std::make_shared<PipelineEntry>(std::move(entry));
  if (!start_detached("zuno-late-end", [kept] { kept->thread.join(); })) kept->thread.join();
}

// Where uncompressed pictures go, the end of the program tells just as well: a library that hangs must not hold it up.
constexpr std::chrono::milliseconds last_send_limit{200};

// Ends pipelines that nobody can find any more. Their queues close, their threads work off what is queued, side by
// side: each destination of a stream may take a moment for its goodbye.
void end(std::vector<PipelineEntry> entries, bool program_ends = false) {
  const auto start = std::chrono::steady_clock::now();
  for (PipelineEntry& entry : entries) {
    *entry.stop = true;
    entry.packets.close();
    entry.raw_frames.close();
    if (program_ends && !entry.encode && entry.end_limit) entry.end_limit = std::min(*entry.end_limit, last_send_limit);
  }
  for (PipelineEntry& entry : entries) {
    if (entry.end_limit && entry.ended.receive_until(start + *entry.end_limit).state == ReceiveState::TimedOut) {
      leave_behind(std::move(entry));
    } else {
      entry.thread.join();
    }
  }
}

// Until what was shown and heard before their end has come out of the encoders.
void wait_for_the_last(const std::vector<SharedStatus>& pipelines) {
  const auto start = std::chrono::steady_clock::now();
  std::this_thread::sleep_for(sound_delay);
  const auto is_complete = [](const SharedStatus& status) {
    auto held = status->lock();
    return held->pictures_complete || held->ended();
  };
  while (!std::ranges::all_of(pipelines, is_complete) &&
         std::chrono::steady_clock::now() - start < longest_picture_delay) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
}

void stop(PipelineRegistry& registry, std::shared_ptr<CastRun> run, const std::vector<std::string>& names,
          bool program_ends = false) {
  std::vector<SharedStatus> encoded;
  for (const std::string& name : names) {
    SharedStatus status = registry.status_of(name);
    const auto is_encoded = [](const PipelineStatus& pipeline) { return !pipeline.ended() && !pipeline.pictures_complete; };
    if (status && is_encoded(*status->lock())) encoded.push_back(std::move(status));
  }
  if (run && !encoded.empty()) {
    const int64_t end = run->now();
    run.reset();
    for (const SharedStatus& status : encoded) status->lock()->end = end;
    wait_for_the_last(encoded);
  }
  std::vector<PipelineEntry> ended;
  for (const std::string& name : names) {
    if (auto entry = registry.take(name)) ended.push_back(std::move(*entry));
  }
  run.reset();
  end(std::move(ended), program_ends);
}

}  // namespace

Result<std::shared_ptr<CastRun>> CastEngine::start(uint32_t fps, AudioCaptureMode mode) {
  std::lock_guard held(start_lock_);
  if (std::shared_ptr<CastRun> running = run_.lock()) return running;
  std::shared_ptr<CastRun> run = TRY(CastRun::start(parts_, std::clamp(fps, 10u, 60u), mode));
  run_ = run;
  return run;
}

void CastEngine::add_pipeline(const std::string& name, PipelineEntry entry) {
  std::shared_ptr<CastRun> run = entry.engine;
  std::vector<PipelineEntry> previous;
  if (auto entry_before = parts_.registry->put(name, std::move(entry))) previous.push_back(std::move(*entry_before));
  end(std::move(previous));
  *run->key_requested = true;
}

void CastEngine::stop_pipelines(const std::vector<std::string>& names) {
  std::shared_lock stopping(stopping_);
  stop(*parts_.registry, current_run(), names);
}

void CastEngine::stop_all() {
  {
    std::shared_lock stopping(stopping_);
    stop(*parts_.registry, current_run(), parts_.registry->names(), true);
  }
  std::lock_guard nobody_stops(stopping_);
}

bool CastEngine::is_recording_or_streaming() {
  return std::ranges::any_of(parts_.registry->statuses(), [](const NamedStatus& output) {
    const PipelineKind kind = output.status.kind;
    return (kind == PipelineKind::Recording || kind == PipelineKind::Stream) && !output.status.ended();
  });
}

Result<> CastEngine::try_encoding(const VideoEncodeSettings& settings) {
  if (settings.device != EncoderDevice::Gpu || settings.is_for_editing()) return {};
  const auto encoder = parts_.video_encoder(encoder_settings(settings));
  if (encoder) return {};
  return fail(tr("The graphics card cannot encode this - set Encoder to Automatic",
                 "Card đồ họa không mã hóa được - hãy đặt Bộ mã hóa thành Tự động"), encoder.error());
}

bool CastEngine::is_pipeline_running(const std::string& name) { return parts_.registry->status_of(name) != nullptr; }

bool CastEngine::is_pipeline_alive(const std::string& name) {
  SharedStatus status = parts_.registry->status_of(name);
  return status && !status->lock()->ended();
}

// Outlives the lock: letting go of the last hold waits for the engine's threads.
std::shared_ptr<CastRun> CastEngine::current_run() {
  std::lock_guard held(start_lock_);
  return run_.lock();
}

CastStatus CastEngine::status() {
  CastStatus status;
  if (std::shared_ptr<CastRun> run = current_run()) {
    status.running = true;
    status.fps = run->fps;
    status.sound = run->mode;
    status.engine = run->status.copy();
  }
  status.outputs = parts_.registry->statuses();
  return status;
}

}  // namespace zuno
