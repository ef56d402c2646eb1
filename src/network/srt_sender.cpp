/*
 * Sends encoded video and sound as a transport stream over SRT, as the side that calls a listener.
 * The connection object muxes on the caller's thread, cuts the stream into payloads of up to 1316
 * bytes and puts them into a bounded channel. A detached thread resolves the name, goes through
 * induction and conclusion, then takes the payloads out and sends them at a limited rate. It keeps
 * sent packets until they are acknowledged or too old, so that it can repeat lost ones. Both sides
 * share the channel, the counters and the stop flag.
 */
#include "network/srt_sender.h"

#include <sys/random.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>
#include <deque>
#include <fstream>
#include <optional>
#include <thread>

#include "base/channel.h"
#include "base/percent.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "containers/ts_muxer.h"
#include "network/rtmp_protocol.h"
#include "network/srt_crypto.h"
#include "platform/sockets.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using std::chrono::microseconds;
using std::chrono::milliseconds;
using Clock = std::chrono::steady_clock;

// Full payloads make this about 10.8 MB, or some 8.6 s of a stream of 10 Mbit/s, before offer()
// reports a network that is too slow.
constexpr size_t queued_payloads = 8192;
constexpr milliseconds resolve_limit = 5s, try_again = 250ms, conclusion_again = 1s, conclusion_limit = 6s;
constexpr int induction_tries = 12;
constexpr milliseconds silence_limit = 5s, keep_alive_after = 1s;
constexpr milliseconds too_late = 1s;  // after the latency nobody waits for a packet any more
constexpr milliseconds goodbye_limit = 500ms;
constexpr milliseconds play_out = 250ms;  // for a receiver on a busy machine to hand on the last packets
constexpr milliseconds burst = 10ms;      // sent at once, so that the thread need not wake for every packet
constexpr milliseconds catch_up = 100ms;  // the same when more was due and the thread woke late
constexpr milliseconds answer_late = 20ms;  // receivers acknowledge every 10 ms

struct Payload {
  Bytes bytes;
  Clock::time_point queued;
};

std::string nothing_listens(const SrtDestination& to) {
  return trf("nothing is listening on {}:{}", "không có gì đang nghe ở {}:{}", to.host, to.port);
}

// Everything that is sent, for whoever looks into a stream. Its errors are nobody's concern.
void dump_stream(ByteView bytes) {
  static const char* const path = std::getenv("ZUNO_TS_DUMP");
  if (!path || !*path) return;
  // Opened once for the process and shared by all connections under its lock. It is not deleted,
  // so a thread that still writes while the process ends finds it alive.
  static auto* file = new Guarded<std::ofstream>(std::ofstream(path, std::ios::binary | std::ios::app));
  auto held = file->lock();
  held->write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  held->flush();
}

// The thread's side.
class Sending {
 public:
  Sending(std::shared_ptr<StreamConnection::Shared> shared, std::string url, uint32_t kbps, Receiver<Payload> payloads)
      : shared_(std::move(shared)), url_(std::move(url)), kbps_(kbps), payloads_(std::move(payloads)) {}

  // A connection's whole life on its thread. An error in connect() or send_stream() ends up as the
  // text in end(); an empty text means a regular end, which includes a requested stop.
  void run() {
    prefer_this_thread();  // what is sent again late was sent in vain
    Result<> result = connect();
    if (result) result = send_stream();
    // peer_ is set when the handshake has been accepted, so a failed attempt sends no Shutdown.
    // Whether this one goes out no longer matters, and its result is dropped.
    if (socket_ && peer_ != 0) send(SrtControl::Shutdown, 0, Bytes(4, 0));
    payloads_.close();
    shared_->end(result ? "" : result.error().full());
  }

 private:
  // A packet as it went out, header included and already encrypted. `time` stays as it is when the
  // packet is repeated, while `sent` moves to the latest copy: the first decides whether it is
  // still of use, the second when to try again.
  struct Sent {
    uint32_t number;
    Bytes packet;
    Clock::time_point time;  // what the receiver counts the latency from
    Clock::time_point sent;
    bool repeated = false;
  };

  // --- Connecting ---

