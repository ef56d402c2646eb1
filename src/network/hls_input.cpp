#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>
#include <ranges>
#include <utility>

#include "base/channel.h"
#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "network/hls_playlist.h"
#include "network/live_feed.h"
#include "network/mp4_demuxer.h"
#include "network/receivers.h"
#include "network/ts_demuxer.h"
#include "platform/http.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
constexpr size_t waiting_pieces = 16, waiting_bytes = 64 << 20, longest_playlist = 4 << 20;

// A whole segment of a playlist, or a piece of an endless answer.
struct Piece {
  std::shared_ptr<const Bytes> data;
  Clock::time_point late_after;  // it has waited for longer than any segment need
};

class Fetcher {
 public:
  Fetcher(std::string address, bool has_playlist, StopFlag stop, Sender<Piece> queue, StatusCallback report,
          std::shared_ptr<std::atomic<bool>> sound_apart)
      : address_(std::move(address)),
        has_playlist_(has_playlist),
        label_(has_playlist ? "HLS" : "HTTP"),
        stop_(std::move(stop)),
        queue_(std::move(queue)),
        report_(std::move(report)),
        session_([stop = stop_] { return stop.is_set(); }),
        sound_apart_(std::move(sound_apart)) {}

  void run_hls_fetcher() {
    do {
      const auto ended = has_playlist_ ? follow_playlist() : read_stream();
      if (stop_.is_set()) return;
      if (!ended) report_(trf("{}: {} - retrying", "{}: {} - đang thử lại", label_, ended.error().full()));
    } while (!stop_.wait(2s));
  }

 private:
  Result<HttpAnswer> fetch(const HlsPart& part, size_t most = 64 << 20) {
    auto answer = TRY(http_get(session_, part.uri, {.bytes = most, .range = part.range}));
    if (answer.status >= 400) return fail(fmt::format("HTTP {}", answer.status));
    return answer;
  }

  Result<HlsPlaylist> fetch_playlist(std::string& address) {
    const HttpAnswer answer = TRY(fetch({address, {}}, longest_playlist));
    if (answer.body.size() >= longest_playlist) return fail(tr("the playlist is too long", "danh sách phát quá dài"));
    address = answer.address;
    return parse_m3u8(valid_utf8(answer.body), address);
  }

  Result<Bytes> fetch_bytes(const HlsPart& part) {
    const HttpAnswer answer = TRY(fetch(part));
    return Bytes(answer.body.begin(), answer.body.end());
  }

  // False when nobody takes it any more. The server chooses how large segments are, so what waits is measured in bytes;
  // one piece may always.
  bool queue(Bytes data) {
    const size_t size = data.size();
    while (*queued_ > 0 && *queued_ + size > waiting_bytes) {
      if (stop_.wait(50ms)) return false;
    }
    *queued_ += size;
    const auto forget = [queued = queued_](const Bytes* bytes) {
      *queued -= bytes->size();
      delete bytes;
    };
    const Piece piece{{new Bytes(std::move(data)), forget}, longest_wait_ ? Clock::now() + *longest_wait_ : Clock::time_point::max()};
    for (;;) {
      const SendResult sent = queue_.send(piece);
      if (sent != SendResult::Full) return sent == SendResult::Sent;
      if (stop_.wait(50ms)) return false;
    }
  }

  Result<> follow_playlist() {
    report_(std::string(tr("HLS: loading the playlist", "HLS: đang tải danh sách phát")));
    std::string address = address_;
    HlsPlaylist list = TRY(fetch_playlist(address));
    sound_apart_->store(list.sound_apart);
    if (!list.variants.empty()) {
      address = std::ranges::max_element(list.variants | std::views::reverse, {}, &HlsVariant::bandwidth)->uri;
      list = TRY(fetch_playlist(address));
    }
    key_uri_.clear();
    map_.reset();
    receiving_ = false;
    for (bool begins = true; !stop_.is_set(); begins = false) {
      if (list.error) return fail(*list.error);
      longest_wait_.reset();
      if (!list.ended) longest_wait_ = std::chrono::milliseconds(std::llround(3000 * std::clamp(list.target_duration, 1.0, 60.0)));
      const uint64_t first = list.media_sequence, count = list.segments.size();
      if (count == 0) return fail(tr("the playlist has no segments", "danh sách phát không có đoạn nào"));
      // A server that was started anew counts from the beginning again.
      if (wanted_ && first + 2 * count < *wanted_) {
        wanted_.reset();
        if (!begins) return fail(tr("the stream began anew", "luồng đã bắt đầu lại"));
      }
      // After a failure, too, near the end of what there is, but nothing that the audience has seen.
      const uint64_t start = std::max(begins && count >= 3 ? first + count - 3 : first, wanted_.value_or(0));
      for (uint64_t number = start; number < first + count; ++number) {
        if (!TRY(take_segment(list.segments[number - first]))) return {};
        wanted_ = number + 1;
      }
      if (list.ended) wanted_ = first;  // again from its beginning
      const auto pause = std::chrono::duration<double>(std::clamp(list.target_duration * 0.5, 1.0, 5.0));
      if (stop_.wait(std::chrono::duration_cast<std::chrono::milliseconds>(pause))) return {};
      list = TRY(fetch_playlist(address));
    }
    return {};
  }

