/*
 * Starts and stops the recorders, by hand or along with a stream. Both ways take one mutex and
 * then share the same helpers, which turn each enabled recorder's settings into a pipeline order
 * for the engine. What is running is read from the engine's named pipelines; kept here are only
 * whether a stream began the recording and why a start was refused.
 */
#include "cast/recording_control.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <mutex>

#include "base/guarded.h"
#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "cast/capture_sources.h"
#include "cast/cast_engine.h"
#include "cast/cast_state.h"
#include "cast/input_recording.h"
#include "cast/recording_plan.h"
#include "cast/streaming_control.h"
#include "state/app.h"

namespace zuno {

namespace {

constexpr std::string_view log_target = "zuno::cast_ui";

// One start or stop at a time: two starts at once would write the same recording twice.
std::mutex starting_or_stopping;

// Set when a stream got at least one recorder going, cleared by a stop by hand or with the stream.
// Atomic because is_recording_with_stream reads it without the mutex.
std::atomic<bool> began_with_stream{false};

// Allocated and never freed, so that a thread still running while the program's statics are
// destroyed can use it.
Guarded<std::string>& refusal() {
  static auto& only = *new Guarded<std::string>;
  return only;
}

std::string pipeline_name(size_t number) { return fmt::format("record:{}", number); }

Result<> start_recorder(App& app, const CastConfig& config, size_t number) {
  RecordingSpec spec = build_recording_plan(app, number, config.recorders[number - 1]);
  ContainerSettings& container = spec.target.container;
  // Narrowed before the order is filled, since order.multitrack copies it: a Ts file gets no
  // separate tracks even if the settings ask for them.
  container.multitrack = spec.multitrack && container.container != Container::Ts;
  spec.video.source = keep_to_screen(app, spec.video.source);

  PipelineOrder order;
  order.name = pipeline_name(number);
  order.kind = PipelineKind::Recording;
  order.label = spec.label;
  order.thread = "zuno-rec";
  order.source = TRY(prepare_capture_source(app, spec.video.source, spec.video.width, spec.video.height));
  order.picture = spec.video;
  order.multitrack = container.multitrack;
  order.queue = recording_queue;
  order.fps = config.fps;
  order.sound = audio_mode(config);
  order.end_limit.reset();
  SharedStatus status;
  // The callback borrows `spec` and `status`, and must have run before start_pipeline reports
  // success, because `status` is read right after. The status is copied out before `parts` is
  // moved away.
  TRY(start_pipeline(*app.cast, std::move(order), [&](PipelineParts parts) {
    status = parts.status;
    return open_recording(spec.target, spec.split, std::move(parts));
  }));
  const std::string path = status->copy().path.value_or("");
  log_message(LogLevel::Info, log_target, trf("Recording {} started: {}", "Bộ ghi {} bắt đầu: {}", number, path));
  return {};
}

Result<> start_recorders(App& app) {
  forget_recording_refusal();
  // A copy, so that the settings are not locked during the starts: planned_name locks them again.
  CastConfig config = app.shared->settings.lock()->cast;
  for (size_t number = 1; number <= config.recorders.size(); ++number) {
    if (!config.recorders[number - 1].enabled || app.cast->is_pipeline_alive(pipeline_name(number))) continue;
    if (const auto started = start_recorder(app, config, number); !started) {
      *refusal().lock() = started.error().full();
      emit_cast_state(app);
      return started;
    }
  }
  return {};
}

bool is_recording(App& app) {
  return app.cast->is_pipeline_alive(pipeline_name(1)) || app.cast->is_pipeline_alive(pipeline_name(2));
}

// Fails with what only went wrong at the end, such as a disk without room for the index. The operator knows the rest.
Result<> stop_recorders(App& app) {
  const std::vector<std::string> names{pipeline_name(1), pipeline_name(2)};
  std::vector<std::pair<SharedStatus, std::optional<std::string>>> recorders;  // and what was wrong before
  for (const std::string& name : names) {
    // Holding the status keeps it readable after the pipeline has stopped. The error it shows now
    // is noted to tell old trouble from new.
    if (SharedStatus status = app.cast->status_of(name)) recorders.emplace_back(status, status->copy().error);
  }
  if (!recorders.empty()) {
    app.cast->stop_pipelines(names);
    log_message(LogLevel::Info, log_target, tr("Recording stopped", "Đã dừng ghi hình"));
  }
  input_recording().end_with_program();
  for (const auto& [status, known] : recorders) {
    if (const auto problem = status->copy().error; problem && problem != known) return fail(*problem);
  }
  return {};
}

}  // namespace

Result<Json> run_cast_record(App& app, bool on) {
  {
    std::lock_guard one_at_a_time(starting_or_stopping);
    if (app.exiting) return fail("not ready");
    if (on) {
      // What started before a failure goes on; the operator reads why the other did not.
      const auto started = start_recorders(app);
      // Asked before the failure is returned, because one recorder may run although the other was
      // refused.
      if (is_recording(app)) input_recording().begin_with_program();
      if (!started) return fail(started.error().full());
    } else {
      began_with_stream = false;
      forget_recording_refusal();
      TRY(stop_recorders(app));
    }
  }
  return build_cast_state(app);
}

void start_recording_with_stream(App& app) {
  std::lock_guard one_at_a_time(starting_or_stopping);
  // Checked under the mutex, so that no start by hand slips in between. A recording already at
  // work leaves the flag untouched.
  if (app.exiting || !is_any_stream_running(app) || is_recording(app)) return;
  auto started = start_recorders(app);
  if (is_recording(app)) {
    began_with_stream = true;
    input_recording().begin_with_program();
  }
  if (!started) {
    log_message(LogLevel::Error, log_target,
                trf("Auto recording did not start: {}", "Không tự bắt đầu ghi hình được: {}", started.error().full()));
  }
}

void stop_recording_with_stream(App& app) {
  std::lock_guard one_at_a_time(starting_or_stopping);
  // Reads and clears in one step, so a second call finds nothing to stop.
  if (began_with_stream.exchange(false)) (void)stop_recorders(app);  // the log tells what went wrong
}

bool is_recording_with_stream() { return began_with_stream; }

std::string recording_refusal() { return refusal().copy(); }
void forget_recording_refusal() { refusal().lock()->clear(); }

}  // namespace zuno
