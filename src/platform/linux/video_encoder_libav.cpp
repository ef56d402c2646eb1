#include <algorithm>
#include <deque>
#include <thread>

#include "base/log.h"
#include "platform/linux/libav.h"
#include "platform/video_encoder.h"

namespace zuno {

namespace {

constexpr std::string_view log_target = "zuno_cast::h264";

// Slices let several threads work on one picture, so that it is done within its tick; each slice costs a little
// quality, so small pictures get few.
int slice_threads(const VideoEncoderSettings& wanted) {
  uint64_t pixel_rate = uint64_t{wanted.width} * wanted.height * wanted.fps;
  int useful = static_cast<int>(pixel_rate / (1280 * 720 * 30)) + 1;
  int cores = static_cast<int>(std::max(1u, std::thread::hardware_concurrency()));
  return std::clamp(useful, 1, std::clamp(cores / 2, 1, 8));
}

const char* profile_name(const VideoEncoderSettings& wanted) {
  if (wanted.hevc) return "main";
  switch (wanted.profile) {
    case VideoProfile::Main: return "main";
    case VideoProfile::Baseline: return "baseline";
    default: return "high";
  }
}

class LibavVideoEncoder final : public VideoEncoder {
 public:
  LibavVideoEncoder(CodecContext context, std::string name, bool planar)
      : context_(std::move(context)),
        name_(std::move(name)),
        planar_(planar),
        frame_(av_frame_alloc()),
        packet_(av_packet_alloc()) {}

  Result<std::vector<EncodedVideoPacket>> encode(std::span<const uint8_t> nv12, int64_t time) override {
    TRY(fill_frame(nv12));
    frame_->pts = next_++;
    frame_->pict_type = key_requested_ ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
    key_requested_ = false;
    times_.push_back(time);
    if (int code = avcodec_send_frame(context_.get(), frame_.get()); code < 0) {
      return fail("video encoder input", libav_error(code));
    }
    return receive();
  }

  void request_key() override { key_requested_ = true; }

  Result<std::vector<EncodedVideoPacket>> drain() override {
    if (int code = avcodec_send_frame(context_.get(), nullptr); code < 0 && code != AVERROR_EOF) {
      return fail("encoder drain", libav_error(code));
    }
    return receive();
  }

  const std::string& name() const override { return name_; }
  bool hardware() const override { return false; }

 private:
  Result<> fill_frame(std::span<const uint8_t> nv12) {
    size_t width = static_cast<size_t>(context_->width), height = static_cast<size_t>(context_->height);
    if (nv12.size() < width * height * 3 / 2) return fail("the picture is smaller than the encoder's size");
    // The encoders copy the picture while they take it in, so it may stay in the caller's memory.
    av_frame_unref(frame_.get());
    frame_->buf[0] = av_buffer_create(const_cast<uint8_t*>(nv12.data()), nv12.size(), [](void*, uint8_t*) {}, nullptr,
                                      AV_BUFFER_FLAG_READONLY);
    if (!frame_->buf[0]) return fail("no memory for the video encoder");
    frame_->format = context_->pix_fmt;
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

  Result<std::vector<EncodedVideoPacket>> receive() {
    std::vector<EncodedVideoPacket> packets;
    while (true) {
      int code = avcodec_receive_packet(context_.get(), packet_.get());
      if (code == AVERROR(EAGAIN) || code == AVERROR_EOF) return packets;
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
  std::string name_;
  bool planar_;
  MediaFrame frame_;
  MediaPacket packet_;
  std::vector<uint8_t> planes_;
  std::deque<int64_t> times_;
  int64_t next_ = 0;
  bool key_requested_ = false;
};

Result<CodecContext> open_software_encoder(const VideoEncoderSettings& wanted, const AVCodec* codec) {
  quiet_libav();
  CodecContext context(avcodec_alloc_context3(codec));
  if (!context) return fail("no memory for the video encoder");
  auto rate = static_cast<int64_t>(wanted.kbps) * 1000;
  int keyframe_secs = wanted.keyframe_secs == 0 ? 2 : static_cast<int>(std::min(wanted.keyframe_secs, 10u));
  context->width = static_cast<int>(wanted.width);
  context->height = static_cast<int>(wanted.height);
  context->time_base = {1, static_cast<int>(wanted.fps)};
  context->framerate = {static_cast<int>(wanted.fps), 1};
  context->sample_aspect_ratio = {1, 1};
  context->pix_fmt = wanted.hevc ? AV_PIX_FMT_YUV420P : AV_PIX_FMT_NV12;
  context->color_primaries = AVCOL_PRI_BT709;
  context->color_trc = AVCOL_TRC_BT709;
  context->colorspace = AVCOL_SPC_BT709;
  context->color_range = AVCOL_RANGE_MPEG;
  context->gop_size = static_cast<int>(wanted.fps) * keyframe_secs;
  context->max_b_frames = 0;
  context->bit_rate = rate;
  context->rc_max_rate = wanted.vbr ? rate * 3 / 2 : rate;
  context->rc_buffer_size = static_cast<int>(context->rc_max_rate);
  context->thread_count = slice_threads(wanted);
  context->thread_type = FF_THREAD_SLICE;

  AVDictionary* options = nullptr;
  av_dict_set(&options, "preset", wanted.hevc ? "ultrafast" : "veryfast", 0);
  av_dict_set(&options, "tune", "zerolatency", 0);
  av_dict_set(&options, "profile", profile_name(wanted), 0);
  av_dict_set(&options, "forced-idr", "1", 0);
  if (wanted.hevc) av_dict_set(&options, "x265-params", "log-level=error", 0);
  int code = avcodec_open2(context.get(), codec, &options);
  av_dict_free(&options);
  if (code < 0) return std::unexpected(libav_error(code));
  return context;
}

}  // namespace

Result<std::unique_ptr<VideoEncoder>> open_video_encoder(const VideoEncoderSettings& wanted) {
  if (wanted.fps == 0 || wanted.width < 2 || wanted.height < 2) return fail("the video encoder needs a size and a rate");
  const char* word = wanted.hevc ? "HEVC" : "H.264";
  if (wanted.device == EncoderDevice::Gpu) return fail("no usable hardware H.264 encoder (none found)");

  const char* library = wanted.hevc ? "libx265" : "libx264";
  const AVCodec* codec = avcodec_find_encoder_by_name(library);
  if (!codec) return fail("no usable H.264 encoder (" + std::string(library) + " is missing)");
  auto context = open_software_encoder(wanted, codec);
  if (!context) return fail("no usable H.264 encoder (" + std::string(library) + ": " + context.error().full() + ")");

  std::string name = wanted.hevc ? "x265 HEVC" : "x264 H.264";
  log_info(log_target, "{} encoder: {} ({}x{} {} fps {} kbps)", word, name, wanted.width, wanted.height, wanted.fps,
           wanted.kbps);
  return std::make_unique<LibavVideoEncoder>(std::move(*context), std::move(name), wanted.hevc);
}

}  // namespace zuno