  Result<bool> take_segment(const HlsSegment& segment) {
    if (stop_.is_set()) return false;
    Bytes data = TRY(fetch_bytes(segment.data));
    if (segment.key) data = TRY(decrypt(*segment.key, data));
    if (segment.map && segment.map != map_) {
      if (!queue(TRY(fetch_bytes(*segment.map)))) return false;
      map_ = segment.map;
    }
    if (!std::exchange(receiving_, true)) report_(std::string(tr("HLS: receiving", "HLS: đang nhận")));
    return queue(std::move(data));
  }

  Result<Bytes> decrypt(const HlsKey& key, const Bytes& data) {
    if (key_uri_ != key.uri) {
      const auto answer = fetch({key.uri, {}});
      if (!answer) return fail(trf("AES-128 key: {}", "khóa AES-128: {}", answer.error().full()));
      if (answer->body.size() != key_.size()) {
        return fail(trf("AES-128 key is {} bytes, expected 16", "khóa AES-128 có {} byte, cần 16", answer->body.size()));
      }
      std::ranges::copy(answer->body, key_.begin());
      key_uri_ = key.uri;
    }
    return decrypt_aes_cbc(key_, key.iv, data);
  }

  Result<> read_stream() {
    report_(std::string(tr("HTTP: connecting", "HTTP: đang kết nối")));
    bool receiving = false;
    queue({});  // nothing of an answer before belongs to this one
    const auto answer = TRY(http_stream(session_, address_, [&](std::string_view piece) {
      if (!std::exchange(receiving, true)) report_(std::string(tr("HTTP: receiving", "HTTP: đang nhận")));
      return queue({piece.begin(), piece.end()});
    }));
    if (answer.status >= 400) return fail(fmt::format("HTTP {}", answer.status));
    return {};
  }

  const std::string address_;
  const bool has_playlist_;
  const std::string label_;
  const StopFlag stop_;
  const Sender<Piece> queue_;
  const StatusCallback report_;
  HttpSession session_;
  const std::shared_ptr<std::atomic<size_t>> queued_ = std::make_shared<std::atomic<size_t>>(0);  // bytes
  const std::shared_ptr<std::atomic<bool>> sound_apart_;

  std::optional<uint64_t> wanted_;  // the number of the next segment
  std::optional<std::chrono::milliseconds> longest_wait_;  // none for a film
  std::string key_uri_;
  AesBlock key_{};
  std::optional<HlsPart> map_;  // the one that was handed on last
  bool receiving_ = false;
};

// Lets pictures go when it is their time: segments come seconds at once.
class Pace {
 public:
  // An endless answer comes as it is made. What a break held up goes at once, so that the stream isn't late for good.
  Pace(StopFlag stop, bool comes_in_segments) : stop_(std::move(stop)), comes_in_segments_(comes_in_segments) {}

  // False when it is time to end.
  bool wait_for(int64_t time) {
    const auto now = Clock::now();
    const bool jumped = last_ && (time < *last_ || time - *last_ > 50'000'000);
    if (!last_ || jumped) begin(time, last_ ? std::max(now, due(*last_) + 40ms) : now);
    last_ = time;
    // It came too late: from now on there is that much more time.
    if (comes_in_segments_ && now - due(time) > 500ms) begin(time, now);
    for (auto left = due(time) - Clock::now(); left > 0ms; left = due(time) - Clock::now()) {
      if (stop_.wait(std::chrono::ceil<std::chrono::milliseconds>(std::min<Clock::duration>(left, 50ms)))) return false;
    }
    return !stop_.is_set();
  }

  // This one goes now, and those after it that much sooner.
  void hurry(int64_t time) {
    begin(time, Clock::now());
    last_ = time;
  }

