/*
 * Receives live streams from RTMP senders that call in on a port of ours, one at a time.
 * run_rtmp_ingest() alternates between greeting callers and serving the one who has won the place.
 * A greeting thread makes the handshake, answers commands until a publish request with the right
 * key, and leaves the link in next_; the ingest thread takes it from there, welcomes the sender
 * and passes its media to the sink. place_free_ and next_ tie these threads together. The ports in
 * use are also recorded for the whole process, so that is_rtmp_listener() can tell an address of
 * ours from that of a server.
 */
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <set>
#include <vector>

#include "base/guarded.h"
#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "network/input_address.h"
#include "network/rtmp_link.h"
#include "network/rtmp_media.h"
#include "network/rtmp_receiver.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
constexpr uint32_t window = 2'500'000;
constexpr auto longest_silence = 10s;  // when another sender waits
constexpr auto greeting_limit = 5s;    // from the connection to the right key
constexpr size_t most_greeted = 8;

// The ports on which inputs of ours listen.
Guarded<std::multiset<uint16_t>>& own_ports() {
  static Guarded<std::multiset<uint16_t>> all;
  return all;
}
struct OwnPort {
  explicit OwnPort(uint16_t port) : port(port) { own_ports().lock()->insert(port); }
  OwnPort(const OwnPort&) = delete;
  ~OwnPort() {
    auto all = own_ports().lock();
    // Erases one entry through its iterator; erasing by value would remove those of other inputs
    // with the same port too.
    if (auto found = all->find(port); found != all->end()) all->erase(found);
  }
  const uint16_t port;
};

std::string_view without_slashes(std::string_view text) {
  while (text.starts_with('/')) text.remove_prefix(1);
  while (text.ends_with('/')) text.remove_suffix(1);
  return text;
}

// The payload is the number in four bytes, with one more byte for the types that need it, such as
// the peer bandwidth.
Bytes control(RtmpType type, uint32_t value, std::optional<uint8_t> more = {}) {
  Bytes payload;
  append_number<4>(payload, value);
  if (more) payload.push_back(*more);
  return encode_rtmp_chunks(RtmpChunkStream::Control, 0, type, 0, payload);
}

Bytes status_answer(std::string_view level, std::string_view code, std::string_view description) {
  return encode_rtmp_command(1, {"onStatus", 0, AmfNull(),
                                 AmfObject{{"level", std::string(level)},
                                           {"code", std::string(code)},
                                           {"description", std::string(description)}}});
}

// One sender has the place. Whoever comes is greeted on a thread of his own and must show the key within seconds, so that
// nobody keeps out the right one by standing in the door.
class Listener {
 public:
  Listener(RtmpIngestAddress address, ListenerPtr socket, StopFlag stop, MediaSink sink, StatusCallback report)
      : address_(std::move(address)),
        own_port_(address_.port),
        socket_(std::move(socket)),
        stop_(std::move(stop)),
        sink_(std::move(sink)),
        report_(std::move(report)) {}
  ~Listener() {
    // The greeting threads use this object, so it must outlive them.
    for (Greeting& greeting : greetings_) greeting.thread.join();
  }

  void run_rtmp_ingest() {
    while (!stop_.is_set()) {
      greet_callers(150ms);
      const LinkPtr link = take_next();
      if (!link) continue;
      const auto served = serve_rtmp_publisher(*link);
      // Only now can a greeting put a link into next_ again; one that finished while the place was
      // taken has dropped its link.
      place_free_ = true;
      report_(served ? trf("RTMP: waiting on port {}", "RTMP: đang chờ ở cổng {}", address_.port)
                     : "RTMP: " + served.error().full());
      if (!served) log_info("zuno_cast::rtmp", "rtmp in {}: {}", link->peer(), served.error().full());
    }
  }

 private:
  using LinkPtr = std::unique_ptr<RtmpLink>;
  struct Greeting {
    std::thread thread;
    std::shared_ptr<std::atomic<bool>> done;
  };

  // Empties the slot in the same locked step, so that one link is not served twice.
  LinkPtr take_next() { return std::exchange(*next_.lock(), nullptr); }

