/*
 * Plays a stream from an RTMP server into a media sink and reconnects when it is lost. The address
 * is split first, then a player runs on the live input's thread and repeats the same round until
 * the stop flag is set: connect, shake hands, ask for the stream, pass on its media. Answers to
 * commands and media arrive through one message loop, so each answer triggers the next command.
 * Addresses to listen on are handed to the ingest side instead.
 */
#include <fmt/format.h>

#include "base/strings.h"
#include "base/text.h"
#include "network/live_feed.h"
#include "network/receivers.h"
#include "network/rtmp_link.h"
#include "network/rtmp_media.h"
#include "network/rtmp_receiver.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
// longest_silence limits both the wait for the stream to start and the gap between two media
// messages.
constexpr auto connect_limit = 5s, longest_silence = 10s;

struct PlayRequest {
  RtmpAddress server;
  std::string app, stream, tc_url;
};

// Splits at the last slash before the query: "live/cam?t=a/b" gives the app "live" and the stream
// "cam?t=a/b".
Result<PlayRequest> read_request(const std::string& text) {
  PlayRequest request{TRY(parse_rtmp_url(trimmed(text))), {}, {}, {}};
  const std::string& path = request.server.path;
  const size_t slash = path.substr(0, path.find('?')).rfind('/');
  // Both parts must have a letter at least: "cam", "/cam" and "live/" are turned down.
  if (slash == std::string::npos || slash == 0 || slash + 1 == path.size()) {
    return fail(tr("the address must be rtmp://server/app/stream", "địa chỉ phải có dạng rtmp://máy-chủ/ứng-dụng/luồng"));
  }
  request.app = path.substr(0, slash);
  request.stream = path.substr(slash + 1);
  const std::string& host = request.server.host;
  // The port is always written out, even the usual one, and an IPv6 host gets its brackets.
  request.tc_url = fmt::format("{}://{}:{}/{}", request.server.tls ? "rtmps" : "rtmp",
                               host.find(':') == std::string::npos ? host : "[" + host + "]", request.server.port, request.app);
  return request;
}

// Another's words, cut and without what would disturb a line.
std::string reason_of(const AmfValues& answer) {
  std::string text = find_amf0_text_property(answer, "description").value_or("");
  if (text.empty()) text = find_amf0_text_property(answer, "code").value_or("no reason given");
  std::erase_if(text, [](char letter) { return static_cast<unsigned char>(letter) < ' '; });
  // The cut at 200 bytes can fall inside a letter, so the check for valid UTF-8 has to come after
  // it.
  return valid_utf8(text.substr(0, 200));
}

class Player {
 public:
  Player(PlayRequest request, StopFlag stop, MediaSink sink, StatusCallback report)
      : request_(std::move(request)), stop_(std::move(stop)), sink_(std::move(sink)), report_(std::move(report)) {}

  // The stop flag is looked at right after play(), so that an intended stop is not reported as a
  // lost stream. Waiting on the flag between rounds lets a stop end the 3 s pause as well.
  void run_rtmp_play_client() {
    do {
      report_(trf("RTMP: connecting to {}", "RTMP: đang kết nối tới {}", request_.server.host));
      const auto played = play();
      if (stop_.is_set()) return;
      const std::string why = played ? std::string(tr("the stream ended", "luồng đã kết thúc")) : played.error().full();
      report_(trf("RTMP: {} - reconnecting", "RTMP: {} - đang kết nối lại", why));
      log_.note(fmt::format("rtmp play {}: {}", request_.server.host, why));
    } while (!stop_.wait(3s));
  }

