extern "C" {
#include <libswscale/swscale.h>
}

#include <webp/demux.h>

#include <QImageReader>
#include <algorithm>

#include "model/atomic_file.h"
#include "platform/linux/libav.h"
#include "platform/picture_files.h"

namespace zuno {

namespace {

constexpr int most_megabytes = 512;  // of one picture, unpacked

// Goes by the first bytes alone. An unknown start gives NONE, for which decode finds no decoder
// and fails.
AVCodecID kind_of(std::string_view picture) {
  if (picture.starts_with("\xff\xd8")) return AV_CODEC_ID_MJPEG;
  if (picture.starts_with("\x89PNG")) return AV_CODEC_ID_PNG;
  if (picture.starts_with("BM")) return AV_CODEC_ID_BMP;
  if (picture.starts_with("RIFF")) return AV_CODEC_ID_WEBP;
  return AV_CODEC_ID_NONE;
}

Result<MediaFrame> decode(std::string_view picture) {
  quiet_libav();
  const AVCodec* codec = avcodec_find_decoder(kind_of(picture));
  const CodecContext context(codec ? avcodec_alloc_context3(codec) : nullptr);
  if (!context) return fail("nothing reads this format");
  // Megabytes to pixels of four bytes: 512 << 18 is 134,217,728 pixels, which take 512 MiB as
  // RGBA.
  context->max_pixels = int64_t{most_megabytes} << 18;
  int code = avcodec_open2(context.get(), codec, nullptr);
  const MediaPacket packet(av_packet_alloc());
  // Allocated by libav rather than pointed at the input, because its decoders read a little past
  // the end and need padding there.
  if (code >= 0) code = av_new_packet(packet.get(), static_cast<int>(picture.size()));
  if (code < 0) return std::unexpected(libav_error(code));
  std::ranges::copy(picture, packet->data);
  MediaFrame frame(av_frame_alloc());
  code = avcodec_send_packet(context.get(), packet.get());
  // The empty packet says that nothing follows, so a decoder that holds frames back hands this one
  // over.
  if (code >= 0) code = avcodec_send_packet(context.get(), nullptr);
  if (code >= 0) code = avcodec_receive_frame(context.get(), frame.get());
  if (code < 0) return std::unexpected(libav_error(code));
  return frame;
}

struct Raster {
  uint32_t width = 0, height = 0;
  std::vector<uint32_t> pixels;  // bytes in the order R, G, B, A
};

Result<Raster> unpack(const AVFrame& frame) {
  const auto format = static_cast<AVPixelFormat>(frame.format);
  // Both sizes are the same: only the pixel format changes, to RGBA.
  SwsContext* scaler = sws_getContext(frame.width, frame.height, format, frame.width, frame.height, AV_PIX_FMT_RGBA,
                                      SWS_BICUBIC | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT, nullptr, nullptr, nullptr);
  if (!scaler) return fail("a kind of picture that cannot be converted");
  Raster raster{static_cast<uint32_t>(frame.width), static_cast<uint32_t>(frame.height), {}};
  raster.pixels.resize(size_t{raster.width} * raster.height);
  uint8_t* planes[] = {reinterpret_cast<uint8_t*>(raster.pixels.data()), nullptr, nullptr, nullptr};
  const int strides[] = {4 * frame.width, 0, 0, 0};
  sws_scale(scaler, frame.data, frame.linesize, 0, frame.height, planes, strides);
  sws_freeContext(scaler);
  return raster;
}

// Takes an orientation as Exif counts them, 1 to 8, and moves the pixels so that the picture is
// upright without it. 1 changes nothing; from 5 on, width and height trade places.
Raster turned(const Raster& from, int orientation) {
  const auto is_any_of = [orientation](std::initializer_list<int> all) { return std::ranges::find(all, orientation) != all.end(); };
  const bool from_right = is_any_of({2, 3, 7, 8}), from_below = is_any_of({3, 4, 6, 7}), on_its_side = orientation >= 5;
  Raster to{on_its_side ? from.height : from.width, on_its_side ? from.width : from.height, {}};
  to.pixels.resize(from.pixels.size());
  const uint32_t* pixel = from.pixels.data();
  for (size_t y = 0; y < from.height; ++y) {
    for (size_t x = 0; x < from.width; ++x) {
      const size_t column = from_right ? from.width - 1 - x : x, row = from_below ? from.height - 1 - y : y;
      // With orientation 6 a 4 x 2 picture becomes 2 x 4. Its first pixel has column 0 and,
      // counted from below, row 1, so it lands at 0 * 2 + 1, the top right corner: a quarter turn
      // clockwise.
      to.pixels[on_its_side ? column * to.width + row : row * to.width + column] = *pixel++;
    }
  }
  return to;
}

}  // namespace

bool is_sound_picture(const std::filesystem::path& picture) {
  const auto bytes = read_file(picture, size_t{most_megabytes} << 20);
  // Of a RIFF file just the WebP structure is checked, not the pixels. The demuxer gives null for
  // a file that is broken or cut short.
  if (bytes && bytes->starts_with("RIFF")) {
    const WebPData whole{reinterpret_cast<const uint8_t*>(bytes->data()), bytes->size()};
    WebPDemuxer* parts = WebPDemux(&whole);
    WebPDemuxDelete(parts);
    return parts != nullptr;
  }
  // This limit is shared by the whole program, so it also holds for readers made elsewhere
  // afterwards.
  QImageReader::setAllocationLimit(most_megabytes);
  QImageReader reader(QString::fromStdString(picture));
  reader.setDecideFormatFromContent(true);
  // Reads the whole picture, since a good header says nothing about the data behind it.
  return !reader.read().isNull();
}

Result<> write_plain_copy(std::string_view picture, const std::filesystem::path& png, int orientation) {
  const MediaFrame frame = TRY(decode(picture));
  // The pixels are not converted to other colours, so the profile must go along with them. It
  // points into the frame, which has to live until the file is written.
  const AVFrameSideData* profile = av_frame_get_side_data(frame.get(), AV_FRAME_DATA_ICC_PROFILE);
  const Raster raster = turned(TRY(unpack(*frame)), orientation);
  return write_rgba_png(png, raster.width, raster.height, raster.pixels,
                        profile ? std::span<const uint8_t>(profile->data, profile->size) : std::span<const uint8_t>());
}

}  // namespace zuno
