#include "cast/stream_pipeline.h"

#include "base/thread.h"
#include "cast/stream_thread.h"

namespace zuno {

Result<> start_stream_pipeline(CastEngine& cast, uint32_t fps, AudioCaptureMode mode, StreamStart start) {
  const std::string name = "stream:" + start.id;
  // First the old one, then the new: a server refuses a second publisher of the same key.
  cast.stop_pipelines({name});

  PipelineEntry entry;
  entry.source = std::move(start.source);
  entry.engine = TRY(cast.start(fps, mode));
  VideoEncodeSettings video = clamp_video_settings(std::move(start.video), entry.engine->fps);
  video.hevc = video.hevc && is_srt_address(start.url);
  {
    auto status = entry.status->lock();
    status->name = start.label;
    status->state = PipelineState::Connecting;
  }
  entry.encode = video;
  auto [sender, receiver] = make_channel<PipelineMessage>(stream_queue);
  entry.packets = std::move(sender);

  auto job = std::make_shared<StreamJob>();
  job->packets = std::move(receiver);
  job->label = std::move(start.label);
  job->url = std::move(start.url);
  job->key = std::move(start.key);
  job->encoding = {video.width,
                   video.height,
                   video.fps,
                   video.video_kbps,
                   video.audio_kbps,
                   video.hevc,
                   entry.engine->mode != AudioCaptureMode::Off};
  job->filler = start.filler;
  // The entry keeps the engine until this thread has ended. A hold of the thread's own could make it the last one.
  job->request_key_frame = [engine = entry.engine.get()] { engine->key_requested = true; };
  job->stop = entry.stop;
  job->status = entry.status;
  entry.thread = TRY(start_thread("zuno-stream", [job] { run_stream_thread(std::move(*job)); }));
  cast.add_pipeline(name, std::move(entry));
  return {};
}

}  // namespace zuno
