#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "network/bytes.h"
#include "network/live_media.h"

namespace zuno {

// Separates fragmented MP4 that comes in pieces of any size: first the description of its tracks, then fragments. Of
// each kind the first track that can be played counts. One thread at a time.
class Mp4Demuxer {
 public:
  // Appends what these bytes complete, in the order of the times.
  void demux(ByteView bytes, std::vector<FeedPacket>& packets);
  bool has_audio() const { return audio_.has_value(); }

 private:
  struct Track {
    uint32_t id = 0, scale = 1;
    uint32_t duration = 0, size = 0, flags = 0;  // of samples that do not say otherwise
    bool hevc = false;
    size_t length_size = 4;
    Bytes parameter_sets;
  };
  struct Sample {
    const Track* track;
    size_t offset, size;  // from the fragment's beginning
    int64_t decode_time, show_time;
    bool key;
  };

  void take_box(ByteView box, std::vector<FeedPacket>& packets);
  void read_movie(ByteView movie, std::vector<FeedPacket>& packets);
  void read_track(ByteView track, std::vector<FeedPacket>& packets);
  void read_fragment(ByteView fragment);
  void read_track_fragment(ByteView fragment);
  void take_data(ByteView box, std::vector<FeedPacket>& packets);

  Bytes input_;
  std::optional<Track> video_, audio_;
  std::map<uint32_t, uint64_t> next_times_;  // of tracks whose fragments say none
  std::vector<Sample> samples_;
  size_t fragment_size_ = 0;  // up to the data
};

}  // namespace zuno
