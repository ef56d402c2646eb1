/*
 * Gathers what the engine, the recording control, the input recording and the registered additions
 * report into one JSON object, and sends it to the console as an event. The status thread does so
 * once a second while something is active; `emit_cast_state` can also be called in between. Each
 * call builds the state afresh, so nothing is kept here but the list of additions, which has no
 * lock and must be complete before other threads read it.
 */
#include "cast/cast_state.h"

#include <algorithm>
#include <cmath>
#include <thread>

#include "base/strings.h"
#include "cast/capture_sources.h"
#include "cast/cast_engine.h"
#include "cast/input_recording.h"
#include "cast/recording_control.h"
#include "state/app.h"
#include "state/events.h"
#include "state/running_flag.h"

namespace zuno {

namespace {

std::vector<std::function<void(Json&)>>& additions() {
  static std::vector<std::function<void(Json&)>> all;
  return all;
}

Json text_or_null(const std::optional<std::string>& text) { return text ? Json(*text) : Json(); }

// JSON has no form for NaN or infinity, so these become null.
Json finite_or_null(double value) { return std::isfinite(value) ? Json(value) : Json(); }

Json output_entry(const NamedStatus& output) {
  const PipelineStatus& status = output.status;
  PipelineState state = status.state;
  // The pipeline's own error goes before a problem of its encoder; a problem of the source is
  // asked for only when there is neither and the pipeline has not ended.
  auto problem = status.error ? status.error : status.encoder_problem;
  if (!problem && !status.ended()) problem = source_problem(status.source);
  // The console shows a text only beside a state other than live.
  if (state == PipelineState::Live && problem) state = PipelineState::Reconnecting;
  Json entry;
  entry["id"] = output.id;
  entry["kind"] = pipeline_kind_name(status.kind);
  entry["name"] = status.name;
  entry["state"] = pipeline_state_name(state);
  entry["secs"] = finite_or_null(status.secs);
  entry["kbps"] = status.kbps;
  entry["bytes"] = status.bytes;
  entry["dropped"] = status.dropped;
  entry["error"] = text_or_null(problem);
  entry["path"] = status.path ? Json(valid_utf8(*status.path)) : Json();
  entry["connections"] = status.connections;
  return entry;
}

Json hidden_input_entries(App& app) {
  std::vector<std::string> sources = hidden_inputs();
  // The cues are fetched only when there is a hidden input to name.
  std::vector<CuePtr> cues = sources.empty() ? std::vector<CuePtr>() : app.shared->cues();
  Json::Array entries;
  for (const std::string& source : sources) {
    Json entry;
    entry["key"] = source;
    // Stays empty for a source that is not a cue, or whose cue is gone.
    entry["name"] = "";
    for (const CuePtr& cue : cues) {
      if (source == "in:" + cue->id.text()) entry["name"] = cue->display_name;
    }
    entries.push_back(std::move(entry));
  }
  return entries;
}

}  // namespace

void add_to_cast_state(std::function<void(Json& state)> add) { additions().push_back(std::move(add)); }

Json build_cast_state(App& app) {
  CastStatus status = app.cast->status();
  Json state;
  state["running"] = status.running;
  state["encoder"] = status.engine.encoder;
  state["hardware"] = status.engine.all_hardware;
  state["gpuCapture"] = false;  // pictures are converted by the processor
  state["audio"] = status.engine.audio_mode;
  // Rounded to one decimal: 29.94 becomes 29.9 and 29.97 becomes 30.
  state["fps"] = finite_or_null(std::round(status.engine.fps * 10.0) / 10);
  state["audioDb"] = finite_or_null(std::round(status.engine.audio_db));
  state["encoders"] = Json(status.engine.encoders);
  state["autoRecord"] = is_recording_with_stream();
  state["recordError"] = recording_refusal();
  state["inputs"] = hidden_input_entries(app);
  state["iso"] = input_recording().state();
  Json::Array outputs;
  for (const NamedStatus& output : status.outputs) outputs.push_back(output_entry(output));
  state["outputs"] = std::move(outputs);
  // Runs after the entries above, so an addition can replace them.
  for (const auto& add : additions()) add(state);
  return state;
}

void emit_cast_state(App& app) { emit_event("main", "cast", build_cast_state(app).dump()); }

void run_cast_status_thread(App& app) {
  bool was_active = false;
  while (true) {
    std::this_thread::sleep_for(std::chrono::seconds(1));
    // Looked at only after the sleep, so the thread may take about a second to end.
    if (app.exiting) return;
    CastStatus status = app.cast->status();
    const auto runs = [&](PipelineKind kind) {
      return std::ranges::any_of(status.outputs, [&](const NamedStatus& output) { return output.status.kind == kind; });
    };
    // The function may be unset, and calling an empty `std::function` would throw.
    const bool inputs = app.iso_recording_runs && app.iso_recording_runs();
    // Reported at every pass, also when nothing runs, so that a kind that has ended is noted as
    // such.
    note_outgoing({.recording = runs(PipelineKind::Recording), .stream = runs(PipelineKind::Stream), .iso = inputs,
                   .ndi = runs(PipelineKind::Ndi)});
    bool active = status.running || !status.outputs.empty() || inputs;
    // With activity seen as true, false, false, the first two passes send and the third is silent;
    // the second lets the console see the end.
    if (active || was_active) emit_cast_state(app);
    was_active = active;
  }
}

}  // namespace zuno
