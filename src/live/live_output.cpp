#include "live/live_output.h"

#include <fmt/format.h>

#include <chrono>

#include "base/thread.h"
#include "cast/cast_engine.h"
#include "network/live_muxer.h"

namespace zuno {

namespace {

struct LiveOutputJob {
  Receiver<PipelineMessage> packets;
  std::string label;
  LiveChannelPtr channel;
  std::shared_ptr<std::atomic<bool>> stop;
  SharedStatus status;
};

void run_live_output_thread(const LiveOutputJob& job) {
  const auto started = std::chrono::steady_clock::now();
  LiveMuxer muxer;
  uint32_t formats = 0;
  while (!*job.stop) {
    const auto message = job.packets.receive_for(std::chrono::milliseconds(200));
    if (message.state == ReceiveState::Closed) break;
    const auto* picture = message ? std::get_if<EncodedVideoPacket>(&*message.item) : nullptr;
    auto fragment = picture ? muxer.mux_live_sample({*picture->data, picture->time, picture->time, picture->key, false})
                            : std::nullopt;
    if (fragment) {
      if (formats != muxer.formats()) {
        formats = muxer.formats();
        job.channel->set_live_init(muxer.init_segment(), muxer.codecs());
        job.channel->set_live_status(fmt::format("{} {}x{}", job.label, muxer.width(), muxer.height()));
      }
      job.channel->push_live_fragment(std::move(fragment->data), fragment->key);
    }
    job.status->lock()->secs = std::chrono::duration<double>(std::chrono::steady_clock::now() - started).count();
  }
  job.status->lock()->state = PipelineState::Stopped;
}

}  // namespace

Result<> start_live_output(CastEngine& engine, const LiveOutput& output, LiveChannelPtr channel) {
  PipelineEntry entry;
  entry.engine = TRY(engine.start(output.fps, AudioCaptureMode::Off));
  entry.encode = clamp_video_settings(output.video, entry.engine->fps);
  entry.source = output.source;
  entry.status->lock()->name = output.label;
  auto [sender, receiver] = make_channel<PipelineMessage>(live_queue);
  entry.packets = std::move(sender);
  LiveOutputJob job{std::move(receiver), output.label, std::move(channel), entry.stop, entry.status};
  entry.thread = TRY(start_thread("zuno-live-out", [job = std::move(job)] { run_live_output_thread(job); }));
  engine.add_pipeline(output.pipeline, std::move(entry));
  return {};
}

}  // namespace zuno
