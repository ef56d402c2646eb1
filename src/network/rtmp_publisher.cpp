/*
 * Sends an encoded stream to an RTMP server without making the caller wait for the network. The
 * caller's object turns packets into chunked bytes and puts them into a bounded queue; a detached
 * thread owns the socket, shakes hands, asks to publish and then sends what the queue holds. Both
 * sides share one link with the state, the socket and the server's stream number, and it outlives
 * whichever side goes first. Closing the queue leads to a goodbye, while the stop flag together
 * with stopping the socket breaks the thread off where it stands.
 */
#include "network/rtmp_publisher.h"

#include <algorithm>
#include <array>
#include <thread>

#include "base/channel.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "network/flv_packets.h"
#include "network/rtmp_protocol.h"
#include "platform/sockets.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using Clock = std::chrono::steady_clock;

// answer_limit covers the whole exchange of hellos, and starts anew for the TLS start and for each
// answer that is waited for.
constexpr milliseconds connect_limit = 5s, answer_limit = 10s;
constexpr milliseconds silence_limit = 30s;  // a network that stalls for less goes on where it was
constexpr milliseconds goodbye_limit = 1s;
// A full queue makes queue() fail instead of blocking the encoder's side.
constexpr size_t queued_messages = 4096;
// More would lie in the system, where it looks as if it were sent: with 4 MB there, a stalled stream is noticed 13 s
// late.
constexpr size_t unsent_in_system = 128 << 10;

// Another's words, cut and without what would disturb a line.
std::string quoted(std::string text) {
  // The cast matters where char is signed: bytes of UTF-8 letters would be negative there, count
  // as less than 0x20 and be lost.
  std::erase_if(text, [](char c) { return static_cast<unsigned char>(c) < 0x20 || c == 0x7F; });
  if (text.size() > 200) text.resize(200);
  return text;
}

// The app and the key stay apart because text() goes to the server as the connection's address,
// which names the app but leaves out the key.
struct PublishAddress {
  RtmpAddress server;
  std::string app, key;

  std::string text() const {
    const bool usual_port = server.port == (server.tls ? 443 : 1935);
    // A colon in the host means an IPv6 address, which needs brackets to keep its colons apart
    // from the port's: "::1" becomes "[::1]".
    const std::string host = server.host.find(':') == std::string::npos ? server.host : "[" + server.host + "]";
    return fmt::format("{}://{}{}/{}", server.tls ? "rtmps" : "rtmp", host,
                       usual_port ? "" : fmt::format(":{}", server.port), app);
  }
};

// A key given on its own wins, and the whole path is then the app. Otherwise the path's last part
// is the key, and a path without a slash is an error.
Result<PublishAddress> find_address(const RtmpDestination& destination) {
  PublishAddress address{.server = TRY(parse_rtmp_url(destination.url))};
  address.app = address.server.path;
  address.key = destination.key;
  if (!address.key.empty()) return address;
  // Slashes behind a question mark belong to the query and must not split the path:
  // "live/abc?x=a/b" gives the app "live" and the key "abc?x=a/b".
  const size_t slash = address.app.substr(0, address.app.find('?')).rfind('/');
  if (slash == std::string::npos) return fail(tr("missing stream key", "thiếu khóa luồng"));
  address.key = address.app.substr(slash + 1);
  address.app.resize(slash);
  return address;
}

// Held by both sides through a shared pointer, since the thread is never joined and may run on
// after the connection object is gone.
struct Link {
  std::shared_ptr<StreamConnection::Shared> shared;
  Guarded<ConnectionPtr> connection;  // so that letting go ends a stalled sending
  std::atomic<uint32_t> stream{1};    // the number that the server gave it
};

