/*
 * Checks how a live stream is sent out by RTMP and SRT. The FLV packaging is tested on plain data
 * first; then real connections run over loopback, against an RTMP server on a thread of the test
 * and against ffmpeg and srt-live-transmit as separate programs. A connection starts in the state
 * Connecting and changes by itself, so the tests wait for that change before they send pictures,
 * close, and compare what arrived or what problem was reported. Times count 100 ns, while RTMP
 * messages carry milliseconds.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <fstream>
#include <thread>

#include "containers/ts_muxer.h"
#include "network/flv_packets.h"
#include "network/hex.h"
#include "network/rtmp_publisher.h"
#include "network/srt_protocol.h"
#include "network/srt_sender.h"
#include "platform/sockets.h"
#include "support/encoded_clip.h"
#include "support/media_probe.h"
#include "temporary_folder.h"

// POSIX leaves it to the program to declare this; posix_spawnp hands it to the child as its
// environment.
extern char** environ;

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

SharedBytes shared(Bytes bytes) { return std::make_shared<Bytes>(std::move(bytes)); }

// A key frame with its parameter sets, and one that refers to it.
const Bytes key_picture = from_hex("00000001 67640028ac 00000001 68ee3cb0 00000001 6588840010");
// Its first unit, 09f0, is an access unit delimiter, so here a picture does not begin with its own
// slice.
const Bytes next_picture = from_hex("00000001 09f0 00000001 419a2211");

// Writes each message as a letter, its first two payload bytes and its time, as in "v1701@3000 ".
// In a video message 17 is a key frame and 27 another frame; the second byte is 00 for a header
// and 01 for media. Whatever is not video is shown as "a".
std::string kinds(const std::vector<RtmpMessage>& messages) {
  std::string text;
  for (const RtmpMessage& message : messages) {
    text += fmt::format("{}{}@{} ", message.type == RtmpType::Video ? "v" : "a",
                        to_hex(ByteView(message.payload).first(2)), message.time);
  }
  return text;
}

TEST(FlvPackets, BeginWithTheHeadersAndAKeyFrame) {
  FlvPackets packets(true, {});
  // Nothing may go out before a key frame, since a decoder could not begin with it; this sound and
  // the picture after it are dropped, not kept for later.
  EXPECT_EQ(kinds(packets.sound({shared({1, 2}), 0})), "");
  EXPECT_EQ(kinds(packets.video({shared(next_picture), 0, false})), "");
  // The first key frame sets the zero of the stream, so 50,000,000 becomes 0. Both headers must
  // come before the picture.
  const auto first = packets.video({shared(key_picture), 50'000'000, true});
  EXPECT_EQ(kinds(first), "v1700@0 aaf00@0 v1701@0 ");
  // After five bytes of FLV comes the decoder configuration: version 1, then profile and level
  // copied from the parameter set (640028), then each set with its count and its two-byte length.
  EXPECT_TRUE(to_hex(first[0].payload)
                  .starts_with("1700000000"
                               "01640028ffe1"
                               "0005"
                               "67640028ac"
                               "01"
                               "0004"
                               "68ee3cb0"));
  EXPECT_EQ(to_hex(first[1].payload), "af001190");
  // The start code has become a four-byte length, 5, and the parameter sets are left out because
  // the header already carried them.
  EXPECT_EQ(to_hex(first[2].payload),
            "1701000000"
            "00000005"
            "6588840010");

  EXPECT_EQ(kinds(packets.sound({shared({1, 2}), 40'000'000})), "");  // from before the first picture
  // 50,210,000 - 50,000,000 = 210,000 units of 100 ns, which is 21 ms.
  EXPECT_EQ(kinds(packets.sound({shared({1, 2}), 50'210'000})), "aaf01@21 ");
  EXPECT_EQ(kinds(packets.video({shared(next_picture), 70'000'000, false})), "v2701@2000 ");
  EXPECT_EQ(kinds(packets.video({shared(key_picture), 80'000'000, true})),
            "v1701@3000 ");  // the same headers: not again

  Bytes changed = key_picture;
  // Byte 7 is the level: four bytes of start code, then 67, 64 and 00 come before it. A changed
  // parameter set must bring a new header ahead of the picture.
  changed[7] = 0x1F;  // an encoder made anew, with another level
  EXPECT_EQ(kinds(packets.video({shared(changed), 90'000'000, true})), "v1700@4000 v1701@4000 ");
}

TEST(FlvPackets, GoOnInTheTimeOfAnEarlierConnection) {
  // With a start given, the first picture does not become zero: (170,000,000,000 - 10,000,000) /
  // 10,000 = 16,999,000 ms. This is above 16,777,215, the most that 24 bits hold.
  FlvPackets packets(false, 10'000'000);
  EXPECT_EQ(kinds(packets.video({shared(key_picture), 170'000'000'000, true})), "v1700@16999000 v1701@16999000 ");
  EXPECT_EQ(kinds(packets.sound({shared({1}), 170'000'000'000})), "");  // none was announced
}

TEST(SrtDestination, ReadsItsOptions) {
  // The address is untidy on purpose: a space in front, an IPv6 host in brackets, an empty option
  // between two ampersands, escaped characters and an option that nobody knows. None of these may
  // spoil the rest.
  const SrtDestination to = parse_srt_destination(
                                " srt://[::1]:9000/?latency=120&streamid=live%2Fcam&&pbkeylen=32"
                                "&cryptomode=2&passphrase=a%26b%20c&other=1")
                                .value();
  EXPECT_EQ(to.host, "::1");
  EXPECT_EQ(to.port, 9000);
  EXPECT_EQ(to.latency, 120);
  EXPECT_EQ(to.stream_id, "live/cam");
  EXPECT_EQ(to.key_length, 32);
  EXPECT_TRUE(to.gcm);
  EXPECT_EQ(to.passphrase, "a&b c");
  for (const auto& [url, problem] : std::initializer_list<std::pair<const char*, const char*>>{
           {"SRT://host:1", "URL must start with srt://"},
           {"srt://host", "missing port (srt://host:port)"},
           {"srt://:9000", "missing host"},
           {"srt://host:99999", "bad port"},
           {"srt://host:1?mode=listener", "only caller mode is supported (the other side must listen)"},
           {"srt://host:1?cryptomode=9", "cryptomode must be 1 (AES-CTR) or 2 (AES-GCM)"},
       }) {
    EXPECT_EQ(parse_srt_destination(url).error().text, problem);
  }
}

// Returns as soon as the state differs from the one given, or after the limit with the state
// unchanged. Callers must therefore check what they get.
ConnectionState state_after(StreamConnection& connection, ConnectionState before, Clock::duration limit = 20s) {
  const auto deadline = Clock::now() + limit;
  while (connection.state() == before && Clock::now() < deadline) std::this_thread::sleep_for(1ms);
  return connection.state();
}

// An RTMP server that takes one publisher, knows only the commands that it must, and answers `publish` as told.
class RtmpServer {
 public:
  explicit RtmpServer(std::string answer) : answer_(std::move(answer)) {
    // The thread starts in the body because app and key are declared after thread_; an initialiser
    // there would start it before they exist.
    thread_ = std::thread([this] { serve(); });
  }
  ~RtmpServer() {
    // Stopping the listener ends a waiting accept and stopping the client ends a waiting read.
    // Without both the join could last up to 20 s.
    listener_->stop();
    if (ConnectionPtr client = client_.copy()) client->stop();
    thread_.join();
  }
  std::string url(std::string_view path) const {
    return fmt::format("rtmp://localhost:{}/{}", listener_->port(), path);
  }

  std::string commands() { return commands_.copy(); }
  Guarded<std::vector<RtmpMessage>> media;

 private:
  // Collects all bytes in one buffer until the client's hello is complete, answers it, and treats
  // what follows the client's second block as RTMP messages. Commands are answered at once; other
  // messages are stored for the test.
  void serve() {
    auto accepted = listener_->accept(20s);
    if (!accepted || !*accepted) return;
    const ConnectionPtr client = *accepted;
    *client_.lock() = client;
    Bytes received;
    RtmpReader reader;
    std::array<uint8_t, 65536> room;
    size_t greeted = 0;
    while (true) {
      const auto got = client->read(room, 20s);
      if (!got || got->state != ReadState::Data) return;
      append(received, ByteView(room).first(got->size));
      if (greeted == 0 && received.size() >= rtmp_client_hello_size) {
        (void)client->write_all(*rtmp_server_hello(ByteView(received).first(rtmp_client_hello_size)), 5s);
        greeted = rtmp_client_hello_size + rtmp_block_size;
      }
      if (greeted == 0 || received.size() <= greeted) continue;
      reader.add(ByteView(received).subspan(greeted));
      // The reader has taken the rest. The handshake bytes stay as a prefix of fixed length, so
      // that the next bytes again begin at greeted.
      received.resize(greeted);
      while (auto message = reader.next().value()) {
        if (message->type == RtmpType::Command) {
          take(*client, decode_amf0(message->payload));
        }
        else
          media.lock()->push_back(std::move(*message));
      }
    }
  }

  void take(Connection& client, const AmfValues& command) {
    const std::string name = amf0_text(command, 0);
    *commands_.lock() += name + " ";
    // The number of the command is sent back, because the client uses it to match answers to its
    // requests.
    const double number = amf0_number(command, 1);
    if (name == "connect") app = find_amf0_text_property(command, "app").value_or("");
    if (name == "connect" || name == "createStream") {
      (void)client.write_all(encode_rtmp_command(0, {"_result", number, AmfNull(), 7}), 5s);
    }
    // Many servers do not know these two commands, so they are refused here and the publisher has
    // to go on regardless.
    if (name == "releaseStream" || name == "FCPublish") {
      (void)client.write_all(
          encode_rtmp_command(0, {"_error", number, AmfNull(), AmfObject{{"level", "error"}, {"code", "NetConnection.Call.Failed"}}}), 5s);
    }
    if (name != "publish") return;
    // Stored before the answer goes out, which is why a test can read it once the stream is live.
    // The values in front of it are the name, the number and a null.
    key = amf0_text(command, 3);
    // An empty answer stands for a server that hangs up without giving a reason.
    if (answer_.empty()) return client.stop();
    const std::string level = answer_ == "NetStream.Publish.Start" ? "status" : "error";
    (void)client.write_all(
        encode_rtmp_command(7, {"onStatus", 0, AmfNull(), AmfObject{{"level", level}, {"code", answer_}}}), 5s);
  }

  std::string answer_;
  ListenerPtr listener_ = *listen_tcp("127.0.0.1", 0);
  Guarded<ConnectionPtr> client_;
  Guarded<std::string> commands_;
  std::thread thread_;

 public:
  std::string app, key;  // read them once the stream is live
};

TEST(RtmpPublisher, PublishesAndSaysGoodbye) {
  RtmpServer server("NetStream.Publish.Start");
  auto stream = publish_rtmp({server.url("live/backup?x=1"), "key", {.width = 640, .height = 360}});
  ASSERT_EQ(state_after(*stream, ConnectionState::Connecting), ConnectionState::Live) << stream->problem();
  EXPECT_EQ(server.app, "live/backup?x=1");
  EXPECT_EQ(server.key, "key");
  ASSERT_TRUE(stream->send_video({shared(key_picture), 0, true}));
  stream->close();
  stream.reset();
  const auto deadline = Clock::now() + 20s;
  // The server reads the goodbye on its own thread, so it may arrive there after the stream object
  // is gone.
  while (server.commands().find("deleteStream") == std::string::npos && Clock::now() < deadline) {
    std::this_thread::sleep_for(1ms);
  }
  EXPECT_EQ(server.commands(), "connect releaseStream FCPublish createStream publish FCUnpublish deleteStream ");
  const auto media = server.media.lock();
  ASSERT_EQ(media->size(), 4u);  // the description, two headers, a picture
  EXPECT_EQ(media->front().type, RtmpType::Data);
  EXPECT_EQ(media->back().stream, 7u);
}

TEST(RtmpPublisher, SaysWhyItIsRefused) {
  struct Case {
    const char* answer;
    const char* path;
    const char* problem;
  };
  // In the first case the server repeats the stream key in its answer, and the message must show
  // an ellipsis in its place. The last case has no key in either the path or the options, so it
  // fails without any answer from the server.
  for (const Case& c : {Case{"NetStream.Publish.BadName: key7", "live/key7",
                             "the server refused the stream (NetStream.Publish.BadName: …) - check the stream key"},
                        Case{"", "live/a", "the server closed the connection - check the stream key"},
                        Case{"", "live", "missing stream key"}}) {
    RtmpServer server(c.answer);
    auto stream = publish_rtmp({server.url(c.path), "", {}});
    EXPECT_EQ(state_after(*stream, ConnectionState::Connecting), ConnectionState::Ended);
    EXPECT_EQ(stream->problem(), c.problem);
  }
  auto nobody = publish_rtmp({"rtmp://127.0.0.1:1/live", "key", {}});
  state_after(*nobody, ConnectionState::Connecting);
  EXPECT_EQ(nobody->problem(), "nothing is listening on 127.0.0.1:1");
}

TEST(RtmpPublisher, AnotherServerFollowsAStreamOfManyHours) {
  const TemporaryFolder folder;
  const std::string file = folder / "received.flv";
  // Port 0 lets the system pick a free port. The listener is gone at the end of this statement,
  // which leaves the port to ffmpeg.
  const uint16_t port = (*listen_tcp("127.0.0.1", 0))->port();
  const std::string url = fmt::format("rtmp://127.0.0.1:{}/live/key", port);
  std::thread server([&] {
    (void)std::system(fmt::format("ffmpeg -v error -listen 1 -i '{}' -c copy -copyts -y '{}' 2>&1", url, file).c_str());
  });
  // From here on the time needs more than 24 bits: 4 h 39 min 37 s.
  constexpr int64_t before = 167'770'000'000;
  StreamConnectionPtr stream;
  const auto deadline = Clock::now() + 20s;
  // ffmpeg needs a moment before it listens. A connection that has ended is of no further use, so
  // each attempt makes a new one; any other problem ends the loop and shows in the check below.
  do {
    // The negative start moves the first picture to 16,777,000 ms. The limit of 24 bits,
    // 16,777,216, is thus crossed 216 ms into the clip, while pictures are being sent.
    stream = publish_rtmp({url, "", {.width = 320, .height = 180}, -before});
    state_after(*stream, ConnectionState::Connecting);
  } while (stream->problem().starts_with("nothing is listening") && Clock::now() < deadline);
  ASSERT_EQ(stream->state(), ConnectionState::Live) << stream->problem();
  for (const auto& message : encoded_clip(90, false)) {
    auto* picture = std::get_if<EncodedVideoPacket>(&message);
    EXPECT_TRUE(picture ? stream->send_video(*picture) : stream->send_sound(std::get<AacPacket>(message)));
  }
  stream->close();
  server.join();
  const auto streams = probe_media(file);
  ASSERT_EQ(streams.size(), 3u);
  EXPECT_EQ(streams[0]["nb_read_packets"], "90");
  EXPECT_NEAR(streams[0].number("start_time"), 16'777, 0.1);
  EXPECT_NEAR(streams[1].number("start_time"), streams[0].number("start_time"), 0.05);
  // Decodes the whole file; any complaint would appear as text.
  EXPECT_EQ(run_and_read("ffmpeg -v error -i '" + file + "' -f null - 2>&1"), "");
}

// Another implementation's receiver, writing what it gets to a file.
class SrtReceiver {
 public:
  explicit SrtReceiver(const std::string& options) {
    // The socket closes at the end of the statement and leaves a free port for the receiver.
    port_ = (*bind_udp("127.0.0.1", 0))->local().port();
    const std::string url = fmt::format("srt://127.0.0.1:{}?mode=listener{}", port_, options);
    // With exec the program takes the place of the shell, so process_ is the receiver itself and
    // the signal in the destructor reaches it.
    const std::string command = fmt::format("exec srt-live-transmit -q '{}' file://con > {}", url, file());
    const char* arguments[] = {"sh", "-c", command.c_str(), nullptr};
    EXPECT_EQ(posix_spawnp(&process_, "sh", nullptr, nullptr, const_cast<char**>(arguments), environ), 0);
  }
  ~SrtReceiver() {
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
  }
  std::string file() const { return folder_ / "received.ts"; }
  std::string url(std::string_view options) const { return fmt::format("srt://localhost:{}{}", port_, options); }
  Bytes received() const {
    std::ifstream in(file(), std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(in), {});
  }

  // Once the receiver listens.
  StreamConnectionPtr connect(std::string_view options) const {
    const auto deadline = Clock::now() + 20s;
    while (true) {
      auto stream = connect_srt_caller(url(options), {.video_kbps = 20'000});
      state_after(*stream, ConnectionState::Connecting);
      if (!stream->problem().starts_with("nothing is listening") || Clock::now() > deadline) return stream;
    }
  }

 private:
  TemporaryFolder folder_;
  uint16_t port_ = 0;
  pid_t process_ = 0;
};

TEST(SrtSender, EverythingArrivesAlsoTheEnd) {
  // SRT uses the larger of the two latencies, so the receiver holds data back for 2.5 s. That
  // makes the limit of 2 s below meaningful: a close that waited for playback would exceed it.
  SrtReceiver receiver("&passphrase=correct horse&latency=2500");
  auto stream = receiver.connect("?passphrase=correct%20horse&pbkeylen=24&latency=200");
  ASSERT_EQ(stream->state(), ConnectionState::Live) << stream->problem();
  Bytes picture = next_picture, expected;
  picture.resize(20'000, 0x55);
  TsMuxer muxer(false, true);
  for (int i = 0; i < 50; ++i) {
    const EncodedVideoPacket packet{shared(i ? picture : key_picture), i * 100'000, i == 0};
    // The same pictures go through a muxer of our own, and the file must match its output byte for
    // byte.
    muxer.write_video(packet, expected);
    ASSERT_TRUE(stream->send_video(packet));
  }
  const auto closing = Clock::now();
  stream->close();
  stream.reset();
  EXPECT_LT(Clock::now() - closing, 2s);           // nobody waits for what the receiver holds back
  // An incomplete last block is not written, so the comparison stops at a whole one: of 1,000,000
  // bytes, 244 * 4096 = 999,424 count.
  expected.resize(expected.size() / 4096 * 4096);  // the receiver writes whole blocks
  const auto deadline = Clock::now() + 20s;
  while (receiver.received().size() < expected.size() && Clock::now() < deadline) std::this_thread::sleep_for(10ms);
  EXPECT_TRUE(receiver.received() == expected) << receiver.received().size() << " of " << expected.size() << " bytes";
}

TEST(SrtSender, SaysWhyItIsRefused) {
  struct Case {
    const char* receiver;
    const char* options;
    const char* problem;
  };
  // In the first two cases the receiver rejects the handshake. With enforcedencryption=0 it
  // accepts the connection in spite of the keys, so our side has to notice the key state and end
  // the stream itself.
  for (const Case& c : {
           Case{"&passphrase=another secret", "?passphrase=correct%20horse",
                "(wrong passphrase, code 1010) - check that"},
           Case{"&passphrase=another secret", "", "if the receiver uses a passphrase, set the same one here"},
           Case{"&passphrase=another secret&enforcedencryption=0", "?passphrase=correct%20horse",
                "wrong SRT passphrase (the receiver uses a different one)"},
           Case{"&enforcedencryption=0", "?passphrase=correct%20horse", "the SRT receiver has no passphrase"},
       }) {
    const SrtReceiver receiver(c.receiver);
    const auto stream = receiver.connect(c.options);
    EXPECT_EQ(stream->state(), ConnectionState::Ended);
    EXPECT_NE(stream->problem().find(c.problem), std::string::npos) << stream->problem();
  }
}

}  // namespace
}  // namespace zuno
