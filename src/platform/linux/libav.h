#pragma once

// Owners for the records of the codec and container libraries. Only the files that wrap those libraries include this.
extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/error.h>
#include <libavutil/log.h>
#include <libavutil/opt.h>
}

#include <cstring>
#include <memory>

#include "base/result.h"

namespace zuno {

struct FreeLibav {
  void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
  void operator()(AVFrame* frame) const { av_frame_free(&frame); }
  void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};
using CodecContext = std::unique_ptr<AVCodecContext, FreeLibav>;
using MediaFrame = std::unique_ptr<AVFrame, FreeLibav>;
using MediaPacket = std::unique_ptr<AVPacket, FreeLibav>;

struct CloseInput {
  void operator()(AVFormatContext* context) const { avformat_close_input(&context); }
};
using MediaInput = std::unique_ptr<AVFormatContext, CloseInput>;

struct CloseOutput {
  void operator()(AVFormatContext* context) const {
    avio_closep(&context->pb);
    avformat_free_context(context);
  }
};
using MediaOutput = std::unique_ptr<AVFormatContext, CloseOutput>;

// Describes a stream of another file's coded pictures or sound, down to the way up that the camera was held.
inline int describe_copied_stream(const AVStream& from, AVStream& to) {
  const int code = avcodec_parameters_copy(to.codecpar, from.codecpar);
  if (code < 0) return code;
  to.time_base = from.time_base;
  to.avg_frame_rate = from.avg_frame_rate;
  to.sample_aspect_ratio = from.sample_aspect_ratio;
  to.disposition = from.disposition;
  size_t size = 0;
  const uint8_t* matrix = av_stream_get_side_data(&from, AV_PKT_DATA_DISPLAYMATRIX, &size);
  if (!matrix) return 0;
  uint8_t* copy = av_stream_new_side_data(&to, AV_PKT_DATA_DISPLAYMATRIX, size);
  if (!copy) return AVERROR(ENOMEM);
  std::memcpy(copy, matrix, size);
  return 0;
}

// The libraries chat on the standard error output; what matters comes back as an error.
inline void quiet_libav() { av_log_set_level(AV_LOG_FATAL); }

inline Error libav_error(int code) {
  char text[AV_ERROR_MAX_STRING_SIZE] = {};
  av_strerror(code, text, sizeof text);
  return Error(text);
}
inline std::unexpected<Error> av_failed(std::string_view what, int code) { return fail(what, libav_error(code)); }

// False at the end. A torn file ends where it is torn; one whose drive has gone away is an error.
inline Result<bool> read_packet(AVFormatContext& file, AVPacket& packet) {
  if (av_read_frame(&file, &packet) >= 0) return true;
  if (file.pb && file.pb->error < 0) return av_failed("cannot read the video", file.pb->error);
  return false;
}

}  // namespace zuno
