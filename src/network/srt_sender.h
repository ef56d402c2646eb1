#pragma once

#include <string>

#include "network/stream_connection.h"

namespace zuno {

// Sends a stream as an MPEG transport stream to an SRT listener. The address says how:
// srt://host:port?latency=ms&streamid=...&passphrase=...&pbkeylen=16|24|32&cryptomode=...
// A wrong address, a silent receiver and a refused passphrase show in the connection's state.
StreamConnectionPtr connect_srt_caller(std::string url, const StreamEncoding& encoding);

// "latency", "streamid" and the other options of an address, as connect_srt_caller reads them.
struct SrtDestination {
  std::string host;
  uint16_t port = 0;
  uint16_t latency = 200;  // ms
  std::string stream_id, passphrase;
  int key_length = 16;
  bool gcm = false;
};
Result<SrtDestination> parse_srt_destination(std::string_view url);

}  // namespace zuno
