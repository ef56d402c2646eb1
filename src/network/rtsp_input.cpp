/*
 * Receives a camera's RTSP stream through libavformat and passes it to a live channel. A client on
 * the live input's thread opens the session, picks one H.264 or H.265 stream and possibly an AAC
 * one, then reads packets until an end or an error, and starts over after 2 s. Packet times are
 * converted to one common unit, and decode times are worked out from the show times. The library's
 * blocking calls are broken off by a callback that looks at the stop flag and at the time of the
 * last packet.
 */
#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <span>

#include "base/strings.h"
#include "base/text.h"
#include "containers/annexb.h"
#include "network/input_address.h"
#include "network/live_feed.h"
#include "network/receivers.h"
#include "platform/linux/libav.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
constexpr auto longest_silence = 10s;
// Times count 10,000,000 to the second, so one unit is 100 ns.
constexpr int64_t second = 10'000'000;

// Sessions name only when a picture is shown. Without reordering it is decoded at the same time; with it, pictures are
// decoded one step after the other.
class DecodeTimes {
 public:
  // Takes show times in the order of decoding and returns the decode time for each. The first
  // picture's is its show time. One object serves one session, as it never forgets that it has
  // seen reordering.
  int64_t next(int64_t show_time) {
    if (!last_shown_) {
      last_shown_ = decoded_ = show_time;
      return decoded_;
    }
    const int64_t step = std::abs(show_time - *last_shown_);
    // Looks for the time between neighbouring pictures, which is the smallest distance seen:
    // distances of 1,200,000, 800,000 and 400,000 leave 400,000. The growth by a fiftieth per
    // picture lets it follow a camera that slows down. Repeated times and jumps of a second or
    // more teach nothing.
    if (step > 0 && step < second) step_ = step_ == 0 ? step : std::min(step_ + step_ / 50, step);
    // A small step back means reordered pictures; a large one is a clock that was set anew.
    reordered_ |= show_time < *last_shown_ && step < second;
    last_shown_ = show_time;
    const int64_t ahead = show_time - decoded_;
    // With reordering, the time moves on by one step plus 1/32 of the drift: from 1,000,000 with a
    // step of 400,000 and a show time of 1,720,000, ahead is 720,000 and the result is 1,410,000.
    // At least 1 is added, so these times always rise. A distance over a second is not worked off
    // slowly but taken at once.
    decoded_ = !reordered_ || std::abs(ahead) > second ? show_time : decoded_ + std::max<int64_t>(step_ + (ahead - step_) / 32, 1);
    return decoded_;
  }

 private:
  std::optional<int64_t> last_shown_;
  int64_t decoded_ = 0, step_ = 0;
  bool reordered_ = false;
};

class RtspClient {
 public:
  RtspClient(RtspInputAddress address, StopFlag stop, MediaSink sink, StatusCallback report)
      : address_(std::move(address)), stop_(std::move(stop)), sink_(std::move(sink)), report_(std::move(report)) {}

  void run_rtsp_client() {
    do {
      report_(trf("RTSP: connecting to {}", "RTSP: đang kết nối tới {}", address_.host));
      const auto received = receive();
      // Comes before the report, so that a stop is not shown as a failure.
      if (stop_.is_set()) return;
      const std::string why = received ? std::string(tr("the stream ended", "luồng đã kết thúc")) : received.error().full();
      report_(trf("RTSP: {} - reconnecting", "RTSP: {} - đang kết nối lại", why));
      log_.note(fmt::format("RTSP input from {}: {}", address_.host, why));
    } while (!stop_.wait(2s));
  }

 private:
  // With user and password, for the library alone: it must never be logged.
  std::string full_url() const {
    if (address_.user.empty()) return address_.url;
    const auto encoded = [](const std::string& text) {
      std::string out = percent_encoded(text);
      // A slash in a name or password would end the host part of the address, so "a/b" has to
      // become "a%2Fb".
      replace_all(out, "/", "%2F");
      return out;
    };
    return fmt::format("rtsp://{}:{}@{}", encoded(address_.user), encoded(address_.password), address_.url.substr(7));
  }

