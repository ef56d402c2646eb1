/*
 * Receives a live stream over SRT on a thread of its own, either waiting on a port for senders or
 * calling a listener and reconnecting after each break. Both ways go through a handshake of two
 * rounds, induction and then conclusion, which settles socket ids, latency and encryption in an
 * Agreement. An SrtSession made from that takes the datagrams and is given the sink, while the
 * loop here feeds it, looks after it every 10 ms or so and watches for silence, a normal end or
 * data that cannot be decrypted. The session and the socket are used from the receiver's thread
 * alone once it runs.
 */
#include <fmt/format.h>
#include <sys/random.h>

#include <functional>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "network/input_address.h"
#include "network/live_feed.h"
#include "network/receivers.h"
#include "network/srt_input.h"
#include "network/srt_session.h"
#include "platform/sockets.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
constexpr size_t receive_buffer = 4 << 20;
// After 5 s of silence a session is given up; after 2 s another sender may already take its place.
constexpr auto gone_after = 5s, replaced_after = 2s;

std::string cannot_decrypt() {
  return std::string(
      tr("the data cannot be decrypted (wrong passphrase)", "không giải mã được dữ liệu (sai mật khẩu)"));
}

Result<uint32_t> random_number() {
  uint32_t number = 0;
  if (getentropy(&number, sizeof number) != 0) return std::unexpected(system_error(errno));
  return number;
}

// The cast makes the time wrap after 2^32 microseconds, about 71.6 minutes, so a later packet can
// carry a smaller time.
uint32_t time_since(Clock::time_point opened) {
  return static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - opened).count());
}

// What both roads have in common.
class SrtReceiver {
 public:
  SrtReceiver(SrtInputAddress address, StopFlag stop, TsSink sink, StatusCallback report)
      : address_(std::move(address)), stop_(std::move(stop)), sink_(std::move(sink)), report_(std::move(report)) {}
  virtual ~SrtReceiver() = default;
  virtual void run_srt_receiver() = 0;

 protected:
  // The version tells the peer whether AES-GCM is on offer, and the same latency is named for both
  // directions.
  Bytes abilities(const SrtInputAddress& address) const {
    return build_srt_abilities({.version = address.use_gcm ? srt_version_with_gcm : srt_version,
                                .receiver_delay = address.latency,
                                .sender_delay = address.latency});
  }
  // The longer of what both sides want.
  std::chrono::milliseconds agreed_latency(const std::optional<SrtAbilities>& peer) const {
    // With 120 here and 200 from the peer the result is 200 ms; a peer that sent no abilities
    // counts as 0, which leaves our own value.
    return std::chrono::milliseconds(std::max(address_.latency, peer ? peer->sender_delay : uint16_t{0}));
  }

  const SrtInputAddress address_;
  const StopFlag stop_;
  const TsSink sink_;
  const StatusCallback report_;
  // One buffer for all datagrams: each receive writes over the one before, so a view into it is
  // good only until the next receive.
  Bytes room_ = Bytes(srt_largest_packet);
};

// Waits for senders on a port; one of them is heard at a time.
class Listening final : public SrtReceiver {
 public:
  Listening(SrtInputAddress address, UdpSocketPtr socket, StopFlag stop, TsSink sink, StatusCallback report)
      : SrtReceiver(std::move(address), std::move(stop), std::move(sink), std::move(report)), socket_(std::move(socket)) {}

  void run_srt_receiver() override {
    while (!stop_.is_set()) {
      // The result has three cases: an error, an empty value when the time ran out, or a datagram.
      // With a session the wait is short, so that its regular work is not held up; without one,
      // 200 ms is how long a stop may go unnoticed here.
      const auto datagram = socket_->receive(room_, session_ ? 10ms : 200ms);
      if (!datagram) {
        // Keeps a socket that fails at once from turning the loop into a busy one.
        stop_.wait(100ms);
        continue;
      }
      if (*datagram) take(ByteView(room_).first((*datagram)->size), (*datagram)->sender);
      if (!session_) continue;
      // Datagrams may arrive much faster than every 10 ms, so the clock decides when this work is
      // due and not the number of turns.
      if (Clock::now() - looked_ >= 10ms) {
        looked_ = Clock::now();
        session_->look_after_line();
      }
      // Dropping the session makes room for the next sender; the socket stays bound, so the port
      // is kept.
      if (session_->has_ended() || session_->silence() > gone_after) {
        session_.reset();
        report_(waiting());
      } else if (!session_->can_decrypt()) {
        report_("SRT: " + cannot_decrypt());
      }
    }
    // Tells the sender that we stop, so it need not wait for its own timeout.
    if (session_) send(build_srt_control(SrtControl::Shutdown, 0, time_since(opened_), session_->peer_socket(), Bytes(4, 0)), peer_);
  }

