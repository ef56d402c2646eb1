/*
 * Checks the inputs that fetch a stream by HTTP or receive it by SRT, together with the playlist
 * parser, the AES and MP4 readers and the local live server they work with. Small HTTP servers
 * inside the tests play a broadcaster that fails, restarts or pauses, and the input is judged by
 * what it requests or by what reaches its live channel. For SRT our own sender talks to our own
 * input, partly through a relay that drops packets. Inputs work on threads of their own, so the
 * tests poll for a result with a time limit.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "base/guarded.h"
#include "containers/annexb.h"
#include "containers/ts_muxer.h"
#include "network/hls_playlist.h"
#include "network/live_muxer.h"
#include "network/live_server.h"
#include "network/mp4_demuxer.h"
#include "network/receivers.h"
#include "network/srt_input.h"
#include "network/srt_protocol.h"
#include "network/srt_sender.h"
#include "network/srt_session.h"
#include "platform/http.h"
#include "support/encoded_clip.h"
#include "support/http_server.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

TEST(HlsPlaylist, ReadsSegmentsWithTheirKeysMapsAndRanges) {
  // The commas inside quoted values must not split an attribute list, and the slash in the token
  // of the base address must not count as a folder.
  const HlsPlaylist list = parse_m3u8(
      "#EXTM3U\r\n#EXT-X-TARGETDURATION:4\r\n#EXT-X-MEDIA-SEQUENCE:100\r\n"
      "#EXT-X-MAP:URI=\"init.mp4\",BYTERANGE=\"700@0\"\r\n#EXT-X-KEY:METHOD=AES-128,URI=\"/key?a=1,2\",IV=0x1\r\n"
      "#EXTINF:4,\r\n#EXT-X-BYTERANGE:1000@700\r\nall.mp4\r\n#EXTINF:4,\r\n#EXT-X-BYTERANGE:500\r\nall.mp4\r\n"
      "#EXT-X-KEY:METHOD=NONE\r\n//cdn/last.ts\r\n#EXT-X-KEY:METHOD=AES-128,URI=\"key\"\r\nmore.ts\r\n#EXT-X-ENDLIST\r\n",
      "https://host/live/index.m3u8?token=a/b");
  ASSERT_EQ(list.segments.size(), 4u);
  EXPECT_EQ(list.media_sequence, 100u);
  EXPECT_EQ(list.target_duration, 4);
  EXPECT_TRUE(list.ended);
  // 1000 bytes from 700 on end at 1699. The next range names no offset and so continues at 1700,
  // ending at 2199.
  EXPECT_EQ(list.segments[0].data, (HlsPart{"https://host/live/all.mp4", "700-1699"}));
  EXPECT_EQ(list.segments[1].data.range, "1700-2199");
  EXPECT_EQ(list.segments[0].map, (HlsPart{"https://host/live/init.mp4", "0-699"}));
  EXPECT_EQ(list.segments[0].key->uri, "https://host/key?a=1,2");
  EXPECT_EQ(list.segments[0].key->iv.back(), 1);
  // A key without an IV uses the number of the segment: the list begins at 100 and this is the
  // fourth, so 103.
  EXPECT_EQ(list.segments[3].key->iv.back(), 103);
  EXPECT_FALSE(list.segments[2].key);
  EXPECT_EQ(list.segments[2].data.uri, "https://cdn/last.ts");

  const HlsPlaylist master = parse_m3u8("#EXT-X-STREAM-INF:CODECS=\"a,b\",BANDWIDTH=800\nlow\n#EXT-X-STREAM-INF:X=1\nnone", "http://h/");
  ASSERT_EQ(master.variants.size(), 2u);
  EXPECT_EQ(master.variants[0].bandwidth, 800u);
  const HlsPlaylist listened = parse_m3u8("#EXT-X-STREAM-INF:BANDWIDTH=75900,CODECS=\"mp4a.40.2\",AUDIO=\"a\"\nsound", "http://h/");
  EXPECT_EQ(listened.variants.at(0).bandwidth, 0u) << "never chosen before a picture";
  EXPECT_EQ(parse_m3u8("#EXT-X-KEY:METHOD=SAMPLE-AES\nx", "").error, "encrypted HLS SAMPLE-AES (DRM) is not supported - only AES-128");
  EXPECT_EQ(parse_m3u8("#EXT-X-KEY:METHOD=AES-128\nx", "").error, "AES-128 key without URI");
  // A number that cannot be used gives way to 6 seconds.
  EXPECT_EQ(parse_m3u8("#EXT-X-TARGETDURATION:nan", "").target_duration, 6) << "else the list is asked for without a pause";
}

// The server first offers segments 500 and 501 and refuses the second one once. The input must ask
// for that segment again without repeating the first. Then the list starts over at 0, as after a
// restart, and the new segments must be fetched although their numbers are lower.
TEST(HlsInput, ShowsNothingTwiceAfterAFailureAndFollowsAServerThatCountsFromTheBeginningAgain) {
  std::atomic<bool> anew{false}, failed{false}, fetched{false}, fetched_anew{false};
  std::atomic<int> firsts{0};
  const HttpServer server([&](const std::string& head, const HttpServer::Writer& write) {
    if (head.contains(".m3u8")) {
      const std::string name = anew ? "new" : "old";
      write(HttpServer::page(fmt::format("#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:{}\n#EXTINF:1,\n{}1.ts\n#EXTINF:1,\n{}2.ts\n",
                                         anew ? 0 : 500, name, name)));
      return;
    }
    firsts += head.contains("old1");
    // The exchange makes the first request fail and lets later ones through.
    if (head.contains("old2") && !failed.exchange(true)) {
      write("HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
      return;
    }
    if (head.contains("old2")) fetched = true;
    if (head.contains("new2")) fetched_anew = true;
    // A transport stream null packet: 4 bytes of header and 184 of filling make the required 188.
    std::string packet("\x47\x1f\xff\x10", 4);  // one that holds nothing
    write(HttpServer::page(packet + std::string(184, '\xff')));
  });
  const LiveChannelPtr channel = get_live_channel("hls-test");
  const LiveInput input = open_hls_input(channel, server.address("/live.m3u8")).value();
  const auto soon = [](const std::atomic<bool>& reached) {
    // Waits up to 3000 * 10 ms = 30 s.
    for (int i = 0; i < 3000 && !reached; ++i) std::this_thread::sleep_for(10ms);
    return reached.load();
  };
  EXPECT_TRUE(soon(fetched));
  // By now the second segment has come through after its failure, so a repeat of the first would
  // have been counted.
  EXPECT_EQ(firsts, 1);
  anew = true;
  EXPECT_TRUE(soon(fetched_anew));
  remove_live_channel(channel);
}

TEST(HlsInput, SaysWhenAnAddressGivesNoStream) {
  const HttpServer server([](const std::string&, const HttpServer::Writer& write) { write(HttpServer::page("<!DOCTYPE html>")); });
  const LiveChannelPtr channel = get_live_channel("page-test");
  const LiveInput input = open_hls_input(channel, server.address("/")).value();
  const auto said = [&] { return channel->get_live_status().text.starts_with("HTTP: this address gives no stream"); };
  for (int i = 0; i < 3000 && !said(); ++i) std::this_thread::sleep_for(10ms);
  EXPECT_TRUE(said()) << channel->get_live_status().text;
  remove_live_channel(channel);
}

TEST(HttpInput, IsNoLaterAfterABreakOfTheLine) {
  constexpr auto line_breaks_for = 3s;
  TsMuxer muxer(false, false);
  Bytes before, after;
  int pictures = 0;
  for (const PipelineMessage& message : encoded_clip(100, false)) {
    const auto* picture = std::get_if<EncodedVideoPacket>(&message);
    // The first 10 pictures are sent before the break and the other 90 after it.
    if (picture) muxer.write_video(*picture, pictures++ < 10 ? before : after);
  }
  Guarded<Clock::time_point> line_is_back;
  const HttpServer server([&](const std::string&, const HttpServer::Writer& write) {
    // Without a Content-Length the body lasts until the connection closes, so the pause looks like
    // a line that has gone silent.
    write("HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + std::string(before.begin(), before.end()));
    std::this_thread::sleep_for(line_breaks_for);
    *line_is_back.lock() = Clock::now();
    write(std::string(after.begin(), after.end()));
  });
  const LiveChannelPtr channel = get_live_channel("break-test");
  const LiveInput input = open_hls_input(channel, server.address("/live.ts")).value();
  ASSERT_TRUE(channel->wait_for_format(30s));
  const auto stream = channel->subscribe_live_channel(NewFormat::Follow);
  for (size_t seen = stream->backlog.size(); seen < 90; ++seen) ASSERT_TRUE(stream->pieces.receive_for(30s));
  // The break lasted 3 s, and the pieces must be here within 1.5 s of its end. An input that kept
  // the break as a lasting delay would be too late.
  EXPECT_LT(Clock::now() - *line_is_back.lock(), line_breaks_for / 2);
  remove_live_channel(channel);
}

TEST(AesCbc, OpensWhatItClosed) {
  const AesBlock key{1, 2, 3}, other{1, 2, 4}, iv{9};
  for (size_t size : {0, 15, 16, 100}) {
    const Bytes plain(size, 7);
    const Bytes closed = encrypt_aes_cbc(key, iv, plain).value();
    // Padding adds between 1 and 16 bytes, so a full block grows too: 0 and 15 become 16, 16
    // becomes 32 and 100 becomes 112.
    EXPECT_EQ(closed.size(), (size / 16 + 1) * 16);
    EXPECT_EQ(decrypt_aes_cbc(key, iv, closed).value(), plain);
    const auto wrong = decrypt_aes_cbc(other, iv, closed);
    // A wrong key usually shows in the padding, but by chance the padding may look valid; then the
    // content must differ.
    EXPECT_TRUE(!wrong || *wrong != plain);
  }
  EXPECT_EQ(decrypt_aes_cbc(key, iv, Bytes(1000)).error().text, "encrypted segment size 1000 is not a multiple of 16");
}

TEST(Mp4Demuxer, ReadsWhatTheMuxerMadeInPiecesOfAnySize) {
  LiveMuxer muxer;
  muxer.set_audio_format({});
  Bytes stream;
  size_t pictures = 0;
  for (const PipelineMessage& message : encoded_clip(40, false)) {
    if (const auto* sound = std::get_if<AacPacket>(&message)) muxer.queue_live_audio({*sound->data, sound->time});
    const auto* picture = std::get_if<EncodedVideoPacket>(&message);
    if (!picture) continue;
    const auto fragment = muxer.mux_live_sample({*picture->data, picture->time, picture->time + 400'000, picture->key, false});
    if (!fragment) continue;
    // The init segment is taken when the first fragment appears and goes in front of it, as a
    // player would receive them. Samples that yield no fragment are not counted.
    if (pictures++ == 0) stream = muxer.init_segment();
    append(stream, fragment->data);
  }
  // Single bytes cut the stream inside each box header, 1000 bytes cut it at arbitrary places, and
  // the last size hands over everything at once. The result must be the same.
  for (size_t piece : {size_t{1}, size_t{1000}, stream.size()}) {
    Mp4Demuxer demuxer;
    std::vector<FeedPacket> packets;
    for (size_t at = 0; at < stream.size(); at += piece) {
      demuxer.demux(ByteView(stream).subspan(at, std::min(piece, stream.size() - at)), packets);
    }
    size_t found = 0, keys = 0, sounds = 0;
    for (const FeedPacket& packet : packets) {
      sounds += std::holds_alternative<AudioFrame>(packet);
      const auto* frame = std::get_if<VideoFrame>(&packet);
      if (!frame) continue;
      ++found;
      // A key frame counts only if its own data holds the parameter sets, as a decoder that begins
      // there needs them.
      keys += frame->key && find_parameter_sets(frame->data, false).complete();
      // The tolerance of 200, or 20 microseconds, allows for rounding to the clock of the file.
      EXPECT_NEAR(static_cast<double>(frame->show_time - frame->decode_time), 400'000, 200);
    }
    EXPECT_EQ(found, pictures) << piece;
    EXPECT_EQ(keys, 2u) << piece;
    EXPECT_GT(sounds, 50u) << piece;
    EXPECT_TRUE(demuxer.has_audio());
  }
  // Damage must end in nothing worse than missing pictures.
  for (size_t i = 0; i < 2000; ++i) {
    Bytes damaged(stream.begin(), stream.begin() + 6000);
    // The factors spread the damage over the data: for i = 1, byte 1919 becomes 31 and byte 329 is
    // inverted. The second one always hits the first 900 bytes. Nothing is expected of the
    // packets; the demuxer just must not crash or throw.
    damaged[i * 7919 % damaged.size()] = static_cast<uint8_t>(i * 31);
    damaged[i * 104'729 % 900] ^= 0xff;
    Mp4Demuxer demuxer;
    std::vector<FeedPacket> packets;
    demuxer.demux(damaged, packets);
  }
}

TEST(LiveServer, AnswersOurOwnPagesAlone) {
  const LiveChannelPtr channel = get_live_channel("server-test");
  channel->set_live_init({'i', 'n', 'i', 't'}, "avc1.640028");
  channel->push_live_fragment({'K', 'E', 'Y'}, true);
  const auto ask = [&](const std::string& key, const std::string& origin) {
    const ConnectionPtr connection = connect_tcp("127.0.0.1", start_live_server(), 2s).value();
    (void)connection->write_all("GET /live/" + key + " HTTP/1.1\r\nHost: x\r\n" + origin + "\r\n", 2s);
    std::string answer;
    std::array<uint8_t, 4096> room;
    // A live answer has no end, so reading stops at the last bytes that can be expected: the
    // fragment, or the blank line of a refusal.
    while (!answer.ends_with("KEY") && !answer.ends_with("close\r\n\r\n")) {
      const auto read = connection->read(room, 5s);
      if (!read || read->state != ReadState::Data) break;
      answer.append(room.begin(), room.begin() + static_cast<ptrdiff_t>(read->size));
    }
    return answer;
  };
  const std::string ours = ask("server-test", "Origin: zuno://app\r\n");
  EXPECT_TRUE(ours.starts_with("HTTP/1.1 200 OK")) << ours;
  EXPECT_TRUE(ours.ends_with("\r\n\r\ninitKEY")) << ours;
  // The backlog counts bytes: 4 of init and 3 of KEY.
  EXPECT_NE(ours.find("X-Backlog: 7\r\n"), std::string::npos);
  EXPECT_TRUE(ask("server-test", "Origin: https://elsewhere.example\r\n").starts_with("HTTP/1.1 403"));
  EXPECT_TRUE(ask("nobody", "").starts_with("HTTP/1.1 404"));
  remove_live_channel(channel);
}

// What goes through loses one packet in ten, in both directions, and maybe every report of a loss.
class BadLine {
 public:
  BadLine(uint16_t target, bool reports_arrive) : reports_arrive_(reports_arrive), front_(bind_udp("127.0.0.1", 0).value()), back_(connect_udp(resolve("127.0.0.1", target, 1s).value().front()).value()) {
    // The sender talks to front_, and back_ is connected to the receiver; each thread carries one
    // direction. They start in the body, once all members exist.
    threads_[0] = std::thread([this] { pump(*front_, true); });
    threads_[1] = std::thread([this] { pump(*back_, false); });
  }
  ~BadLine() {
    stop_ = true;
    for (std::thread& thread : threads_) thread.join();
  }
  uint16_t port() const { return front_->local().port(); }

 private:
  void pump(UdpSocket& from, bool forward) {
    Bytes room(2000);
    for (uint32_t n = 7; !stop_;) {
      const auto got = from.receive(room, 50ms);
      if (!got || !*got) continue;
      // The address of the sender is learnt from its packets and shared with the other thread,
      // which needs it to return the answers.
      if (forward) *client_.lock() = (*got)->sender;
      n = n * 1'664'525 + 1'013'904'223;
      // Drops a packet when the upper half of n is a multiple of 10 whose low byte is not zero: 20
      // is dropped, 25 passes, and 2560 passes as well. Each direction runs through the same fixed
      // sequence.
      if (n >> 16 & 0xff && (n >> 16) % 10 == 0) continue;
      const auto data = ByteView(room).first((*got)->size);
      const auto control = read_srt_control(data);
      if (!reports_arrive_ && control && control->type == SrtControl::LossReport) continue;
      if (forward) (void)back_->send(data);
      else (void)front_->send_to(data, client_.copy());
    }
  }
  const bool reports_arrive_;
  UdpSocketPtr front_, back_;
  Guarded<SocketAddress> client_;
  std::atomic<bool> stop_ = false;
  std::thread threads_[2];
};

struct HeardBySrt {
  // The members below are initialised before this body runs, so port is already known and the two
  // containers are ready for the callbacks.
  explicit HeardBySrt(const std::string& options) {
    const std::string address = fmt::format("srt://127.0.0.1:{}?mode=listener{}", port, options);
    input = start_srt_input(address, [this](std::span<const uint8_t> data) { append(*received.lock(), data); },
                            [this](std::string text) { reports.lock()->push_back(std::move(text)); });
  }
  const uint16_t port = bind_udp("127.0.0.1", 0).value()->local().port();
  Guarded<Bytes> received;
  Guarded<std::vector<std::string>> reports;
  // Declared last and therefore destroyed first, while the containers that its callbacks write to
  // still exist. The failure is a placeholder until the constructor assigns the real result.
  Result<LiveInput> input = fail("not started");
};

StreamConnectionPtr send_srt(uint16_t port, const std::string& options) {
  auto sender = connect_srt_caller(fmt::format("srt://127.0.0.1:{}?{}", port, options), {320, 180, 30, 500, 0, false, false});
  // Waits at most 10 s and returns the sender in whatever state it is, since some tests expect a
  // refusal.
  for (int i = 0; i < 1000 && sender->state() == ConnectionState::Connecting; ++i) std::this_thread::sleep_for(10ms);
  return sender;
}

TEST(SrtInput, TakesNobodyWithoutItsPassphrase) {
  HeardBySrt heard("&passphrase=0123456789");
  ASSERT_TRUE(heard.input) << heard.input.error().full();
  EXPECT_EQ(send_srt(heard.port, "passphrase=9876543210")->state(), ConnectionState::Ended);
  EXPECT_EQ(heard.reports.copy().back(), "SRT: a sender used a wrong passphrase");
  EXPECT_EQ(send_srt(heard.port, "")->state(), ConnectionState::Ended);
  EXPECT_EQ(heard.reports.copy().back(), "SRT: a sender came without the passphrase");
}

TEST(SrtInput, ASenderThatBrokeOffReturnsAtOnce) {
  HeardBySrt heard("");
  ASSERT_TRUE(heard.input) << heard.input.error().full();
  std::optional<BadLine> line(std::in_place, heard.port, true);
  const auto gone = send_srt(line->port(), "");
  ASSERT_EQ(gone->state(), ConnectionState::Live) << gone->problem();
  // With the relay gone, the receiver still holds a connection whose sender has fallen silent. The
  // next sender, which comes directly, must not have to wait for that one to expire.
  line.reset();  // it cannot say goodbye
  const auto back = send_srt(heard.port, "");
  EXPECT_EQ(back->state(), ConnectionState::Live) << back->problem();
}

TEST(SrtSession, GoesOnAfterMoreWasLostThanItCanWaitFor) {
  std::string heard;
  const TsSink sink = [&](std::span<const uint8_t> data) { heard.append(data.begin(), data.end()); };
  SrtSession session({.first_number = 7}, sink, [](const Bytes&) {});
  // Packet 8 never comes, and the jump to 50,000 leaves a gap too large to wait for. Each packet
  // carries a letter made from its last digit: 7 gives h, 9 gives j, 0 gives a and 1 gives b.
  for (const uint32_t number : {7u, 9u, 50'000u, 50'001u}) {
    Bytes packet = build_srt_data_header({.number = number});
    packet.push_back(static_cast<uint8_t>('a' + number % 10));
    session.take(packet);
  }
  EXPECT_EQ(heard, "hjab");
}

class SrtOverABadLine : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(ReportsOfLosses, SrtOverABadLine, testing::Bool(),
                         [](const auto& info) { return info.param ? "Arrive" : "GetLost"; });

// With the parameter false, reports of losses never arrive, so the sender has to repeat packets
// without being told. The two runs also differ in cipher: GCM is asked for in one and nothing in
// the other.
TEST_P(SrtOverABadLine, EverythingArrivesInItsOrder) {
  HeardBySrt heard("&latency=1000&passphrase=0123456789");
  ASSERT_TRUE(heard.input) << heard.input.error().full();
  const BadLine line(heard.port, GetParam());
  const std::string cipher = GetParam() ? "&cryptomode=gcm" : "";
  const auto sender = send_srt(line.port(), "latency=1000&passphrase=0123456789" + cipher);
  ASSERT_EQ(sender->state(), ConnectionState::Live) << sender->problem();
  size_t pictures = 0;
  for (const PipelineMessage& message : encoded_clip(60, false)) {
    const auto* picture = std::get_if<EncodedVideoPacket>(&message);
    if (!picture) continue;
    ++pictures;
    ASSERT_TRUE(sender->send_video(*picture));
    std::this_thread::sleep_for(5ms);
  }
  sender->close();
  const auto count = [&] {
    const Bytes all = heard.received.copy();
    size_t starts = 0;  // of pictures: packets of their stream that begin a unit
    // The second byte 0x41 combines the mark for the start of a unit with the upper bits of stream
    // 0x100, whose lower byte is 0.
    for (size_t at = 0; at + 188 <= all.size(); at += 188) starts += all[at] == 0x47 && all[at + 1] == 0x41 && all[at + 2] == 0;
    return starts;
  };
  // Repeats take time, so the pictures get up to 8 s to arrive after the close.
  for (int i = 0; i < 800 && count() < pictures; ++i) std::this_thread::sleep_for(10ms);
  EXPECT_EQ(count(), pictures);
  // The counters of the packets tell their order.
  const Bytes all = heard.received.copy();
  int last = -1, breaks = 0;
  for (size_t at = 0; at + 188 <= all.size(); at += 188) {
    // Takes all packets of the picture stream, also those that do not begin a unit; the others
    // have counters of their own.
    if ((all[at + 1] & 0x1f) != 1 || all[at + 2] != 0) continue;
    // The counter has four bits, so 0 must follow 15. A packet lost, doubled or out of place
    // breaks the row; the first one has nothing to be compared with, hence the -1.
    breaks += last >= 0 && (all[at + 3] & 15) != (last + 1) % 16;
    last = all[at + 3] & 15;
  }
  EXPECT_EQ(breaks, 0);
}

}  // namespace
}  // namespace zuno
