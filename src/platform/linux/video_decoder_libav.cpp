extern "C" {
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cmath>

#include "platform/linux/libav.h"
#include "platform/video_decoder.h"

namespace zuno {

namespace {

struct FreeScaler {
  void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
};

Size fitted(int width, int height, Size largest) {
  const double scale = std::min({1.0, double(largest.w) / width, double(largest.h) / height});
  const auto even = [&](int side) { return std::max(static_cast<int32_t>(std::lround(side * scale)) & ~1, 2); };
  return {even(width), even(height)};
}

class LibavDecoder final : public VideoDecoder {
 public:
  LibavDecoder(CodecContext context, Size largest)
      : context_(std::move(context)), largest_(largest), packet_(av_packet_alloc()), frame_(av_frame_alloc()) {}

  Result<std::vector<DecodedPicture>> decode(std::span<const uint8_t> unit, int64_t show_time) override {
    if (const int code = av_new_packet(packet_.get(), static_cast<int>(unit.size())); code < 0) {
      return av_failed("no memory for a picture", code);
    }
    std::ranges::copy(unit, packet_->data);
    packet_->pts = show_time;
    const int sent = avcodec_send_packet(context_.get(), packet_.get());
    av_packet_unref(packet_.get());
    if (sent < 0) return av_failed("damaged picture", sent);
    std::vector<DecodedPicture> pictures;
    while (avcodec_receive_frame(context_.get(), frame_.get()) == 0) pictures.push_back(TRY(convert()));
    return pictures;
  }

 private:
  Result<DecodedPicture> convert() {
    DecodedPicture picture;
    picture.size = fitted(frame_->width, frame_->height, largest_);
    picture.time = frame_->best_effort_timestamp;
    const auto pixels = static_cast<size_t>(picture.size.w) * static_cast<size_t>(picture.size.h);
    picture.nv12.resize(pixels * 3 / 2);
    scaler_.reset(sws_getCachedContext(scaler_.release(), frame_->width, frame_->height, static_cast<AVPixelFormat>(frame_->format),
                                       picture.size.w, picture.size.h, AV_PIX_FMT_NV12, SWS_BILINEAR, nullptr, nullptr, nullptr));
    if (!scaler_) return fail("a kind of picture that cannot be converted");
    uint8_t* planes[] = {picture.nv12.data(), picture.nv12.data() + pixels, nullptr, nullptr};
    const int strides[] = {picture.size.w, picture.size.w, 0, 0};
    sws_scale(scaler_.get(), frame_->data, frame_->linesize, 0, frame_->height, planes, strides);
    return picture;
  }

  CodecContext context_;
  Size largest_;
  MediaPacket packet_;
  MediaFrame frame_;
  std::unique_ptr<SwsContext, FreeScaler> scaler_;
};

}  // namespace

Result<std::unique_ptr<VideoDecoder>> open_hevc_decoder(Size largest) {
  quiet_libav();
  const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_HEVC);
  CodecContext context(codec ? avcodec_alloc_context3(codec) : nullptr);
  if (!context) return fail("H.265 cannot be decoded here");
  context->thread_count = 4;
  context->thread_type = FF_THREAD_SLICE;  // frame threads would hold back a picture each
  context->flags |= AV_CODEC_FLAG_LOW_DELAY;
  if (const int code = avcodec_open2(context.get(), codec, nullptr); code < 0) return std::unexpected(libav_error(code));
  return std::make_unique<LibavDecoder>(std::move(context), largest);
}

}  // namespace zuno