  Result<> connect() {
    to_ = TRY(parse_srt_destination(url_));
    if (!to_.passphrase.empty()) crypto_ = TRY(SrtCrypto::create(to_.passphrase, to_.key_length, to_.gcm));
    uint32_t chosen[2];
    if (getentropy(chosen, sizeof(chosen)) != 0) return std::unexpected(system_error(errno));
    // Gives an odd number from 1 to 0x3FFFFFFF, so never 0: a chosen 0 becomes 1, and 0xFFFFFFFF
    // becomes 0x3FFFFFFF.
    own_ = (chosen[0] & 0x3FFFFFFE) + 1;
    next_ = chosen[1] & srt_number_mask;

    auto addresses = resolve(to_.host, to_.port, resolve_limit);
    if (!addresses) return fail(tr("cannot resolve the server name", "không tìm thấy máy chủ"), addresses.error());
    // A name often has an address that nobody listens on, such as ::1 for localhost.
    Result<> connected;
    for (const SocketAddress& address : *addresses) {
      // Remembers the previous address's error. If ::1 refused and the next address is merely
      // unreachable, the refusal is what the user gets to read, since it says more.
      const Result<> before = std::move(connected);
      connected = connect_to(address);
      if (connected || answered_ || shared_->stop) break;
      if (!before && is_unreachable(connected.error())) connected = before;
    }
    return connected;
  }

  // Starts afresh for an address: a new socket, and a new zero for the times in packets. Once
  // induct() has its cookie, answered_ keeps connect() from going on to another address, even if
  // the conclusion is refused.
  Result<> connect_to(const SocketAddress& address) {
    socket_ = TRY(connect_udp(address));
    socket_->want_buffer(4 << 20);
    opened_ = Clock::now();
    const uint32_t cookie = TRY(induct());
    answered_ = true;
    return conclude(cookie);
  }

  // Asks for the listener's cookie, which the conclusion has to bring back. Twelve tries of at
  // most 250 ms make about 3 s for an address that stays silent.
  Result<uint32_t> induct() {
    SrtHandshake hello{.version = 4, .extension = 2, .first_number = next_, .type = srt_induction, .socket = own_};
    for (int i = 0; i < induction_tries; ++i) {
      TRY(not_stopped());
      TRY(send_handshake(hello));
      const auto answer = TRY(receive_handshake(try_again));
      if (!answer) continue;
      // A listener that speaks version 5 puts the marker here; without it the extensions of the
      // conclusion would not be understood.
      if (answer->extension != srt_marker) return fail(tr("not an SRT v5 listener", "không phải bên nghe SRT v5"));
      return answer->cookie;
    }
    return fail(tr("the SRT listener did not answer", "bên nghe SRT không trả lời"));
  }

  Result<> conclude(uint32_t cookie) {
    // Built once, so that a repeated request carries the very same extensions and key message.
    const SrtHandshake request = conclusion(cookie);
    const auto begun = Clock::now();
    auto next_try = begun;
    while (Clock::now() < begun + conclusion_limit) {
      TRY(not_stopped());
      if (Clock::now() >= next_try) {
        TRY(send_handshake(request));
        // Counted from the planned time and not from now, so that waiting in receive_handshake()
        // does not add up: requests are due at 0, 1, 2, 3, 4 and 5 s.
        next_try += conclusion_again;
      }
      const auto answer = TRY(receive_handshake(try_again));
      // Induction may have asked more than once, so a late second answer to it can still arrive
      // here and must not be taken for the verdict.
      if (!answer || answer->type == srt_induction) continue;
      return accept(*answer);
    }
    return fail(tr("the SRT listener did not finish the handshake", "bên nghe SRT không hoàn tất bắt tay"));
  }

  // Puts together flags and extensions, which have to agree: whatever is appended also needs its
  // bit in `extension`, or the listener would not look for it.
  SrtHandshake conclusion(uint32_t cookie) const {
    SrtHandshake request{.extension = SrtHasHandshake, .first_number = next_, .socket = own_, .cookie = cookie};
    // The higher version is claimed just when AES-GCM will really be used, that is with a
    // passphrase as well.
    const uint32_t version = crypto_ && to_.gcm ? srt_version_with_gcm : srt_version;
    append_srt_extension(
        SrtExtensionType::Request,
        build_srt_abilities({.version = version, .receiver_delay = to_.latency, .sender_delay = to_.latency}),
        request.extensions);
    if (!to_.stream_id.empty()) {
      request.extension |= SrtHasConfig;
      append_srt_extension(SrtExtensionType::StreamId, encode_srt_words(to_.stream_id), request.extensions);
    }
    if (crypto_) {
      request.extension |= SrtHasKey;
      // Key lengths of 16, 24 and 32 bytes become 2, 3 and 4.
      request.encryption = static_cast<uint16_t>(to_.key_length / 8);
      append_srt_extension(SrtExtensionType::KeyRequest, crypto_->key_message(), request.extensions);
    }
    return request;
  }

