/*
 * Turns a receiver's packets into fragments for a channel and into words about what arrives.
 * Pictures go to the muxer directly, or through a converter when players could not start on them;
 * sound queues in the muxer and leaves with a picture. Converted pictures come back through a
 * callback that takes the feed's lock, as the receiver's side does before it touches the muxer.
 * The sinks at the end own the feed and tell it whether to expect sound.
 */
#include "network/live_feed.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "containers/picture_size.h"
#include "network/picture_converter.h"
#include "network/ts_demuxer.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
constexpr int32_t largest_side = 8192;
constexpr auto patience = 3s;  // with a part that is missing

std::string remedy(const std::string& codec) {
  if (codec.empty()) return std::string(tr("the sound has a playlist of its own: send it with the picture",
                                           "tiếng nằm trong danh sách phát riêng: hãy phát chung với hình"));
  return trf("the sound is {}: send AAC", "tiếng là {}: hãy phát AAC", codec);
}

}  // namespace

LiveFeed::LiveFeed(LiveChannelPtr channel, std::string label) : channel_(std::move(channel)), label_(std::move(label)) {}
LiveFeed::~LiveFeed() { converter_.reset(); }  // its thread uses all the rest

void LiveFeed::take(FeedPacket packet, bool expects_sound) {
  if (auto* frame = std::get_if<VideoFrame>(&packet)) return take_picture(std::move(*frame), expects_sound);
  take_sound(std::move(packet));
}

void LiveFeed::take_sound(FeedPacket packet) {
  std::lock_guard held(lock_);
  const auto now = Clock::now();
  // After more than 3 s of silence the sound counts as new, which gives a picture time to arrive
  // with it.
  if (now - heard_ > patience) hearing_since_ = now;
  heard_ = now;
  // Counts from the later of the last picture and the start of the sound: if sound begins at 10 s
  // and no picture comes, this is said after 13 s.
  if (!label_.empty() && now - std::max(seen_, hearing_since_) > patience) {
    channel_->set_live_status(trf("{}: only sound arrives, without a picture", "{}: chỉ có tiếng, không có hình", label_));
  }
  if (auto* unplayable = std::get_if<UnplayableSound>(&packet)) {
    unplayable_ = std::move(unplayable->codec);
    unplayable_heard_ = now;
    // No playable sound is coming for now, so the held pictures have nothing to wait for.
    release_held();
  } else if (auto* format = std::get_if<AudioFormat>(&packet)) {
    // Before the release, so that the header made from the first held picture already has the
    // sound track.
    muxer_.set_audio_format(std::move(*format));
    release_held();
  } else {
    muxer_.queue_live_audio(std::get<AudioFrame>(std::move(packet)));
  }
}

// Players need a clean start. Some encoders send one, and then only points of recovery; others mix the two. Two of a kind
// one after the other decide.
bool LiveFeed::must_convert(VideoFrame& frame) {
  if (frame.hevc) {
    // If H.264 follows, its first start decides alone again.
    last_start_.reset();
    converts_ = true;
  } else if (frame.key) {
    const StartPoint start = find_start_point(frame.data, false) == StartPoint::Clean ? StartPoint::Clean : StartPoint::Recovery;
    // The first start decides at once, later ones only in pairs: clean, recovery, clean changes
    // nothing, but a second recovery in a row turns conversion on.
    if (!last_start_ || last_start_ == start) converts_ = start == StartPoint::Recovery;
    last_start_ = start;
    // Without conversion a recovery point is no longer a key picture, so no reader begins there.
    if (!converts_) frame.key = start == StartPoint::Clean;
  }
  return converts_;
}

void LiveFeed::take_picture(VideoFrame frame, bool expects_sound) {
  {
    std::lock_guard held(lock_);
    seen_ = Clock::now();
  }
  // Read first, because `must_convert` may take the key mark away, and the parameter sets are
  // still worth reading then.
  const bool begins = frame.key;
  const bool converts = must_convert(frame);
  if (begins) {
    const ParameterSets sets = find_parameter_sets(frame.data, frame.hevc);
    const std::optional<Size> size = sets.complete() ? picture_size(sets.sequence, sets.hevc) : std::nullopt;
    if (size && (size->w > largest_side || size->h > largest_side)) {
      return channel_->set_live_status(
          trf("{}: a picture of {}x{} is too large", "{}: hình {}x{} quá lớn", label_, size->w, size->h));
    }
    std::lock_guard held(lock_);
    if (!converts) {
      arriving_.clear();
    } else if (size && frame.hevc) {
      arriving_ = fmt::format("{}x{} H.265", size->w, size->h);
    } else if (size) {
      arriving_ = trf("{}x{} H.264 with open groups, converted", "{}x{} H.264 nhóm mở, đã chuyển đổi", size->w, size->h);
    }
  }
  if (converts) return convert(std::move(frame));
  converter_.reset();  // its last pictures go before this one
  // Locked only now: the converter's last pictures come through a callback that needs this lock.
  std::lock_guard held(lock_);
  // Only before the first header, and not when unplayable sound was heard during the last 3 s.
  // Holding begins with a key picture; pictures before it are dropped, since nothing can start
  // with them. The picture that comes 1 s after the first held one releases them all, itself
  // included.
  const bool waits = expects_sound && muxer_.formats() == 0 && !muxer_.knows_sound() && seen_ - unplayable_heard_ > patience;
  if (waits && (frame.key || !held_.empty())) {
    if (held_.empty()) held_since_ = seen_;
    held_.push_back(std::move(frame));
    if (seen_ - held_since_ >= 1s) release_held();
    return;
  }
  if (!waits) mux(frame);
}

