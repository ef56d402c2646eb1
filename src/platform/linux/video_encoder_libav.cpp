extern "C" {
#include <libavcodec/bsf.h>
#include <libavutil/hwcontext.h>
}

#include <algorithm>
#include <deque>
#include <thread>

#include "base/log.h"
#include "platform/hardware_encoder.h"
#include "platform/linux/libav.h"
#include "platform/linux/libav_encoder.h"

namespace zuno {

namespace {

constexpr std::string_view log_target = "zuno_cast::h264";

// Slices let several threads work on one picture, so that it is done within its tick; each slice costs a little
// quality, so small pictures get few.
int slice_threads(const VideoEncoderSettings& wanted) {
  // Widened before multiplying, so that large pictures at high rates do not overflow 32 bits.
  uint64_t pixel_rate = uint64_t{wanted.width} * wanted.height * wanted.fps;
  // One thread, and one more for each full 1280x720 at 30 per second. 1920x1080 at 60 is 4.5 times
  // that, so 4 + 1 = 5, which 8 cores then limit to 4.
  int useful = static_cast<int>(pixel_rate / (1280 * 720 * 30)) + 1;
  // hardware_concurrency may return 0 when the number is unknown.
  int cores = static_cast<int>(std::max(1u, std::thread::hardware_concurrency()));
  return std::clamp(useful, 1, std::clamp(cores / 2, 1, 8));
}

// HEVC takes "main" whatever profile is wanted, and for H.264 a profile not named here becomes
// "high".
const char* profile_name(const VideoEncoderSettings& wanted) {
  if (wanted.hevc) return "main";
  switch (wanted.profile) {
    case VideoProfile::Main: return "main";
    case VideoProfile::Baseline: return "baseline";
    default: return "high";
  }
}

struct FreeBuffer {
  void operator()(AVBufferRef* buffer) const { av_buffer_unref(&buffer); }
};
using Buffer = std::unique_ptr<AVBufferRef, FreeBuffer>;

struct FreeFilter {
  void operator()(AVBSFContext* filter) const { av_bsf_free(&filter); }
};
using PacketFilter = std::unique_ptr<AVBSFContext, FreeFilter>;

// A picture is wrapped by fill_frame, copied to the card by frame_on_card if the encoder works
// there, and sent. receive then collects the packets that are ready and gives each the time of its
// picture.
class LibavVideoEncoder final : public VideoEncoder {
 public:
  LibavVideoEncoder(CodecContext context, PacketFilter marks, const LibavEncoderChoice& choice)
      : context_(std::move(context)),
        marks_(std::move(marks)),
        name_(choice.name),
        hardware_(choice.hardware),
        planar_(context_->pix_fmt == AV_PIX_FMT_YUV420P),
        frame_(av_frame_alloc()),
        card_frame_(av_frame_alloc()),
        packet_(av_packet_alloc()) {}

  Result<std::vector<EncodedVideoPacket>> encode(std::span<const uint8_t> nv12, int64_t time) override {
    TRY(fill_frame(nv12));
    AVFrame* frame = context_->hw_frames_ctx ? TRY(frame_on_card()) : frame_.get();
    // A running number in units of the time base, one picture each. The caller's time goes through
    // times_ instead, so uneven times do not disturb the encoder's rate control.
    frame->pts = next_++;
    frame->pict_type = key_requested_ ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
    // Cleared only once the picture is ready to be sent, so a request outlives a failure in
    // fill_frame or frame_on_card.
    key_requested_ = false;
    times_.push_back(time);
    if (int code = avcodec_send_frame(context_.get(), frame); code < 0) {
      return fail("video encoder input", libav_error(code));
    }
    return receive();
  }

  void request_key() override { key_requested_ = true; }

  Result<std::vector<EncodedVideoPacket>> drain() override {
    // A null frame tells the encoder that no more pictures follow. AVERROR_EOF means it was told
    // before, so a second drain is no error, but encode fails after the first.
    if (int code = avcodec_send_frame(context_.get(), nullptr); code < 0 && code != AVERROR_EOF) {
      return fail("encoder drain", libav_error(code));
    }
    return receive();
  }