  // Asked by the library wherever it waits.
  static int must_end(void* self) {
    const auto& client = *static_cast<RtspClient*>(self);
    // A result other than 0 makes the library give up the call it is in, with AVERROR_EXIT.
    return client.stop_.is_set() || Clock::now() - client.heard_ > longest_silence;
  }

  std::unexpected<Error> failure(int code) const {
    switch (code) {
      case AVERROR_HTTP_UNAUTHORIZED: return fail(tr("wrong user or password", "sai tên người dùng hoặc mật khẩu"));
      case AVERROR_HTTP_FORBIDDEN: return fail(tr("the camera refuses this user", "camera từ chối người dùng này"));
      case AVERROR_HTTP_NOT_FOUND: return fail(tr("the camera has no such stream", "camera không có luồng này"));
      case AVERROR(ECONNREFUSED): 
        return fail(trf("nothing is listening on {}:{}", "không có gì đang nghe ở {}:{}", address_.host, address_.port));
      // Comes from must_end(). If the stop flag was the cause, run_rtsp_client() returns without
      // using this text, which leaves silence as the reason to name.
      case AVERROR_EXIT: return fail(tr("no data for 10 s", "không có dữ liệu trong 10 s"));
      default: return std::unexpected(libav_error(code));
    }
  }

  Result<MediaInput> open() {
    quiet_libav();
    AVFormatContext* context = avformat_alloc_context();
    if (!context) return fail("no memory");
    // The context is made by hand so that the callback is in place before opening, which can block
    // as well.
    context->interrupt_callback = {must_end, this};
    context->flags |= AVFMT_FLAG_NOBUFFER;
    AVDictionary* options = nullptr;
    // Carries the media inside the RTSP connection, so no separate UDP ports have to be reachable.
    av_dict_set(&options, "rtsp_transport", "tcp", 0);
    av_dict_set(&options, "allowed_media_types", "video+audio", 0);
    // Must be set before opening: must_end() would otherwise count from the previous session's
    // last packet, or from the clock's zero, and break off at once.
    heard_ = Clock::now();
    const int code = avformat_open_input(&context, full_url().c_str(), av_find_input_format("rtsp"), &options);
    // The library leaves the options it did not use in here, so they are freed after success and
    // failure alike.
    av_dict_free(&options);
    if (code < 0) return failure(code);  // it has freed the context
    return MediaInput(context);
  }

  Result<> receive() {
    const MediaInput input = TRY(open());
    const auto find = [&](AVMediaType type, std::initializer_list<AVCodecID> codecs) -> const AVStream* {
      for (unsigned i = 0; i < input->nb_streams; ++i) {
        const AVCodecParameters& stream = *input->streams[i]->codecpar;
        if (stream.codec_type == type && std::ranges::find(codecs, stream.codec_id) != codecs.end()) return input->streams[i];
      }
      return nullptr;
    };
    const AVStream* video = find(AVMEDIA_TYPE_VIDEO, {AV_CODEC_ID_H264, AV_CODEC_ID_HEVC});
    const AVStream* audio = find(AVMEDIA_TYPE_AUDIO, {AV_CODEC_ID_AAC});
    if (!video) return fail(tr("the camera sends neither H.264 nor H.265", "camera không phát H.264 hay H.265"));
    // AAC without a usable description is treated like sound of an unknown kind, so the search
    // below finds it and it is reported as unplayable.
    if (audio && !announce(*audio->codecpar)) audio = nullptr;
    const AVStream* unplayable = audio ? nullptr : find_sound(*input);

    const MediaPacket packet(av_packet_alloc());
    DecodeTimes decode_times;
    // The last video time, lent to a picture that comes without one.
    int64_t last = 0;
    for (;;) {
      const int code = av_read_frame(input.get(), packet.get());
      // An orderly end is no error, yet run_rtsp_client() connects again after it too.
      if (code == AVERROR_EOF) return {};
      if (code < 0) return failure(code);
      // Any packet counts as a sign of life, also one of a stream that is not used.
      heard_ = Clock::now();
      const AVStream* stream = input->streams[packet->stream_index];
      const bool has_time = packet->pts != AV_NOPTS_VALUE;
      // From the stream's own clock to 100 ns units: at 90,000 ticks a second, 3,600 ticks become
      // 400,000.
      const int64_t time = has_time ? av_rescale_q(packet->pts, stream->time_base, {1, second}) : last;
      if (stream == video) {
        last = time;
        const bool hevc = video->codecpar->codec_id == AV_CODEC_ID_HEVC;
        sink_(VideoFrame{unit_of(*packet, *video->codecpar, hevc), decode_times.next(time), time,
                         (packet->flags & AV_PKT_FLAG_KEY) != 0, hevc});
      } else if (stream == audio && has_time) {
        sink_(AudioFrame{{packet->data, packet->data + packet->size}, time});
      } else if (stream == unplayable) {
        sink_(UnplayableSound{sound_name(stream->codecpar->codec_id)});
      }
      // The same packet is filled again in the next round, so its data must be given back first.
      av_packet_unref(packet.get());
    }
  }

