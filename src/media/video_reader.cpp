/*
 * Decodes a media file with libav into upright NV12 pictures and stereo sound. Opening picks at
 * most one picture stream and one sound stream; each becomes a track with its own decoder and
 * filter graph. Reading pulls from the far end: a track is asked first for a filtered frame, then
 * for a decoded one to filter, and a new packet is read only when no track can move. When the
 * input ends, the decoders and then the graphs are flushed, so that held-back frames still come
 * out. Both tracks share one packet and one pair of frames, which is why an item lasts only until
 * the next call.
 */
#include "media/video_reader.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/text.h"
#include "platform/linux/libav.h"

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
#include <libavutil/display.h>
#include <libavutil/pixdesc.h>
}

namespace zuno {
namespace {

constexpr int sound_rate = 48000;

// Freeing the graph frees its filters too, so a track's source and sink must not be freed on their
// own.
struct FreeGraph {
  void operator()(AVFilterGraph* graph) const { avfilter_graph_free(&graph); }
};
using FilterGraph = std::unique_ptr<AVFilterGraph, FreeGraph>;

// Gaps are filled, and a late start is padded, so that sound and picture stay together.
std::string sound_filters(bool from_start) {
  // first_pts=0 belongs to the first graph only. In a graph rebuilt after a change of format at 60
  // s it would put a minute of silence before the sound.
  return fmt::format("aresample={0}:async=1{1},aformat=sample_fmts=fltp:sample_rates={0}:channel_layouts=stereo", sound_rate,
                     from_start ? ":first_pts=0" : "");
}

// The filters that turn a picture upright, from the matrix that phones write.
std::string upright(const AVStream& stream) {
  const uint8_t* matrix = av_stream_get_side_data(&stream, AV_PKT_DATA_DISPLAYMATRIX, nullptr);
  if (!matrix) return "";
  const double angle = av_display_rotation_get(reinterpret_cast<const int32_t*>(matrix));
  if (std::isnan(angle)) return "";
  // libav gives the angle counterclockwise, the filters want clockwise quarter turns, hence the
  // minus. An angle of -90 gives 1, transpose=clock; 90 gives -1, which the added 4 brings to 3,
  // transpose=cclock. The trailing comma lets the text stand directly before the next filter.
  switch (((static_cast<int>(std::lround(-angle / 90)) % 4) + 4) % 4) {
    case 1: return "transpose=clock,";
    case 2: return "hflip,vflip,";
    case 3: return "transpose=cclock,";
    default: return "";
  }
}

// The filters that bring the wide range of a phone's film into that of a screen; without them it looks grey and dull.
std::string narrow_range(AVColorTransferCharacteristic transfer) {
  const bool wide = transfer == AVCOL_TRC_ARIB_STD_B67 || transfer == AVCOL_TRC_SMPTE2084;
  // zscale is an optional part of libav; without it the picture passes with its range unchanged
  // rather than failing the whole graph.
  if (!wide || !avfilter_get_by_name("zscale")) return "";
  // Tone mapping needs linear light in floating point, so the picture is taken there first and
  // brought back to BT.709 and 8 bits afterwards.
  return fmt::format("setparams=color_primaries=bt2020:colorspace=bt2020nc:color_trc={},zscale=t=linear:npl=203,"
                     "format=gbrpf32le,zscale=p=bt709,tonemap=mobius,zscale=t=bt709:m=bt709:r=tv,format=yuv420p,",
                     av_color_transfer_name(transfer));
}

// Both sides come out even, because NV12 stores colour at half the resolution. 4096×2160 in a box
// of 1920×1080 is scaled by 0.46875 to 1920×1012.5, which becomes 1920×1012. The 0.001 keeps a
// product that lands a hair below a whole number from losing two pixels.
Size even_size(double width, double height, std::optional<Size> box, bool enlarge) {
  double scale = 1;
  if (box) scale = std::min(box->w / width, box->h / height);
  if (!enlarge) scale = std::min(scale, 1.0);
  const auto side = [&](double length) { return std::max(2, static_cast<int>(std::floor(length * scale / 2 + 0.001)) * 2); };
  return {side(width), side(height)};
}

// One stream of the file with its decoder and its filters.
struct Track {
  AVStream* stream = nullptr;
  CodecContext decoder;
  FilterGraph graph;
  // Source and sink belong to the graph and become invalid when build_graph replaces it.
  AVFilterContext* source = nullptr;
  AVFilterContext* sink = nullptr;
  std::string filters;
  // For sound, width holds the sample rate and height the number of channels; feed compares them
  // in the same way.
  int width = 0, height = 0, format = -1;  // of what the graph was built for
  bool ended = false;                      // the last frame is out
  // Counted in ticks of the stream's time base.
  int64_t next_time = 0;                   // of a frame that has none of its own, as in a bare stream of pictures

