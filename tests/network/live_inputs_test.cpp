/*
 * Drives live inputs with real traffic and checks what comes out at the far end. Streams made by
 * ffmpeg go through a demuxer from a file or through a UDP input into a channel, where a
 * subscriber finds them; RTMP senders on the loopback address reach an ingest that hands packets
 * and reports to callbacks. Address parsing and channel delivery are tested in memory. Socket
 * tests pick a free port first and then poll with a limited number of short sleeps, since input
 * arrives on other threads.
 */
#include <gtest/gtest.h>
#include <sched.h>

#include <algorithm>
#include <fstream>
#include <thread>

#include "base/guarded.h"
#include "network/input_address.h"
#include "network/flv_packets.h"
#include "network/live_channel.h"
#include "network/receivers.h"
#include "network/rtmp_link.h"
#include "network/rtmp_media.h"
#include "network/rtmp_publisher.h"
#include "network/rtmp_receiver.h"
#include "network/ts_demuxer.h"
#include "platform/sockets.h"
#include "support/encoded_clip.h"
#include "support/media_probe.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

// Copies the characters without a terminating zero, so two values compare equal exactly when their
// texts do.
std::vector<uint8_t> bytes(std::string_view text) { return {text.begin(), text.end()}; }

TEST(LiveChannel, ReadersBeginWithTheLastKeyPictureAndSlowOnesAreLeftBehind) {
  LiveChannel channel("one");
  // Without an init there is nothing a reader could start with, so subscribing yields nothing.
  EXPECT_FALSE(channel.subscribe_live_channel(NewFormat::Follow));
  channel.set_live_init(bytes("format"), "avc1");
  // The first letter decides the key flag: K1 and K2 are key pictures, a, b and c are not.
  for (const char* piece : {"K1", "a", "K2", "b", "c"}) channel.push_live_fragment(bytes(piece), piece[0] == 'K');
  // The 4 is how many pieces may wait unread. The backlog is separate from that queue and starts
  // at the latest key picture: K2, b, c.
  auto page = channel.subscribe_live_channel(NewFormat::Follow, 4);
  auto file = channel.subscribe_live_channel(NewFormat::End, 4);
  ASSERT_TRUE(page && file);
  EXPECT_EQ(*page->init, bytes("format"));
  ASSERT_EQ(page->backlog.size(), 3u);
  EXPECT_EQ(*page->backlog[0].data, bytes("K2"));

  channel.set_live_init(bytes("format"), "avc1");  // the same: nothing happens
  // A changed init splits the two kinds of reader: End finds its queue closed, Follow gets the new
  // init as an ordinary piece ahead of K3.
  channel.set_live_init(bytes("larger"), "avc1");
  channel.push_live_fragment(bytes("K3"), true);
  EXPECT_EQ(file->pieces.try_receive().state, ReceiveState::Closed);
  EXPECT_EQ(*page->pieces.try_receive()->data, bytes("larger"));
  EXPECT_EQ(*page->pieces.try_receive()->data, bytes("K3"));

  // The queue was emptied above, so four of these fit and the fifth does not. That ends the
  // subscription, yet the four already queued can still be read before Closed shows.
  for (int i = 0; i < 5; ++i) channel.push_live_fragment(bytes("x"), false);
  for (int i = 0; i < 4; ++i) EXPECT_TRUE(page->pieces.try_receive());
  EXPECT_EQ(page->pieces.try_receive().state, ReceiveState::Closed);

  auto again = channel.subscribe_live_channel(NewFormat::Follow);
  // Here even a Follow reader is closed, unlike at the change to "larger", where the codecs stayed
  // "avc1" and the third argument was left out.
  channel.set_live_init(bytes("with sound"), "avc1,mp4a", true);
  EXPECT_EQ(again->pieces.try_receive().state, ReceiveState::Closed);
  // What follows a key picture is of no use without it.
  again = channel.subscribe_live_channel(NewFormat::Follow);
  // The subscription was made after the new init and before any key picture, so y is withheld and
  // K4 is the first piece to arrive.
  channel.push_live_fragment(bytes("y"), false);
  channel.push_live_fragment(bytes("K4"), true);
  EXPECT_EQ(*again->pieces.try_receive()->data, bytes("K4"));
}

