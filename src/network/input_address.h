#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/result.h"

namespace zuno {

// The addresses of network inputs. White space around them does not count. They may hold passwords and keys: the errors
// never quote them.

struct SrtInputAddress {
  std::string host;
  std::optional<std::string> stream_id, passphrase;
  uint64_t key_length = 16;  // bytes
  uint16_t port = 0;
  uint16_t latency = 200;  // ms
  bool listener = false;
  bool use_gcm = false;
};
// srt://[host]:port[?mode=listener&latency=200&streamid=...&passphrase=...&pbkeylen=16&cryptomode=1]
Result<SrtInputAddress> parse_srt_address(std::string_view text);

struct UdpInputAddress {
  std::string bind_host;
  bool multicast = false;
  std::string group;
  uint16_t port = 0;
};
// udp://[@][host or group]:port, rtp:// alike
Result<UdpInputAddress> parse_udp_address(std::string_view text);

struct RtspInputAddress {
  std::string host;
  std::string url;  // without user and password
  std::string user, password;
  uint16_t port = 554;
};
// rtsp://[user[:password]@]host[:port][/path]
Result<RtspInputAddress> parse_rtsp_address(std::string_view text);

struct RtmpIngestAddress {
  std::string host;  // "0.0.0.0" when none is given
  uint16_t port = 1935;
  std::string app = "live";
  std::string key;  // empty: every stream is accepted
};
// rtmp://[host][:port][/app[/key]], for listening
Result<RtmpIngestAddress> parse_rtmp_ingest_address(std::string_view text);

struct DesktopTarget {
  enum class Kind { Monitor, Output, Window };
  Kind kind = Kind::Monitor;
  uint64_t number = 1;  // from 1
  std::string title;
  bool operator==(const DesktopTarget&) const = default;
};
// desk://monitor/n, desk://output/n, desk://window/title
Result<DesktopTarget> parse_desk_address(std::string_view text);

// omt://address or omt://source name: what the OMT library wants, a name as its list of sources has it, or an address
// with its scheme.
std::string parse_omt_address(std::string_view text);

}  // namespace zuno