 private:
  // One round with one connection. A regular return means that the server ended it or that we were
  // stopped; what went wrong comes back as the error.
  Result<> play() {
    const RtmpAddress& server = request_.server;
    ConnectionPtr connection = TRY(connect_tcp(server.host, server.port, connect_limit));
    if (server.tls) connection = TRY(start_tls(connection, server.host, connect_limit));
    RtmpLink link(std::move(connection));
    TRY(link.send(rtmp_client_hello()));
    TRY(link.send(TRY(rtmp_client_reply(TRY(link.read_block(rtmp_server_hello_size, stop_))))));
    // The chunk size goes out ahead of the connect command in the same sending.
    Bytes begin = rtmp_chunk_size_message();
    append(begin, encode_rtmp_command(0, {"connect", 1,
                                          AmfObject{{"app", request_.app},
                                                    {"flashVer", "LNX 9,0,124,2"},
                                                    {"tcUrl", request_.tc_url},
                                                    {"fpad", false},
                                                    {"audioCodecs", 4071},
                                                    {"videoCodecs", 252}}}));
    TRY(link.send(begin));

    RtmpMedia media;
    const auto begun = Clock::now();
    // Starts with the connection and not with the server's "Play.Start": if that comes after 8 s,
    // the first media has 2 s left.
    auto last_media = begun;
    bool playing = false;
    while (!stop_.is_set()) {
      // Waits briefly, so the stop flag and both time limits are checked even when the server
      // sends nothing.
      const auto message = TRY(link.next(200ms));
      if (link.has_ended()) return {};
      if (message && message->type == RtmpType::Command) {
        // Or-ed, since later commands answer false and must not undo a start.
        playing |= TRY(answer(link, decode_amf0(message->payload)));
      } else if (message && (message->type == RtmpType::Video || message->type == RtmpType::Audio)) {
        // Media proves that the stream plays, even if the server never said so.
        playing = true;
        last_media = Clock::now();
        media.handle_rtmp_media(*message, sink_, report_);
      }
      if (!playing && Clock::now() - begun > longest_silence) 
        return fail(tr("the server did not start the stream", "máy chủ không bắt đầu phát luồng"));
      if (playing && Clock::now() - last_media > longest_silence) 
        return fail(tr("no data for 10 s", "không có dữ liệu trong 10 s"));
    }
    return {};
  }

  // True once the server says that it plays.
  Result<bool> answer(RtmpLink& link, const AmfValues& command) {
    const std::string name = amf0_text(command, 0);
    const std::string code = find_amf0_text_property(command, "code").value_or("");
    // Either form of refusal ends the round, and a missing stream gets a text of its own because
    // that is the likely typing mistake.
    if (name == "_error" || find_amf0_text_property(command, "level") == "error") {
      if (code == "NetStream.Play.StreamNotFound") 
        return fail(trf("stream not found: {}", "không tìm thấy luồng: {}", reason_of(command)));
      return fail(trf("server refused: {}", "máy chủ từ chối: {}", reason_of(command)));
    }
    // The answers drive the sequence: number 1 is connect's and leads to createStream, number 2 is
    // createStream's and leads to play. Results with other numbers are passed over.
    if (name == "_result" && amf0_number(command, 1) == 1) TRY(link.send(encode_rtmp_command(0, {"createStream", 2, AmfNull()})));
    if (name == "_result" && amf0_number(command, 1) == 2) {
      // Kept between 1 and 1e9 so that the conversion to 32 bits fits; a stream number of 0
      // becomes 1.
      const double stream = std::max(amf0_number(command, 3), 1.0);
      TRY(link.send(encode_rtmp_command(static_cast<uint32_t>(std::min(stream, 1e9)), {"play", 0, AmfNull(), request_.stream})));
    }
    return name == "onStatus" && code == "NetStream.Play.Start";
  }

  const PlayRequest request_;
  const StopFlag stop_;
  const MediaSink sink_;
  const StatusCallback report_;
  EndingLog log_{"zuno_cast::rtmp"};
};

}  // namespace

// A malformed address fails here, before a thread exists. Later trouble reaches the caller through
// report, as the player just tries again.
Result<LiveInput> start_rtmp_pull(const std::string& text, MediaSink sink, StatusCallback report) {
  PlayRequest request = TRY(read_request(text));
  LiveInput input;
  auto player = std::make_shared<Player>(std::move(request), input.stop_flag(), std::move(sink), std::move(report));
  TRY(input.run("zuno-rtmp-play", [player = std::move(player)] { player->run_rtmp_play_client(); }));
  return input;
}

Result<LiveInput> open_rtmp_input(const LiveChannelPtr& channel, const std::string& address) {
  // Both functions have the same signature, so the address alone decides which one runs.
  const auto start = is_rtmp_listener(address) ? start_rtmp_ingest : start_rtmp_pull;
  return start(address, new_media_sink(channel, "RTMP", true), new_status_callback(channel));
}

}  // namespace zuno
