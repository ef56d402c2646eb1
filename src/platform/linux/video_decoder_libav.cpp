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

using Scaler = std::unique_ptr<SwsContext, FreeScaler>;

// With square pixels, whatever the frame has.
Size fitted(const AVFrame& frame, Size largest) {
  // A ratio with a zero or negative part means unknown and counts as 1. For example, 1440x1080
  // with 4:3 pixels is treated as 1920x1080.
  const AVRational pixel = frame.sample_aspect_ratio;
  const double width = frame.width * (pixel.num > 0 && pixel.den > 0 ? av_q2d(pixel) : 1), height = frame.height;
  // One scale for both sides keeps the shape, and the 1.0 keeps small frames from being enlarged.
  // 1920x1080 within 1280x720 gives 2/3 and so 1280x720.
  const double scale = std::min({1.0, largest.w / width, largest.h / height});
  // At least 2, so that rounding down to an even number in LibavDecoder::convert cannot leave a
  // side of 0.
  const auto side = [&](double length) { return std::max(static_cast<int32_t>(std::lround(length * scale)), 2); };
  return {side(width), side(height)};
}

// The colours of a frame, by its size when it does not name them.
const int* colours_of(const AVFrame& frame) {
  const int guess = frame.height >= 720 ? SWS_CS_ITU709 : SWS_CS_ITU601;
  return sws_getCoefficients(frame.colorspace == AVCOL_SPC_UNSPECIFIED ? guess : frame.colorspace);
}

// sws_getCachedContext returns the same context when nothing has changed, else frees it and makes
// another. The pointer must therefore be released first, or reset would free a context that is
// still in use or already gone. On failure the scaler is left empty, which callers check.
void renew_scaler(Scaler& scaler, const AVFrame& frame, Size size, AVPixelFormat format) {
  scaler.reset(sws_getCachedContext(scaler.release(), frame.width, frame.height, static_cast<AVPixelFormat>(frame.format), size.w,
                                    size.h, format, SWS_BILINEAR, nullptr, nullptr, nullptr));
}

Result<CodecContext> open_decoder(AVCodecID id, int threads) {
  quiet_libav();
  const AVCodec* codec = avcodec_find_decoder(id);
  // A missing codec and a failed allocation both leave the context empty and end in the same
  // message.
  CodecContext context(codec ? avcodec_alloc_context3(codec) : nullptr);
  if (!context) return fail(id == AV_CODEC_ID_HEVC ? "H.265 cannot be decoded here" : "H.264 cannot be decoded here");
  context->thread_count = threads;
  context->thread_type = FF_THREAD_SLICE;  // frame threads would hold back a picture each
  context->flags |= AV_CODEC_FLAG_LOW_DELAY;
  if (const int code = avcodec_open2(context.get(), codec, nullptr); code < 0) return std::unexpected(libav_error(code));
  return context;
}

// Each unit becomes a packet, and each frame that comes out is scaled to NV12 at once. The packet,
// frame and scaler are reused from call to call, so calls must not overlap.
class LibavDecoder final : public VideoDecoder {
 public:
  LibavDecoder(CodecContext context, Size largest)
      : context_(std::move(context)), largest_(largest), packet_(av_packet_alloc()), frame_(av_frame_alloc()) {}

  Result<std::vector<DecodedPicture>> decode(std::span<const uint8_t> unit, int64_t show_time) override {
    // The packet gets memory of its own because libav reads a little past the end of the data, and
    // av_new_packet adds that padding.
    if (const int code = av_new_packet(packet_.get(), static_cast<int>(unit.size())); code < 0) {
      return av_failed("no memory for a picture", code);
    }
    std::ranges::copy(unit, packet_->data);
    // The time travels through the decoder with the picture and comes back in convert as
    // best_effort_timestamp.
    packet_->pts = show_time;
    const int sent = avcodec_send_packet(context_.get(), packet_.get());
    // Runs before the result is checked, so that a refused packet gives its memory back too.
    av_packet_unref(packet_.get());
    if (sent < 0) return av_failed("damaged picture", sent);
    // Stays empty when the unit completes no picture, which is not an error.
    std::vector<DecodedPicture> pictures;
    while (avcodec_receive_frame(context_.get(), frame_.get()) == 0) pictures.push_back(TRY(convert()));
    return pictures;
  }