  std::string waiting() const { return trf("SRT: waiting on port {}", "SRT: đang chờ ở cổng {}", address_.port); }

 private:
  void send(const Bytes& packet, const SocketAddress& to) { (void)socket_->send_to(packet, to); }

  void take(ByteView datagram, const SocketAddress& sender) {
    // Handshakes are looked at first and from any address, since a new sender has to get through
    // while another one is heard. Everything else must come from the present peer and carry our
    // socket id in the fourth header word.
    if (const auto handshake = read_srt_handshake(datagram)) return answer(*handshake, sender);
    if (!session_ || sender != peer_ || datagram.size() < srt_header_size) return;
    if (u32_at(datagram, 12) == own_) session_->take(datagram);
  }

  void answer(const SrtHandshake& asked, const SocketAddress& sender) {
    // The cookie is computed again from the address and this object's random salt, so nothing has
    // to be stored for a sender that has only said hello. The same address gets the same cookie
    // each time, and its conclusion must bring it back.
    const uint32_t cookie = static_cast<uint32_t>(std::hash<std::string>()(sender.text() + std::to_string(salt_)));
    SrtHandshake reply{.first_number = asked.first_number, .socket = own_, .cookie = cookie};
    if (asked.type == srt_induction) {
      reply.type = srt_induction;
      reply.extension = srt_marker;
      // The key length is told in units of 8 bytes: 16, 24 and 32 become 2, 3 and 4, and 0 means
      // no encryption.
      reply.encryption = address_.passphrase ? static_cast<uint16_t>(address_.key_length / 8) : 0;
      return send_handshake(reply, asked.socket, sender);
    }
    if (asked.type != srt_conclusion || asked.cookie != cookie) return;
    // The sender repeats its conclusion until it hears from us. Sending the stored answer again
    // keeps the running session and its socket id, where open_session would start over.
    if (session_ && sender == peer_ && asked.socket == session_->peer_socket()) {  // our answer was lost
      return send(accepted_, sender);
    }
    // One that has just broken off comes back with another number. Refused at once, it would give up: it asks several times
    // a second, and is refused when the one before has spoken since.
    const bool is_busy = session_ && session_->silence() < replaced_after;
    // The time is noted only when the address changes; if each repeat set it anew, the test below
    // could never see that the present sender has spoken since.
    if (is_busy && sender != asking_) {
      asking_ = sender;
      asked_ = Clock::now();
    }
    // If the newcomer asked 250 ms ago and the session last spoke 350 ms ago, it gets no answer
    // yet and asks again. Had the session spoken 50 ms ago, 50 < 250 and the newcomer is refused
    // with 1005. Once the silence reaches 2 s, is_busy is false and the newcomer takes over.
    if (is_busy && session_->silence() >= Clock::now() - asked_) return;
    const uint32_t refusal = is_busy ? 1005 : open_session(asked, reply, sender);
    // On success open_session has already sent the answer.
    if (refusal == 0) return;
    // A refusal carries its code in the type field. What open_session had already put into the
    // reply, such as the key flag, must not go out with it.
    reply.type = refusal;
    reply.extension = reply.encryption = 0;
    reply.extensions.clear();
    send_handshake(reply, asked.socket, sender);
  }

  void send_handshake(const SrtHandshake& handshake, uint32_t to_socket, const SocketAddress& to) {
    const Bytes packet = build_srt_control(SrtControl::Handshake, 0, time_since(opened_), to_socket, build_srt_handshake(handshake));
    // A refusal has another type and is not kept, so accepted_ holds the answer of the last
    // agreement.
    if (handshake.type == srt_conclusion) accepted_ = packet;
    send(packet, to);
  }

