#include "replay/replay_buffer.h"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>

#include "base/log.h"
#include "base/text.h"
#include "cast/capture_sources.h"
#include "cast/cast_engine.h"
#include "cast/recording_plan.h"
#include "replay/replay_angles.h"
#include "replay/replay_ring.h"
#include "replay/replay_state.h"
#include "state/app.h"

namespace zuno {

namespace {

constexpr const char* pipeline = "replay";
std::mutex starting_or_stopping;

// With that lock held: the line that the console shows of the buffer, which tells its length.
struct StatusLine {
  SharedStatus status;
  std::string picture;

  void show(std::chrono::seconds window) const {
    status->lock()->name = fmt::format("Replay buffer ({}, {} s)", picture, window.count());
  }
} status_line;

std::chrono::seconds window_of(const AppSettings& settings) {
  return std::chrono::seconds(std::clamp(settings.replay_secs, 10u, 600u));
}
int64_t in_replay_time(std::chrono::seconds window) { return window.count() * 10'000'000; }

// Like the first recorder's, so that both can share one encoder. Pages play only H.264.
VideoEncodeSettings picture_of(const CastConfig& config) {
  const EncodeQuality quality = config.recorders.empty() ? EncodeQuality() : config.recorders.front().quality;
  VideoEncodeSettings video = encoder_profile_from_quality("pgm:0", quality);
  video.hevc = false;
  return video;
}

// Those of a run before.
void remove_old_clips() {
  static bool done = false;  // starts take turns
  if (std::exchange(done, true)) return;
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator(replay_folder(), ignored)) {
    if (entry.path().filename().string().starts_with("event_")) std::filesystem::remove(entry.path(), ignored);
  }
}

Result<> start(App& app) {
  const AppSettings settings = app.shared->settings.copy();
  const std::chrono::seconds window = window_of(settings);
  remove_old_clips();

  PipelineOrder order;
  order.name = pipeline;
  order.kind = PipelineKind::Replay;
  order.thread = "zuno-replay";
  VideoEncodeSettings video = picture_of(settings.cast);
  video.source = keep_to_screen(app, video.source);
  order.source = TRY(prepare_capture_source(app, video.source, video.width, video.height, Beginning::AtOnce));
  order.picture = video;
  order.fps = settings.cast.fps;
  order.sound = audio_mode(settings.cast);
  order.before_master = true;
  TRY(start_pipeline(*app.cast, std::move(order), [&](PipelineParts parts) -> Result<std::function<void()>> {
    status_line = {parts.status, format_video_label(parts.video)};
    status_line.show(window);
    auto ring = std::make_shared<ReplayRing>(in_replay_time(window), parts.video, parts.sound != AudioCaptureMode::Off, parts.started);
    return [parts = std::move(parts), ring] { run_replay_ring_thread(parts, ring); };
  }));
  keep_replay_angles(app, settings.replay_inputs, window);
  log_info(replay_target, "{}", trf("Replay buffer started ({} s)", "Bắt đầu bộ đệm replay ({} giây)", window.count()));
  return {};
}

void stop(App& app) {
  app.cast->stop_pipelines({pipeline});
  keep_replay_angles(app, {}, {});
  replay_state().lock()->mark_in.reset();
}

}  // namespace

Result<> start_stop_replay(App& app, bool on) {
  Result<> done;
  {
    std::lock_guard one_at_a_time(starting_or_stopping);
    if (on && app.exiting) return fail("not ready");
    if (on && !app.cast->is_pipeline_alive(pipeline)) done = start(app);
    if (!on && app.cast->is_pipeline_running(pipeline)) stop(app);
  }
  emit_replay_state(app);
  return done;
}

bool is_replay_running(App& app) { return app.cast->is_pipeline_alive(pipeline); }

void follow_replay_settings(App& app) {
  std::lock_guard one_at_a_time(starting_or_stopping);
  if (!is_replay_running(app)) return;
  const AppSettings settings = app.shared->settings.copy();
  const std::chrono::seconds window = window_of(settings);
  if (const ReplayRingPtr ring = find_replay_ring()) ring->set_window(in_replay_time(window));
  status_line.show(window);
  keep_replay_angles(app, settings.replay_inputs, window);
}

uint64_t replay_memory(App& app) {
  const AppSettings settings = app.shared->settings.copy();
  const VideoEncodeSettings video = clamp_video_settings(picture_of(settings.cast), settings.cast.fps);
  return uint64_t{video.video_kbps + video.audio_kbps} * 125 * static_cast<uint64_t>(window_of(settings).count());
}

}  // namespace zuno
