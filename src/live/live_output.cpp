#include "live/live_output.h"

#include <fmt/format.h>

#include <chrono>

#include "cast/cast_engine.h"
#include "network/live_muxer.h"

namespace zuno {

namespace {

void feed_channel(const PipelineParts& parts, const std::string& label, LiveChannel& channel) {
  const auto started = std::chrono::steady_clock::now();
  LiveMuxer muxer;
  uint32_t formats = 0;
  while (!*parts.stop) {
    const auto message = parts.packets.receive_for(std::chrono::milliseconds(200));
    if (message.state == ReceiveState::Closed) break;
    const auto* picture = message ? std::get_if<EncodedVideoPacket>(&*message.item) : nullptr;
    auto fragment = picture ? muxer.mux_live_sample({*picture->data, picture->time, picture->time, picture->key, false})
                            : std::nullopt;
    if (fragment) {
      if (formats != muxer.formats()) {
        formats = muxer.formats();
        channel.set_live_init(muxer.init_segment(), muxer.codecs());
        channel.set_live_status(fmt::format("{} {}x{}", label, muxer.width(), muxer.height()));
      }
      channel.push_live_fragment(std::move(fragment->data), fragment->key, fragment->after_pause);
    }
    parts.status->lock()->secs = std::chrono::duration<double>(std::chrono::steady_clock::now() - started).count();
  }
}

}  // namespace

Result<> start_live_output(CastEngine& engine, PipelineOrder order, LiveChannelPtr channel) {
  order.kind = PipelineKind::LiveInput;
  order.thread = "zuno-live-out";
  order.queue = live_queue;
  order.sound = AudioCaptureMode::Off;
  const std::string label = order.label;
  return start_pipeline(engine, std::move(order), [&](PipelineParts parts) -> Result<std::function<void()>> {
    return [parts = std::move(parts), label, channel = std::move(channel)] { feed_channel(parts, label, *channel); };
  });
}

}  // namespace zuno