  // 0, or the code of the refusal.
  uint32_t open_session(const SrtHandshake& asked, SrtHandshake& reply, const SocketAddress& sender) {
    const auto extensions = read_srt_extensions(asked.extensions);
    const SrtExtension* request = find_srt_extension(extensions, SrtExtensionType::Request);
    const SrtExtension* key = find_srt_extension(extensions, SrtExtensionType::KeyRequest);
    const auto peer = request ? read_srt_abilities(request->content) : std::nullopt;
    SrtSession::Agreement agreement;
    if (key && !address_.passphrase) {
      return refuse(srt_refused_unencrypted,
                    tr("SRT: the sender uses a passphrase - add the same one to the address here",
                       "SRT: bên gửi dùng mật khẩu - hãy thêm đúng mật khẩu đó vào địa chỉ ở đây"));
    }
    if (!key && address_.passphrase) {
      return refuse(srt_refused_unencrypted,
                    tr("SRT: a sender came without the passphrase", "SRT: một bên gửi không có mật khẩu"));
    }
    if (key) {
      auto crypto = SrtCrypto::open(*address_.passphrase, key->content);
      if (!crypto) {
        return refuse(srt_refused_secret, tr("SRT: a sender used a wrong passphrase", "SRT: một bên gửi dùng sai mật khẩu"));
      }
      // The version is known only from the sender's abilities; 0x00010504 is 1.5.4. This must be
      // settled before the session gets the crypto object and decrypts with it.
      if (peer) crypto->use_older_gcm(peer->version < 0x00010504);
      agreement.crypto = std::move(*crypto);
      // SrtCrypto does not keep the passphrase, and take_key_message needs it again for each later
      // key message.
      agreement.passphrase = *address_.passphrase;
      reply.extension |= SrtHasKey;
      reply.encryption = asked.encryption;
    }
    const auto own = random_number();
    if (!own) return 1001;
    // A new id for each session, cut to 30 bits: packets still addressed to an earlier one fail
    // the comparison in take.
    own_ = reply.socket = *own & 0x3FFFFFFF;
    agreement.own_socket = own_;
    agreement.peer_socket = asked.socket;
    agreement.first_number = asked.first_number;
    agreement.latency = agreed_latency(peer);

    // The answer names the agreed latency and not the configured one, so a sender that wanted
    // longer is told the value really used.
    SrtInputAddress agreed = address_;
    agreed.latency = static_cast<uint16_t>(agreement.latency.count());
    // The cipher is the sender's choice, and by this version it computes AES-GCM.
    agreed.use_gcm = agreement.crypto && agreement.crypto->gcm();
    reply.extension |= SrtHasHandshake;
    append_srt_extension(SrtExtensionType::Response, abilities(agreed), reply.extensions);
    // Returning the key message unchanged tells the sender that its keys were opened.
    if (key) append_srt_extension(SrtExtensionType::KeyResponse, key->content, reply.extensions);
    // Set before the session is made, because the session's send callback reads peer_ each time it
    // runs. The emplace also destroys a session that was still there.
    peer_ = sender;
    // Forgets the waiting address, so that its next request during a busy session starts a new
    // time.
    asking_ = {};
    session_.emplace(std::move(agreement), sink_, [this](const Bytes& packet) { send(packet, peer_); });
    report_(std::string(tr("SRT: connected", "SRT: đã kết nối")));
    log_info("zuno_cast::srt", "SRT input: a sender connected from {}", sender.text());
    send_handshake(reply, asked.socket, sender);
    return 0;
  }

  uint32_t refuse(uint32_t code, std::string_view text) {
    report_(std::string(text));
    refusals_.note(std::string(text));
    return code;
  }

  UdpSocketPtr socket_;
  const Clock::time_point opened_ = Clock::now();
  const uint32_t salt_ = random_number().value_or(1);
  uint32_t own_ = 0;
  SocketAddress peer_, asking_;
  Clock::time_point asked_{};
  Bytes accepted_;  // what it got when we agreed
  std::optional<SrtSession> session_;
  Clock::time_point looked_{};
  EndingLog refusals_{"zuno_cast::srt"};
};

// Fetches the stream from a listener, again after every break.
class Calling final : public SrtReceiver {
 public:
  using SrtReceiver::SrtReceiver;

  // Each turn covers one whole connection, from resolving the name to its end. The 2 s wait keeps
  // a refused or missing listener from being asked without a pause, and a stop during it ends the
  // loop.
  void run_srt_receiver() override {
    do {
      report_(trf("SRT: connecting to {}:{}", "SRT: đang kết nối tới {}:{}", address_.host, address_.port));
      const auto received = receive();
      if (stop_.is_set()) return;
      const std::string why = received ? std::string(tr("the sender ended the stream", "bên gửi đã ngừng phát"))
                                       : received.error().full();
      report_(trf("SRT: {} - reconnecting", "SRT: {} - đang kết nối lại", why));
      log_.note(fmt::format("SRT input from {}: {}", address_.host, why));
    } while (!stop_.wait(2s));
  }