// The thread's side.
class Publisher {
 public:
  // shared_ refers into what link_ holds, so link_ must be declared before it, and link->shared
  // must be set before a Publisher is made.
  Publisher(std::shared_ptr<Link> link, RtmpDestination destination, Receiver<Bytes> messages)
      : link_(std::move(link)),
        shared_(*link_->shared),
        destination_(std::move(destination)),
        messages_(std::move(messages)) {}

  // The thread's whole life. Whatever step fails first gives the reason that end() receives. The
  // socket and the queue are shut before that, so nobody who sees the end finds them still in use
  // by this thread.
  void run() {
    Result<> result = publish();
    if (result) result = send_queued();
    if (connection_) connection_->stop();
    link_->connection.lock()->reset();
    messages_.close();
    shared_.end(result ? "" : result.error().full());
  }

 private:
  Result<> publish() {
    address_ = TRY(find_address(destination_));
    const RtmpAddress& server = address_.server;
    auto connected = connect_tcp(server.host, server.port, connect_limit);
    // A refusal is told apart because the host did answer: the port is wrong or the server is
    // down, not the network.
    if (!connected && is_refused(connected.error())) {
      return fail(trf("nothing is listening on {}:{}", "không có gì đang nghe ở {}:{}", server.host, server.port));
    }
    if (!connected) return fail(trf("cannot reach {}", "không kết nối được tới {}", server.host), connected.error());
    // The plain connection is already shared before TLS starts, so that the destructor can break
    // off a stalled TLS start too; the encrypted one then takes its place.
    TRY(keep(std::move(*connected)));
    if (server.tls) TRY(keep(TRY(start_tls(connection_, server.host, answer_limit))));
    connection_->limit_unsent(unsent_in_system);
    TRY(shake_hands());
    return ask_to_publish();
  }

  Result<> keep(ConnectionPtr connection) {
    connection_ = std::move(connection);
    *link_->connection.lock() = connection_;
    // The order is a pact with the destructor, which sets stop first and then looks for the
    // connection. Here the connection is stored first and stop is looked at afterwards, so at
    // least one side notices the other, however the two threads interleave.
    if (shared_.stop) return fail(tr("stopped", "đã dừng"));
    return {};
  }

  Result<> shake_hands() {
    TRY(send(rtmp_client_hello()));
    Bytes hello;
    // One deadline for the whole hello, so a server that sends a byte now and then cannot stretch
    // the wait.
    const auto deadline = Clock::now() + answer_limit;
    std::array<uint8_t, 4096> room;
    while (hello.size() < rtmp_server_hello_size) {
      // Never asks for more than the hello still lacks, because later bytes belong to reader_:
      // with 100 bytes missing, at most 100 are read even though there is room for 4096.
      const size_t missing = std::min(room.size(), rtmp_server_hello_size - hello.size());
      const ReadOutcome got = TRY(connection_->read(std::span(room).first(missing), left_until(deadline)));
      if (got.state == ReadState::TimedOut) return fail(no_answer());
      if (got.state == ReadState::Ended) return fail(tr("the server closed the connection", "máy chủ đã đóng kết nối"));
      append(hello, ByteView(room).first(got.size));
    }
    return send(TRY(rtmp_client_reply(hello)));
  }

