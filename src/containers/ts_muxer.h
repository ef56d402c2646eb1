#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/encoded_media.h"

namespace zuno {

// An MPEG transport stream of one picture and one AAC track, for files and for the network. Every frame comes out as
// whole 188-byte packets at once. The tables go out again with each key frame and at least every 100 ms, so that a
// receiver can join at any time.
class TsMuxer {
 public:
  TsMuxer(bool hevc, bool sound) : hevc_(hevc), sound_(sound) {}

  void write_video(const EncodedVideoPacket& picture, std::vector<uint8_t>& out);
  void write_sound(const AacPacket& sound, std::vector<uint8_t>& out);

 private:
  struct Counters {
    uint8_t tables = 0, map = 0, video = 0, sound = 0;
  };

  uint64_t clock(int64_t time);
  void write_tables(int64_t time, bool now, std::vector<uint8_t>& out);
  void write_table(uint16_t pid, uint8_t& counter, std::vector<uint8_t> section, std::vector<uint8_t>& out);
  void write_packets(uint16_t pid, uint8_t& counter, const std::vector<uint8_t>& payload, std::optional<uint64_t> pcr,
                     bool random_access, std::vector<uint8_t>& out);

  bool hevc_, sound_;
  Counters counters_;
  std::optional<int64_t> zero_, tables_at_;
};

}  // namespace zuno
