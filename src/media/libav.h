#pragma once

#include "platform/linux/libav.h"

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavformat/avformat.h>
}

namespace zuno {

// More owners, for those who read files; only the files that wrap the libraries include this.
struct CloseInput {
  void operator()(AVFormatContext* context) const { avformat_close_input(&context); }
};
using MediaInput = std::unique_ptr<AVFormatContext, CloseInput>;

struct FreeGraph {
  void operator()(AVFilterGraph* graph) const { avfilter_graph_free(&graph); }
};
using FilterGraph = std::unique_ptr<AVFilterGraph, FreeGraph>;

inline std::unexpected<Error> av_failed(std::string what, int code) { return fail(std::move(what), libav_error(code)); }

}  // namespace zuno
