#include "devices/receive_frames.h"

#include <cstdlib>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "devices/arriving_frames.h"
#include "network/live_encoder.h"
#include "network/live_feed.h"
#include "platform/audio_encoder.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto patience = 5s;          // with a source that sends no picture
constexpr auto silence = 3s;           // after which a source counts as one without sound
constexpr auto unseen_pause = 500ms;   // between the pictures that are encoded while nobody looks
constexpr int64_t largest_hole = 1'000'000;  // between two blocks of sound, in units of 100 ns
constexpr uint32_t sound_kbps = 160;

// One connection.
class Reception {
 public:
  Reception(std::string maker, std::string source, LiveChannelPtr channel, MediaSink sink)
      : maker_(std::move(maker)), source_(std::move(source)), channel_(std::move(channel)), sink_(std::move(sink)) {}

  Result<> run(FrameInput& input, const StopFlag& stop) {
    tell_waiting();
    while (!stop.is_set()) {
      frames_.clear();
      TRY(input.receive(frames_));
      const auto now = Clock::now();
      if (frames_.picture()) TRY(encode_picture(*frames_.picture(), now));
      if (frames_.sound() && seen_) TRY(encode_sound(*frames_.sound(), now));
      if (now - seen_.value_or(begin_) > patience) tell_waiting();
    }
    return {};
  }

 private:
  void tell_waiting() {
    if (std::exchange(waits_, true)) return;
    channel_->set_live_status(trf("{}: waiting for '{}'", "{}: đang chờ '{}'", maker_, source_));
  }

  void tell_arriving(const ArrivingFrames::Picture& picture, Clock::time_point now) {
    const bool sounds = heard_ && now - *heard_ < silence;
    const bool said = !waits_ && said_size_ == picture.sent && said_fps_ == picture.fps && said_sound_ == sounds;
    // A source's sound may come a moment after its first picture.
    if (said || (waits_ && !sounds && now - first_ < 1s)) return;
    waits_ = false;
    said_size_ = picture.sent;
    said_fps_ = picture.fps;
    said_sound_ = sounds;
    const std::string what = fmt::format("{}: {} {}x{} {} fps", maker_, source_, picture.sent.w, picture.sent.h, picture.fps);
    channel_->set_live_status(sounds ? what : what + std::string(tr(", no sound", ", không có tiếng")));
  }

  Result<> encode_picture(const ArrivingFrames::Picture& picture, Clock::time_point now) {
    if (!seen_ || now - *seen_ > patience) first_ = now;
    seen_ = now;
    tell_arriving(picture, now);
    // While nobody looks, two pictures a second are enough for whoever comes.
    const bool is_seen = channel_->has_readers();
    if (encoder_ && is_seen && !was_seen_) encoder_->request_key();
    was_seen_ = is_seen;
    if (encoder_ && !is_seen && now - encoded_ < unseen_pause && now - opened_ > patience) return {};
    encoded_ = now;
    if (!encoder_ || size_ != picture.size) {
      encoder_ = TRY(open_live_encoder(picture.size, picture.fps));
      size_ = picture.size;
      opened_ = now;
    }
    for (const EncodedVideoPacket& packet : TRY(encoder_->encode(picture.nv12, picture.time))) {
      sink_(VideoFrame{*packet.data, packet.time, packet.time, packet.key, false});
    }
    return {};
  }

  // The encoder counts samples, and knows nothing of holes: after one, another encoder begins at its own time.
  Result<> encode_sound(const ArrivingFrames::Sound& sound, Clock::time_point now) {
    heard_ = now;
    const int64_t expected = sound_begin_ + samples_ * 10'000'000 / 48'000;
    if (!sound_encoder_ || std::abs(sound.time - expected) > largest_hole) {
      sound_encoder_ = TRY(open_aac_encoder(sound_kbps));
      sound_begin_ = sound.time;
      samples_ = 0;
      sink_(AudioFormat{});
    }
    samples_ += int64_t(sound.samples.size() / 2);
    for (const AacPacket& packet : TRY(sound_encoder_->encode(sound.samples))) {
      sink_(AudioFrame{*packet.data, sound_begin_ + packet.time});
    }
    return {};
  }

  const std::string maker_, source_;
  const LiveChannelPtr channel_;
  const MediaSink sink_;
  ArrivingFrames frames_;

  std::unique_ptr<VideoEncoder> encoder_;
  Size size_;
  std::unique_ptr<AacEncoder> sound_encoder_;
  int64_t sound_begin_ = 0, samples_ = 0;

  const Clock::time_point begin_ = Clock::now();
  std::optional<Clock::time_point> seen_, heard_;
  Clock::time_point first_, opened_, encoded_;
  bool was_seen_ = false;
  // What the status says.
  bool waits_ = false, said_sound_ = false;
  Size said_size_;
  uint32_t said_fps_ = 0;
};

}  // namespace

void receive_frames(const std::string& maker, const std::string& source, const OpenFrameInput& open, const StopFlag& stop,
                    const LiveChannelPtr& channel) {
  prefer_this_thread();  // the pictures may be on air
  EndingLog log("zuno_cast::" + lower_ascii(maker));
  const MediaSink sink = new_media_sink(channel, "", true);  // one for all connections: the players' time goes on
  const auto connect = [&]() -> Result<> {
    const auto input = TRY(open());
    return Reception(maker, source, channel, sink).run(*input, stop);
  };
  while (!stop.is_set()) {
    const auto ended = connect();
    if (ended) return;
    const std::string text = fmt::format("{}: {}", maker, ended.error().full());
    channel->set_live_status(text);
    log.note(text);
    stop.wait(2s);
  }
}

}  // namespace zuno
