#include "cast/recording_control.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <mutex>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "cast/capture_sources.h"
#include "cast/cast_engine.h"
#include "cast/cast_state.h"
#include "cast/recording_plan.h"
#include "state/app.h"

namespace zuno {

namespace {

constexpr std::string_view log_target = "zuno::cast_ui";

// One start or stop at a time: two starts at once would write the same recording twice.
std::mutex starting_or_stopping;

std::atomic<bool> began_with_stream{false};

std::string pipeline_name(size_t number) { return fmt::format("record:{}", number); }

Result<> start_recorder(App& app, const CastConfig& config, size_t number) {
  RecordingSpec spec = build_recording_plan(app, number, config.recorders[number - 1]);
  PipelineEntry entry;
  entry.source = TRY(prepare_capture_source(app, spec.video.source, spec.video.width, spec.video.height));
  entry.engine = TRY(app.cast->start(config.fps, audio_mode(config)));
  bool sound = entry.engine->mode != AudioCaptureMode::Off;
  VideoEncodeSettings video = clamp_video_settings(spec.video, entry.engine->fps);

  ContainerSettings& container = spec.target.container;
  container.width = video.width;
  container.height = video.height;
  container.fps = video.fps;
  container.video_kbps = video.video_kbps;
  container.audio_kbps = video.audio_kbps;
  container.hevc = video.hevc;
  container.prores = video.prores;
  container.sound = sound;
  container.multitrack = spec.multitrack && sound && container.container != Container::Ts;

  auto writer = TRY(RecordingWriter::open(spec.target, 1));
  std::string path = writer->files().paths().front();
  {
    auto status = entry.status->lock();
    status->name = fmt::format("{} ({})", spec.label, format_video_label(video));
    status->path = path;
  }
  entry.encode = video;
  entry.multitrack = container.multitrack;
  auto [sender, receiver] = make_channel<PipelineMessage>(recording_queue);
  entry.packets = std::move(sender);
  auto job = std::make_shared<RecordingJob>(
      RecordingJob{std::move(receiver), std::move(writer), spec.target, spec.split, entry.stop, entry.status});
  entry.thread = TRY(start_thread("zuno-rec", [job] { run_recording_thread(std::move(*job)); }));
  app.cast->add_pipeline(pipeline_name(number), std::move(entry));
  log_message(LogLevel::Info, log_target, trf("Recording {} started: {}", "Bộ ghi {} bắt đầu: {}", number, path));
  return {};
}

Result<> start_recorders(App& app) {
  CastConfig config = app.shared->settings.lock()->cast;
  for (size_t number = 1; number <= config.recorders.size(); ++number) {
    if (!config.recorders[number - 1].enabled || app.cast->is_pipeline_alive(pipeline_name(number))) continue;
    TRY(start_recorder(app, config, number));
  }
  return {};
}

void stop_recorders(App& app) {
  const std::vector<std::string> names{pipeline_name(1), pipeline_name(2)};
  if (std::ranges::none_of(names, [&](const std::string& name) { return app.cast->is_pipeline_running(name); })) return;
  app.cast->stop_pipelines(names);
  log_message(LogLevel::Info, log_target, tr("Recording stopped", "Đã dừng ghi hình"));
}

}  // namespace

Result<Json> run_cast_record(App& app, bool on) {
  {
    std::lock_guard one_at_a_time(starting_or_stopping);
    if (app.exiting) return fail("not ready");
    if (on) {
      // What started before a failure goes on; the operator reads why the other did not.
      if (auto started = start_recorders(app); !started) return fail(started.error().full());
    } else {
      began_with_stream = false;
      stop_recorders(app);
    }
  }
  return build_cast_state(app);
}

void start_recording_with_stream(App& app) {
  std::lock_guard one_at_a_time(starting_or_stopping);
  if (app.exiting || app.cast->is_pipeline_alive(pipeline_name(1)) || app.cast->is_pipeline_alive(pipeline_name(2))) return;
  auto started = start_recorders(app);
  if (started) {
    began_with_stream = true;
  } else {
    log_message(LogLevel::Warn, log_target,
                trf("Auto recording did not start: {}", "Không tự bắt đầu ghi hình được: {}", started.error().full()));
  }
}

void stop_recording_with_stream(App& app) {
  std::lock_guard one_at_a_time(starting_or_stopping);
  if (began_with_stream.exchange(false)) stop_recorders(app);
}

bool is_recording_with_stream() { return began_with_stream; }

}  // namespace zuno