  static const AVStream* find_sound(const AVFormatContext& input) {
    const std::span streams(input.streams, input.nb_streams);
    // Gives the first audio stream of whatever codec, or null. Null matches no packet in
    // receive(), so nothing is reported then.
    const auto found = std::ranges::find(streams, AVMEDIA_TYPE_AUDIO, [](const AVStream* each) { return each->codecpar->codec_type; });
    return found == streams.end() ? nullptr : *found;
  }

  static std::string sound_name(AVCodecID codec) {
    if (codec == AV_CODEC_ID_PCM_ALAW || codec == AV_CODEC_ID_PCM_MULAW) return "G.711";
    std::string name = avcodec_get_name(codec);
    // toupper() is undefined for negative values, hence the cast to unsigned char.
    for (char& letter : name) letter = static_cast<char>(std::toupper(static_cast<unsigned char>(letter)));
    return name;
  }

  // Tells the sink the sound's format ahead of its first frame. False means that the codec's
  // description or the sample rate is missing, and then no sound is sent.
  bool announce(const AVCodecParameters& sound) {
    if (sound.extradata_size < 2 || sound.sample_rate <= 0) return false;
    sink_(AudioFormat{{sound.extradata, sound.extradata + sound.extradata_size},
                      static_cast<uint32_t>(sound.sample_rate),
                      static_cast<uint32_t>(std::max(sound.ch_layout.nb_channels, 1))});
    return true;
  }

  // Some cameras name their parameter sets only in the session's description.
  static std::vector<uint8_t> unit_of(const AVPacket& packet, const AVCodecParameters& video, bool hevc) {
    std::vector<uint8_t> unit;
    const ByteSpan data(packet.data, static_cast<size_t>(packet.size));
    // Only key frames get the sets put in front, and only if they lack them, because a decoder can
    // start at a key frame and needs them there. Other pictures pass unchanged.
    if (packet.flags & AV_PKT_FLAG_KEY && video.extradata_size > 4 && !find_parameter_sets(data, hevc).complete()) {
      unit.assign(video.extradata, video.extradata + video.extradata_size);
    }
    unit.insert(unit.end(), data.begin(), data.end());
    return unit;
  }

  const RtspInputAddress address_;
  const StopFlag stop_;
  const MediaSink sink_;
  const StatusCallback report_;
  // Written by open() and by each packet, read by must_end().
  Clock::time_point heard_{};
  EndingLog log_{"zuno_cast::rtsp"};
};

}  // namespace

// A malformed address is returned to the caller at once; what fails later shows in the channel's
// status. The thread's function holds the client and keeps it alive.
Result<LiveInput> open_rtsp_input(const LiveChannelPtr& channel, const std::string& text) {
  RtspInputAddress address = TRY(parse_rtsp_address(text));
  LiveInput input;
  auto client = std::make_shared<RtspClient>(std::move(address), input.stop_flag(), new_media_sink(channel, "RTSP", false),
                                             new_status_callback(channel));
  TRY(input.run("zuno-rtsp", [client = std::move(client)] { client->run_rtsp_client(); }));
  return input;
}

}  // namespace zuno