  // Needs stream to be set. After a failure in avcodec_open2 the decoder is still allocated, so a
  // caller who goes on without this track must reset it.
  Result<> open_decoder() {
    const AVCodec* codec = avcodec_find_decoder(stream->codecpar->codec_id);
    if (!codec) return fail("there is no decoder for this codec");
    decoder.reset(avcodec_alloc_context3(codec));
    if (!decoder) return fail("out of memory");
    avcodec_parameters_to_context(decoder.get(), stream->codecpar);
    decoder->pkt_timebase = stream->time_base;
    decoder->thread_count = 0;
    const int code = avcodec_open2(decoder.get(), codec, nullptr);
    if (code < 0) return av_failed("cannot open the decoder", code);
    return {};
  }

  // Filters must be set before the call. Arguments describe the incoming frames, from and to name
  // the end filters for pictures or sound, and a block of 0 leaves the frame size alone.
  Result<> build_graph(const std::string& arguments, const char* from, const char* to, int block) {
    graph.reset(avfilter_graph_alloc());
    if (!graph) return fail("out of memory");
    int code = avfilter_graph_create_filter(&source, avfilter_get_by_name(from), "in", arguments.c_str(), nullptr,
                                            graph.get());
    if (code < 0) return av_failed("cannot build the filters", code);
    code = avfilter_graph_create_filter(&sink, avfilter_get_by_name(to), "out", nullptr, nullptr, graph.get());
    if (code < 0) return av_failed("cannot build the filters", code);
    // The names look reversed because they are seen from the parsed text: its input is fed by the
    // open output of our source, and its output leads to the open input of our sink.
    AVFilterInOut* outputs = avfilter_inout_alloc();
    AVFilterInOut* inputs = avfilter_inout_alloc();
    if (outputs && inputs) {
      *outputs = {av_strdup("in"), source, 0, nullptr};
      *inputs = {av_strdup("out"), sink, 0, nullptr};
      code = avfilter_graph_parse_ptr(graph.get(), filters.c_str(), &inputs, &outputs, nullptr);
    } else {
      code = AVERROR(ENOMEM);
    }
    // The parser leaves in both lists whatever it did not connect, so they are freed after success
    // and failure alike; freeing an empty list does nothing.
    avfilter_inout_free(&inputs);
    avfilter_inout_free(&outputs);
    if (code >= 0) code = avfilter_graph_config(graph.get(), nullptr);
    if (code < 0) return av_failed("cannot build the filters", code);
    // From here the sink gathers samples into frames of exactly this length; only the last may be
    // shorter.
    if (block > 0) av_buffersink_set_frame_size(sink, static_cast<unsigned>(block));
    return {};
  }

  Result<> build_video_graph(const AVFrame& frame) {
    // A file that does not state its pixel shape has 0 here; square pixels are assumed.
    const AVRational pixel = frame.sample_aspect_ratio.num > 0 ? frame.sample_aspect_ratio : AVRational{1, 1};
    width = frame.width;
    height = frame.height;
    format = frame.format;
    return build_graph(fmt::format("video_size={}x{}:pix_fmt={}:time_base={}/{}:pixel_aspect={}/{}", width, height, format,
                                   stream->time_base.num, stream->time_base.den, pixel.num, pixel.den),
                       "buffer", "buffersink", 0);
  }

