/*
 * Turns a StreamStart into a PipelineOrder and, once the pipeline's parts exist, into the
 * StreamJob of its thread. start_pipeline calls the lambda before it returns, which is why the
 * lambda may take `start` by reference and move the address and key out of it.
 */
#include "cast/stream_pipeline.h"

#include "cast/stream_thread.h"

namespace zuno {

Result<> start_stream_pipeline(CastEngine& cast, uint32_t fps, AudioCaptureMode mode, StreamStart start) {
  start.video.hevc = start.video.hevc && is_srt_address(start.url);
  PipelineOrder order;
  order.name = "stream:" + start.id;
  order.kind = start.kind;
  order.label = start.label;
  order.thread = "zuno-stream";
  order.source = std::move(start.source);
  order.picture = std::move(start.video);
  order.fps = fps;
  order.sound = mode;
  return start_pipeline(cast, std::move(order), [&](PipelineParts parts) -> Result<std::function<void()>> {
    parts.status->lock()->state = PipelineState::Connecting;
    // `start.video` was moved into the order, so the settings, now clamped, come from the parts.
    const VideoEncodeSettings& video = parts.video;
    auto job = std::make_shared<StreamJob>();
    job->packets = std::move(parts.packets);
    job->label = std::move(start.label);
    job->url = std::move(start.url);
    job->key = std::move(start.key);
    job->encoding = {video.width,      video.height, video.fps, video.video_kbps, video.audio_kbps, video.hevc,
                     parts.sound != AudioCaptureMode::Off};
    job->filler = start.filler;
    job->request_key_frame = std::move(parts.request_key_frame);
    job->stop = std::move(parts.stop);
    job->status = std::move(parts.status);
    // The job is moved out of its holder, so this work can run only once.
    return [job] { run_stream_thread(std::move(*job)); };
  });
}

}  // namespace zuno