  // Judges the listener's answer and takes over what was agreed. Everything that sending depends
  // on, such as latency_, the variant of GCM and peer_, is set here before the first data packet.
  Result<> accept(const SrtHandshake& answer) {
    if (answer.type != srt_conclusion) {
      const std::string_view advice = crypto_ ? tr(" - check that the SRT passphrase is the same on the receiver",
                                                   " - hãy kiểm tra mật khẩu SRT có giống bên nhận không")
                                              : tr(" - if the receiver uses a passphrase, set the same one here",
                                                   " - nếu bên nhận dùng mật khẩu, hãy nhập đúng mật khẩu đó ở đây");
      // Receivers that know no AES-GCM say one or the other.
      const bool may_be_cipher = to_.gcm && (answer.type == srt_refused_unencrypted || answer.type == srt_refused_cipher);
      return fail(trf("the SRT listener refused the connection ({}){}{}", "bên nghe SRT từ chối kết nối ({}){}{}",
                      describe_srt_rejection(answer.type), advice,
                      crypto_ && may_be_cipher ? tr(", or choose AES-CTR", ", hoặc chọn AES-CTR") : ""));
    }
    const auto extensions = read_srt_extensions(answer.extensions);
    const SrtExtension* key = find_srt_extension(extensions, SrtExtensionType::KeyResponse);
    // The receiver returns a key message when it took the key, and then there is no state to read;
    // a single word in its place says why it did not.
    if (const auto state = crypto_ && key ? read_srt_key_state(key->content) : std::nullopt) return refused_key(*state);

    latency_ = milliseconds(to_.latency);
    const SrtExtension* response = find_srt_extension(extensions, SrtExtensionType::Response);
    if (const auto abilities = response ? read_srt_abilities(response->content) : std::nullopt) {
      // The receiver may hold back for longer than we asked, and then asks for older packets, too.
      latency_ = std::max(latency_, milliseconds(std::max(abilities->receiver_delay, abilities->sender_delay)));
      // Versions hold one number in each byte, so 1.5.3 is 0x00010503 and gets the older form,
      // while 1.5.4 does not. It has to be settled before anything is encrypted.
      if (crypto_) crypto_->use_older_gcm(abilities->version < 0x00010504);
    }
    // From here on heard() reports a refused port as a receiver that is gone, and run() says
    // goodbye with a Shutdown.
    peer_ = answer.socket;
    return {};
  }

  static Result<> refused_key(SrtKeyState state) {
    switch (state) {
      case SrtKeyState::NoSecret:
        return fail(tr("the SRT receiver has no passphrase - remove it here or set the same one there",
                       "bên nhận SRT không có mật khẩu - hãy xóa ở đây hoặc đặt cùng mật khẩu ở bên đó"));
      case SrtKeyState::BadSecret:
        return fail(tr("wrong SRT passphrase (the receiver uses a different one)",
                       "sai mật khẩu SRT (bên nhận dùng mật khẩu khác)"));
      default:
        return fail(trf("the SRT receiver refused the encryption (state {})",
                        "bên nhận SRT từ chối mã hóa (trạng thái {})", static_cast<uint32_t>(state)));
    }
  }

  Result<> not_stopped() const {
    if (shared_->stop) return fail(tr("stopped", "đã dừng"));
    return {};
  }

  Result<> send_handshake(const SrtHandshake& handshake) {
    const Bytes body = build_srt_handshake(handshake);
    // Goes to destination 0, as the listener's socket number is not known before it accepts.
    return heard(socket_->send(build_srt_control(SrtControl::Handshake, 0, now(), 0, body)));
  }

  // An error means that the socket failed. An empty value means that the time ran out or that a
  // datagram was no handshake, and the callers simply try again.
  Result<std::optional<SrtHandshake>> receive_handshake(milliseconds limit) {
    std::array<uint8_t, srt_largest_packet> room;
    const auto datagram = TRY(heard(socket_->receive(room, limit)));
    if (!datagram) return std::nullopt;
    return read_srt_handshake(ByteView(room).first(datagram->size));
  }