  // Commands carry numbers from 1 to 5, by which answers are matched. The steps depend on each
  // other: createStream needs an accepted connect, and publish needs the stream number that
  // createStream brings.
  Result<> ask_to_publish() {
    TRY(send(rtmp_chunk_size_message()));
    TRY(send(encode_rtmp_command(0, {"connect", 1,
                                     AmfObject{{"app", address_.app},
                                               {"type", "nonprivate"},
                                               {"flashVer", "FMLE/3.0 (compatible; Zuno)"},
                                               {"tcUrl", address_.text()}}})));
    const std::string_view check_address = tr("check the server address", "hãy kiểm tra địa chỉ máy chủ");
    // Any "_result" will do here, as connect is the one command sent so far.
    TRY(wait_for_answer(check_address, [](const AmfValues& answer) { return amf0_text(answer, 0) == "_result"; }));

    // These two are sent without waiting for their answers. Those may arrive before the one to
    // createStream, which is why that one is recognized by its number 4.
    TRY(send(encode_rtmp_command(0, {"releaseStream", 2, AmfNull(), address_.key})));
    TRY(send(encode_rtmp_command(0, {"FCPublish", 3, AmfNull(), address_.key})));
    TRY(send(encode_rtmp_command(0, {"createStream", 4, AmfNull()})));
    const std::string_view check_key = tr("check the stream key", "hãy kiểm tra khóa luồng");
    const AmfValues created = TRY(wait_for_answer(check_key, [](const AmfValues& answer) {
      return amf0_text(answer, 0) == "_result" && amf0_number(answer, 1) == 4;
    }));
    const double stream = amf0_number(created, 3);
    // The number arrives as a double, and converting one that does not fit is undefined. Anything
    // outside the range, NaN included, leaves the default of 1.
    if (stream >= 1 && stream <= UINT32_MAX) link_->stream = static_cast<uint32_t>(stream);

    TRY(send(encode_rtmp_command(link_->stream, {"publish", 5, AmfNull(), address_.key, "live"})));
    TRY(wait_for_answer(check_key, [](const AmfValues& answer) {
      return find_amf0_text_property(answer, "code") == "NetStream.Publish.Start";
    }));
    // Goes straight to the socket before the queue is touched, so the server knows the format
    // before the first picture.
    return send(description());
  }

