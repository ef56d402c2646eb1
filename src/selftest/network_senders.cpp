/*
 * Makes test video and sends or serves it: pushed by RTMP or RTP, or fetched by a player over RTMP
 * or HLS. encode_test_clip() makes packets that the RTP sender and the RTMP play server repeat
 * until stopped, while the fake camera encodes its stripes as it goes. Packet times are in units
 * of 100 ns, and senders sleep until a moment counted from a fixed start, so delays do not add up.
 * The servers accept for 200 ms at a time, to notice the stop flag in between. The relay pump
 * carries bytes one way and can be stalled or cut.
 */
#include "selftest/network_senders.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <thread>

#include "base/strings.h"
#include "base/thread.h"
#include "containers/annexb.h"
#include "containers/ts_muxer.h"
#include "network/rtmp_link.h"
#include "network/rtmp_publisher.h"
#include "platform/audio_encoder.h"
#include "platform/video_encoder.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// 400,000 units are 40 ms, one picture at 25 per second.
Clock::duration as_duration(int64_t time) { return std::chrono::nanoseconds(time * 100); }

// Vertical stripes, 80 pixels wide, that move to the left.
void draw_stripes(std::vector<uint8_t>& nv12, size_t width, size_t height, size_t frame) {
  // Only the first row is worked out; the others are copies. The pattern shifts 8 pixels per
  // frame, so after 10 frames light and dark have changed places and after 20 it repeats. The
  // colour bytes behind the rows stay as the caller filled them.
  for (size_t x = 0; x < width; ++x) nv12[x] = (x + 8 * frame) / 80 % 2 == 0 ? 200 : 40;
  for (size_t y = 1; y < height; ++y) std::copy_n(nv12.begin(), width, nv12.begin() + static_cast<ptrdiff_t>(y * width));
}

}  // namespace