  // A refused port may come out of any call that follows.
  template <class T>
  Result<T> heard(Result<T> result) const {
    if (result || !is_refused(result.error())) return result;
    return fail(peer_ == 0 ? nothing_listens(to_) : std::string(tr("the receiver is gone", "bên nhận không còn nữa")));
  }

  // --- Sending ---

  Result<> send_stream() {
    // Starts the clocks here, so that the time spent connecting counts neither as silence of the
    // receiver nor as unused allowance.
    heard_ = sent_at_ = refilled_ = Clock::now();
    shared_->state = ConnectionState::Live;
    std::optional<Clock::time_point> leave;
    while (!shared_->stop) {
      const bool all_taken = TRY(send_queued());
      // The receiver still holds back what it got last, and may ask for some of it.
      if (all_taken && !leave) leave = Clock::now() + latency_ + round_trip_ + play_out;
      // With a latency of 200 ms and a round trip of 100 ms this is 550 ms after the queue was
      // found closed and empty. The moment is set once, and later measurements do not move it.
      if (leave && Clock::now() >= *leave) return {};
      // This wait is the loop's pause. It is short while the rate holds something back or packets
      // await their acknowledgement, so that repeats go out in time.
      TRY(listen(allowance_ <= 0 || !kept_.empty() ? 2ms : 10ms));
      TRY(look_after_line());
    }
    return {};
  }

  // What is queued, as far as the rate allows; true once nobody will queue more.
  Result<bool> send_queued() {
    const auto now = Clock::now();
    // Two and a half times the stream's rate, in bytes, leaves room for bursts such as key frames:
    // 4000 kbps allow 1,250,000 bytes a second. Below 500 kbps it is reckoned as 500.
    const double allowed_per_second = std::max(kbps_, 500u) * 125.0 * 2.5;
    // An allowance used up last time means that more may be due, so up to 100 ms can be made up
    // for; otherwise unused time counts for 10 ms at most. At 4000 kbps that is 125,000 or 12,500
    // bytes, and never less than four payloads.
    const std::chrono::duration<double> since = now - refilled_, most = allowance_ <= 0 ? catch_up : burst;
    allowance_ = std::min(allowance_ + since.count() * allowed_per_second,
                          std::max(most.count() * allowed_per_second, 4.0 * srt_payload_size));
    refilled_ = now;
    while (allowance_ > 0) {
      const auto payload = payloads_.try_receive();
      if (payload.state == ReceiveState::Closed) return true;
      if (!payload) return false;
      const size_t size = payload.item->bytes.size();
      shared_->queued -= size;
      // May fall below 0 by less than one payload. The debt is carried over and paid from the next
      // refill.
      allowance_ -= static_cast<double>(size);
      TRY(send_payload(*payload.item));
    }
    return false;
  }

  Result<> send_payload(const Payload& payload) {
    // What leaves late plays late: with its own time the receiver would give it up before it could ask for it again.
    const auto time = std::max(payload.queued, Clock::now() - latency_ / 4);
    Bytes packet = build_srt_data_header({.number = next_,
                                          .message = message_,
                                          .key = crypto_ ? crypto_->key() : SrtKey::None,
                                          .time = time_of(time),
                                          .destination = peer_});
    append(packet, payload.bytes);
    if (crypto_) TRY(crypto_->encrypt(packet));
    TRY(heard(socket_->send(packet)));
    sent_at_ = Clock::now();
    // Kept after encryption, so a repeat needs no second one. A failed send returns before this
    // and ends the stream, which is why the numbers in kept_ have no gaps and can serve as
    // indexes.
    kept_.push_back({next_, std::move(packet), time, sent_at_});
    next_ = next_srt_number(next_);
    // Runs from 1 to 0x03FFFFFF and then back to 1, leaving out 0.
    message_ = message_ % 0x03FFFFFF + 1;
    shared_->sent += payload.bytes.size();
    return {};
  }

