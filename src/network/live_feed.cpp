#include "network/live_feed.h"

#include <fmt/format.h>

#include <utility>

#include "base/text.h"
#include "containers/picture_size.h"
#include "network/hevc_converter.h"
#include "network/ts_demuxer.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;
constexpr int32_t largest_side = 8192;

}  // namespace

LiveFeed::LiveFeed(LiveChannelPtr channel, std::string label) : channel_(std::move(channel)), label_(std::move(label)) {}
LiveFeed::~LiveFeed() { converter_.reset(); }  // its thread uses all the rest

void LiveFeed::take(FeedPacket packet, bool expects_sound) {
  if (auto* frame = std::get_if<VideoFrame>(&packet)) return take_picture(std::move(*frame), expects_sound);
  std::lock_guard held(lock_);
  heard_ = Clock::now();
  if (auto* format = std::get_if<AudioFormat>(&packet)) {
    muxer_.set_audio_format(std::move(*format));
    release_held();
  } else {
    muxer_.queue_live_audio(std::get<AudioFrame>(std::move(packet)));
  }
}

void LiveFeed::take_picture(VideoFrame frame, bool expects_sound) {
  if (frame.key) {
    const ParameterSets sets = find_parameter_sets(frame.data, frame.hevc);
    const std::optional<Size> size = sets.complete() ? picture_size(sets.sequence, sets.hevc) : std::nullopt;
    if (size && (size->w > largest_side || size->h > largest_side)) {
      return channel_->set_live_status(
          trf("{}: a picture of {}x{} is too large", "{}: hình {}x{} quá lớn", label_, size->w, size->h));
    }
    std::lock_guard held(lock_);
    if (frame.hevc && size) arriving_ = fmt::format("{}x{} H.265", size->w, size->h);
    if (!frame.hevc) arriving_.clear();
  }
  if (frame.hevc) {
    if (!converter_) {
      converter_ = std::make_unique<HevcConverter>([this](const VideoFrame& converted) {
        std::lock_guard held(lock_);
        mux(converted);
      }, [this](const std::string& problem) { channel_->set_live_status(fmt::format("{}: {}", label_, problem)); });
    }
    return converter_->push(std::move(frame));
  }
  std::lock_guard held(lock_);
  const bool waits = expects_sound && muxer_.formats() == 0 && !muxer_.knows_sound();
  if (waits && (frame.key || !held_.empty())) {
    if (held_.empty()) held_since_ = Clock::now();
    held_.push_back(std::move(frame));
    if (Clock::now() - held_since_ >= 1s) release_held();
    return;
  }
  if (!waits) mux(frame);
}

void LiveFeed::release_held() {
  const std::vector<VideoFrame> frames = std::exchange(held_, {});
  for (const VideoFrame& frame : frames) mux(frame);
}

void LiveFeed::mux(const VideoFrame& frame) {
  auto fragment = muxer_.mux_live_sample(frame);
  if (!fragment) return;
  if (formats_ != muxer_.formats()) {
    formats_ = muxer_.formats();
    const bool more_tracks = muxer_.has_sound() && !std::exchange(sounded_, muxer_.has_sound());
    channel_->set_live_init(muxer_.init_segment(), muxer_.codecs(), more_tracks);
  }
  // After a pause some other text may stand there.
  const bool reports = frame.key || Clock::now() - muxed_ > 1s;
  muxed_ = Clock::now();
  channel_->push_live_fragment(std::move(fragment->data), fragment->key);
  if (reports) report();
}

void LiveFeed::report() {
  const std::string picture =
      arriving_.empty() ? fmt::format("{}x{} H.264", muxer_.width(), muxer_.height()) : arriving_;
  const bool sounds = muxer_.has_sound() && Clock::now() - heard_ < 3s;
  channel_->set_live_status(fmt::format("{} {}{}", label_, picture, sounds ? " + AAC" : ""));
}

MediaSink new_media_sink(LiveChannelPtr channel, std::string label, bool waits_for_sound) {
  auto feed = std::make_shared<LiveFeed>(std::move(channel), std::move(label));
  return [feed, waits_for_sound](FeedPacket packet) { feed->take(std::move(packet), waits_for_sound); };
}

TsSink new_ts_sink(LiveChannelPtr channel, std::string label) {
  struct Sink {
    LiveChannelPtr channel;
    std::string label;
    LiveFeed feed{channel, label};
    TsDemuxer demuxer = {};
    std::vector<FeedPacket> packets = {};
    std::optional<uint8_t> reported = {};
  };
  auto sink = std::make_shared<Sink>(std::move(channel), std::move(label));
  return [sink](std::span<const uint8_t> bytes) {
    sink->packets.clear();
    sink->demuxer.demux_ts_bytes(bytes, sink->packets);
    const auto unsupported = sink->demuxer.unsupported_video();
    if (unsupported && unsupported != sink->reported) {
      sink->channel->set_live_status(trf("{}: video type 0x{:02x} (e.g. H.265) is not supported - send H.264",
                                         "{}: không hỗ trợ kiểu hình 0x{:02x} (ví dụ H.265) - hãy phát H.264",
                                         sink->label, *unsupported));
    }
    sink->reported = unsupported;
    for (FeedPacket& packet : sink->packets) sink->feed.take(std::move(packet), sink->demuxer.has_audio());
  };
}

StatusCallback new_status_callback(LiveChannelPtr channel) {
  return [channel = std::move(channel)](std::string text) { channel->set_live_status(std::move(text)); };
}

}  // namespace zuno