 private:
  Result<> receive() {
    // Stays the result only if the name resolves to no address at all; otherwise the error of the
    // last handshake replaces it.
    Result<> last = fail("the address is empty");
    for (const SocketAddress& address : TRY(resolve(address_.host, address_.port, 5s))) {
      socket_ = TRY(connect_udp(address));
      socket_->want_buffer(receive_buffer);
      opened_ = Clock::now();
      auto agreement = shake_hands();
      // Once an address has answered, its stream's end is the result; the remaining addresses are
      // for failed handshakes only.
      if (agreement) return receive_stream(std::move(*agreement));
      last = std::unexpected(agreement.error());
      if (stop_.is_set()) break;
    }
    return last;
  }

  std::string nothing_listens() const {
    return trf("nothing is listening on {}:{}", "không có gì đang nghe ở {}:{}", address_.host, address_.port);
  }
  Result<> send(const Bytes& packet) {
    const auto sent = socket_->send(packet);
    // On a connected UDP socket the system reports a closed port as an error of a later call, so a
    // refusal here speaks of an earlier packet.
    if (!sent && is_refused(sent.error())) return fail(nothing_listens());
    return sent;
  }
  // The answer to a handshake, which is repeated until it comes.
  Result<SrtHandshake> ask(const SrtHandshake& handshake) {
    const Bytes packet = build_srt_control(SrtControl::Handshake, 0, time_since(opened_), 0, build_srt_handshake(handshake));
    // Up to 20 tries of about 250 ms, so some 5 s without an answer. The same packet is repeated,
    // with the same cookie and keys.
    for (int i = 0; i < 20 && !stop_.is_set(); ++i) {
      TRY(send(packet));
      const auto until = Clock::now() + 250ms;
      // A datagram that does not fit does not use up the try; reading goes on until its time is
      // over.
      while (Clock::now() < until) {
        const auto datagram = socket_->receive(room_, 250ms);
        if (!datagram) return fail(nothing_listens());
        if (!*datagram) break;
        const auto answer = read_srt_handshake(ByteView(room_).first((*datagram)->size));
        // A late repeat of the induction answer must not pass for the answer to the conclusion. A
        // refusal has a code as its type and so gets through as one.
        if (answer && (answer->type == srt_induction) == (handshake.type == srt_induction)) return *answer;
      }
    }
    return fail(tr("the SRT sender did not answer", "bên gửi SRT không trả lời"));
  }

  Result<SrtSession::Agreement> shake_hands() {
    SrtSession::Agreement agreement;
    agreement.own_socket = TRY(random_number()) & 0x3FFFFFFF;
    // The id and first number stay the same in both rounds.
    const uint32_t first = TRY(random_number()) & srt_number_mask;
    const SrtHandshake hello = TRY(ask({.version = 4, .extension = 2, .first_number = first, .type = srt_induction, .socket = agreement.own_socket}));
    // The listener shows that it speaks version 5 by putting the marker where the extension flags
    // go later.
    if (hello.extension != srt_marker) return fail(tr("not an SRT v5 listener", "không phải bên nghe SRT v5"));

    // The cookie goes back unchanged; a listener such as the one above ignores a conclusion
    // without it.
    SrtHandshake request{.extension = SrtHasHandshake, .first_number = first, .socket = agreement.own_socket, .cookie = hello.cookie};
    append_srt_extension(SrtExtensionType::Request, abilities(address_), request.extensions);
    if (address_.stream_id) {
      request.extension |= SrtHasConfig;
      append_srt_extension(SrtExtensionType::StreamId, encode_srt_words(*address_.stream_id), request.extensions);
    }
    // We make the key even though we receive: the listener gets it in the key message and both
    // ends then use it.
    if (address_.passphrase) {
      agreement.passphrase = *address_.passphrase;
      agreement.crypto = TRY(SrtCrypto::create(*address_.passphrase, static_cast<int>(address_.key_length), address_.use_gcm));
      request.extension |= SrtHasKey;
      request.encryption = static_cast<uint16_t>(address_.key_length / 8);
      append_srt_extension(SrtExtensionType::KeyRequest, agreement.crypto->key_message(), request.extensions);
    }
    const SrtHandshake answer = TRY(ask(request));
    if (answer.type != srt_conclusion) {
      return fail(trf("the sender refused ({})", "bên gửi từ chối ({})", describe_srt_rejection(answer.type)));
    }
    const auto extensions = read_srt_extensions(answer.extensions);
    const SrtExtension* key = find_srt_extension(extensions, SrtExtensionType::KeyResponse);
    // A listener that opened the key message returns it whole; 4 bytes or fewer can hold just a
    // state word, so the key was not accepted.
    if (agreement.crypto && (!key || key->content.size() <= 4)) {
      return fail(tr("wrong passphrase (the sender uses another one)", "sai mật khẩu (bên gửi dùng mật khẩu khác)"));
    }
    const SrtExtension* response = find_srt_extension(extensions, SrtExtensionType::Response);
    const auto peer = response ? read_srt_abilities(response->content) : std::nullopt;
    // Only this answer tells the listener's version, so it is set after create and before the
    // session starts.
    if (agreement.crypto && peer) agreement.crypto->use_older_gcm(peer->version < 0x00010504);
    agreement.peer_socket = answer.socket;
    agreement.first_number = answer.first_number;
    agreement.latency = agreed_latency(peer);
    return agreement;
  }

