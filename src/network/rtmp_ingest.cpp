#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <set>

#include "base/guarded.h"
#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "network/input_address.h"
#include "network/rtmp_link.h"
#include "network/rtmp_media.h"
#include "network/rtmp_receiver.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
constexpr uint32_t window = 2'500'000;
constexpr auto longest_silence = 10s;  // when another sender waits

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
    if (auto found = all->find(port); found != all->end()) all->erase(found);
  }
  const uint16_t port;
};

std::string_view without_slashes(std::string_view text) {
  while (text.starts_with('/')) text.remove_prefix(1);
  while (text.ends_with('/')) text.remove_suffix(1);
  return text;
}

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

class Listener {
 public:
  Listener(RtmpIngestAddress address, ListenerPtr socket, StopFlag stop, MediaSink sink, StatusCallback report)
      : address_(std::move(address)),
        own_port_(address_.port),
        socket_(std::move(socket)),
        stop_(std::move(stop)),
        sink_(std::move(sink)),
        report_(std::move(report)) {}

  void run_rtmp_ingest() {
    while (!stop_.is_set()) {
      ConnectionPtr connection = std::exchange(next_, nullptr);
      if (!connection) {
        auto accepted = socket_->accept(150ms);
        if (!accepted) stop_.wait(300ms);
        if (accepted) connection = std::move(*accepted);
      }
      if (!connection) continue;
      RtmpLink link(std::move(connection));
      const auto served = serve_rtmp_publisher(link);
      if (served) {
        report_(trf("RTMP: waiting on port {}", "RTMP: đang chờ ở cổng {}", address_.port));
        continue;
      }
      report_("RTMP: " + served.error().full());
      log_info("zuno_cast::rtmp", "rtmp in {}: {}", link.peer(), served.error().full());
    }
  }

 private:
  Result<> serve_rtmp_publisher(RtmpLink& link) {
    TRY(link.send(TRY(rtmp_server_hello(TRY(link.read_block(rtmp_client_hello_size, stop_))))));
    TRY(link.read_block(rtmp_block_size, stop_));
    RtmpMedia media;
    published_ = false;
    while (!stop_.is_set()) {
      const auto message = TRY(link.next(500ms));
      if (link.has_ended()) {
        if (published_) return {};
        return fail(tr("the sender left before publishing", "bên gửi đã rời đi trước khi phát"));
      }
      if (!message) {
        if (link.silence() < longest_silence) continue;
        // The cable of the one before may have come loose: it would hold the place for ever.
        auto waiting = socket_->accept(0ms);
        if (waiting && *waiting) {
          next_ = std::move(*waiting);
          return fail(tr("the sender fell silent", "bên gửi im lặng quá lâu"));
        }
      } else if (message->type == RtmpType::Command) {
        TRY(answer(link, decode_amf0(message->payload)));
      } else if (published_) {
        media.handle_rtmp_media(*message, sink_, report_);
      }
    }
    return {};
  }

  Result<> answer(RtmpLink& link, const AmfValues& command) {
    const std::string name = amf0_text(command, 0);
    const double transaction = amf0_number(command, 1);
    if (name == "connect") return answer_connect(link, transaction, find_amf0_text_property(command, "app").value_or(""));
    if (name == "releaseStream" || name == "FCPublish") {
      return link.send(encode_rtmp_command(0, {"_result", transaction, AmfNull(), AmfUndefined()}));
    }
    if (name == "createStream") return link.send(encode_rtmp_command(0, {"_result", transaction, AmfNull(), 1}));
    if (name == "publish") return answer_publish(link, amf0_text(command, 3));
    return {};
  }

  Result<> answer_connect(RtmpLink& link, double transaction, const std::string& app) {
    if (lower_ascii(without_slashes(app)) != lower_ascii(without_slashes(address_.app))) {
      report_(trf("RTMP: a sender used app \"{}\" (expected \"{}\")", "RTMP: một bên gửi dùng app \"{}\" (cần \"{}\")",
                  valid_utf8(app).substr(0, 100), address_.app));
    }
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

  Result<> answer_publish(RtmpLink& link, const std::string& key) {
    if (!address_.key.empty() && key != address_.key) {
      TRY(link.send(status_answer("error", "NetStream.Publish.BadName", "Wrong stream key")));
      return fail(tr("a sender used a wrong stream key", "một bên gửi dùng sai khóa luồng"));
    }
    const Bytes begin{0, 0, 0, 0, 0, 1};  // of stream 1
    Bytes out = encode_rtmp_chunks(RtmpChunkStream::Control, 0, RtmpType::UserControl, 0, begin);
    append(out, status_answer("status", "NetStream.Publish.Start", "Publishing"));
    TRY(link.send(out));
    report_(std::string(tr("RTMP: receiving", "RTMP: đang nhận")));
    published_ = true;
    return {};
  }

  const RtmpIngestAddress address_;
  const OwnPort own_port_;
  ListenerPtr socket_;
  ConnectionPtr next_;  // has come while the one before it was silent
  const StopFlag stop_;
  const MediaSink sink_;
  const StatusCallback report_;
  bool published_ = false;
};

bool is_literal(std::string_view host) {
  return host.find(':') != std::string_view::npos ||
         std::ranges::all_of(host, [](char letter) { return letter == '.' || (letter >= '0' && letter <= '9'); });
}

}  // namespace

Result<LiveInput> start_rtmp_ingest(const std::string& text, MediaSink sink, StatusCallback report) {
  const RtmpIngestAddress address = TRY(parse_rtmp_ingest_address(text));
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
  const auto address = parse_rtmp_ingest_address(text);
  if (!address) return true;  // it says what is wrong
  if (address->host == "0.0.0.0" || address->host == "::" || address->host == "[::]") return true;
  if (!is_literal(address->host) && lower_ascii(address->host) != "localhost") return false;
  if (own_ports().lock()->contains(address->port)) return true;  // playing from ourselves would take its only place
  return listen_tcp(address->host, address->port).has_value();
}

}  // namespace zuno
