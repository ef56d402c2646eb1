#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "network/live_media.h"

namespace zuno {

// Separates an MPEG transport stream that comes in pieces of any size. A unit that has lost a part is left out whole:
// half a picture would stop a decoder. One thread at a time.
class TsDemuxer {
 public:
  // Appends what these bytes complete.
  void demux_ts_bytes(std::span<const uint8_t> bytes, std::vector<FeedPacket>& packets);
  // What is still being gathered, once the stream has ended.
  void finish(std::vector<FeedPacket>& packets);

  bool has_audio() const { return has_audio_; }
  // The stream's kind of picture, when it is one that nobody here can show.
  std::optional<uint8_t> unsupported_video() const { return unsupported_video_; }
  bool found_stream() const { return found_stream_; }

 private:
  enum class Kind { Video, Audio, Unplayable };
  struct Stream {
    Kind kind = Kind::Video;
    bool hevc = false;
    std::string codec;  // of sound that cannot be played
    int counter = -1;
    std::vector<uint8_t> last;  // the payload that came with this counter
    bool whole = false;  // the unit being gathered has lost nothing
    std::vector<uint8_t> unit;
    std::vector<uint8_t> rest;  // of a sound frame that goes on in the next unit
    std::optional<int64_t> audio_time;
  };
  struct Section {
    std::vector<uint8_t> data;
  };

  void take_packet(std::span<const uint8_t> packet, std::vector<FeedPacket>& packets);
  void take_section(uint16_t pid, std::span<const uint8_t> payload, bool starts);
  void read_tables(std::span<const uint8_t> section);
  void read_map(std::span<const uint8_t> section);
  void complete(Stream& stream, std::vector<FeedPacket>& packets);
  void split_adts(Stream& stream, std::span<const uint8_t> data, std::optional<int64_t> time,
                  std::vector<FeedPacket>& packets);
  int64_t unrolled(uint64_t clock);

  std::vector<uint8_t> partial_;  // of a packet
  std::optional<uint16_t> map_pid_;
  std::map<uint16_t, Stream> streams_;
  std::map<uint16_t, Section> sections_;
  std::vector<uint8_t> map_;  // as it was last read
  std::optional<AudioFormat> audio_format_;
  std::optional<int64_t> clock_;  // the last time, with its full length
  bool has_audio_ = false, found_stream_ = false;
  std::optional<uint8_t> unsupported_video_;
};

}  // namespace zuno