  void greet_callers(std::chrono::milliseconds limit) {
    // Joins just those that have set done, so that this thread does not wait for a greeting still
    // under way.
    std::erase_if(greetings_, [](Greeting& greeting) {
      if (!*greeting.done) return false;
      greeting.thread.join();
      return true;
    });
    // With eight greetings under way nobody more is accepted; the short wait keeps the caller's
    // loop from spinning.
    if (greetings_.size() == most_greeted) return void(stop_.wait(20ms));
    auto accepted = socket_->accept(limit);
    // An error gets a pause, since it may come back at once. An empty result means that nobody
    // called within the limit.
    if (!accepted) stop_.wait(300ms);
    if (!accepted || !*accepted) return;
    auto done = std::make_shared<std::atomic<bool>>(false);
    auto thread = start_thread("zuno-rtmp-greet", [this, done, connection = std::move(*accepted)] {
      guarded("RTMP sender", [&] { greet(std::make_unique<RtmpLink>(connection)); });
      *done = true;
    });
    if (thread) greetings_.push_back({std::move(*thread), std::move(done)});
  }

  void greet(LinkPtr link) {
    const std::string peer = link->peer();
    const auto greeted = hear_key(*link);
    if (!greeted) {
      // While a sender is being received, a failed caller must not replace its status. The log
      // notes it all the same.
      if (place_free_) report_("RTMP: " + greeted.error().full());
      // Without the port, further connections from one computer give the same text.
      return endings_.lock()->note(fmt::format("rtmp in {}: {}", peer.substr(0, peer.rfind(':')), greeted.error().full()));
    }
    auto next = next_.lock();
    // Checked under the lock of next_, so that of two callers with the right key one gets the
    // slot. The other's link ends with this function.
    if (place_free_ && !*next) *next = std::move(link);
  }

  // Until the sender has asked to publish with the right key.
  Result<> hear_key(RtmpLink& link) {
    const auto end = std::chrono::steady_clock::now() + greeting_limit;
    link.trust(false);
    // The handshake has a fixed order: their hello, our answer, then one more block of theirs,
    // which is read only to get past it.
    TRY(link.send(TRY(rtmp_server_hello(TRY(link.read_block(rtmp_client_hello_size, stop_, greeting_limit))))));
    TRY(link.read_block(rtmp_block_size, stop_, greeting_limit));
    while (!stop_.is_set() && std::chrono::steady_clock::now() < end) {
      // Short waits, so that the stop flag and the time limit are looked at even when the sender
      // says nothing.
      const auto message = TRY(link.next(200ms));
      if (link.has_ended()) return fail(tr("the sender left before publishing", "bên gửi đã rời đi trước khi phát"));
      if (message && message->type == RtmpType::Command && TRY(answer(link, decode_amf0(message->payload)))) {
        link.trust(true);
        return {};
      }
    }
    return fail(tr("a sender did not begin to publish", "một bên gửi không bắt đầu phát"));
  }

  Result<> serve_rtmp_publisher(RtmpLink& link) {
    place_free_ = false;
    // The sender hears that it may publish only here, once it has the place, not when its key was
    // accepted.
    TRY(welcome(link));
    RtmpMedia media;
    while (!stop_.is_set()) {
      const auto message = TRY(link.next(500ms));
      // Leaving is no error: the status goes back to waiting.
      if (link.has_ended()) return {};
      // The cable of this one may have come loose: it would hold the place for ever.
      place_free_ = !message && link.silence() >= longest_silence;
      if (place_free_) {
        greet_callers(0ms);
        if (*next_.lock()) return fail(tr("the sender fell silent", "bên gửi im lặng quá lâu"));
      } else if (message && message->type == RtmpType::Command) {
        if (TRY(answer(link, decode_amf0(message->payload)))) TRY(welcome(link));  // it begins anew
      } else if (message) {
        media.handle_rtmp_media(*message, sink_, report_);
      }
    }
    return {};
  }

  // True once the sender may publish.
  Result<bool> answer(RtmpLink& link, const AmfValues& command) {
    const std::string name = amf0_text(command, 0);
    const double transaction = amf0_number(command, 1);
    if (name == "connect") {
      // A missing app counts as an empty one.
      TRY(answer_connect(link, transaction, find_amf0_text_property(command, "app").value_or("")));
    } else if (name == "releaseStream" || name == "FCPublish") {
      // The transaction number goes back as it came, since the sender matches answers to its
      // commands by it.
      TRY(link.send(encode_rtmp_command(0, {"_result", transaction, AmfNull(), AmfUndefined()})));
    } else if (name == "createStream") {
      // The stream's number is 1, the same that welcome() and status_answer() use.
      TRY(link.send(encode_rtmp_command(0, {"_result", transaction, AmfNull(), 1})));
    } else if (name == "publish") {
      // Values 0 to 3 are the command's name, the transaction, a null and the stream key. Without
      // a key in our address, any is accepted.
      if (address_.key.empty() || amf0_text(command, 3) == address_.key) return true;
      // The refusal goes out first, as the error returned next ends the link.
      TRY(link.send(status_answer("error", "NetStream.Publish.BadName", "Wrong stream key")));
      return fail(tr("a sender used a wrong stream key", "một bên gửi dùng sai khóa luồng"));
    }
    return false;
  }