  // The metadata message: three AMF values one after the other, where "@setDataFrame" asks the
  // server to keep the "onMetaData" that follows. The sound's properties are there only when the
  // stream has sound.
  Bytes description() const {
    const StreamEncoding& encoding = destination_.encoding;
    AmfObject properties{{"width", encoding.width},
                         {"height", encoding.height},
                         {"framerate", encoding.fps},
                         {"videocodecid", 7},
                         {"videodatarate", encoding.video_kbps},
                         {"encoder", "Zuno"}};
    if (encoding.sound) {
      properties.insert(properties.end(), {{"audiocodecid", 10},
                                           {"audiodatarate", encoding.audio_kbps},
                                           {"audiosamplerate", 48'000},
                                           {"audiosamplesize", 16},
                                           {"stereo", true}});
    }
    Bytes payload;
    for (const AmfValue& value : AmfValues{"@setDataFrame", "onMetaData", std::move(properties)}) {
      encode_amf0(value, payload);
    }
    return encode_rtmp_chunks(RtmpChunkStream::Audio, 0, RtmpType::Data, link_->stream, payload);
  }

  // The first answer that `is_it` takes. A server that refuses says why, or just closes: `advice` tells what to do.
  template <class IsIt>
  Result<AmfValues> wait_for_answer(std::string_view advice, IsIt is_it) {
    const auto deadline = Clock::now() + answer_limit;
    while (Clock::now() < deadline) {
      // Messages that are already in reader_ come first: one read may have brought several
      // answers, and reading again would wait for bytes that are here.
      while (auto message = TRY(next_message())) {
        if (message->type != RtmpType::Command) continue;
        AmfValues answer = decode_amf0(message->payload);
        if (is_it(answer)) return answer;
        if (auto refusal = refusal_in(answer)) {
          return fail(
              trf("the server refused the stream ({}) - {}", "máy chủ từ chối luồng ({}) - {}", *refusal, advice));
        }
      }
      // A timeout needs no case of its own, since the outer loop then finds the deadline passed.
      const ReadState state = TRY(read_more(left_until(deadline)));
      if (state == ReadState::Ended) {
        return fail(trf("the server closed the connection - {}", "máy chủ đã đóng kết nối - {}", advice));
      }
    }
    return fail(no_answer());
  }

  std::optional<std::string> refusal_in(const AmfValues& answer) const {
    const bool is_error = amf0_text(answer, 0) == "_error";
    // An old server knows no releaseStream and says so; that changes nothing.
    const bool about_a_courtesy = is_error && (amf0_number(answer, 1) == 2 || amf0_number(answer, 1) == 3);
    // Refusals come in two forms: "_error" as the answer to a command, or a status whose level is
    // "error".
    const bool refused = is_error || find_amf0_text_property(answer, "level") == "error";
    if (!refused || about_a_courtesy) return {};
    for (std::string_view property : {"description", "code"}) {
      const auto words = find_amf0_text_property(answer, property);
      if (!words || words->empty()) continue;
      // The key is replaced before quoted() cuts the text. The other way round, a key of 20
      // letters starting at byte 190 would lose its end, no longer match, and show its first 10
      // letters.
      std::string shown = *words;
      // Some servers name the key, which nobody else may read. A short one is no secret, but may be part of a word.
      if (address_.key.size() >= 4) replace_all(shown, address_.key, "…");
      return quoted(std::move(shown));
    }
    return std::string(tr("without a reason", "không nêu lý do"));
  }

  // What the stream's thread queues, until it lets go or the server has had enough.
  Result<> send_queued() {
    shared_.state = ConnectionState::Live;
    while (!shared_.stop) {
      // The short wait lets the loop look at the stop flag and at the server's messages even while
      // nothing is queued.
      auto bytes = messages_.receive_for(100ms);
      if (bytes.state == ReceiveState::Closed) return say_goodbye();
      if (bytes) {
        auto sent = send(*bytes);
        // The bytes have left the queue whether or not they were sent, so this comes before the
        // check; shared_.sent grows only after success.
        shared_.queued -= bytes->size();
        if (!sent) {
          TRY(listen());  // the reason may have come before the end
          return fail(fmt::format("send: {}", sent.error().full()));
        }
        shared_.sent += bytes->size();
      }
      TRY(listen());
    }
    return {};
  }

  // Answers pings; the reason that a server gives for ending the stream becomes the error.
  Result<> listen() {
    // Reads until nothing is waiting. What arrived is parsed before the end is reported, so a
    // reason sent just before closing becomes the error rather than the bare closing.
    while (true) {
      const ReadState state = TRY(read_more(0ms));
      while (auto message = TRY(next_message())) {
        if (message->type != RtmpType::Command) continue;
        if (auto refusal = refusal_in(decode_amf0(message->payload))) {
          return fail(trf("the server ended the stream ({})", "máy chủ đã kết thúc luồng ({})", *refusal));
        }
      }
      if (state == ReadState::Ended) return fail(tr("the server closed the connection", "máy chủ đã đóng kết nối"));
      if (state == ReadState::TimedOut) return {};
    }
  }

  // Uses the short limit instead of silence_limit and waits for no answer, because close() waits
  // no longer than goodbye_limit for all of this.
  Result<> say_goodbye() {
    TRY(connection_->write_all(encode_rtmp_command(0, {"FCUnpublish", 6, AmfNull(), address_.key}), goodbye_limit));
    TRY(connection_->write_all(encode_rtmp_command(link_->stream, {"deleteStream", 7, AmfNull(), link_->stream.load()}),
                               goodbye_limit));
    connection_->finish();
    return {};
  }

  Result<ReadState> read_more(milliseconds limit) {
    std::array<uint8_t, 4096> room;
    const ReadOutcome got = TRY(connection_->read(room, limit));
    if (got.state == ReadState::Data) reader_.add(ByteView(room).first(got.size));
    return got.state;
  }

  // Pings are answered here, so they are served both while waiting for an answer and while
  // streaming. Nothing is returned when reader_ lacks the rest of a message; the caller must then
  // read more.
  Result<std::optional<RtmpMessage>> next_message() {
    auto message = TRY(reader_.next());
    if (!message) return std::nullopt;
    if (auto pong = answer_user_control(*message)) TRY(send(*pong));
    return message;
  }

  Result<> send(const Bytes& bytes) { return connection_->write_all(bytes, silence_limit); }

  static milliseconds left_until(Clock::time_point deadline) {
    // Rounded up, so that 0.4 ms left is a wait of 1 ms and not a busy loop of empty reads. A
    // deadline in the past gives 0.
    return std::max(std::chrono::ceil<milliseconds>(deadline - Clock::now()), 0ms);
  }
  static std::string_view no_answer() { return tr("the server does not answer", "máy chủ không trả lời"); }

  std::shared_ptr<Link> link_;
  StreamConnection::Shared& shared_;
  RtmpDestination destination_;
  Receiver<Bytes> messages_;
  ConnectionPtr connection_;
  PublishAddress address_;
  // Keeps the start of an incomplete message from one read to the next, also across the change
  // from asking to streaming.
  RtmpReader reader_;
};

class RtmpConnection final : public StreamConnection {
 public:
  // packets_ takes its settings here, before the body moves destination to the thread.
  explicit RtmpConnection(RtmpDestination destination) : packets_(destination.encoding.sound, destination.zero) {
    auto [sender, receiver] = make_channel<Bytes>(queued_messages);
    messages_ = std::move(sender);
    link_->shared = shared_;
    auto publisher = std::make_shared<Publisher>(link_, std::move(destination), std::move(receiver));
    // The thread's function holds the publisher and so keeps it alive. If no thread can be
    // started, the connection counts as ended from the beginning.
    if (!start_detached("zuno-rtmp-io", [publisher] { publisher->run(); })) {
      shared_->end(system_error(EAGAIN).text);
    }
  }
  ~RtmpConnection() override {
    // stop must be set before the connection is looked up, see keep(). Stopping the socket wakes a
    // thread that is stuck in sending; nobody waits for it to finish.
    shared_->stop = true;
    if (ConnectionPtr connection = link_->connection.copy()) connection->stop();
  }

