/*
 * Turns the picture of a screen's window into fragments for a live channel. start_live_output
 * fills in the encoder settings and the order, and the callback it gives start_pipeline returns
 * the work, feed_channel. That passes encoded packets through the muxer and pushes the fragments,
 * until the stop flag is set or the packet queue closes.
 */
#include "live/live_output.h"

#include <fmt/format.h>

#include <chrono>

#include "cast/capture_sources.h"
#include "cast/cast_engine.h"
#include "cast/start_pipeline.h"
#include "state/app.h"

namespace zuno {

namespace {

void feed_channel(const PipelineParts& parts, const std::string& label, LiveChannel& channel, Guarded<LiveMuxer>& line) {
  const auto started = std::chrono::steady_clock::now();
  uint32_t formats = 0;
  while (!*parts.stop) {
    const auto message = parts.packets.receive_for(std::chrono::milliseconds(200));
    if (message.state == ReceiveState::Closed) break;
    const auto* picture = message ? std::get_if<EncodedVideoPacket>(&*message.item) : nullptr;
    if (picture && (formats > 0 || picture->key)) {
      // Held until the fragment is pushed, so that two feeds with the same muxer cannot mix up
      // their init segments and fragments.
      auto muxer = line.lock();
      if (auto fragment = muxer->mux_live_sample({*picture->data, picture->time, picture->time, picture->key, false})) {
        // `formats` starts at 0 for each feed: a muxer taken over at 3 still has its init segment
        // and size announced again. After that only a change does so, and before the fragment that
        // needs it.
        if (formats != muxer->formats()) {
          formats = muxer->formats();
          channel.set_live_init(muxer->init_segment(), muxer->codecs());
          channel.set_live_status(fmt::format("{} {}x{}", label, muxer->width(), muxer->height()));
        }
        channel.push_live_fragment(std::move(fragment->data), fragment->key, fragment->after_pause);
      }
    }
    parts.status->lock()->secs = std::chrono::duration<double>(std::chrono::steady_clock::now() - started).count();
  }
}

}  // namespace

Result<> start_live_output(App& app, const std::string& name, const std::string& label, const ScreenPicture& picture,
                           LiveChannelPtr channel, std::shared_ptr<Guarded<LiveMuxer>> muxer) {
  VideoEncodeSettings video;
  video.source = fmt::format("window:{}", picture.window);
  video.width = picture.width;
  video.height = picture.height;
  video.fps = 0;
  video.video_kbps = picture.kbps;
  video.audio_kbps = 128;
  video.keyframe_secs = 1;
  PipelineOrder order;
  order.name = name;
  order.label = label;
  order.source = TRY(prepare_capture_source(app, video.source, video.width, video.height));
  order.picture = video;
  order.fps = app.shared->settings.lock()->cast.fps;
  order.kind = PipelineKind::LiveInput;
  order.thread = "zuno-live-out";
  order.queue = live_queue;
  order.sound = AudioCaptureMode::Off;
  // This callback refers to the locals here and moves channel and muxer out of them: it may run
  // once, and only before this function returns.
  return start_pipeline(*app.mix_cast, std::move(order), [&](PipelineParts parts) -> Result<std::function<void()>> {
    return [parts = std::move(parts), label, channel = std::move(channel), muxer = std::move(muxer)] {
      feed_channel(parts, label, *channel, *muxer);
    };
  });
}

}  // namespace zuno