Result<TestClip> encode_test_clip(bool hevc, uint8_t grey, uint32_t seconds) {
  constexpr size_t width = 640, height = 360, rate = 25;
  auto encoder = TRY(open_video_encoder({.width = width, .height = height, .fps = rate, .kbps = 1200, .keyframe_secs = 1, .hevc = hevc}));
  // NV12 holds 230,400 bytes of brightness, then 115,200 of colour. 128 is neutral there, and the
  // loop rewrites only the brightness.
  std::vector<uint8_t> picture(width * height * 3 / 2, 128);
  TestClip clip;
  for (size_t n = 0; n < rate * seconds; ++n) {
    std::fill_n(picture.begin(), width * height, grey);
    // The bar starts over after 80 pictures. At picture 79 it begins at 632, so min() cuts it to 8
    // pixels and keeps it out of the next row.
    const size_t bar = 8 * n % width;
    for (size_t y = 0; y < height; ++y) {
      std::fill_n(picture.begin() + static_cast<ptrdiff_t>(y * width + bar), std::min<size_t>(16, width - bar), 235);
    }
    std::ranges::move(TRY(encoder->encode(picture, static_cast<int64_t>(n) * 400'000)), std::back_inserter(clip));
  }
  return clip;
}

Result<> run_fake_camera(uint16_t port, const StopFlag& stop) {
  constexpr size_t width = 1280, height = 720, rate = 30, longest = 600;
  auto encoder = TRY(open_video_encoder({.width = width, .height = height, .fps = rate, .kbps = 3000, .keyframe_secs = 1}));
  auto sound = TRY(open_aac_encoder(128));
  const StreamEncoding encoding{width, height, rate, 3000, 128};
  const StreamConnectionPtr connection = publish_rtmp({fmt::format("rtmp://127.0.0.1:{}/live", port), "cam1", encoding, {}});
  // A connection that fails also ends this wait, and the loop below then reports its problem.
  while (connection->state() == ConnectionState::Connecting && !stop.wait(20ms)) {}
  std::vector<uint8_t> picture(width * height * 3 / 2, 0);
  // Sound for one picture: 48,000 / 30 = 1600 samples for each of two channels, 3200 numbers in
  // all.
  const std::vector<int16_t> silence(48'000 / rate * 2);
  const auto begun = Clock::now();
  for (size_t n = 0; n < longest && !stop.is_set(); ++n) {
    std::this_thread::sleep_until(begun + std::chrono::nanoseconds(n * 1'000'000'000 / rate));
    if (connection->state() == ConnectionState::Ended) return fail(connection->problem());
    draw_stripes(picture, width, height, n);
    // Multiplying before dividing keeps rounding errors from adding up: picture 1 is at 333,333
    // and picture 3 at exactly 1,000,000.
    for (const auto& packet : TRY(encoder->encode(picture, static_cast<int64_t>(n * 10'000'000 / rate)))) TRY(connection->send_video(packet));
    for (const auto& packet : TRY(sound->encode(silence))) TRY(connection->send_sound(packet));
  }
  connection->close();
  return {};
}

void run_rtp_ts_sender(const TestClip& clip, const StopFlag& stop, uint16_t port, bool hevc) {
  const auto target = resolve("127.0.0.1", port, 1s);
  const auto socket = target ? connect_udp(target->front()) : std::unexpected(target.error());
  if (!socket) return;
  // The sequence number lives outside the pass, so it runs on when the clip starts over, and wraps
  // from 65,535 to 0 as RTP expects.
  for (uint16_t number = 0;;) {
    TsMuxer muxer(hevc, false);
    const auto begun = Clock::now();
    for (const EncodedVideoPacket& picture : clip) {
      if (stop.is_set()) return;
      std::this_thread::sleep_until(begun + as_duration(picture.time - clip.front().time));
      Bytes stream;
      muxer.write_video(picture, stream);
      // 1316 bytes are seven TS packets of 188, which fit an ordinary Ethernet frame. A stream of
      // 3008 bytes goes out as 1316, 1316 and 376.
      for (size_t at = 0; at < stream.size(); at += 1316, ++number) {
        // The RTP header: version 2, payload type 33 for MPEG-TS, the sequence number, then
        // timestamp and source left at 0.
        Bytes datagram{0x80, 0x21};
        append_number<2>(datagram, number);
        append_number<8>(datagram, 0);
        append(datagram, ByteView(stream).subspan(at, std::min<size_t>(1316, stream.size() - at)));
        (void)(*socket)->send(datagram);  // what is lost is lost
      }
    }
  }
}

namespace {

// One player of the RTMP server.
class PlayedClip {
 public:
  PlayedClip(ConnectionPtr connection, std::shared_ptr<const TestClip> clip, StopFlag stop)
      : link_(std::move(connection)), clip_(std::move(clip)), stop_(std::move(stop)) {}

  Result<> serve_rtmp_test_play() {
    TRY(link_.send(TRY(rtmp_server_hello(TRY(link_.read_block(rtmp_client_hello_size, stop_))))));
    // The client's last handshake block is not checked, but it must be taken off the stream, or
    // its bytes would be read as the first message.
    TRY(link_.read_block(rtmp_block_size, stop_));
    TRY(link_.send(rtmp_chunk_size_message()));
    TRY(wait_for_play());
    // front() and back() need a picture, and the endless loop below looks at the stop flag once
    // per picture.
    if (clip_->empty()) return {};
    // The added 400,000 leaves one picture's time between passes, so times keep rising: 50
    // pictures 40 ms apart span 2 s, and the second pass starts at 2000 ms.
    const int64_t first = clip_->front().time, span = clip_->back().time - first + 400'000;
    const auto begun = Clock::now();
    for (int64_t pass = 0;; ++pass) {
      for (const EncodedVideoPacket& picture : *clip_) {
        const int64_t due = pass * span + picture.time - first;
        std::this_thread::sleep_until(begun + as_duration(due));
        if (stop_.is_set()) return {};
        TRY(send(picture, static_cast<uint32_t>(due / 10'000)));
      }
    }
  }

 private:
  Result<> wait_for_play() {
    const auto begun = Clock::now();
    while (Clock::now() - begun < 10s && !stop_.is_set()) {
      const auto message = TRY(link_.next(200ms));
      if (link_.has_ended()) return fail("closed");
      // Silence or a message of another type just costs a round; a command with an unlisted name
      // gets no answer.
      if (!message || message->type != RtmpType::Command) continue;
      const AmfValues command = decode_amf0(message->payload);
      const std::string name = amf0_text(command, 0);
      const double transaction = amf0_number(command, 1);
      if (name == "connect") {
        // The client's own transaction number goes back, by which it matches the answer to its
        // request.
        TRY(link_.send(encode_rtmp_command(0, {"_result", transaction, AmfNull(), AmfObject{{"code", "NetConnection.Connect.Success"}}})));
      } else if (name == "createStream") {
        // The 1 is the stream's number, which the answer to play and the video messages then
        // carry.
        TRY(link_.send(encode_rtmp_command(0, {"_result", transaction, AmfNull(), 1})));
      } else if (name == "play") {
        return link_.send(encode_rtmp_command(1, {"onStatus", 0, AmfNull(), AmfObject{{"code", "NetStream.Play.Start"}}}));
      }
    }
    return fail("the client did not ask to play");
  }

  Result<> send(const EncodedVideoPacket& picture, uint32_t time) {
    const auto nals = split_annexb_nals(*picture.data);
    // The bytes 0x40 0x01 open an HEVC video parameter set, so finding one tells the codec.
    const bool begins_hevc = std::ranges::any_of(nals, [](ByteSpan nal) { return nal.size() >= 2 && nal[0] == 0x40 && nal[1] == 1; });
    if (!announced_) {
      const ParameterSets sets = find_parameter_sets(*picture.data, begins_hevc);
      // Pictures are dropped without an error until one carries all the parameter sets, as a
      // decoder could not start without them.
      if (!sets.complete()) return {};
      hevc_ = begins_hevc;
      Bytes header = hevc_ ? Bytes{0x90, 'h', 'v', 'c', '1'} : Bytes{0x17, 0, 0, 0, 0};
      append(header, decoder_configuration(sets));
      TRY(send_message(time, header));
      announced_ = true;
    }
    // 0x17 and 0x27 mark H.264 key and other frames in FLV, 0x91 and 0xA1 the HEVC ones in its
    // extended form. The three zeros at the end are the offset between decoding and showing.
    Bytes payload = hevc_ ? Bytes{picture.key ? uint8_t{0x91} : uint8_t{0xA1}, 'h', 'v', 'c', '1', 0, 0, 0}
                          : Bytes{picture.key ? uint8_t{0x17} : uint8_t{0x27}, 1, 0, 0, 0};
    for (ByteSpan nal : nals) {
      // Parameter sets went out with the header, so only plain units follow, each with a four-byte
      // length in place of its start code.
      if (nal_kind(nal, hevc_) != NalKind::Other) continue;
      append_number<4>(payload, nal.size());
      append(payload, nal);
    }
    return send_message(time, payload);
  }

  Result<> send_message(uint32_t time, const Bytes& payload) {
    return link_.send(encode_rtmp_chunks(RtmpChunkStream::Video, time, RtmpType::Video, 1, payload));
  }

  RtmpLink link_;
  const std::shared_ptr<const TestClip> clip_;
  const StopFlag stop_;
  bool announced_ = false, hevc_ = false;
};

}  // namespace

void run_rtmp_play_server(ListenerPtr listener, std::shared_ptr<const TestClip> clip, StopFlag stop) {
  while (!stop.is_set()) {
    auto connection = listener->accept(200ms);
    if (!connection || !*connection) continue;
    // With a thread for each player, several can watch at once. The thread may outlive this loop,
    // so the player shares the clip and holds its own stop flag.
    start_detached("zuno-rtmp-test", [player = std::make_shared<PlayedClip>(std::move(*connection), clip, stop)] {
      (void)player->serve_rtmp_test_play();  // the input says what is wrong
    });
  }
}

namespace {

std::string playlist(bool encrypted) {
  std::string text = fmt::format("#EXTM3U\n#EXT-X-VERSION:{}\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:0\n", encrypted ? 7 : 3);
  // The map stands before the key, so a player reads init.mp4 as unencrypted. No IV is given, so
  // the sequence number serves as one, and segments 0 to 2 must be encrypted with 0 to 2.
  if (encrypted) text += "#EXT-X-MAP:URI=\"init.mp4\"\n#EXT-X-KEY:METHOD=AES-128,URI=\"key.bin\"\n";
  for (int i = 0; i < 3; ++i) text += fmt::format("#EXTINF:1.0,\n{}\n", encrypted ? fmt::format("c{}.m4s", i) : fmt::format("seg{}.ts", i));
  return text + "#EXT-X-ENDLIST\n";
}

// The segment whose number stands between the two words; the first when there is none, the last when it is too high.
const std::vector<uint8_t>& segment(const std::vector<std::vector<uint8_t>>& all, std::string_view text, std::string_view end) {
  size_t number = 0;
  text = text.substr(0, text.find(end));
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) number = 0;
  // The list must hold at least one segment, or size() - 1 would wrap.
  return all[std::min(number, all.size() - 1)];
}

Bytes hls_answer(const HlsTestFiles& files, std::string_view path) {
  const auto text = [](const std::string& list) { return Bytes(list.begin(), list.end()); };
  if (path == "/cmaf/key.bin") return files.key;
  if (path == "/cmaf/init.mp4") return files.init;
  // Has to stand before the general .m3u8 test, which would answer with the unencrypted list.
  if (path == "/cmaf/index.m3u8") return text(playlist(true));
  if (path.starts_with("/cmaf/c")) return segment(files.mp4_segments, path.substr(7), ".m4s");
  if (path.ends_with(".m3u8")) return text(playlist(false));
  const size_t place = path.rfind("seg");
  // Any other path gets a TS segment instead of an error: /seg2.ts gives the third, /x the first.
  return segment(files.ts_segments, place == std::string_view::npos ? path : path.substr(place + 3), ".ts");
}

}  // namespace

void run_hls_test_server(ListenerPtr listener, const HlsTestFiles& files, const StopFlag& stop) {
  while (!stop.is_set()) {
    auto connection = listener->accept(200ms);
    if (!connection || !*connection) continue;
    std::array<uint8_t, 2048> room;
    // This one read has to bring the request line, as nothing more is read from the connection.
    const auto read = (*connection)->read(room, 1s);
    const std::string request(room.begin(), room.begin() + static_cast<ptrdiff_t>(read ? read->size : 0));
    const size_t begin = request.find(' ') + 1;
    // In "GET /seg1.ts HTTP/1.1" begin is 4 and the path ends at the next space. Without a space,
    // npos + 1 is 0 and the path becomes "/".
    const std::string path = begin == 0 ? "/" : request.substr(begin, request.find_first_of(" \r\n", begin) - begin);
    const Bytes body = hls_answer(files, path);
    const std::string head = fmt::format(
        "HTTP/1.1 200 OK\r\nContent-Type: application/octet-stream\r\nContent-Length: {}\r\nConnection: close\r\n\r\n", body.size());
    if ((*connection)->write_all(head, 2s) && (*connection)->write_all(body, 2s)) (*connection)->finish();
  }
}

// Carries one direction, so a relay needs two of these. A counter tells of a cut: raising it once
// ends the pumps that began with the old number, while later ones start with the new. Either
// side's end is passed on to the other.
void run_relay_pump(ConnectionPtr source, std::shared_ptr<const std::atomic<uint64_t>> cuts, ConnectionPtr destination,
                    std::shared_ptr<const std::atomic<bool>> stalled, uint64_t cuts_before) {
  Bytes room(64 << 10);
  while (*cuts == cuts_before) {
    // Stalled means neither reading nor closing, so both connections stay open but silent, and a
    // cut is still noticed after 50 ms.
    if (*stalled) {
      std::this_thread::sleep_for(50ms);
      continue;
    }
    // The short wait lets a cut or a stall be noticed while the source is silent.
    const auto got = source->read(room, 100ms);
    if (!got || got->state == ReadState::Ended) return destination->stop();  // what it has been given still arrives
    if (got->size > 0 && !destination->write_all(ByteView(room).first(got->size), 10s)) return source->stop();
  }
  source->stop();
  destination->stop();
}

}  // namespace zuno