  Result<> send_video(const EncodedVideoPacket& picture) override { return queue(packets_.video(picture)); }
  Result<> send_sound(const AacPacket& sound) override { return queue(packets_.sound(sound)); }

  // Closing the queue makes the thread say goodbye. This then waits up to 1 s for the state to
  // leave Live; before Live there is no stream to take leave of.
  void close() override {
    if (state() != ConnectionState::Live) return;
    messages_.close();
    const auto deadline = Clock::now() + goodbye_limit;
    while (state() == ConnectionState::Live && Clock::now() < deadline) std::this_thread::sleep_for(10ms);
  }

 private:
  Result<> queue(const std::vector<RtmpMessage>& messages) {
    for (const RtmpMessage& message : messages) {
      const auto chunk_stream = message.type == RtmpType::Audio ? RtmpChunkStream::Audio : RtmpChunkStream::Video;
      Bytes bytes = encode_rtmp_chunks(chunk_stream, message.time, message.type, link_->stream, message.payload);
      const size_t size = bytes.size();
      // Counted before it is handed over: the thread may send the message and subtract its size at
      // once, which would take the counter below zero. A failed hand-over takes it back.
      shared_->queued += size;
      const SendResult sent = messages_.send(std::move(bytes));
      if (sent == SendResult::Sent) continue;
      shared_->queued -= size;
      return fail(sent == SendResult::Full
                      ? tr("network too slow (send queue full)", "mạng quá chậm (hàng đợi gửi đã đầy)")
                      : tr("connection closed", "kết nối đã đóng"));
    }
    return {};
  }

  FlvPackets packets_;
  std::shared_ptr<Link> link_ = std::make_shared<Link>();
  Sender<Bytes> messages_;
};

}  // namespace

// Returns without waiting for the server, as connecting happens on the thread.
StreamConnectionPtr publish_rtmp(RtmpDestination destination) {
  return std::make_unique<RtmpConnection>(std::move(destination));
}

}  // namespace zuno