  Result<> build_audio_graph(const AVFrame& frame, int block) {
    width = frame.sample_rate;
    height = frame.ch_layout.nb_channels;
    format = frame.format;
    AVChannelLayout layout = frame.ch_layout;
    // Some files give only a number of channels; the usual layout for it is taken, such as stereo
    // for 2.
    if (layout.order == AV_CHANNEL_ORDER_UNSPEC) av_channel_layout_default(&layout, layout.nb_channels);
    std::array<char, 200> name{};
    av_channel_layout_describe(&layout, name.data(), name.size());
    return build_graph(fmt::format("sample_rate={}:sample_fmt={}:channel_layout={}:time_base={}/{}", width, format,
                                   name.data(), stream->time_base.num, stream->time_base.den),
                       "abuffer", "abuffersink", block);
  }
};

}  // namespace

struct VideoReader::State {
  // Declared first and so destroyed last: the tracks point at streams that belong to it.
  MediaInput input;
  MediaPacket packet{av_packet_alloc()};
  MediaFrame decoded{av_frame_alloc()}, out{av_frame_alloc()};
  Track video, audio;
  Size size;
  double rate = 0, duration = 0;
  int sound_block = 0;
  bool input_ended = false;

  Result<> open_picture(AVStream* stream, const VideoReader::Options& options) {
    video.stream = stream;
    TRY(video.open_decoder());
    const AVCodecParameters& format = *stream->codecpar;
    if (format.width <= 0 || format.height <= 0) return fail("the file has no video track");

    const std::string turn = upright(*stream);
    const AVRational pixel = av_guess_sample_aspect_ratio(input.get(), stream, nullptr);
    double width = format.width, height = format.height;
    // Widening comes before the swap because the pixel shape refers to the picture as stored.
    // 1440×1080 with pixels of 4:3 counts as 1920×1080, and a quarter turn then makes it
    // 1080×1920.
    if (pixel.num > 0 && pixel.den > 0) width *= av_q2d(pixel);
    if (turn.starts_with("transpose")) std::swap(width, height);
    const bool borders = options.box && options.borders;
    size = even_size(width, height, options.box, borders);
    // Only interlaced pictures pass through the first filter's work; the others go by untouched.
    const std::string narrowing = narrow_range(format.color_trc), matrix = narrowing.empty() ? ":out_color_matrix=bt709" : "";
    // The order matters: interlaced lines must be separated before scaling blends them, and the
    // turn comes first because the size is that of the upright picture. The colour matrix is
    // converted once, by scale or, for wide range, by the narrowing filters.
    video.filters = fmt::format("bwdif=mode=send_frame:deint=interlaced,{}scale={}:{}:out_range=tv{},{}setsar=1,format=nv12", turn,
                                size.w, size.h, matrix, narrowing);
    // With borders even_size may also enlarge. 640×480 in a box of 1920×1080 becomes 1440×1080,
    // and pad centres it between two black strips of 240; the reported size is then the box.
    if (borders) {
      size = *options.box;
      video.filters += fmt::format(",pad={}:{}:-1:-1:black", size.w, size.h);
    }

    const AVRational frames = av_guess_frame_rate(input.get(), stream, nullptr);
    if (frames.num > 0 && frames.den > 0) rate = av_q2d(frames);
    return {};
  }

  Result<> feed(Track& track, bool sound) {
    AVFrame* frame = decoded.get();
    // A frame without a time continues where the one before it ended. At 25 pictures a second and
    // a time base of 1/90000, each moves next_time on by 3600. An unknown rate counts as 25.
    frame->pts = frame->best_effort_timestamp == AV_NOPTS_VALUE ? track.next_time : frame->best_effort_timestamp;
    const double length = sound ? 1.0 * frame->nb_samples / std::max(frame->sample_rate, 1) : 1 / (rate > 0 ? rate : 25);
    track.next_time = frame->pts + std::llround(length / av_q2d(track.stream->time_base));
    if (frame->colorspace == AVCOL_SPC_UNSPECIFIED) {  // as players guess it
      frame->colorspace = frame->height >= 720 ? AVCOL_SPC_BT709 : AVCOL_SPC_SMPTE170M;
    }
    const bool changed = sound ? frame->sample_rate != track.width || frame->ch_layout.nb_channels != track.height
                               : frame->width != track.width || frame->height != track.height;
    // The graph waits for the first decoded frame, since only that shows the real format. A later
    // change of size, sample rate, channels or format builds a new one.
    if (!track.graph || changed || frame->format != track.format) {
      TRY(sound ? track.build_audio_graph(*frame, sound_block) : track.build_video_graph(*frame));
      if (sound) track.filters = sound_filters(false);  // for a format that changes on the way
    }
    // The graph takes over the frame's data and leaves the frame empty, ready for the next
    // decoding.
    const int code = av_buffersrc_add_frame(track.source, frame);
    if (code < 0) return av_failed("cannot filter the video", code);
    return {};
  }