void LiveFeed::convert(VideoFrame frame) {
  if (!converter_) {
    // Runs while the receiver's thread goes on, hence the lock. These pictures don't wait for
    // sound.
    converter_ = std::make_unique<PictureConverter>([this](const VideoFrame& converted) {
      std::lock_guard held(lock_);
      mux(converted);
    }, [this](const std::string& problem) { channel_->set_live_status(fmt::format("{}: {}", label_, problem)); });
  }
  converter_->push(std::move(frame));
}

// With the lock held, like `mux` and `report`.
void LiveFeed::release_held() {
  const std::vector<VideoFrame> frames = std::exchange(held_, {});
  for (const VideoFrame& frame : frames) mux(frame);
}

void LiveFeed::mux(const VideoFrame& frame) {
  auto fragment = muxer_.mux_live_sample(frame);
  // Nothing comes out until a key picture has brought complete parameter sets.
  if (!fragment) return;
  // A new header must reach the channel before the first fragment that needs it.
  if (formats_ != muxer_.formats()) {
    formats_ = muxer_.formats();
    // True once, for the first header with sound: without sound the exchange isn't reached, and
    // afterwards `sounded_` stays true.
    const bool more_tracks = muxer_.has_sound() && !std::exchange(sounded_, muxer_.has_sound());
    channel_->set_live_init(muxer_.init_segment(), muxer_.codecs(), more_tracks);
  }
  channel_->push_live_fragment(std::move(fragment->data), fragment->key, fragment->after_pause);
  if (frame.key || Clock::now() - reported_ > 1s) report();
}

void LiveFeed::report() {
  if (label_.empty()) return;
  const std::string picture =
      arriving_.empty() ? fmt::format("{}x{} H.264", muxer_.width(), muxer_.height()) : arriving_;
  const auto now = reported_ = Clock::now();
  const bool unplayable = now - unplayable_heard_ < patience;
  const bool sounds = muxer_.has_sound() && !unplayable && now - heard_ < patience;
  std::string text = fmt::format("{} {}{}", label_, picture, sounds ? " + AAC" : "");
  if (unplayable) text += ", " + remedy(unplayable_);
  // The words for silence are handed over in advance, because no picture will come to trigger a
  // report then. The channel changes to them by itself.
  channel_->set_arriving(std::move(text), trf("{}: no data - waiting", "{}: không có dữ liệu - đang chờ", label_), unplayable);
}

MediaSink new_media_sink(LiveChannelPtr channel, std::string label, bool waits_for_sound) {
  // Shared, because a `std::function` must be copyable and a feed is not; all copies feed the same
  // one.
  auto feed = std::make_shared<LiveFeed>(std::move(channel), std::move(label));
  return [feed, waits_for_sound](FeedPacket packet) { feed->take(std::move(packet), waits_for_sound); };
}

TsSink new_ts_sink(LiveChannelPtr channel, std::string label) {
  struct Sink {
    LiveChannelPtr channel;
    std::string label;
    // Built from the two members above, which must stay declared before it.
    LiveFeed feed{channel, label};
    TsDemuxer demuxer = {};
    std::vector<FeedPacket> packets = {};
    std::chrono::steady_clock::time_point reported = {};
  };
  auto sink = std::make_shared<Sink>(std::move(channel), std::move(label));
  return [sink](std::span<const uint8_t> bytes) {
    sink->packets.clear();
    sink->demuxer.demux_ts_bytes(bytes, sink->packets);
    const auto unsupported = sink->demuxer.unsupported_video();
    // Again and again: after a break the receiver says "receiving" in its place.
    if (const auto now = std::chrono::steady_clock::now(); unsupported && now - sink->reported > 1s) {
      sink->reported = now;
      sink->channel->set_live_status(trf("{}: video type 0x{:02x} (e.g. H.265) is not supported - send H.264",
                                         "{}: không hỗ trợ kiểu hình 0x{:02x} (ví dụ H.265) - hãy phát H.264",
                                         sink->label, *unsupported));
    }
    if (unsupported) return;  // sound alone is of no use
    // The demuxer knows whether the stream has sound, so pictures without any are not held back.
    for (FeedPacket& packet : sink->packets) sink->feed.take(std::move(packet), sink->demuxer.has_audio());
  };
}

StatusCallback new_status_callback(LiveChannelPtr channel) {
  return [channel = std::move(channel)](std::string text) { channel->set_live_status(std::move(text)); };
}

}  // namespace zuno