  // Waits up to `limit` for the first datagram, then takes whatever else has arrived without
  // waiting. Datagrams that are no control packets do not count as a sign of life.
  Result<> listen(milliseconds limit) {
    std::array<uint8_t, srt_largest_packet> room;
    while (const auto datagram = TRY(heard(socket_->receive(room, limit)))) {
      const auto packet = read_srt_control(ByteView(room).first(datagram->size));
      if (packet) {
        heard_ = Clock::now();
        TRY(take(*packet));
      }
      limit = 0ms;
    }
    return {};
  }

  Result<> take(const SrtControlPacket& packet) {
    switch (packet.type) {
      case SrtControl::Ack: {
        // With 10, 11 and 12 kept, an acknowledgement of 12 lets go of 10 and 11. Comparing by
        // distance keeps this right when the numbers begin again at 0.
        const auto ack = read_srt_ack(packet.content);
        if (!ack) return {};
        while (!kept_.empty() && srt_distance(kept_.front().number, ack->next_number) > 0) kept_.pop_front();
        // A short acknowledgement holds just the number: no measurements to take over, and no
        // AckAck to send.
        if (packet.content.size() <= 4) return {};
        // The limits keep one odd measurement from causing a flood of repeats or a wait without
        // end. A round trip of 100 ms with a variance of 50 ms gives a patience of 300 ms, the
        // same as before any measurement.
        round_trip_ = std::clamp(microseconds(ack->round_trip), microseconds(5ms), microseconds(2s));
        patience_ = round_trip_ +
                    4 * std::clamp(microseconds(ack->round_trip_variance), microseconds(5ms), microseconds(500ms));
        return send(SrtControl::AckAck, packet.info, {});
      }
      case SrtControl::LossReport:
        for (const auto& [first, last] : read_srt_loss_report(packet.content)) TRY(send_again(first, last));
        return {};
      case SrtControl::Shutdown: return fail(tr("the receiver closed the connection", "bên nhận đã đóng kết nối"));
      default: return {};
    }
  }

  // Cuts the reported range down to what is still kept. With 100 to 109 kept, a report of 95 to
  // 102 gives begin 0 and end 3, so 100, 101 and 102; a range acknowledged already gives nothing.
  Result<> send_again(uint32_t first, uint32_t last) {
    if (kept_.empty()) return {};
    const int32_t begin = std::max(srt_distance(kept_.front().number, first), 0);
    const int32_t end = std::min(srt_distance(kept_.front().number, last) + 1, static_cast<int32_t>(kept_.size()));
    for (int32_t i = begin; i < end; ++i) TRY(repeat(kept_[static_cast<size_t>(i)]));
    return {};
  }

  // Reports of a loss get lost as well, and so does what is sent again: waiting for the next report takes too long.
  Result<> repeat_unanswered() {
    if (kept_.empty()) return {};
    const auto now = Clock::now();
    const auto repeat_if_due = [&](Sent& packet) -> Result<> {
      const bool in_time = now - packet.time < latency_;
      return in_time && now - packet.sent > round_trip_ + answer_late ? repeat(packet) : Result<>();
    };
    const auto place = [&](uint32_t number) { return srt_distance(kept_.front().number, number); };
    TRY(repeat_if_due(kept_.front()));  // all before it has arrived, so it is missing, reported or not
    // Has to come before the loop: a number that kept_ has let go of would give a negative place
    // and thus an index far outside.
    std::erase_if(repeated_, [&](uint32_t number) { return place(number) < 0; });
    // Safe to walk through while repeating, because whatever is listed here is marked as repeated,
    // and repeat() adds only packets that are not.
    for (uint32_t number : repeated_) TRY(repeat_if_due(kept_[static_cast<size_t>(place(number))]));
    // Nobody reports the loss of the last packet, since none follows that would show it.
    return now - kept_.back().sent > patience_ ? repeat(kept_.back()) : Result<>();
  }

  // At most once for each round trip: what is on its way is reported missing several times.
  Result<> repeat(Sent& packet) {
    const auto now = Clock::now();
    // With a round trip of 100 ms, three reports within 80 ms after a repeat cause no further
    // copy.
    if (packet.repeated && now - packet.sent < round_trip_) return {};
    // Lost twice already, there is little time left: two copies then, of which one will do.
    const bool was_lost_again = std::exchange(packet.repeated, true);
    if (!was_lost_again) repeated_.push_back(packet.number);
    packet.sent = now;
    mark_srt_repeat(packet.packet);
    if (was_lost_again) TRY(heard(socket_->send(packet.packet)));
    return heard(socket_->send(packet.packet));
  }

