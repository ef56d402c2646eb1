/*
 * Starts, ends and adapts the pipeline that keeps the last seconds of Program in memory, and the
 * angles beside it. One mutex makes starts, stops and changes of settings take turns, and also
 * guards the status line and the remembered screen size. A start derives the picture from the
 * first recorder's quality and the screen's shape, orders the pipeline, then begins the angles
 * with the same window. A change of settings adjusts the ring, the status line and the angles in
 * place, unless the screen has taken another shape: then the buffer is started anew.
 */
#include "replay/replay_buffer.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <mutex>
#include <optional>

#include "base/log.h"
#include "base/text.h"
#include "cast/capture_sources.h"
#include "cast/cast_engine.h"
#include "cast/recording_plan.h"
#include "output/channels.h"
#include "output/geometry.h"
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
// The same: when the buffer began.
std::optional<Size> screen_size;

// Holds whatever the settings say to 10 to 600 seconds: 5 gives 10, 900 gives 600.
std::chrono::seconds window_of(const AppSettings& settings) {
  return std::chrono::seconds(std::clamp(settings.replay_secs, 10u, 600u));
}
// Ten million units to the second, so 60 s are 600'000'000.
int64_t in_replay_time(std::chrono::seconds window) { return window.count() * 10'000'000; }

// Like the first recorder's, so that both can share one encoder. Pages play only H.264.
VideoEncodeSettings picture_of(const CastConfig& config) {
  const EncodeQuality quality = config.recorders.empty() ? EncodeQuality() : config.recorders.front().quality;
  VideoEncodeSettings video = encoder_profile_from_quality("pgm:0", quality);
  video.hevc = false;
  return video;
}

// Compares the ratios with one percent of tolerance, so that rounded sizes still match: 1920x1080
// and 1366x768 differ by 0.05 percent and count as the same, 1920x1200 is 11 percent off.
bool is_same_shape(Size a, Size b) { return std::abs(double(a.w) * b.h / (double(a.h) * b.w) - 1) < 0.01; }

// As many points, in the shape of the screen: a replay shall fill it as the show did. What is as wide as the recorder's
// picture stays like that, also because both then share an encoder.
Size in_shape_of(Size screen, Size picture) {
  if (is_same_shape(screen, picture)) return picture;
  const double shape = double(screen.w) / screen.h;
  // No more points than the screen itself has. A 1280x720 picture for a 1920x1200 screen has
  // 921600 points in the shape 1.6, which gives 1214x758 after rounding to even lengths.
  const double points = std::min(double(picture.w) * picture.h, double(screen.w) * screen.h);
  const auto even = [](double length) { return static_cast<int32_t>(std::lround(length / 2)) * 2; };
  return {even(std::sqrt(points * shape)), even(std::sqrt(points / shape))};
}

// None while the screen's monitor is away.
std::optional<Size> first_screen(App& app) {
  const ChannelPtr screen = get_channel(app, 0);
  // A screen for which no monitor is named counts as present.
  if (!screen || (!get_output_settings(*screen).monitor.empty() && !get_output_monitor_rect(*screen))) return {};
  return compute_output_size(*screen);
}

// Those of a run before.
void remove_old_clips() {
  static bool done = false;  // starts take turns
  // Only the first start of a run clears the folder. Events outlive the buffer, so a later start
  // must leave their clips alone.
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
  // Remembered even when there is none: follow_replay_settings compares shapes only if both sizes
  // are known. Without a screen the recorder's size stays.
  screen_size = first_screen(app);
  if (screen_size) {
    const Size size = in_shape_of(*screen_size, {static_cast<int32_t>(video.width), static_cast<int32_t>(video.height)});
    video.width = static_cast<uint32_t>(size.w);
    video.height = static_cast<uint32_t>(size.h);
  }
  video.source = keep_to_screen(app, video.source);
  order.source = TRY(prepare_capture_source(app, video.source, video.width, video.height, Beginning::AtOnce));
  order.picture = video;
  order.fps = settings.cast.fps;
  order.sound = audio_mode(settings.cast);
  order.before_master = true;
  // Fills the status line and makes the ring, then hands back the thread's body, which shares the
  // ring's ownership. The callback refers to locals of this function, so it must not be kept
  // beyond the call.
  TRY(start_pipeline(*app.cast, std::move(order), [&](PipelineParts parts) -> Result<std::function<void()>> {
    status_line = {parts.status, format_video_label(parts.video)};
    status_line.show(window);
    auto ring = std::make_shared<ReplayRing>(in_replay_time(window), parts.video, parts.sound != AudioCaptureMode::Off, parts.started);
    return [parts = std::move(parts), ring] { run_replay_ring_thread(parts, ring); };
  }));
  // Comes after the TRY above, so a buffer that could not start begins no angles.
  keep_replay_angles(app, settings.replay_inputs, window);
  log_info(replay_target, "{}", trf("Replay buffer started ({} s)", "Bắt đầu bộ đệm replay ({} giây)", window.count()));
  return {};
}

void stop(App& app) {
  app.cast->stop_pipelines({pipeline});
  // An empty choice stops every angle.
  keep_replay_angles(app, {}, {});
  replay_state().lock()->mark_in.reset();
}

}  // namespace

Result<> start_stop_replay(App& app, bool on) {
  Result<> done;
  {
    std::lock_guard one_at_a_time(starting_or_stopping);
    // Asked with the lock held, so a start that waited for its turn while the program began to
    // exit is turned away.
    if (on && app.exiting) return fail("not ready");
    // Starting a buffer that is already alive does nothing and succeeds.
    if (on && !app.cast->is_pipeline_alive(pipeline)) done = start(app);
    if (!on && app.cast->is_pipeline_running(pipeline)) stop(app);
  }
  // After the lock is released, and after a failed start as well, so that the console shows what
  // really runs.
  emit_replay_state(app);
  return done;
}

bool is_replay_running(App& app) { return app.cast->is_pipeline_alive(pipeline); }

void follow_replay_settings(App& app) {
  std::lock_guard one_at_a_time(starting_or_stopping);
  if (!is_replay_running(app)) return;
  // What was kept until now would not fill the screen any more.
  if (const auto screen = first_screen(app); screen && screen_size && !is_same_shape(*screen, *screen_size)) {
    // An in mark belongs to the pictures that are given up here.
    replay_state().lock()->mark_in.reset();
    if (const auto started = start(app); !started) log_warn(replay_target, "Replay: {}", started.error().full());
    return;
  }
  const AppSettings settings = app.shared->settings.copy();
  const std::chrono::seconds window = window_of(settings);
  if (const ReplayRingPtr ring = find_replay_ring()) ring->set_window(in_replay_time(window));
  status_line.show(window);
  keep_replay_angles(app, settings.replay_inputs, window);
}

uint64_t replay_memory(App& app) {
  const AppSettings settings = app.shared->settings.copy();
  const VideoEncodeSettings video = clamp_video_settings(picture_of(settings.cast), settings.cast.fps);
  // One kbit/s is 125 bytes a second: 8000 for the picture and 192 for the sound over 60 s make
  // 61,440,000 bytes.
  return uint64_t{video.video_kbps + video.audio_kbps} * 125 * static_cast<uint64_t>(window_of(settings).count());
}

}  // namespace zuno