 private:
  Result<DecodedPicture> convert() {
    DecodedPicture picture;
    const Size whole = fitted(*frame_, largest_);
    // NV12 has one pair of colour values for 2x2 pixels, so both sides must be even: 853x479
    // becomes 852x478.
    picture.size = {whole.w & ~1, whole.h & ~1};
    picture.time = frame_->best_effort_timestamp;
    const auto pixels = static_cast<size_t>(picture.size.w) * static_cast<size_t>(picture.size.h);
    // One byte of luma per pixel and half a byte of chroma: 1280x720 takes 921600 + 460800 =
    // 1382400 bytes.
    picture.nv12.resize(pixels * 3 / 2);
    renew_scaler(scaler_, *frame_, picture.size, AV_PIX_FMT_NV12);
    if (!scaler_) return fail("a kind of picture that cannot be converted");
    // Whatever the frame's colours are, the result is BT.709 in limited range. This is set for
    // each picture because a kept scaler may meet a frame with other colours of the same size. 1
    // << 16 is 1.0 in fixed point, so contrast and saturation stay as they are.
    sws_setColorspaceDetails(scaler_.get(), colours_of(*frame_), frame_->color_range == AVCOL_RANGE_JPEG,
                             sws_getCoefficients(SWS_CS_ITU709), 0, 0, 1 << 16, 1 << 16);
    uint8_t* planes[] = {picture.nv12.data(), picture.nv12.data() + pixels, nullptr, nullptr};
    const int strides[] = {picture.size.w, picture.size.w, 0, 0};
    sws_scale(scaler_.get(), frame_->data, frame_->linesize, 0, frame_->height, planes, strides);
    return picture;
  }

  CodecContext context_;
  Size largest_;
  MediaPacket packet_;
  MediaFrame frame_;
  Scaler scaler_;
};

// Decodes each unit but converts only when picture is called, so frames that nobody asks for cost
// no scaling.
class LibavSmallPictures final : public SmallPictureDecoder {
 public:
  explicit LibavSmallPictures(CodecContext context)
      : context_(std::move(context)), packet_(av_packet_alloc()), newest_(av_frame_alloc()), next_(av_frame_alloc()) {}

  bool decode(std::span<const uint8_t> unit) override {
    if (av_new_packet(packet_.get(), static_cast<int>(unit.size())) < 0) return false;
    std::ranges::copy(unit, packet_->data);
    const int sent = avcodec_send_packet(context_.get(), packet_.get());
    av_packet_unref(packet_.get());
    bool fresh = false;
    while (sent >= 0 && avcodec_receive_frame(context_.get(), next_.get()) == 0) {
      // avcodec_receive_frame clears its frame before it fills it, even on the last call, which
      // finds nothing. Receiving into next_ and swapping keeps the last good picture in newest_.
      std::swap(newest_, next_);
      fresh = true;
    }
    return fresh;
  }

  Result<BgraImage> picture(Size most) override {
    const AVFrame& frame = *newest_;
    // A newly allocated frame has no size, so this holds until the first picture has been decoded.
    if (frame.width <= 0 || frame.height <= 0) return fail("no picture yet");
    const Size size = fitted(frame, most);
    renew_scaler(scaler_, frame, size, AV_PIX_FMT_BGRA);
    if (!scaler_) return fail("a kind of picture that cannot be converted");
    const int* colours = colours_of(frame);
    // The same matrix on both sides, but full range on the output, as BGRA pixels use all values
    // from 0 to 255.
    sws_setColorspaceDetails(scaler_.get(), colours, frame.color_range == AVCOL_RANGE_JPEG, colours, 1, 0, 1 << 16, 1 << 16);
    BgraImage image{{}, static_cast<uint32_t>(size.w), static_cast<uint32_t>(size.h)};
    image.bytes.resize(size_t{4} * image.width * image.height);
    uint8_t* planes[] = {image.bytes.data(), nullptr, nullptr, nullptr};
    const int strides[] = {4 * size.w, 0, 0, 0};
    sws_scale(scaler_.get(), frame.data, frame.linesize, 0, frame.height, planes, strides);
    return image;
  }

 private:
  CodecContext context_;
  MediaPacket packet_;
  MediaFrame newest_, next_;
  Scaler scaler_;
};

}  // namespace

Result<std::unique_ptr<VideoDecoder>> open_video_decoder(bool hevc, Size largest) {
  return std::make_unique<LibavDecoder>(TRY(open_decoder(hevc ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264, 4)), largest);
}

Result<std::unique_ptr<SmallPictureDecoder>> open_small_picture_decoder() {
  return std::make_unique<LibavSmallPictures>(TRY(open_decoder(AV_CODEC_ID_H264, 1)));
}

}  // namespace zuno