  // Done on every turn of send_stream(), after listen(), so that what has just been acknowledged
  // is not sent again. Letting go of old packets also bounds kept_ when acknowledgements fail to
  // come.
  Result<> look_after_line() {
    const auto now = Clock::now();
    while (!kept_.empty() && now - kept_.front().time > latency_ + too_late) kept_.pop_front();
    if (now - heard_ > silence_limit) return fail(tr("the receiver stopped answering", "bên nhận không còn trả lời"));
    TRY(repeat_unanswered());
    // sent_at_ follows new data and keep-alives, not repeats or answers, so an idle stream sends
    // one about every second.
    if (now - sent_at_ < keep_alive_after) return {};
    sent_at_ = now;
    return send(SrtControl::KeepAlive, 0, {});
  }

  Result<> send(SrtControl type, uint32_t info, ByteView content) {
    return heard(socket_->send(build_srt_control(type, info, now(), peer_, content)));
  }

  uint32_t now() const { return time_of(Clock::now()); }
  uint32_t time_of(Clock::time_point moment) const {
    // Microseconds in 32 bits begin again at 0 after about 71.6 minutes.
    return static_cast<uint32_t>(std::chrono::duration_cast<microseconds>(moment - opened_).count());
  }

  std::shared_ptr<StreamConnection::Shared> shared_;
  std::string url_;
  uint32_t kbps_;
  Receiver<Payload> payloads_;

  SrtDestination to_;
  // Empty without a passphrase; the packets then go out unencrypted.
  std::optional<SrtCrypto> crypto_;
  UdpSocketPtr socket_;
  uint32_t own_ = 0, peer_ = 0;  // both sides' numbers of the connection
  bool answered_ = false;        // somebody listens there: no other address is tried
  Clock::time_point opened_{};
  milliseconds latency_{};

  // next_ starts with the number announced in the handshake, which the first data packet must
  // carry.
  uint32_t next_ = 0, message_ = 1;
  double allowance_ = 0;                                // bytes that may be sent now
  std::deque<Sent> kept_;                               // not yet acknowledged, by number without gaps
  std::vector<uint32_t> repeated_;                      // those of them that were sent again
  microseconds round_trip_ = 100ms, patience_ = 300ms;  // until the receiver has measured them
  Clock::time_point heard_{}, sent_at_{}, refilled_{};
};

class SrtConnection final : public StreamConnection {
 public:
  // Returns without waiting for the network: the address is parsed and connected to on the thread,
  // and errors show up in the shared state. The thread holds its own references, so it can outlive
  // this object.
  SrtConnection(std::string url, const StreamEncoding& encoding) : muxer_(encoding.hevc, encoding.sound) {
    auto [sender, receiver] = make_channel<Payload>(queued_payloads);
    payloads_ = std::move(sender);
    auto sending = std::make_shared<Sending>(shared_, std::move(url), encoding.video_kbps + encoding.audio_kbps,
                                             std::move(receiver));
    if (!start_detached("zuno-srt-io", [sending] { sending->run(); })) shared_->end(system_error(EAGAIN).text);
  }
  ~SrtConnection() override {
    // Without a successful close() the thread is told to stop at once. After one it is left alone,
    // to send the rest and stay for repeats.
    if (!closed_) shared_->stop = true;
  }

  Result<> send_video(const EncodedVideoPacket& picture) override {
    Bytes stream;
    muxer_.write_video(picture, stream);
    return queue(stream);
  }
  Result<> send_sound(const AacPacket& sound) override {
    Bytes stream;
    muxer_.write_sound(sound, stream);
    return queue(stream);
  }

  // The thread stays for as long as the receiver may ask for what it has not played yet.
  void close() override {
    // Before the connection is live there is nothing to play out; closed_ stays false, and the
    // destructor stops the thread.
    if (state() != ConnectionState::Live) return;
    closed_ = true;
    // The rest is the one payload that may be shorter than 1316 bytes.
    if (!pending_.empty()) (void)offer(std::move(pending_));
    payloads_.close();
    const auto deadline = Clock::now() + goodbye_limit;
    // Waits until the thread has taken the queue, not until the receiver has it, and for no more
    // than 500 ms.
    while (queued_bytes() > 0 && state() == ConnectionState::Live && Clock::now() < deadline) {
      std::this_thread::sleep_for(10ms);
    }
  }