  const std::string& name() const override { return name_; }
  bool hardware() const override { return hardware_; }

 private:
  Result<> fill_frame(std::span<const uint8_t> nv12) {
    size_t width = static_cast<size_t>(context_->width), height = static_cast<size_t>(context_->height);
    // 1920x1080 needs 3110400 bytes. More is accepted and the rest ignored.
    if (nv12.size() < width * height * 3 / 2) return fail("the picture is smaller than the encoder's size");
    // The encoders copy the picture while they take it in, so it may stay in the caller's memory.
    av_frame_unref(frame_.get());
    // With a counted buffer, libav takes a reference instead of copying the whole picture when the
    // frame is sent. The release function does nothing because the memory is the caller's, and the
    // read-only flag keeps libav from writing to it despite the const_cast.
    frame_->buf[0] = av_buffer_create(const_cast<uint8_t*>(nv12.data()), nv12.size(), [](void*, uint8_t*) {}, nullptr,
                                      AV_BUFFER_FLAG_READONLY);
    if (!frame_->buf[0]) return fail("no memory for the video encoder");
    frame_->format = planar_ ? AV_PIX_FMT_YUV420P : AV_PIX_FMT_NV12;
    frame_->width = context_->width;
    frame_->height = context_->height;
    auto* luma = const_cast<uint8_t*>(nv12.data());
    const uint8_t* chroma = nv12.data() + width * height;
    frame_->data[0] = luma;
    frame_->linesize[0] = context_->width;
    if (!planar_) {
      frame_->data[1] = const_cast<uint8_t*>(chroma);
      frame_->linesize[1] = context_->width;
      return {};
    }
    // U and V have a quarter of the pixels each and alternate in NV12. The chroma bytes 10 200 12
    // 198 become 10 12 in u and 200 198 in v.
    size_t pairs = width * height / 4;
    planes_.resize(pairs * 2);
    uint8_t* u = planes_.data();
    uint8_t* v = u + pairs;
    for (size_t i = 0; i < pairs; ++i) {
      u[i] = chroma[2 * i];
      v[i] = chroma[2 * i + 1];
    }
    frame_->data[1] = u;
    frame_->data[2] = v;
    frame_->linesize[1] = frame_->linesize[2] = context_->width / 2;
    return {};
  }

  Result<AVFrame*> frame_on_card() {
    // Gives the surface of the last picture back to the pool before another is taken.
    av_frame_unref(card_frame_.get());
    int code = av_hwframe_get_buffer(context_->hw_frames_ctx, card_frame_.get(), 0);
    if (code >= 0) code = av_hwframe_transfer_data(card_frame_.get(), frame_.get(), 0);
    if (code < 0) return av_failed("the card's memory", code);
    // Still owned by card_frame_ and valid until the next call. encode sets pts and pict_type on
    // it afterwards, so they need not be copied from frame_.
    return card_frame_.get();
  }

  Result<std::vector<EncodedVideoPacket>> receive() {
    std::vector<EncodedVideoPacket> packets;
    while (true) {
      int code = avcodec_receive_packet(context_.get(), packet_.get());
      // EAGAIN means that the encoder wants another picture first, AVERROR_EOF that it has been
      // drained. Both are the normal end, and the list may be empty.
      if (code == AVERROR(EAGAIN) || code == AVERROR_EOF) return packets;
      if (code >= 0 && marks_) {
        // The filter takes over the packet's content and gives one packet back for each it gets,
        // so packet_ can serve for both directions.
        code = av_bsf_send_packet(marks_.get(), packet_.get());
        if (code >= 0) code = av_bsf_receive_packet(marks_.get(), packet_.get());
      }
      if (code < 0) return fail("video encoder output", libav_error(code));
      EncodedVideoPacket packet;
      packet.data = std::make_shared<std::vector<uint8_t>>(packet_->data, packet_->data + packet_->size);
      packet.key = (packet_->flags & AV_PKT_FLAG_KEY) != 0;
      if (!times_.empty()) {  // no B-frames: packets come in the order of their pictures
        packet.time = times_.front();
        times_.pop_front();
      }
      packets.push_back(std::move(packet));
      av_packet_unref(packet_.get());
    }
  }