  // True when the track has given something up or has taken a step; false when it needs another packet.
  Result<bool> advance(Track& track, bool sound, std::optional<Item>& item) {
    // The graph is emptied before the decoder is asked, so filtered frames do not pile up.
    if (track.graph) {
      const int code = av_buffersink_get_frame(track.sink, out.get());
      if (code >= 0) {
        // Filters may change the time base, so the sink's is used and not the stream's: at
        // 1/48000, a pts of 96000 is 2 seconds.
        item = {out.get(), sound, static_cast<double>(out->pts) * av_q2d(av_buffersink_get_time_base(track.sink))};
        return true;
      }
      if (code == AVERROR_EOF) {
        track.ended = true;
        return true;
      }
      if (code != AVERROR(EAGAIN)) return av_failed("cannot filter the video", code);
    }
    const int code = avcodec_receive_frame(track.decoder.get(), decoded.get());
    if (code == AVERROR(EAGAIN)) return false;
    if (code == AVERROR_EOF) {
      // The decoder is empty, but filters may still hold frames. Closing the source releases them,
      // and the track ends later, when the sink reports its end. Without a graph no frame ever
      // came, so there is nothing to wait for.
      if (track.graph) {
        av_buffersrc_close(track.source, AV_NOPTS_VALUE, 0);
      } else {
        track.ended = true;
      }
      return true;
    }
    if (code < 0) return true;  // a damaged picture: the next one counts
    TRY(feed(track, sound));
    return true;
  }

