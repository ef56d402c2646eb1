#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "network/aes_cbc.h"

namespace zuno {

// A part of a file on a web server, or all of it.
struct HlsPart {
  std::string uri;    // absolute
  std::string range;  // "500-999"; empty: the whole file
  bool operator==(const HlsPart&) const = default;
};
struct HlsKey {
  std::string uri;
  AesBlock iv{};  // the one that the playlist names, or else the segment's number
};
struct HlsSegment {
  HlsPart data;
  std::optional<HlsPart> map;  // what must be read before it
  std::optional<HlsKey> key;
};
struct HlsVariant {
  uint64_t bandwidth = 0;
  std::string uri;
};

struct HlsPlaylist {
  std::vector<HlsVariant> variants;  // a list of lists
  std::vector<HlsSegment> segments;
  std::optional<std::string> error;  // an encryption that cannot be read
  double target_duration = 6;        // seconds
  uint64_t media_sequence = 0;       // the first segment's number
  bool ended = false;
  bool sound_apart = false;  // in a playlist of its own
};
HlsPlaylist parse_m3u8(std::string_view text, std::string_view base);

// An address as a playlist writes it, seen from where the playlist lies.
std::string resolve_uri(std::string_view base, std::string_view reference);

}  // namespace zuno
