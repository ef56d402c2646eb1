/*
 * Plays a small RTSP camera on a thread of its own and lets the RTSP input connect to it over a
 * loopback TCP connection. The camera cuts requests out of the byte stream, answers them in turn,
 * and after its answer to PLAY writes H.264 pictures as RTP packets on that same connection. The
 * test opens the input with a wrong password and then with the right one. It judges the result by
 * the status text of the live channel and by whether a new subscriber finds a backlog.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <thread>

#include "containers/annexb.h"
#include "network/bytes.h"
#include "network/live_channel.h"
#include "network/receivers.h"
#include "platform/sockets.h"
#include "support/encoded_clip.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

// A camera that wants admin:p@ss/1 and sends one clip of 60 pictures to each who comes.
class Camera {
 public:
  ~Camera() {
    // Accept and read wait at most 50 ms at a time, so the thread soon sees the flag. It must be
    // joined before the members go, because it uses the listener.
    stop_ = true;
    thread_.join();
  }
  uint16_t port() const { return listener_->port(); }

 private:
  void run() {
    while (!stop_) {
      auto accepted = listener_->accept(50ms);
      if (accepted && *accepted) serve(**accepted);
    }
  }

  void serve(Connection& line) {
    std::string heard;
    Bytes room(4096);
    while (!stop_) {
      const auto read = line.read(room, 50ms);
      if (!read || read->state == ReadState::Ended) return;
      heard.append(room.begin(), room.begin() + static_cast<ptrdiff_t>(read->size));
      const size_t end = heard.find("\r\n\r\n");
      if (end == std::string::npos) continue;
      const std::string request = heard.substr(0, end);
      // What follows the blank line stays behind as the beginning of the next request, since a
      // read may end anywhere.
      heard.erase(0, end + 4);
      (void)line.write_all(answer(request), 1s);
      if (request.starts_with("PLAY")) play(line);
    }
  }

  static std::string answer(const std::string& request) {
    const size_t number = request.find("CSeq: ") + 6;
    // The request was cut off before its blank line, so a CSeq in the last header has no carriage
    // return after it; substr then takes all the rest.
    const std::string sequence = request.substr(number, request.find('\r', number) - number);
    const auto with = [&](std::string_view status, std::string_view more) {
      return fmt::format("RTSP/1.0 {}\r\nCSeq: {}\r\nSession: 1\r\n{}", status, sequence, more);
    };
    if (request.starts_with("SETUP")) return with("200 OK", "Transport: RTP/AVP/TCP;unicast;interleaved=0-1\r\n\r\n");
    if (!request.starts_with("DESCRIBE")) return with("200 OK", "Public: DESCRIBE, SETUP, PLAY\r\n\r\n");
    if (request.find("Authorization: Basic YWRtaW46cEBzcy8x") == std::string::npos) {
      return with("401 Unauthorized", "WWW-Authenticate: Basic realm=\"camera\"\r\n\r\n");
    }
    const std::string_view content = "v=0\r\no=- 0 0 IN IP4 127.0.0.1\r\ns=camera\r\nt=0 0\r\nm=video 0 RTP/AVP 96\r\n"
                                     "a=rtpmap:96 H264/90000\r\na=control:track1\r\n";
    return with("200 OK", fmt::format("Content-Type: application/sdp\r\nContent-Length: {}\r\n\r\n{}", content.size(), content));
  }

  static void play(Connection& line) {
    uint16_t number = 0;
    for (const PipelineMessage& message : encoded_clip(60, false)) {
      const auto* picture = std::get_if<EncodedVideoPacket>(&message);
      if (!picture) continue;
      const auto units = split_annexb_nals(*picture->data);
      for (size_t i = 0; i < units.size(); ++i) {
        Bytes packet{'$', 0};
        // An interleaved frame is a dollar sign, the channel and a two-byte length that counts the
        // 12 bytes of the RTP header too: a unit of 100 bytes is announced as 112.
        append_number<2>(packet, 12 + units[i].size());
        packet.push_back(0x80);
        // The marker bit goes on the last unit of a picture, 96 | 0x80 = 224, and tells the
        // receiver that the picture is complete.
        packet.push_back(i + 1 == units.size() ? 96 | 0x80 : 96);
        append_number<2>(packet, ++number);
        // Times count 100 ns and the SDP promises a clock of 90000: one second is 10,000,000 * 9 /
        // 1000 = 90,000.
        append_number<4>(packet, static_cast<uint32_t>(picture->time * 9 / 1000));
        append_number<4>(packet, 7);
        packet.insert(packet.end(), units[i].begin(), units[i].end());
        if (!line.write_all(packet, 1s)) return;
      }
    }
  }

  const ListenerPtr listener_ = listen_tcp("127.0.0.1", 0).value();
  std::atomic<bool> stop_ = false;
  // Declared last, so that the listener and the flag exist before the thread starts to use them.
  std::thread thread_{[this] { run(); }};
};

TEST(RtspInput, ShowsACameraToWhoeverKnowsItsPassword) {
  const Camera camera;
  const auto status_with = [&](std::string_view password, std::string_view awaited) {
    const LiveChannelPtr channel = get_live_channel(password);
    const auto input = open_rtsp_input(channel, fmt::format("rtsp://admin:{}@127.0.0.1:{}/1", password, camera.port()));
    EXPECT_TRUE(input);
    for (int i = 0; i < 1500 && channel->get_live_status().text != awaited; ++i) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(channel->get_live_status().text, awaited);
    const auto stream = channel->subscribe_live_channel(NewFormat::Follow);
    remove_live_channel(channel);
    return stream && !stream->backlog.empty();
  };
  EXPECT_FALSE(status_with("guess", "RTSP: wrong user or password - reconnecting"));
  // In the URL the @ and the / of the password must be escaped, or they would end the user part
  // too early. The SDP names no picture size, so 320x180 has to come from the units in the stream.
  EXPECT_TRUE(status_with("p%40ss%2F1", "RTSP 320x180 H.264"));
}

}  // namespace
}  // namespace zuno