TEST(TsDemuxer, SeparatesWhatAnotherProgramMade) {
  const TemporaryFolder folder;
  const std::string file = folder.path() / "clip.ts";
  // Two seconds at 25 pictures a second make 50 pictures, and a key picture every 25 makes two of
  // them. The counts below rest on these numbers.
  run_and_read("ffmpeg -v error -f lavfi -i testsrc2=size=320x180:rate=25:duration=2 -f lavfi -i sine=duration=2 "
               "-c:v libx264 -g 25 -c:a aac -ac 2 '" + file + "'");
  std::ifstream in(file, std::ios::binary);
  const std::vector<uint8_t> stream{std::istreambuf_iterator<char>(in), {}};
  // Stops here if ffmpeg produced next to nothing; the damage further down starts at the eleventh
  // packet and needs some to choose from.
  ASSERT_GT(stream.size(), 188u * 20);

  // Uses a new demuxer for each run, so that no state passes from one piece size to the next.
  const auto demux = [&](const std::vector<uint8_t>& stream, size_t piece) {
    TsDemuxer demuxer;
    std::vector<FeedPacket> packets;
    // The last piece may be shorter, and min keeps subspan within the stream.
    for (size_t at = 0; at < stream.size(); at += piece) {
      demuxer.demux_ts_bytes(std::span(stream).subspan(at, std::min(piece, stream.size() - at)), packets);
    }
    // Whatever the demuxer still holds at the end of the stream joins the same list; counting
    // without this could miss the last units.
    demuxer.finish(packets);
    EXPECT_TRUE(demuxer.has_audio());
    return packets;
  };
  // 1316 is seven whole packets of 188 bytes, 37 cuts packets at changing places (188 = 5 * 37 +
  // 3), and the last hands over everything at once. The results must not depend on it.
  for (size_t piece : {size_t{1316}, size_t{37}, stream.size()}) {
    size_t pictures = 0, keys = 0, reordered = 0, sounds = 0;
    // Lies below zero so that a first decode time of 0 still counts as rising.
    int64_t last = -1;
    for (const FeedPacket& packet : demux(stream, piece)) {
      if (const auto* frame = std::get_if<VideoFrame>(&packet)) {
        ++pictures;
        keys += frame->key;
        // libx264 uses B-frames by default, so many pictures are shown at another time than they
        // are decoded, while decode times must still rise strictly.
        reordered += frame->show_time != frame->decode_time;
        EXPECT_GT(frame->decode_time, last);
        last = frame->decode_time;
      }
      const auto* format = std::get_if<AudioFormat>(&packet);
      // Packets that are no AudioFormat leave a null pointer and pass; each format that does come
      // must be this one.
      EXPECT_TRUE(!format || *format == (AudioFormat{{0x12, 0x10}, 44'100, 2}));
      sounds += std::holds_alternative<AudioFrame>(packet);
    }
    EXPECT_EQ(pictures, 50u) << piece;
    EXPECT_EQ(keys, 2u) << piece;
    EXPECT_GT(reordered, 10u) << piece;
    // An AAC frame holds 1024 samples, so two seconds give 88200 / 1024, about 86 frames. The
    // margin of 2 allows for what the encoder adds at the ends.
    EXPECT_NEAR(static_cast<double>(sounds), 2 * 44'100 / 1024.0, 2) << piece;
  }

  // One lost packet costs the picture that it was part of, and no other.
  std::vector<uint8_t> damaged = stream;
  // Bytes 1 and 2 of a packet carry its PID and, as 0x40 in byte 1, the mark of a new unit. 1 and
  // 0 thus mean PID 0x100 without that mark, which ffmpeg gives to the first stream, here the
  // video.
  const auto is_inside_picture = [&](size_t at) { return damaged[at + 2] == 0 && damaged[at + 1] == 1; };  // no new unit begins
  for (size_t at = 188 * 10; at < damaged.size(); at += 188) {
    if (!is_inside_picture(at)) continue;
    // Takes out exactly one packet of 188 bytes, so the ones after it keep their alignment and
    // only the contents have a hole.
    damaged.erase(damaged.begin() + static_cast<ptrdiff_t>(at), damaged.begin() + static_cast<ptrdiff_t>(at + 188));
    break;
  }
  const auto left = demux(damaged, 1316);
  // 50 pictures less the damaged one: it is left out, not handed on incomplete.
  EXPECT_EQ(std::ranges::count_if(left, [](const FeedPacket& packet) { return std::holds_alternative<VideoFrame>(packet); }), 49);
}

TEST(InputAddresses, SayWhatTheyMeanOrWhatIsWrong) {
  // Escapes are decoded after the query is split at &, otherwise the passphrase would end at "a".
  // The brackets only keep the colons of an IPv6 address apart from the port and are not part of
  // the host.
  const auto srt = parse_srt_address("  srt://[::1]:9000/?latency=500&passphrase=a%26bcdefghij&pbkeylen=32&mode=listener ");
  ASSERT_TRUE(srt) << srt.error().full();
  EXPECT_EQ(srt->host, "::1");
  EXPECT_EQ(srt->port, 9000);
  EXPECT_EQ(srt->latency, 500);
  EXPECT_EQ(srt->passphrase, "a&bcdefghij");
  EXPECT_EQ(srt->key_length, 32u);
  EXPECT_TRUE(srt->listener);
  // Without a host the input listens, unless mode says otherwise, as in the next line.
  EXPECT_TRUE(parse_srt_address("srt://:9000")->listener);
  EXPECT_FALSE(parse_srt_address("srt://:9000?mode=caller")->listener);

  const auto group = parse_udp_address("udp://@239.1.1.1:5000");
  EXPECT_TRUE(group->multicast);
  EXPECT_EQ(group->group, "239.1.1.1");
  EXPECT_FALSE(parse_udp_address("udp://192.168.1.10:5000")->multicast);

  // The user ends at the first colon, so the password may contain another. %40 becomes @ only
  // after the split at the real @. The url comes back without user and password but keeps port,
  // path and query.
  const auto camera = parse_rtsp_address("rtsp://ad%6Din:p%40ss:word@cam:8554/stream1?x=1");
  EXPECT_EQ(camera->user, "admin");
  EXPECT_EQ(camera->password, "p@ss:word");
  EXPECT_EQ(camera->url, "rtsp://cam:8554/stream1?x=1");
  EXPECT_EQ(camera->port, 8554);

  // An empty host listens on all addresses. The first path segment is the app and the rest is the
  // key, slashes included, except for the one at the end.
  const auto ingest = parse_rtmp_ingest_address("rtmp://@:5000/app/a/b/");
  EXPECT_EQ(ingest->host, "0.0.0.0");
  EXPECT_EQ(ingest->app, "app");
  EXPECT_EQ(ingest->key, "a/b");
  EXPECT_EQ(parse_omt_address(" omt://Studio PC (Camera 1) "), "Studio PC (Camera 1)");
  EXPECT_EQ(parse_omt_address("omt://192.168.1.5:6400"), "omt://192.168.1.5:6400");
  EXPECT_EQ(parse_omt_address("OMT://omt://x"), "omt://x");
  EXPECT_EQ(parse_desk_address("desk://window/ Notes ")->title, "Notes");

  // Turns success into "none", so an address that is wrongly accepted shows up as a plain
  // mismatch.
  const auto error = [](const auto& result) { return result ? std::string("none") : result.error().full(); };
  EXPECT_EQ(error(parse_srt_address("SRT://:9000")), "URL must start with srt://");
  EXPECT_EQ(error(parse_srt_address("srt://host")), "missing port (srt://:port or srt://host:port)");
  EXPECT_EQ(error(parse_srt_address("srt://host:70000")), "bad port");
  EXPECT_EQ(error(parse_srt_address("srt://:9000?passphrase=short")), "the SRT passphrase must be 10 to 79 characters");
  EXPECT_EQ(error(parse_udp_address("udp://host")), "the address needs a port, e.g. udp://@239.1.1.1:5000");
  EXPECT_EQ(error(parse_rtsp_address("rtsp://:554/x")), "missing host");
  EXPECT_EQ(error(parse_rtmp_ingest_address("Rtmp://x/live")), "the address must start with rtmp://");
  EXPECT_EQ(error(parse_desk_address("desk://monitor/0")), "monitor numbers start at 1");
  EXPECT_EQ(error(parse_desk_address("desk://output/")), "bad screen number");
  EXPECT_EQ(error(parse_desk_address("desk://screen/1")), "the address must be desk://monitor/<n> or desk://window/<title>");
}

// In a network of this thread's own, with one adapter.
TEST(RtmpMedia, NamesThePictureThatNobodyHereCanShow) {
  // In 0x12 the codec is the number in the low four bits. 0x90 has its top bit set, and then the
  // codec is named by the four characters that follow.
  for (const auto& [payload, codec] : {std::pair(Bytes{0x12, 0, 0, 0, 0, 0}, "H.263"), {Bytes{0x90, 'a', 'v', '0', '1', 0}, "av01"}}) {
    RtmpMedia media;
    std::vector<std::string> said;
    // The same picture comes twice, but the expected list has one entry: the complaint is made
    // once for each RtmpMedia, not for each picture.
    for (int i = 0; i < 2; ++i) {
      media.handle_rtmp_media({RtmpType::Video, 1, 0, payload}, {}, [&](std::string text) { said.push_back(std::move(text)); });
    }
    EXPECT_EQ(said, std::vector{"RTMP: video " + std::string(codec) + " is not supported - send H.264 or H.265"});
  }
}

TEST(UdpInput, TakesDatagramsThatCutPacketsApart) {
  // Port 0 lets the system choose. The socket is a temporary that ends with this statement, which
  // leaves the port to the input opened below.
  const uint16_t port = (*bind_udp("127.0.0.1", 0))->local().port();
  const std::string address = "udp://127.0.0.1:" + std::to_string(port);
  const LiveChannelPtr channel = get_live_channel("cut");
  const auto input = open_udp_input(channel, address);
  ASSERT_TRUE(input) << input.error().full();
  // No packet size is given, so datagrams need not end where a 188-byte packet ends. -re sends at
  // playing speed instead of in one burst.
  run_and_read("ffmpeg -v error -re -f lavfi -i testsrc2=size=320x180:rate=25:duration=2 -c:v libx264 -g 25 -f mpegts " + address);
  const auto seen = channel->subscribe_live_channel(NewFormat::Follow);
  // A subscription exists only once an init was set, and a backlog only once a key picture came,
  // so together they show that the datagrams were joined correctly.
  ASSERT_TRUE(seen);
  EXPECT_FALSE(seen->backlog.empty());
}

TEST(UdpInput, HearsItsGroupAgainAfterTheNetworkAdapterWasAway) {
  // unshare moves only the calling thread into a new network, so the test gets a thread of its own
  // and the other tests keep theirs. Threads and processes started from it inherit that network.
  std::thread([] {
    // Makes a pair of linked virtual adapters. Both ends must be up to carry traffic, and the
    // default route sends the group's datagrams out through dock. Deleting dock removes its peer
    // as well, so the whole command can run again.
    constexpr auto plug_in = "ip link add dock type veth peer name cable && ip link set cable up && ip link set dock up && "
                             "ip address add 192.0.2.9/24 dev dock && ip route add default dev dock";
    // The order matters: if unshare fails, the commands are not run and the machine's own network
    // stays untouched.
    if (unshare(CLONE_NEWNET) != 0 || std::system(plug_in) != 0) GTEST_SKIP() << "only root can make networks";
    const auto channel = std::make_shared<LiveChannel>("group");
    const auto input = open_udp_input(channel, "udp://@239.77.3.5:5000");
    ASSERT_TRUE(input) << input.error().full();
    const auto becomes = [&](std::string_view status) {
      // One datagram the size of a transport packet, filled with the sync byte 0x47.
      const std::vector<uint8_t> packet(188, 0x47);
      // Waits at least 30 seconds in the worst case (3000 * 10 ms) and stops as soon as the status
      // fits.
      for (int i = 0; i < 3000 && channel->get_live_status().text != status; ++i) {
        // The sender is bound anew each round because its address goes away with the adapter.
        // While it is gone, binding fails and the round only waits.
        if (const auto sender = bind_udp("192.0.2.9", 0)) (void)(*sender)->send_to(packet, resolve("239.77.3.5", 5000, 0ms)->front());
        std::this_thread::sleep_for(10ms);
      }
      return channel->get_live_status().text == status;
    };
    EXPECT_TRUE(becomes("UDP: receiving"));
    EXPECT_EQ(std::system("ip link delete dock"), 0);
    EXPECT_TRUE(becomes("UDP: no data - waiting"));
    EXPECT_EQ(std::system(plug_in), 0);
    EXPECT_TRUE(becomes("UDP: receiving"));
  }).join();
}

TEST(RtmpIngest, TakesAStreamWithTheRightKeyOnly) {
  // The callbacks fill this and the counters while the test's thread reads them, hence the guard
  // and the atomics.
  Guarded<std::vector<std::string>> reports;
  std::atomic<int> pictures = 0, sounds = 0;
  const auto reported = [&](std::string_view text) {
    // Searches a copy, so that the lock is not held against the callback meanwhile.
    const auto all = reports.copy();
    return std::ranges::any_of(all, [&](const std::string& each) { return each.find(text) != std::string::npos; });
  };
  const uint16_t port = listen_tcp("127.0.0.1", 0).value()->port();
  const std::string address = "rtmp://127.0.0.1:" + std::to_string(port) + "/live";
  auto input = start_rtmp_ingest(
      address + "/secret",
      [&](FeedPacket packet) {
        pictures += std::holds_alternative<VideoFrame>(packet);
        sounds += std::holds_alternative<AudioFrame>(packet);
      },
      [&](std::string text) { reports.lock()->push_back(std::move(text)); });
  ASSERT_TRUE(input) << input.error().full();
  // The listener is recognised by host, port and app; the address asked about here has no key.
  EXPECT_TRUE(is_rtmp_listener(address));  // by its second use it must not play from itself
  EXPECT_FALSE(is_rtmp_listener("rtmp://192.0.2.1:" + std::to_string(port) + "/live")) << "another computer's";

  const auto clip = encoded_clip(30, false);
  const auto publish = [&](const std::string& key, const std::function<bool()>& done) {
    // The connection lives as long as this call, so each call is one sender that comes and goes.
    const auto connection = publish_rtmp({address, key, {320, 180, 30, 300, 128}, {}});
    // Lasts about five seconds at most (500 * 10 ms). While live, the whole clip is sent again
    // every 20 rounds, about every 200 ms, with the same times.
    for (int i = 0; i < 500 && !done() && connection->state() != ConnectionState::Ended; ++i) {
      if (connection->state() == ConnectionState::Live && i % 20 == 0) {
        for (const PipelineMessage& message : clip) {
          if (const auto* picture = std::get_if<EncodedVideoPacket>(&message)) (void)connection->send_video(*picture);
          if (const auto* sound = std::get_if<AacPacket>(&message)) (void)connection->send_sound(*sound);
        }
      }
      std::this_thread::sleep_for(10ms);
    }
  };
  publish("Secret", [&] { return reported("a sender used a wrong stream key"); });
  // The sender may be turned away before the report is made, so this waits up to ten seconds more
  // for the text.
  for (int i = 0; i < 1000 && !reported("a sender used a wrong stream key"); ++i) std::this_thread::sleep_for(10ms);
  EXPECT_TRUE(reported("RTMP: a sender used a wrong stream key"));
  EXPECT_EQ(pictures, 0);

  // One that sends without having asked has not shown its key, and keeps nobody out.
  const auto knock = [&] {
    // Shakes hands and announces the chunk size, but neither connects to an app nor publishes. The
    // announcement must come before any larger chunk, because a reader starts out with 128 bytes.
    auto link = std::make_unique<RtmpLink>(connect_tcp("127.0.0.1", port, 5s).value());
    EXPECT_TRUE(link->send(rtmp_client_hello()));
    EXPECT_TRUE(link->send(rtmp_client_reply(link->read_block(rtmp_server_hello_size, {}).value()).value()));
    EXPECT_TRUE(link->send(rtmp_chunk_size_message()));
    return link;
  };
  const auto intruder = knock();
  FlvPackets packets(false, {});
  for (const PipelineMessage& message : clip) {
    const auto* picture = std::get_if<EncodedVideoPacket>(&message);
    // Sound yields an empty list, so only pictures are sent.
    for (const RtmpMessage& part : picture ? packets.video(*picture) : std::vector<RtmpMessage>()) {
      ASSERT_TRUE(intruder->send(encode_rtmp_chunks(RtmpChunkStream::Video, part.time, part.type, 1, part.payload)));
    }
  }
  publish("secret", [&] { return pictures >= 30 && sounds >= 20; });
  EXPECT_GE(pictures, 30);
  EXPECT_GE(sounds, 20);
  EXPECT_TRUE(reported("RTMP: receiving"));
  // Had the intruder been dropped for its silence about publishing, the real sender might have got
  // in only afterwards; without that report it got in beside it.
  EXPECT_FALSE(reported("did not begin to publish"));  // the intruder was still there

  // Who has the place and falls silent makes room for the next.
  const auto silent = knock();
  ASSERT_TRUE(silent->send(encode_rtmp_command(1, {"publish", 5, AmfNull(), "secret", "live"})));
  // Waits for the first message back, which shows that the request was handled before the next
  // sender tries. A failed link makes value() throw, which ends the wait.
  while (!silent->next(100ms).value()) {}
  // Starts from zero again, since the earlier sender already left at least 30 here.
  pictures = 0;
  // The silent one holds the place until its silence is noticed, so up to six senders of about
  // five seconds each try in turn.
  for (int i = 0; i < 6 && pictures == 0; ++i) publish("secret", [&] { return pictures > 0; });
  EXPECT_GT(pictures, 0);
  EXPECT_TRUE(reported("the sender fell silent"));
}

}  // namespace
}  // namespace zuno
