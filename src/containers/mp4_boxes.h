#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "containers/annexb.h"
#include "containers/container_writer.h"

namespace zuno {

// The tables of an MP4 or MOV file. Times of a track count in its own time scale, those of the movie in
// `movie_time_scale`.
inline constexpr uint32_t movie_time_scale = 10'000;

enum class TrackKind { Video, Sound };

struct Mp4Sample {
  uint32_t size = 0;
  uint32_t duration = 0;
  bool key = true;
  int32_t shown_later = 0;  // than it is decoded
};

// Samples that lie one after the other in the file.
struct Mp4Chunk {
  uint64_t offset = 0;
  uint32_t samples = 0;
};

struct Mp4Track {
  TrackKind kind = TrackKind::Video;
  std::string name;
  uint32_t time_scale = 0;
  uint64_t start = 0;  // when the first sample is shown
  uint64_t skip = 0;   // so much of its beginning is never shown: what follows cannot be decoded without it
  std::vector<Mp4Sample> samples;
  std::vector<Mp4Chunk> chunks;

  // The description of its samples, where one came with them: it takes the place of all that follows but the size.
  std::vector<uint8_t> description;

  // Video.
  uint32_t width = 0, height = 0;
  bool hevc = false;
  ProResProfile prores = ProResProfile::None;
  std::vector<uint8_t> configuration;
  // Sound is AAC at 48 kHz, stereo; or PCM, whose samples here are blocks of any length.
  uint32_t kbps = 0;
  bool pcm = false;
};

// A stretch of one track inside a fragment.
struct Mp4Run {
  uint32_t track = 0;  // its place among the tracks
  uint64_t time = 0;
  std::vector<Mp4Sample> samples;
  uint32_t bytes = 0;
};

std::vector<uint8_t> file_type_box(bool quicktime);
// The description of a file whose samples follow in fragments.
std::vector<uint8_t> fragmented_movie_box(const std::vector<Mp4Track>& tracks, bool quicktime);
// The full index of a finished file.
std::vector<uint8_t> movie_box(const std::vector<Mp4Track>& tracks, bool quicktime);
// The description of one fragment and the header of its data; the data of the runs follows at once, in their order.
std::vector<uint8_t> fragment_boxes(uint32_t number, const std::vector<Mp4Run>& runs);

}  // namespace zuno
