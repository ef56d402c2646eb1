/*
 * Builds the boxes of MP4 and QuickTime files as bytes in memory: the file type, the movie
 * description for the start of a fragmented file, the full index for its end, and the head of each
 * fragment. Nested lambdas append the fields in file order, so the order of the calls is the
 * format itself. Durations are summed from a track's samples, and their size decides between
 * 32-bit and 64-bit fields. Tracks are numbered from 1 by their place in the vector, so that order
 * must stay the same for the description, the fragments and the index.
 */
#include "containers/mp4_boxes.h"

#include <algorithm>
#include <limits>
#include <string_view>

#include "containers/box_writer.h"
#include "platform/audio_encoder.h"

namespace zuno {

namespace {

constexpr uint64_t wide_above = std::numeric_limits<uint32_t>::max();

uint64_t sample_time(const Mp4Track& track) {
  uint64_t total = 0;
  for (const Mp4Sample& sample : track.samples) total += sample.duration;
  return total;
}

// In the track's units. The cap keeps a skip longer than the samples from wrapping below 0.
uint64_t shown_time(const Mp4Track& track) {
  const uint64_t all = sample_time(track);
  return all - std::min(all, track.skip);
}

// Multiplies first, as dividing first would lose the fraction; the result is rounded down.
uint64_t to_movie_time(const Mp4Track& track, uint64_t time) { return time * movie_time_scale / track.time_scale; }

// With its pause before the first sample.
uint64_t movie_duration(const Mp4Track& track) {
  // At 48000 units a second, a start of 24000 and 96000 shown units make 2.5 seconds. A track
  // without samples counts as 0 whatever its start.
  return track.samples.empty() ? 0 : to_movie_time(track, track.start + shown_time(track));
}

// The identity matrix: 0x10000 is 1.0 with 16 fraction bits, and the last value is 1.0 with 30.
void matrix(Boxes& b) {
  for (uint32_t value : {0x10000u, 0u, 0u, 0u, 0x10000u, 0u, 0u, 0u, 0x40000000u}) b.u32(value);
}

// Creation and change time (both unset), then what `middle` writes, then the duration: 64 bits wide only when needed.
template <class Middle>
void times(Boxes& b, uint64_t duration, Middle middle) {
  bool wide = duration > wide_above;
  b.zeros(wide ? 16 : 8);
  middle();
  wide ? b.u64(duration) : b.u32(duration);
}
// Must make the same choice as times(), from the same duration: readers take the field widths from
// the version, and a wide header is 12 bytes longer.
uint32_t version_for(uint64_t duration) { return duration > wide_above ? 1 : 0; }

void movie_header(Boxes& b, const std::vector<Mp4Track>& tracks) {
  uint64_t duration = 0;
  // The movie lasts as long as its longest track.
  for (const Mp4Track& track : tracks) duration = std::max(duration, movie_duration(track));
  b.full_box("mvhd", version_for(duration), 0, [&] {
    times(b, duration, [&] { b.u32(movie_time_scale); });
    // Normal speed, then full volume: 1.0 with 16 and with 8 fraction bits.
    b.u32(0x10000);
    b.u16(0x100);
    b.zeros(10);
    matrix(b);
    b.zeros(24);
    // The next free track number: 3 when there are two tracks.
    b.u32(tracks.size() + 1);
  });
}

void track_header(Boxes& b, const Mp4Track& track, size_t number) {
  uint64_t duration = movie_duration(track);
  bool video = track.kind == TrackKind::Video;
  // Players offer the first sound track; the others wait until someone picks them.
  bool enabled = number <= 2;
  // Flag 1 means enabled and flag 2 means part of the movie, so a waiting track keeps only the
  // second.
  b.full_box("tkhd", version_for(duration), enabled ? 3 : 2, [&] {
    times(b, duration, [&] {
      b.u32(number);
      b.u32(0);
    });
    b.zeros(8);
    b.u16(0);
    // Sound tracks share alternate group 1, which tells players to play one of them at a time.
    b.u16(video ? 0 : 1);
    b.u16(video ? 0 : 0x100);
    b.u16(0);
    matrix(b);
    // Sizes have 16 fraction bits, so 1920 is stored as 0x7800000.
    b.u32(track.width << 16);
    b.u32(track.height << 16);
  });
}

// A track whose first sample comes later than the picture starts with a pause; another one inside its samples.
void edit_list(Boxes& b, const Mp4Track& track) {
  if ((track.start == 0 && track.skip == 0) || track.samples.empty()) return;
  uint64_t length = to_movie_time(track, shown_time(track));
  uint32_t version = version_for(length);
  b.box("edts", [&] {
    b.full_box("elst", version, 0, [&] {
      // Durations are in movie units but media times in track units, so track.skip goes in
      // unconverted.
      auto entry = [&](uint64_t duration, uint64_t media_time) {
        version ? b.u64(duration) : b.u32(duration);
        version ? b.u64(media_time) : b.u32(media_time);
        b.u32(0x10000);
      };
      b.u32(track.start ? 2 : 1);
      // A media time of all ones is -1 in either width and marks an empty edit: nothing plays for
      // that long.
      if (track.start) entry(to_movie_time(track, track.start), ~uint64_t{0});
      entry(length, track.skip);
    });
  });
}

void handler(Boxes& b, std::string_view component, std::string_view type, std::string_view name, bool quicktime) {
  // QuickTime names the component and puts a length byte before the name; MP4 has 0 there and ends
  // the name with a zero byte.
  b.full_box("hdlr", 0, 0, [&] {
    quicktime ? b.text(component) : b.u32(0);
    b.text(type);
    b.zeros(12);
    if (quicktime) b.u8(name.size());
    b.text(name);
    if (!quicktime) b.u8(0);
  });
}

struct ProResName {
  std::string_view format, compressor;
};
ProResName prores_name(ProResProfile profile) {
  switch (profile) {
    case ProResProfile::Proxy: return {"apco", "ProRes 422 Proxy"};
    case ProResProfile::Lt: return {"apcs", "ProRes 422 LT"};
    case ProResProfile::Hq: return {"apch", "ProRes 422 HQ"};
    default: return {"apcn", "ProRes 422"};
  }
}

void video_description(Boxes& b, const Mp4Track& track) {
  const bool prores = track.prores != ProResProfile::None;
  const ProResName name = prores ? prores_name(track.prores) : ProResName{track.hevc ? "hvc1" : "avc1", ""};
  b.box(name.format, [&] {
    b.zeros(6);
    // Refers to the single entry of the "dref" box that track_box() writes.
    b.u16(1);
    b.zeros(16);
    b.u16(track.width);
    b.u16(track.height);
    // 72 dots an inch, across and down, with 16 fraction bits.
    b.u32(0x480000);
    b.u32(0x480000);
    b.u32(0);
    b.u16(1);
    // The name fills a fixed field of 32 bytes: "ProRes 422 HQ" takes a length byte, 13 letters
    // and 18 zeros. A name over 31 letters would make the padding wrap.
    b.u8(name.compressor.size());
    b.text(name.compressor);
    b.zeros(31 - name.compressor.size());
    b.u16(24);
    // -1: no colour table.
    b.u16(0xffff);
    if (!prores) b.box(track.hevc ? "hvcC" : "avcC", [&] { b.data(track.configuration); });
    b.box("colr", [&] {  // BT.709 in limited range
      // Primaries, transfer and matrix follow, each 1 for BT.709. Only "nclx" has the extra byte
      // for the range, where 0 means limited.
      b.text(prores ? "nclc" : "nclx");
      for (int i = 0; i < 3; ++i) b.u16(1);
      if (!prores) b.u8(0);
    });
    b.box("pasp", [&] {
      b.u32(1);
      b.u32(1);
    });
  });
}

void aac_configuration(Boxes& b, const Mp4Track& track) {
  // The descriptors are nested and their lengths are written by hand. The decoder's 17 are 13
  // bytes of its own and 4 for the configuration; the outer 25 are 3, then 19 for the decoder with
  // its tag and length, then 3 for the last descriptor. A longer aac_config changes 2, 17 and 25
  // together.
  b.full_box("esds", 0, 0, [&] {
    uint32_t rate = track.kbps * 1000;
    b.u8(3), b.u8(25), b.u16(0), b.u8(0);             // elementary stream
    b.u8(4), b.u8(17), b.u8(0x40), b.u8(0x15);        // decoder: MPEG-4 audio
    b.u24(0), b.u32(rate), b.u32(rate);
    b.u8(5), b.u8(2), b.u8(aac_config[0]), b.u8(aac_config[1]);
    b.u8(6), b.u8(1), b.u8(2);
  });
}

void pcm_description(Boxes& b) {
  b.box("sowt", [&] {  // 16 bits, the low byte first
    b.zeros(6);
    b.u16(1);
    b.zeros(8);
    b.u16(2);
    b.u16(16);
    b.zeros(4);
    // The rate has 16 fraction bits; shifted, 48'000 fits 32 bits only without a sign.
    b.u32(48'000u << 16);
  });
}

void sound_description(Boxes& b, const Mp4Track& track, bool quicktime) {
  if (track.pcm) return pcm_description(b);
  b.box("mp4a", [&] {
    b.zeros(6);
    b.u16(1);
    // QuickTime's version 1 adds the four numbers written after the rate below.
    b.u16(quicktime ? 1 : 0);
    b.zeros(6);
    b.u16(2);
    b.u16(16);
    // -2 tells QuickTime that the packets vary in size.
    b.u16(quicktime ? 0xfffe : 0);
    b.u16(0);
    b.u32(48'000u << 16);
    if (!quicktime) return aac_configuration(b, track);
    b.u32(1024);  // samples a packet; the other sizes vary
    b.u32(0);
    b.u32(0);
    b.u32(2);
    // QuickTime expects the decoder's configuration wrapped in this box, which ends with an empty
    // one: size 8, type 0.
    b.box("wave", [&] {
      b.box("frma", [&] { b.text("mp4a"); });
      b.box("mp4a", [&] { b.u32(0); });
      aac_configuration(b, track);
      b.u32(8);
      b.u32(0);
    });
  });
}

// Calls write(count, value) for each stretch of equal values.
template <class Value, class Write>
uint32_t runs_of(const std::vector<Mp4Sample>& samples, Value value, Write write) {
  // Durations 512, 512, 500 give write(2, 512) and write(1, 500), and 2 is returned. The inner
  // loop always passes at least sample i, so the outer one ends; no samples give 0.
  uint32_t runs = 0;
  for (size_t i = 0; i < samples.size();) {
    size_t end = i;
    while (end < samples.size() && value(samples[end]) == value(samples[i])) ++end;
    write(end - i, value(samples[i]));
    ++runs;
    i = end;
  }
  return runs;
}

// In the index of a whole file every moment of PCM is a sample, so its blocks are not told apart there.
constexpr uint32_t pcm_frame_size = 4;
// One second at 48 kHz becomes a single run of 48'000 samples, each lasting 1 unit, with one
// common size of 4 bytes: two channels of 16 bits. This needs a time scale equal to the sampling
// rate.
void pcm_times_and_sizes(Boxes& b, const Mp4Track& track) {
  const uint64_t frames = sample_time(track);
  b.full_box("stts", 0, 0, [&] {
    b.u32(frames ? 1 : 0);
    if (!frames) return;
    b.u32(frames);
    b.u32(1);
  });
  b.full_box("stsz", 0, 0, [&] {
    b.u32(pcm_frame_size);
    b.u32(frames);
  });
}

void times_and_sizes(Boxes& b, const std::vector<Mp4Sample>& samples) {
  b.full_box("stts", 0, 0, [&] {
    // The number of runs is known only once they are written, so a 0 holds its place until the
    // patch.
    size_t count_at = b.bytes.size();
    b.u32(0);
    b.patch(count_at, runs_of(samples, [](const Mp4Sample& s) { return s.duration; }, [&](size_t count, uint32_t value) {
              b.u32(count);
              b.u32(value);
            }));
  });
  const auto later = [](const Mp4Sample& s) { return s.shown_later; };
  if (std::ranges::any_of(samples, later)) {
    // Version 1 makes the offsets signed, so a sample may also be shown earlier than its decoding
    // time.
    b.full_box("ctts", 1, 0, [&] {
      const size_t count_at = b.bytes.size();
      b.u32(0);
      b.patch(count_at, runs_of(samples, later, [&](size_t count, int32_t value) {
                b.u32(count);
                b.u32(static_cast<uint32_t>(value));
              }));
    });
  }
  // Without this table every sample counts as a key, which suits sound and leaves a track without
  // samples alone.
  bool every_key = std::all_of(samples.begin(), samples.end(), [](const Mp4Sample& s) { return s.key; });
  if (!every_key) {
    b.full_box("stss", 0, 0, [&] {
      b.u32(static_cast<uint64_t>(std::count_if(samples.begin(), samples.end(), [](const Mp4Sample& s) { return s.key; })));
      for (size_t i = 0; i < samples.size(); ++i) {
        if (samples[i].key) b.u32(i + 1);
      }
    });
  }
  b.full_box("stsz", 0, 0, [&] {
    // 0 means that there is no common size and a table follows.
    b.u32(0);
    b.u32(samples.size());
    for (const Mp4Sample& sample : samples) b.u32(sample.size);
  });
}

void sample_tables(Boxes& b, const Mp4Track& track) {
  track.pcm ? pcm_times_and_sizes(b, track) : times_and_sizes(b, track.samples);
  // An entry is written only where the number of samples in a chunk changes: chunks of 30, 30 and
  // 12 give (1, 30) and (3, 12). For PCM these must be numbers of frames, to agree with the tables
  // above.
  b.full_box("stsc", 0, 0, [&] {
    size_t count_at = b.bytes.size();
    uint32_t entries = 0, last = 0;
    b.u32(0);
    for (size_t i = 0; i < track.chunks.size(); ++i) {
      if (track.chunks[i].samples == last) continue;
      last = track.chunks[i].samples;
      b.u32(i + 1);
      b.u32(last);
      b.u32(1);
      ++entries;
    }
    b.patch(count_at, entries);
  });
  // Looks only at the last chunk, so the chunks must be in the order of their offsets.
  bool wide = !track.chunks.empty() && track.chunks.back().offset > wide_above;
  b.full_box(wide ? "co64" : "stco", 0, 0, [&] {
    b.u32(track.chunks.size());
    for (const Mp4Chunk& chunk : track.chunks) wide ? b.u64(chunk.offset) : b.u32(chunk.offset);
  });
}

void track_box(Boxes& b, const Mp4Track& track, size_t number, bool quicktime) {
  bool video = track.kind == TrackKind::Video;
  b.box("trak", [&] {
    track_header(b, track, number);
    edit_list(b, track);
    b.box("mdia", [&] {
      // Unlike the track header, this counts in the track's own units and includes what the edit
      // list skips.
      uint64_t duration = sample_time(track);
      b.full_box("mdhd", version_for(duration), 0, [&] {
        times(b, duration, [&] { b.u32(track.time_scale); });
        // In MP4 this is "und", five bits a letter: 21, 14 and 4.
        b.u16(quicktime ? 0x7fff : 0x55c4);  // language unspecified
        b.u16(0);
      });
      handler(b, "mhlr", video ? "vide" : "soun", track.name, quicktime);
      b.box("minf", [&] {
        if (video) {
          b.full_box("vmhd", 0, 1, [&] { b.zeros(8); });
        } else {
          b.full_box("smhd", 0, 0, [&] { b.u32(0); });
        }
        if (quicktime) handler(b, "dhlr", "url ", "DataHandler", true);
        b.box("dinf", [&] {
          b.full_box("dref", 0, 0, [&] {
            b.u32(1);
            // Flag 1 says that the media is in this same file, so no address follows.
            b.full_box("url ", 0, 1, [] {});
          });
        });
        b.box("stbl", [&] {
          b.full_box("stsd", 0, 0, [&] {
            b.u32(1);
            // A ready-made description is copied as it is and wins over one built from the other
            // fields.
            if (!track.description.empty()) return b.data(track.description);
            video ? video_description(b, track) : sound_description(b, track, quicktime);
          });
          sample_tables(b, track);
        });
      });
    });
  });
}

// Whether other samples are needed to decode this one, and whether it can be a start.
uint32_t sample_flags(const Mp4Sample& sample) { return sample.key ? 0x2000000 : 0x1010000; }

}  // namespace

std::vector<uint8_t> file_type_box(bool quicktime) {
  Boxes b;
  b.box("ftyp", [&] {
    b.text(quicktime ? "qt  " : "isom");
    b.u32(0x200);
    b.text(quicktime ? "qt  " : "isomiso6iso2mp41");
  });
  // A member is not moved by a plain return; it would be copied.
  return std::move(b.bytes);
}

std::vector<uint8_t> fragmented_movie_box(const std::vector<Mp4Track>& tracks, bool quicktime) {
  Boxes b;
  b.box("moov", [&] {
    movie_header(b, tracks);
    for (size_t i = 0; i < tracks.size(); ++i) track_box(b, tracks[i], i + 1, quicktime);
    // Announces that fragments follow. The defaults for duration, size and flags stay 0, because
    // fragment_boxes() gives them for every sample.
    b.box("mvex", [&] {
      for (size_t i = 0; i < tracks.size(); ++i) {
        b.full_box("trex", 0, 0, [&] {
          b.u32(i + 1);
          b.u32(1);
          b.zeros(12);
        });
      }
    });
  });
  return std::move(b.bytes);
}

// Unlike fragmented_movie_box() this announces no fragments, so the tracks must bring all samples,
// and chunks with offsets from the start of the file.
std::vector<uint8_t> movie_box(const std::vector<Mp4Track>& tracks, bool quicktime) {
  Boxes b;
  b.box("moov", [&] {
    movie_header(b, tracks);
    for (size_t i = 0; i < tracks.size(); ++i) track_box(b, tracks[i], i + 1, quicktime);
  });
  return std::move(b.bytes);
}

// The result ends with the header of the media data box. The caller must put the bytes of the runs
// right behind it, in the same order and exactly as many as each run declares.
std::vector<uint8_t> fragment_boxes(uint32_t number, const std::vector<Mp4Run>& runs) {
  Boxes b;
  std::vector<size_t> offsets_at;
  b.box("moof", [&] {
    b.full_box("mfhd", 0, 0, [&] { b.u32(number); });
    for (const Mp4Run& run : runs) {
      b.box("traf", [&] {
        b.full_box("tfhd", 0, 0x20000, [&] { b.u32(run.track + 1); });  // offsets count from this box
        b.full_box("tfdt", 1, 0, [&] { b.u64(run.time); });
        b.full_box("trun", 0, 0x701, [&] {  // offset of the data; duration, size and flags of every sample
          b.u32(run.samples.size());
          // Where the data begins depends on the size of the finished "moof", so the places are
          // remembered and filled in below.
          offsets_at.push_back(b.bytes.size());
          b.u32(0);
          for (const Mp4Sample& sample : run.samples) {
            b.u32(sample.duration);
            b.u32(sample.size);
            b.u32(sample_flags(sample));
          }
        });
      });
    }
  });
  // The 8 is the header of "mdat". With a "moof" of 200 bytes and runs of 5000 and 700, the
  // offsets are 208 and 5208 and the box size is 5708. That size has 32 bits, which limits a
  // fragment to less than 4 GiB.
  uint64_t data = b.bytes.size() + 8, total = 8;
  for (size_t i = 0; i < runs.size(); ++i) {
    b.patch(offsets_at[i], data);
    data += runs[i].bytes;
    total += runs[i].bytes;
  }
  b.u32(total);
  b.text("mdat");
  return std::move(b.bytes);
}

}  // namespace zuno