  Result<> answer_connect(RtmpLink& link, double transaction, const std::string& app) {
    // Case and outer slashes do not count: "/Live/" equals "live". Another app is reported but
    // still answered, for the key decides.
    if (lower_ascii(without_slashes(app)) != lower_ascii(without_slashes(address_.app))) {
      report_(trf("RTMP: a sender used app \"{}\" (expected \"{}\")", "RTMP: một bên gửi dùng app \"{}\" (cần \"{}\")",
                  valid_utf8(app).substr(0, 100), address_.app));
    }
    // These settings and the result go out together, and the sender continues with its next
    // command after them.
    Bytes out = control(RtmpType::WindowSize, window);
    append(out, control(RtmpType::PeerBandwidth, window, 2));
    append(out, rtmp_chunk_size_message());
    append(out, encode_rtmp_command(0, {"_result", transaction, AmfObject{{"fmsVer", "FMS/3,0,1,123"}, {"capabilities", 31}},
                                        AmfObject{{"level", "status"},
                                                  {"code", "NetConnection.Connect.Success"},
                                                  {"description", "Connection succeeded."},
                                                  {"objectEncoding", 0}}}));
    return link.send(out);
  }

  Result<> welcome(RtmpLink& link) {
    // Two bytes for the event, 0 for a stream that begins, and four for the stream's number.
    const Bytes begin{0, 0, 0, 0, 0, 1};  // of stream 1
    Bytes out = encode_rtmp_chunks(RtmpChunkStream::Control, 0, RtmpType::UserControl, 0, begin);
    append(out, status_answer("status", "NetStream.Publish.Start", "Publishing"));
    TRY(link.send(out));
    report_(std::string(tr("RTMP: receiving", "RTMP: đang nhận")));
    return {};
  }

  const RtmpIngestAddress address_;
  const OwnPort own_port_;
  const ListenerPtr socket_;
  const StopFlag stop_;
  const MediaSink sink_;
  const StatusCallback report_;
  std::vector<Greeting> greetings_;
  // Atomic, for the ingest thread writes it while greeting threads read it.
  std::atomic<bool> place_free_ = true;  // or held by one who has fallen silent
  Guarded<LinkPtr> next_;                // who has shown the key and gets the place
  Guarded<EndingLog> endings_{EndingLog("zuno_cast::rtmp")};
};

// A colon means IPv6; otherwise digits and dots alone make a numeric address.
bool is_literal(std::string_view host) {
  return host.find(':') != std::string_view::npos ||
         std::ranges::all_of(host, [](char letter) { return letter == '.' || (letter >= '0' && letter <= '9'); });
}

}  // namespace

Result<LiveInput> start_rtmp_ingest(const std::string& text, MediaSink sink, StatusCallback report) {
  const RtmpIngestAddress address = TRY(parse_rtmp_ingest_address(text));
  // The port is opened before the thread starts, so that a taken port comes back as the result of
  // this call.
  auto socket = listen_tcp(address.host, address.port, 500ms);
  if (!socket) {
    return fail(trf("cannot listen on port {} ({})", "không nghe được ở cổng {} ({})", address.port, socket.error().full()));
  }
  report(trf("RTMP: waiting on port {} (app \"{}\")", "RTMP: đang chờ ở cổng {} (app \"{}\")", address.port, address.app));
  LiveInput input;
  auto listener = std::make_shared<Listener>(address, std::move(*socket), input.stop_flag(), std::move(sink), std::move(report));
  TRY(input.run("zuno-rtmp-in", [listener = std::move(listener)] { listener->run_rtmp_ingest(); }));
  return input;
}

bool is_rtmp_listener(const std::string& text) {
  // Tells whether we should listen at this address rather than call it. For a numeric host or
  // "localhost" it tries to listen there, which works only with an address of this computer.
  const auto address = parse_rtmp_ingest_address(text);
  if (!address) return true;  // it says what is wrong
  if (address->host == "0.0.0.0" || address->host == "::" || address->host == "[::]") return true;
  if (!is_literal(address->host) && lower_ascii(address->host) != "localhost") return false;
  // A port on which we listen counts as free: playing from ourselves would take its only place. Then the address alone
  // decides, for other computers use the same port.
  const bool is_own_port = own_ports().lock()->contains(address->port);
  // Port 0 lets the system choose a free one. When an input of ours holds port 1935, trying 1935
  // would fail even though the address is ours.
  return listen_tcp(address->host, is_own_port ? 0 : address->port).has_value();
}

}  // namespace zuno