  Result<> decode_packet() {
    if (!TRY(read_packet(*input, *packet))) {
      input_ended = true;
      for (const Track* track : {&video, &audio}) {
        // An empty packet tells the decoder that no more follow, and it gives up the frames it has
        // kept for reordering.
        if (track->decoder) avcodec_send_packet(track->decoder.get(), nullptr);
      }
      return {};
    }
    for (Track* track : {&video, &audio}) {
      if (!track->decoder || packet->stream_index != track->stream->index) continue;
      if (input->start_time != AV_NOPTS_VALUE) {
        // Some files start at a time other than zero. With a start of 10 s and a time base of
        // 1/90000, 900000 is subtracted, so pts 903600 becomes 3600. Both tracks lose the same
        // file-wide start, which keeps a delay between sound and picture.
        const int64_t start = av_rescale_q(input->start_time, AV_TIME_BASE_Q, track->stream->time_base);
        if (packet->pts != AV_NOPTS_VALUE) packet->pts -= start;
        if (packet->dts != AV_NOPTS_VALUE) packet->dts -= start;
      }
      // Called only after every running decoder has asked for input, so there is room for the
      // packet. The result is not looked at: a damaged packet does not stop the reading.
      avcodec_send_packet(track->decoder.get(), packet.get());
    }
    av_packet_unref(packet.get());
    return {};
  }
};

VideoReader::VideoReader(std::unique_ptr<State> state) : state_(std::move(state)) {}
VideoReader::VideoReader(VideoReader&&) noexcept = default;
VideoReader& VideoReader::operator=(VideoReader&&) noexcept = default;
// These are defined here and not in the header because State is complete only in this file, and
// unique_ptr needs that to delete it.
VideoReader::~VideoReader() = default;

Result<VideoReader> VideoReader::open(const std::filesystem::path& path, const Options& options) {
  quiet_libav();
  auto state = std::make_unique<State>();
  AVFormatContext* opened = nullptr;
  // The prefix keeps a name with a colon in it from being taken for a protocol. When opening
  // fails, libav frees the context itself, so the state takes it over only afterwards.
  int code = avformat_open_input(&opened, ("file:" + path.string()).c_str(), nullptr, nullptr);
  if (code < 0) return av_failed("cannot open the video", code);
  state->input.reset(opened);
  // Reads some way into the file for codec parameters that the header does not give.
  code = avformat_find_stream_info(opened, nullptr);
  if (code < 0) return av_failed("cannot open the video", code);

  int video = options.pictures == Options::None ? -1 : av_find_best_stream(opened, AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0);
  // With the cover dropped, Needed fails below, while IfAny goes on with the sound alone.
  if (video >= 0 && opened->streams[video]->disposition & AV_DISPOSITION_ATTACHED_PIC) video = -1;  // a record's cover
  if (video >= 0) {
    TRY(state->open_picture(opened->streams[video], options));
  } else if (options.pictures == Options::Needed) {
    return fail("the file has no video track");
  }
  if (opened->duration > 0) state->duration = static_cast<double>(opened->duration) / AV_TIME_BASE;

  if (options.sound) {
    // Passing the picture's index makes libav prefer sound that belongs to the same programme.
    const int audio = av_find_best_stream(opened, AVMEDIA_TYPE_AUDIO, -1, video, nullptr, 0);
    if (audio >= 0) {
      // A failed decoder is reset because everything else takes a decoder that exists for one that
      // works.
      state->audio.stream = opened->streams[audio];
      // A sound codec that nobody knows costs the sound, not the picture.
      if (!state->audio.open_decoder()) state->audio.decoder.reset();
    }
    state->sound_block = options.sound_block;
    state->audio.filters = sound_filters(true);
  }
  if (!state->video.decoder && !state->audio.decoder) return fail("the file has neither pictures nor sound");
  for (unsigned i = 0; i < opened->nb_streams; ++i) {
    const bool used = opened->streams[i] == state->video.stream || (state->audio.decoder && opened->streams[i] == state->audio.stream);
    // The demuxer can then skip the packets of streams that nobody decodes.
    if (!used) opened->streams[i]->discard = AVDISCARD_ALL;
  }
  return VideoReader(std::move(state));
}

Result<std::optional<VideoReader::Item>> VideoReader::next() {
  State& state = *state_;
  // Lets go of the picture or sound handed out by the previous call.
  av_frame_unref(state.out.get());
  std::optional<Item> item;
  while (true) {
    bool moved = false;
    // Both tracks get a turn in each round before another packet is read, which keeps their items
    // near each other in time.
    for (Track* track : {&state.video, &state.audio}) {
      if (!track->decoder || track->ended) continue;
      moved |= TRY(state.advance(*track, track == &state.audio, item));
      if (item) return item;
    }
    if (moved) continue;
    // Nothing moved and no packet is left: both tracks are finished. Asking again gives none
    // again.
    if (state.input_ended) return item;
    TRY(state.decode_packet());
  }
}

Size VideoReader::size() const { return state_->size; }
double VideoReader::frame_rate() const { return state_->rate; }
double VideoReader::duration() const { return state_->duration; }
bool VideoReader::has_sound() const { return state_->audio.decoder != nullptr; }

void copy_nv12(const AVFrame& picture, std::vector<uint8_t>& into) {
  const auto row = static_cast<size_t>(picture.width), rows = static_cast<size_t>(picture.height);
  // NV12 is a full plane of brightness and a plane of half as many rows, where the two colour
  // values alternate, so its rows are equally long. 1920×1080 takes 3,110,400 bytes. Rows in the
  // frame may be padded, hence the step by linesize.
  into.resize(row * rows * 3 / 2);
  uint8_t* out = into.data();
  for (size_t plane = 0; plane < 2; ++plane) {
    const uint8_t* from = picture.data[plane];
    for (size_t y = 0; y < (plane ? rows / 2 : rows); ++y, out += row, from += picture.linesize[plane]) std::copy_n(from, row, out);
  }
}

Result<VideoReader> open_clip_reader(const std::filesystem::path& path) {
  auto reader = VideoReader::open(path, {});
  if (reader) return reader;
  // Recognised by its wording: the text must stay the same as in VideoReader::open and
  // open_picture.
  const bool no_video = reader.error().text == "the file has no video track";
  return fail(no_video ? "a clip has no video" : "cannot open a clip", reader.error());
}

Result<VideoFacts> open_nv12_source_reader(const std::filesystem::path& path) {
  // Only the number of frames comes from decoding; the length is the one the container states.
  // Damaged pictures that the decoder rejects are not counted, while a failure in reading or
  // filtering fails the whole call.
  VideoReader reader = TRY(VideoReader::open(path, {.sound = true}));
  VideoFacts facts{reader.duration(), static_cast<uint32_t>(reader.size().w), static_cast<uint32_t>(reader.size().h), 0,
                   reader.has_sound()};
  while (const auto item = TRY(reader.next())) facts.frames += !item->sound;
  return facts;
}

}  // namespace zuno
