/*
 * Sends one stream's packets to its receiver until the stop flag is set or the packet channel
 * closes. Stream::run does it all in one loop: it connects when a try is due, passes on at most
 * one packet, looks at the connection's state and reports about once a second. `live_` decides
 * whether anything is sent, and `waiting_for_key_` holds back pictures and sound after a new
 * connection until a key picture has gone out. StreamFiller pads small pictures toward the bit
 * rate.
 */
#include "cast/stream_thread.h"

#include <algorithm>
#include <chrono>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "network/rtmp_publisher.h"
#include "network/srt_sender.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;
constexpr std::string_view log_target = "zuno_cast::cast";

class Stream {
 public:
  // The initializers read `job_`, so it must stay declared before the other two. Kilobits times
  // 125 are bytes: 6000 and 160 kbps together give 770,000 a second.
  explicit Stream(StreamJob job)
      : job_(std::move(job)),
        filler_(job_.encoding.video_kbps, job_.encoding.fps, job_.encoding.hevc),
        one_second_(uint64_t{job_.encoding.video_kbps + job_.encoding.audio_kbps} * 125) {}

  void run() {
    while (!*job_.stop) {
      if (!connection_ && Clock::now() >= next_try_) connect();
      // The short wait lets a stop, a due connection or a report be noticed even when no packets
      // come.
      auto message = job_.packets.receive_for(100ms);
      if (message.state == ReceiveState::Closed) break;
      if (message) send(*message);
      check_connection();
      if (key_again_ && Clock::now() >= *key_again_) {
        key_again_.reset();
        job_.request_key_frame();
      }
      if (Clock::now() - reported_ >= 1s) report();
    }
    while (auto rest = job_.packets.try_receive()) send(*rest);
    if (connection_) connection_->close();
    job_.status->lock()->state = PipelineState::Stopped;
  }

 private:
  // `live_` stays false until check_connection finds the connection live; until then packets are
  // thrown away.
  void connect() {
    live_ = false;
    if (is_srt_address(job_.url)) {
      connection_ = connect_srt_caller(job_.url, job_.encoding);
    } else {
      // `zero_` is empty until a key picture has come while live. Later connections get the time
      // of that first one.
      connection_ = publish_rtmp({job_.url, job_.key, job_.encoding, zero_});
    }
  }

  void check_connection() {
    if (!connection_) return;
    const ConnectionState state = connection_->state();
    if (state == ConnectionState::Live && !live_) begin();
    if (state == ConnectionState::Ended) lose(connection_->problem());
  }

  void begin() {
    live_ = true;
    waiting_for_key_ = true;
    sent_ = 0;
    log_message(LogLevel::Info, log_target, trf("Stream \"{}\" connected", "Đã kết nối stream \"{}\"", job_.label));
    // Encoders without a picture in hand take the wish with their next one; asked again, none is left out.
    job_.request_key_frame();
    key_again_ = Clock::now() + 700ms;
    auto status = job_.status->lock();
    status->state = PipelineState::Live;
    status->error.reset();
  }

  // The text and the delay depend on whether the connection had been live, so both are settled
  // before `live_` is cleared.
  void lose(const std::string& problem) {
    const std::string line = live_ ? trf("Stream \"{}\" disconnected: {} - reconnecting",
                                         "Stream \"{}\" mất kết nối: {} - đang kết nối lại", job_.label, problem)
                                   : trf("Stream \"{}\" cannot connect: {} - retrying in 3 s",
                                         "Stream \"{}\" không kết nối được: {} - thử lại sau 3 s", job_.label, problem);
    next_try_ = Clock::now() + (live_ ? 2s : 3s);
    live_ = false;
    connection_.reset();
    log_message(LogLevel::Warn, log_target, line);
    auto status = job_.status->lock();
    status->state = PipelineState::Reconnecting;
    status->error = problem;
  }

  // Without a live connection packets are discarded and not counted as dropped. They are still
  // taken from the channel, so no old ones pile up for the next connection.
  void send(const PipelineMessage& message) {
    if (!live_) return;
    if (auto* sound = std::get_if<AacPacket>(&message)) {
      if (!waiting_for_key_) note(connection_->send_sound(*sound));
    } else if (auto* picture = std::get_if<EncodedVideoPacket>(&message)) {
      send_picture(*picture);
    }
  }

