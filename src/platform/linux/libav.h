#pragma once

// Owners for the records of the codec and container libraries. Only the files that wrap those libraries include this.
extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/error.h>
#include <libavutil/log.h>
#include <libavutil/opt.h>
}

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

// The libraries chat on the standard error output; what matters comes back as an error.
inline void quiet_libav() { av_log_set_level(AV_LOG_FATAL); }

inline Error libav_error(int code) {
  char text[AV_ERROR_MAX_STRING_SIZE] = {};
  av_strerror(code, text, sizeof text);
  return Error(text);
}
inline std::unexpected<Error> av_failed(std::string_view what, int code) { return fail(what, libav_error(code)); }

}  // namespace zuno
