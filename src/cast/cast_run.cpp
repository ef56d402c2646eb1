/*
 * Starts the video and audio threads of a run; its destructor sets `stop` and waits for both to
 * end.
 */
#include "cast/cast_run.h"

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"

namespace zuno {

std::string_view audio_mode_name(AudioCaptureMode mode) {
  switch (mode) {
    case AudioCaptureMode::App: return "App";
    case AudioCaptureMode::System: return "System";
    case AudioCaptureMode::Off: return "Off";
  }
  return "Off";
}

Result<std::shared_ptr<CastRun>> CastRun::start(EngineParts parts, uint32_t fps, AudioCaptureMode mode) {
  std::shared_ptr<CastRun> run(new CastRun(std::move(parts), fps, mode));
  CastRun& state = *run;
  // If the audio thread then fails to start, the early return destroys `run`, whose destructor
  // stops and joins this thread.
  run->video_ = TRY(start_thread("zuno-cast-video", [&state] { run_video_thread(state); }));
  run->audio_ = TRY(start_thread("zuno-cast-audio", [&state] { run_audio_thread(state); }));
  return run;
}

CastRun::~CastRun() {
  stop = true;
  if (video_.joinable()) video_.join();
  // Without an audio thread the start had failed, so no stop is logged.
  if (!audio_.joinable()) return;
  audio_.join();
  log_message(LogLevel::Info, "zuno_cast::cast",
              tr("Recording / streaming pipeline stopped", "Đã dừng hệ thống ghi hình / phát trực tiếp"));
}

}  // namespace zuno