  void send_picture(const EncodedVideoPacket& picture) {
    if (picture.key && !zero_) zero_ = picture.time;
    const uint64_t queued = connection_->queued_bytes();
    // With more than 3 seconds of data queued, pictures are left out up to the next key, even if
    // the queue drains sooner. A key is tried however long the queue is.
    if (!picture.key && (waiting_for_key_ || queued > 3 * one_second_)) {
      waiting_for_key_ = true;
      ++job_.status->lock()->dropped;
      return;
    }
    // Filler on a connection that is already behind would only lengthen its queue.
    const bool fill = job_.filler && queued < one_second_;
    // A refused picture leaves a gap, so the wait for a key begins again.
    waiting_for_key_ = !note(connection_->send_video(fill ? filler_.fill(picture, Clock::now()) : picture));
  }

  // A connection that has ended is dealt with right after.
  bool note(const Result<>& sent) {
    if (!sent && connection_->state() == ConnectionState::Live && connection_->queued_bytes() > 3 * one_second_) {
      ++job_.status->lock()->dropped;
    }
    return sent.has_value();
  }

  void report() {
    const auto now = Clock::now();
    // A count below the last one belongs to a newer connection and adds nothing, where the
    // subtraction would wrap around.
    const uint64_t sent = connection_ ? connection_->sent_bytes() : 0, new_bytes = sent >= sent_ ? sent - sent_ : 0;
    const std::chrono::duration<double> passed = now - reported_;
    auto status = job_.status->lock();
    status->secs = std::chrono::duration<double>(now - started_).count();
    // Bytes divided by 125 and by seconds are kbps: 750,000 bytes in one second give 6000. run
    // calls this after at least a second, so `passed` is not zero.
    status->kbps = static_cast<uint32_t>(static_cast<double>(new_bytes) / 125 / passed.count());
    status->bytes += new_bytes;
    sent_ = sent;
    reported_ = now;
  }

  StreamJob job_;
  StreamFiller filler_;
  uint64_t one_second_;  // bytes
  StreamConnectionPtr connection_;
  bool live_ = false;
  bool waiting_for_key_ = true;
  std::optional<int64_t> zero_;  // kept for all connections: a receiver sees one time line
  std::optional<Clock::time_point> key_again_;
  Clock::time_point next_try_{}, started_ = Clock::now(), reported_ = started_;
  uint64_t sent_ = 0;  // of this connection, when reported last
};

}  // namespace

bool is_srt_address(std::string_view url) { return trimmed(url).starts_with("srt://"); }

// At 6000 kbps and 30 fps `rate_` is 750,000 bytes and `most_` 75,000, the share of three
// pictures.
StreamFiller::StreamFiller(uint32_t kbps, uint32_t fps, bool hevc)
    : rate_(kbps * 125.0), most_(3 * rate_ / std::max(fps, 1u)), hevc_(hevc) {}

// Credit grows with time at the bit rate and shrinks by what is sent; filler spends the rest. From
// credit 0 at 6000 kbps, a picture of 10,000 bytes that comes 40 ms after the last earns 30,000
// and gets 20,000 bytes of filler. A pause earns at most a quarter of a second, and a huge picture
// leaves a debt of two seconds at most.
EncodedVideoPacket StreamFiller::fill(const EncodedVideoPacket& packet, Clock::time_point now) {
  constexpr size_t least = 64;
  const double passed = last_ ? std::min(std::chrono::duration<double>(now - *last_).count(), 0.25) : 0;
  last_ = now;
  credit_ = std::clamp(credit_ + passed * rate_ - static_cast<double>(packet.data->size()), -2 * rate_, rate_);
  const auto size = static_cast<size_t>(std::max(std::min(credit_, most_), 0.0));
  if (size < least) return packet;
  credit_ -= static_cast<double>(size);

  std::vector<uint8_t> filled;  // a copy: recordings share the packet
  filled.reserve(packet.data->size() + size + 8);
  filled = *packet.data;
  // A NAL unit of its own behind the picture: start code, header of the filler type (38 in HEVC,
  // 12 in H.264), the 0xFF bytes and the closing 0x80. Beyond `size` that is at most 7 bytes,
  // within the 8 reserved.
  filled.insert(filled.end(), {0, 0, 0, 1});
  if (hevc_) {
    filled.insert(filled.end(), {0x4C, 1});
  } else {
    filled.push_back(0x0C);
  }
  filled.insert(filled.end(), size, 0xFF);
  filled.push_back(0x80);
  return {std::make_shared<std::vector<uint8_t>>(std::move(filled)), packet.time, packet.key};
}

void run_stream_thread(StreamJob job) { Stream(std::move(job)).run(); }

}  // namespace zuno