 private:
  // Cuts the stream into full payloads and leaves the rest for the next call: 3000 bytes give two
  // payloads and leave 368. A payload that could not be queued is removed from pending_ as well,
  // and its error ends the loop.
  Result<> queue(ByteView stream) {
    dump_stream(stream);
    append(pending_, stream);
    size_t taken = 0;
    Result<> result;
    while (result && pending_.size() - taken >= srt_payload_size) {
      const ByteView payload = ByteView(pending_).subspan(taken, srt_payload_size);
      result = offer(Bytes(payload.begin(), payload.end()));
      taken += srt_payload_size;
    }
    pending_.erase(pending_.begin(), pending_.begin() + static_cast<ptrdiff_t>(taken));
    return result;
  }

  Result<> offer(Bytes payload) {
    const size_t size = payload.size();
    // Counted before it is handed over, as the thread may take it and subtract its size at once;
    // the other order could bring the counter below 0.
    shared_->queued += size;
    const SendResult sent = payloads_.send({std::move(payload), Clock::now()});
    if (sent == SendResult::Sent) return {};
    shared_->queued -= size;
    return fail(sent == SendResult::Full
                    ? tr("network too slow (send queue full)", "mạng quá chậm (hàng đợi gửi đã đầy)")
                    : tr("connection closed", "kết nối đã đóng"));
  }

  TsMuxer muxer_;
  // Not guarded by a lock, and neither is the muxer: pictures, sound and close() must not come
  // from several threads at the same time.
  Bytes pending_;
  Sender<Payload> payloads_;
  bool closed_ = false;
};

}  // namespace

Result<SrtDestination> parse_srt_destination(std::string_view url) {
  url = trimmed(url);
  if (!url.starts_with("srt://")) return fail(tr("URL must start with srt://", "Địa chỉ phải bắt đầu bằng srt://"));
  url.remove_prefix(6);
  const size_t question = std::min(url.find('?'), url.size());
  std::string_view server = url.substr(0, question), options = url.substr(std::min(question + 1, url.size()));
  while (server.ends_with('/')) server.remove_suffix(1);

  SrtDestination to;
  // The last colon, since an IPv6 address has colons of its own: [::1]:9000 gives the port 9000
  // and, without the brackets, the host ::1.
  const size_t colon = server.rfind(':');
  if (colon == std::string_view::npos) {
    return fail(tr("missing port (srt://host:port)", "thiếu cổng (srt://máy-chủ:cổng)"));
  }
  to.port = TRY(parse_port(server.substr(colon + 1)));
  std::string_view host = server.substr(0, colon);
  while (host.starts_with('[')) host.remove_prefix(1);
  while (host.ends_with(']')) host.remove_suffix(1);
  if (host.empty()) return fail(tr("missing host", "thiếu tên máy chủ"));
  to.host = host;

  while (!options.empty()) {
    const size_t end = std::min(options.find('&'), options.size());
    const std::string_view option = options.substr(0, end);
    options.remove_prefix(std::min(end + 1, options.size()));
    const size_t equals = std::min(option.find('='), option.size());
    const std::string_view name = option.substr(0, equals);
    // Decoded after the split, so that a value may hold the separators themselves:
    // passphrase=a%26b means a&b.
    const std::string value = percent_decoded(option.substr(std::min(equals + 1, option.size())));
    if (name == "mode" && value != "caller") {
      return fail(tr("only caller mode is supported (the other side must listen)",
                     "chỉ hỗ trợ chế độ caller (bên kia phải lắng nghe)"));
    }
    // A latency that cannot be read falls back to 200 ms instead of failing, unlike a wrong mode
    // or cryptomode.
    if (name == "latency") to.latency = parse_port(value).value_or(200);  // a number of the same kind
    if (name == "streamid") to.stream_id = value;
    if (name == "pbkeylen") to.key_length = parse_srt_key_length(value);
    if (name == "cryptomode") to.gcm = TRY(parse_srt_cryptomode(value));
    if (name == "passphrase") to.passphrase = value;
  }
  return to;
}

StreamConnectionPtr connect_srt_caller(std::string url, const StreamEncoding& encoding) {
  return std::make_unique<SrtConnection>(std::move(url), encoding);
}

}  // namespace zuno