 private:
  void begin(int64_t time, Clock::time_point at) {
    zero_ = time;
    began_ = at;
  }
  Clock::time_point due(int64_t time) const { return began_ + std::chrono::nanoseconds((time - zero_) * 100); }

  const StopFlag stop_;
  const bool comes_in_segments_;
  std::optional<int64_t> last_;
  int64_t zero_ = 0;
  Clock::time_point began_{};
};

int64_t time_of(const FeedPacket& packet) {
  if (const auto* frame = std::get_if<VideoFrame>(&packet)) return frame->decode_time;
  if (const auto* frame = std::get_if<AudioFrame>(&packet)) return frame->time;
  return INT64_MIN;  // formats come before what they describe
}

void run_hls_feeder(const Receiver<Piece>& queue, bool has_playlist, const std::atomic<bool>& sound_apart, const StopFlag& stop,
                    LiveFeed& feed, const StatusCallback& report) {
  TsDemuxer ts;
  Mp4Demuxer mp4;
  Pace pace(stop, has_playlist);
  std::vector<FeedPacket> packets;
  bool begins = true, is_ts = false;  // the answer that comes now
  auto useless_since = Clock::time_point::max();  // over all answers: a web page is short, and asked for again and again
  while (!stop.is_set()) {
    const auto piece = queue.receive_for(200ms);
    if (piece.state == ReceiveState::Closed) return;
    if (!piece) continue;
    if (piece.item->data->empty()) {
      if (has_playlist) continue;
      ts = {};
      mp4 = {};
      begins = true;
      continue;
    }
    const Bytes& data = *piece.item->data;
    if (std::exchange(begins, has_playlist)) is_ts = data[0] == 0x47;
    packets.clear();
    if (is_ts) {
      ts.demux_ts_bytes(data, packets);
      if (has_playlist) ts.finish(packets);
    } else {
      mp4.demux(data, packets);
    }
    // A segment may bring all its pictures first and then all its sound.
    if (has_playlist) std::ranges::stable_sort(packets, {}, time_of);
    const bool has_audio = is_ts ? ts.has_audio() : mp4.has_audio();
    // A film that is no stream has a description of its sound, and nothing after it.
    const bool useful = !std::ranges::all_of(packets, [](const FeedPacket& each) { return std::holds_alternative<AudioFormat>(each); });
    const bool is_late = Clock::now() > piece.item->late_after;  // each break of the line would add to the delay
    for (FeedPacket& packet : packets) {
      const auto* frame = std::get_if<VideoFrame>(&packet);
      if (frame && is_late) pace.hurry(frame->decode_time);
      else if (frame && !pace.wait_for(frame->decode_time)) return;
      if (!has_audio && sound_apart) feed.take(UnplayableSound{}, false);
      feed.take(std::move(packet), has_audio);
    }
    const auto now = Clock::now();
    useless_since = useful ? Clock::time_point::max() : std::min(useless_since, now);
    if (!has_playlist && now - useless_since > 5s) {
      report(std::string(tr("HTTP: this address gives no stream that can be shown (H.264 in MPEG-TS or fragmented MP4)",
                            "HTTP: địa chỉ này không cho luồng nào hiển thị được (H.264 trong MPEG-TS hoặc MP4 phân mảnh)")));
    }
  }
}

}  // namespace

Result<LiveInput> open_hls_input(const LiveChannelPtr& channel, const std::string& address) {
  const bool has_playlist = lower_ascii(address).find(".m3u8") != std::string::npos;
  auto [sender, receiver] = make_channel<Piece>(waiting_pieces);
  LiveInput input;
  auto sound_apart = std::make_shared<std::atomic<bool>>(false);
  auto fetcher = std::make_shared<Fetcher>(address, has_playlist, input.stop_flag(), std::move(sender),
                                           new_status_callback(channel), sound_apart);
  auto feed = std::make_shared<LiveFeed>(channel, has_playlist ? "HLS" : "HTTP");
  TRY(input.run("zuno-hls-get", [fetcher = std::move(fetcher)] { fetcher->run_hls_fetcher(); }));
  TRY(input.run("zuno-hls-feed", [queue = std::move(receiver), has_playlist, sound_apart, stop = input.stop_flag(), feed = std::move(feed),
                                  report = new_status_callback(channel)] {
    run_hls_feeder(queue, has_playlist, *sound_apart, stop, *feed, report);
  }));
  return input;
}

}  // namespace zuno