  Result<> receive_stream(SrtSession::Agreement agreement) {
    // Taken out first, since the agreement is moved into the session on the next line.
    const uint32_t own = agreement.own_socket;
    SrtSession session(std::move(agreement), sink_, [this](const Bytes& packet) { (void)socket_->send(packet); });
    report_(std::string(tr("SRT: connected", "SRT: đã kết nối")));
    auto looked = Clock::now();
    // Leaving the loop by a stop or by the session's own end counts as success and sends a
    // shutdown; the error returns inside it send none.
    while (!stop_.is_set() && !session.has_ended()) {
      const auto datagram = socket_->receive(room_, 10ms);
      if (!datagram) return fail(tr("the sender is gone", "bên gửi không còn nữa"));
      if (*datagram && (*datagram)->size >= srt_header_size && u32_at(room_, 12) == own) session.take(ByteView(room_).first((*datagram)->size));
      if (Clock::now() - looked >= 10ms) {
        looked = Clock::now();
        session.look_after_line();
      }
      if (session.silence() > gone_after) return fail(tr("the sender stopped answering", "bên gửi không còn trả lời"));
      if (!session.can_decrypt()) return fail(cannot_decrypt());
    }
    (void)socket_->send(build_srt_control(SrtControl::Shutdown, 0, time_since(opened_), session.peer_socket(), Bytes(4, 0)));
    return {};
  }

  UdpSocketPtr socket_;
  Clock::time_point opened_{};
  EndingLog log_{"zuno_cast::srt"};
};

}  // namespace

Result<LiveInput> start_srt_input(const std::string& text, TsSink sink, StatusCallback report) {
  const SrtInputAddress address = TRY(parse_srt_address(text));
  LiveInput input;
  std::shared_ptr<SrtReceiver> receiver;
  if (address.listener) {
    // An empty host or "@" means all IPv4 interfaces.
    const std::string host = address.host.empty() || address.host == "@" ? "0.0.0.0" : address.host;
    // Bound here and not on the thread, so that a port already taken is an error for the caller.
    auto socket = bind_udp(host, address.port);
    if (!socket) {
      return fail(trf("cannot listen on port {} ({})", "không nghe được ở cổng {} ({})", address.port, socket.error().full()));
    }
    (*socket)->want_buffer(receive_buffer);
    // The callback is copied, because the first status is still reported from here; the other
    // branch can move it.
    auto listening = std::make_shared<Listening>(address, std::move(*socket), input.stop_flag(), std::move(sink), report);
    report(listening->waiting());
    receiver = std::move(listening);
  } else {
    receiver = std::make_shared<Calling>(address, input.stop_flag(), std::move(sink), std::move(report));
  }
  // The lambda shares ownership of the receiver, which therefore lives as long as the thread's
  // function does.
  TRY(input.run("zuno-srt-in", [receiver] { receiver->run_srt_receiver(); }));
  return input;
}

Result<LiveInput> open_srt_input(const LiveChannelPtr& channel, const std::string& address) {
  return start_srt_input(address, new_ts_sink(channel, "SRT"), new_status_callback(channel));
}

}  // namespace zuno