  CodecContext context_;
  PacketFilter marks_;
  std::string name_;
  bool hardware_, planar_;
  MediaFrame frame_, card_frame_;
  MediaPacket packet_;
  std::vector<uint8_t> planes_;
  // Times of pictures that were sent and whose packets have not come out yet, oldest first.
  std::deque<int64_t> times_;
  int64_t next_ = 0;
  // Several requests before the next picture give one key picture.
  bool key_requested_ = false;
};

// The memory of a card for the pictures of an encoder that takes no others.
Result<Buffer> frames_on(const std::string& render_device, const AVCodecContext& context) {
  AVBufferRef* device = nullptr;
  const int code = av_hwdevice_ctx_create(&device, AV_HWDEVICE_TYPE_VAAPI, render_device.c_str(), nullptr, 0);
  if (code < 0) return av_failed(render_device, code);
  // The frames context keeps a reference of its own to the device, so this one can go when the
  // function returns.
  const Buffer held(device);
  Buffer frames(av_hwframe_ctx_alloc(device));
  if (!frames) return fail("no memory for the video encoder");
  // The format and size must be filled in before av_hwframe_ctx_init, which sets up the pool from
  // them.
  auto* described = reinterpret_cast<AVHWFramesContext*>(frames->data);
  described->format = AV_PIX_FMT_VAAPI;
  // The layout of the pictures that fill_frame prepares and frame_on_card uploads.
  described->sw_format = AV_PIX_FMT_NV12;
  described->width = context.width;
  described->height = context.height;
  if (const int made = av_hwframe_ctx_init(frames.get()); made < 0) return av_failed("the card's memory", made);
  return frames;
}

// Some drivers write the parameter sets themselves, and leave out what the colours mean.
Result<PacketFilter> open_colour_marks(const AVCodecContext& context) {
  const bool hevc = context.codec_id == AV_CODEC_ID_HEVC;
  AVBSFContext* made = nullptr;
  int code = av_bsf_alloc(av_bsf_get_by_name(hevc ? "hevc_metadata" : "h264_metadata"), &made);
  if (code < 0) return av_failed("the colours' marks", code);
  PacketFilter filter(made);
  // The filter reads the stream's description when it is initialised, so this comes before
  // av_bsf_init. After a first failure the later steps are skipped, and the check at the end
  // reports it.
  code = avcodec_parameters_from_context(filter->par_in, &context);
  filter->time_base_in = context.time_base;
  for (const char* mark : {"colour_primaries", "transfer_characteristics", "matrix_coefficients"}) {
    if (code >= 0) code = av_opt_set_int(filter->priv_data, mark, AVCOL_PRI_BT709, 0);  // 1 in each of them
  }
  // 0 is limited range, as in the color_range that open_libav_encoder sets.
  if (code >= 0) code = av_opt_set_int(filter->priv_data, "video_full_range_flag", 0, 0);
  if (code >= 0) code = av_bsf_init(filter.get());
  if (code < 0) return av_failed("the colours' marks", code);
  return filter;
}

// NV12 is preferred because fill_frame can pass it on without separating the colours. A codec that
// lists no formats gets YUV420P.
AVPixelFormat picture_format(const AVCodec& codec) {
  for (const AVPixelFormat* format = codec.pix_fmts; format && *format != AV_PIX_FMT_NONE; ++format) {
    if (*format == AV_PIX_FMT_NV12) return AV_PIX_FMT_NV12;
  }
  return AV_PIX_FMT_YUV420P;
}

}  // namespace

Result<std::unique_ptr<VideoEncoder>> open_libav_encoder(const VideoEncoderSettings& wanted, const LibavEncoderChoice& choice) {
  quiet_libav();
  const AVCodec* codec = avcodec_find_encoder_by_name(choice.codec.c_str());
  if (!codec) return fail(choice.codec + " is missing");
  CodecContext context(avcodec_alloc_context3(codec));
  if (!context) return fail("no memory for the video encoder");
  auto rate = static_cast<int64_t>(wanted.kbps) * 1000;
  // 0 stands for the default of 2 seconds, and more than 10 is cut to 10. At 60 pictures per
  // second the default gives a key picture at least every 120.
  int keyframe_secs = wanted.keyframe_secs == 0 ? 2 : static_cast<int>(std::min(wanted.keyframe_secs, 10u));
  context->width = static_cast<int>(wanted.width);
  context->height = static_cast<int>(wanted.height);
  // One unit is one picture, which is what the counter next_ in the encoder relies on.
  context->time_base = {1, static_cast<int>(wanted.fps)};
  context->framerate = {static_cast<int>(wanted.fps), 1};
  context->sample_aspect_ratio = {1, 1};
  context->pix_fmt = picture_format(*codec);
  context->color_primaries = AVCOL_PRI_BT709;
  context->color_trc = AVCOL_TRC_BT709;
  context->colorspace = AVCOL_SPC_BT709;
  context->color_range = AVCOL_RANGE_MPEG;
  context->gop_size = static_cast<int>(wanted.fps) * keyframe_secs;
  // receive matches packets to times by order alone, which pictures out of order would break.
  context->max_b_frames = 0;
  context->bit_rate = rate;
  // 8000 kbps with vbr allows peaks of 12000 kbps. The buffer below holds one second at that rate.
  context->rc_max_rate = wanted.vbr ? rate * 3 / 2 : rate;
  context->rc_buffer_size = static_cast<int>(context->rc_max_rate);
  if (!choice.hardware) {
    context->thread_count = slice_threads(wanted);
    context->thread_type = FF_THREAD_SLICE;
  }
  if (!choice.render_device.empty()) {
    // frames_on reads the width and height set above, and the encoder must have the frames before
    // avcodec_open2. The context takes over the reference and frees it with itself.
    context->hw_frames_ctx = TRY(frames_on(choice.render_device, *context)).release();
    context->pix_fmt = AV_PIX_FMT_VAAPI;
  }

  AVDictionary* options = nullptr;
  av_dict_set(&options, "profile", profile_name(wanted), 0);
  // Comes after the profile, so a choice that names one of its own replaces it.
  for (const auto& [name, value] : choice.options) av_dict_set(&options, name.c_str(), value.c_str(), 0);
  int code = avcodec_open2(context.get(), codec, &options);
  // avcodec_open2 leaves the options it did not use in the dictionary, so it is freed whether
  // opening worked or not.
  av_dict_free(&options);
  if (code < 0) return std::unexpected(libav_error(code));
  // Only after opening, when the context has the parameter sets that the filter starts from.
  PacketFilter marks = choice.hardware ? TRY(open_colour_marks(*context)) : nullptr;
  return std::make_unique<LibavVideoEncoder>(std::move(context), std::move(marks), choice);
}

Result<std::unique_ptr<VideoEncoder>> open_software_encoder(const VideoEncoderSettings& wanted) {
  // Noise in the dark looks like a new scene each time, and key pictures would take most of the bits.
  LibavEncoderChoice choice{
      .codec = "libx264", .name = "x264 H.264", .options = {{"preset", "veryfast"}, {"sc_threshold", "0"}}};
  if (wanted.hevc) {
    choice = {.codec = "libx265", .name = "x265 HEVC", .options = {{"preset", "ultrafast"}, {"x265-params", "log-level=error:scenecut=0"}}};
  }
  choice.options.insert(choice.options.end(), {{"tune", "zerolatency"}, {"forced-idr", "1"}});
  auto encoder = open_libav_encoder(wanted, choice);
  if (!encoder) return fail(choice.codec, encoder.error());
  return encoder;
}

}  // namespace zuno
