#pragma once

#include <optional>
#include <string>

#include "network/stream_connection.h"

namespace zuno {

struct RtmpDestination {
  std::string url;
  std::string key;  // empty: the last part of the address
  StreamEncoding encoding;
  std::optional<int64_t> zero;  // time 0 of the stream; that of its first key frame when there is none
};

// Publishes a stream at an RTMP or RTMPS server. A wrong address, an unknown server and a refused key show in the
// connection's state. H.264 and AAC.
StreamConnectionPtr publish_rtmp(RtmpDestination destination);

}  // namespace zuno
