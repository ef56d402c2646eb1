/*
 * Writes the MP4 boxes of a live stream: an init segment that describes the tracks, and a moof for
 * each fragment that lists its samples. A player needs the init segment first, because the
 * fragments refer to its tracks by number, 1 for pictures and 2 for sound. The lambdas nest as the
 * boxes do, and the order of the writes is the order of the bytes, so no field can be moved or
 * left out. The media data itself is left to the caller.
 */
#include "network/live_boxes.h"

#include <algorithm>

#include "containers/box_writer.h"

namespace zuno {

namespace {

void matrix(Boxes& b) {
  for (uint32_t value : {0x10000u, 0u, 0u, 0u, 0x10000u, 0u, 0u, 0u, 0x40000000u}) b.u32(value);
}

void track_header(Boxes& b, uint32_t track, uint32_t width, uint32_t height) {
  const bool sound = track == 2;
  b.full_box("tkhd", 0, 3, [&] {
    b.zeros(8);
    b.u32(track);
    b.zeros(4 + 4 + 8);
    b.u16(0);
    // Sound is put into a group of its own and gets full volume, 0x100 for 1.0; pictures have
    // none.
    b.u16(sound ? 1 : 0);
    b.u16(sound ? 0x100 : 0);
    b.zeros(2);
    matrix(b);
    // With 16 bits behind the point, 1920 becomes 0x7800000.
    b.u32(uint64_t{width} << 16);
    b.u32(uint64_t{height} << 16);
  });
}

void avc_configuration(Boxes& b, const ParameterSets& sets) {
  const std::vector<uint8_t>& sps = sets.sequence;
  b.box("avcC", [&] {
    b.u8(1);
    // Profile, compatibility and level, which stand right behind the first byte of an H.264
    // sequence parameter set. The defaults step in when the set is too short.
    b.u8(sps.size() > 1 ? sps[1] : 100);
    b.u8(sps.size() > 2 ? sps[2] : 0);
    b.u8(sps.size() > 3 ? sps[3] : 40);
    // The lowest two bits hold 3, one less than the size of the length before each NAL unit, so
    // the samples must use lengths of four bytes.
    b.u8(0xff);
    b.u8(0xe1);
    b.u16(sps.size());
    b.data(sps);
    b.u8(1);
    b.u16(sets.picture.size());
    b.data(sets.picture);
  });
}

// Browsers take colours that are not named for those of HD.
void old_colours(Boxes& b) {
  b.box("colr", [&] {
    b.text("nclx");
    for (int part = 0; part < 3; ++part) b.u16(6);  // primaries, curve and matrix of BT.601
    b.u8(0);
  });
}

void picture_entry(Boxes& b, const PictureShape& shape, const ParameterSets& sets) {
  b.box(sets.hevc ? "hvc1" : "avc1", [&] {
    b.zeros(6);
    b.u16(1);
    b.zeros(16);
    b.u16(static_cast<uint64_t>(shape.size.w));
    b.u16(static_cast<uint64_t>(shape.size.h));
    b.u32(0x480000);
    b.u32(0x480000);
    b.zeros(4);
    b.u16(1);
    b.zeros(32);
    b.u16(0x18);
    b.u16(0xffff);
    if (sets.hevc) {
      b.box("hvcC", [&] { b.data(decoder_configuration(sets)); });
    } else {
      avc_configuration(b, sets);
    }
    b.box("pasp", [&] {
      b.u32(shape.pixel_width);
      b.u32(shape.pixel_height);
    });
    if (!shape.names_colours && shape.size.h < 720) old_colours(b);
  });
}

void sound_entry(Boxes& b, const AudioFormat& sound) {
  // Such a byte has seven bits for the length. With 100 bytes of config the longest is 123, still
  // below 128.
  const size_t config = std::min<size_t>(sound.config.size(), 100);  // the lengths below have one byte
  b.box("mp4a", [&] {
    b.zeros(6);
    b.u16(1);
    b.zeros(8);
    b.u16(sound.channels);
    b.u16(16);
    b.zeros(4);
    // Only 16 bits stand before the point, so 96000 is written as 65535. The track's time scale
    // still has the true rate.
    b.u32(uint64_t{std::min(sound.rate, 65535u)} << 16);
    b.full_box("esds", 0, 0, [&] {
      // Each length counts all that is nested in it, with two bytes for every inner tag and
      // length. For a config of 2 bytes the innermost is 2, the middle one 13 + 2 + 2 = 17, and
      // the outer one 3 + 2 + 17 + 3 = 25. Whoever adds a field must raise the lengths around it.
      b.u8(3), b.u8(23 + config), b.u16(2), b.u8(0);
      b.u8(4), b.u8(15 + config), b.u8(0x40), b.u8(0x15), b.u24(6144), b.u32(192'000), b.u32(192'000);
      b.u8(5), b.u8(config);
      b.data({sound.config.begin(), sound.config.begin() + static_cast<ptrdiff_t>(config)});
      b.u8(6), b.u8(1), b.u8(2);
    });
  });
}

// header writes the box that belongs to the kind of media. entry must write exactly one sample
// description, because stsd announces one. The handler needs four characters.
template <class Header, class Entry>
void media(Boxes& b, uint32_t scale, std::string_view handler, std::string_view name, Header header, Entry entry) {
  b.box("mdia", [&] {
    b.full_box("mdhd", 0, 0, [&] {
      b.zeros(8);
      b.u32(scale);
      b.u32(0);
      b.u16(0x55c4);
      b.u16(0);
    });
    b.full_box("hdlr", 0, 0, [&] {
      b.u32(0);
      b.text(handler);
      b.zeros(12);
      b.text(name);
      b.u8(0);
    });
    b.box("minf", [&] {
      header();
      b.box("dinf", [&] {
        b.full_box("dref", 0, 0, [&] {
          b.u32(1);
          b.full_box("url ", 0, 1, [] {});
        });
      });
      b.box("stbl", [&] {
        b.full_box("stsd", 0, 0, [&] {
          b.u32(1);
          entry();
        });
        // These tables must exist but stay empty, since the samples are listed in the fragments.
        for (const char* empty : {"stts", "stsc", "stco"}) b.full_box(empty, 0, 0, [&] { b.u32(0); });
        b.full_box("stsz", 0, 0, [&] { b.zeros(8); });
      });
    });
  });
}

// Answers where the offset of the data stands: it is known when the whole description is.
size_t track_fragment(Boxes& b, uint32_t track, const LiveRun& run) {
  // One sample with an offset is enough to give all samples of the run the extra field.
  const bool reordered = std::ranges::any_of(run.samples, [](const LiveSample& sample) { return sample.shown_later != 0; });
  size_t offset_at = 0;
  b.box("traf", [&] {
    // This flag makes data offsets count from the start of the moof.
    b.full_box("tfhd", 0, 0x20000, [&] { b.u32(track); });
    b.full_box("tfdt", 1, 0, [&] { b.u64(run.time); });
    // 0x701 announces the data offset and, for each sample, duration, size and flags; 0xf01 adds
    // the offset of its showing, which version 1 allows to be negative. The fields written below
    // must match these bits.
    b.full_box("trun", reordered ? 1 : 0, reordered ? 0xf01 : 0x701, [&] {
      b.u32(run.samples.size());
      offset_at = b.bytes.size();
      b.u32(0);
      for (const LiveSample& sample : run.samples) {
        b.u32(sample.duration);
        b.u32(sample.size);
        b.u32(sample.key ? 0x2000000 : 0x1010000);
        if (reordered) b.u32(static_cast<uint32_t>(sample.shown_later));
      }
    });
  });
  return offset_at;
}

}  // namespace

std::vector<uint8_t> build_live_init_segment(const PictureShape& shape, const ParameterSets& sets,
                                             const std::optional<AudioFormat>& sound) {
  Boxes b;
  b.box("ftyp", [&] {
    b.text("isom");
    b.u32(0x200);
    b.text("isomiso6avc1mp41");
  });
  b.box("moov", [&] {
    b.full_box("mvhd", 0, 0, [&] {
      b.zeros(8);
      b.u32(1000);
      b.u32(0);
      b.u32(0x10000);
      b.u16(0x100);
      b.zeros(10);
      matrix(b);
      b.zeros(24);
      b.u32(3);
    });
    b.box("trak", [&] {
      // The width as shown: 720 with pixels of 64:45 gives 1024. pixel_height must not be 0.
      const auto width = static_cast<uint64_t>(shape.size.w) * shape.pixel_width / shape.pixel_height;
      track_header(b, 1, static_cast<uint32_t>(width), static_cast<uint32_t>(shape.size.h));
      // The times and durations of picture runs must therefore count in 1/90000 of a second, and
      // those of sound in units of its sample rate.
      media(b, 90'000, "vide", "Zuno Live Video", [&] { b.full_box("vmhd", 0, 1, [&] { b.zeros(8); }); },
            [&] { picture_entry(b, shape, sets); });
    });
    if (sound) {
      b.box("trak", [&] {
        track_header(b, 2, 0, 0);
        media(b, sound->rate, "soun", "Zuno Live Audio", [&] { b.full_box("smhd", 0, 0, [&] { b.zeros(4); }); },
              [&] { sound_entry(b, *sound); });
      });
    }
    b.box("mvex", [&] {
      for (uint32_t track = 1; track <= (sound ? 2u : 1u); ++track) {
        // A track needs this box to be continued in fragments. Its defaults for duration, size and
        // flags are 0, as each run states its own.
        b.full_box("trex", 0, 0, [&] {
          b.u32(track);
          b.u32(1);
          b.zeros(12);
        });
      }
    });
  });
  return std::move(b.bytes);
}

std::vector<uint8_t> build_live_moof(uint32_t number, const LiveRun& pictures, const LiveRun& sound) {
  Boxes b;
  size_t pictures_at = 0, sound_at = 0;
  b.box("moof", [&] {
    b.full_box("mfhd", 0, 0, [&] { b.u32(number); });
    pictures_at = track_fragment(b, 1, pictures);
    if (!sound.samples.empty()) sound_at = track_fragment(b, 2, sound);
  });
  // The offsets expect an mdat with a header of 8 bytes right behind the moof, pictures first and
  // then sound. With a moof of 200 bytes and 5000 bytes of pictures they are 208 and 5208.
  uint64_t data = b.bytes.size() + 8;
  b.patch(pictures_at, data);
  for (const LiveSample& sample : pictures.samples) data += sample.size;
  // 0 cannot be a real place, as the moof's own header comes before it, so it stands for no sound.
  if (sound_at) b.patch(sound_at, data);
  return std::move(b.bytes);
}

}  // namespace zuno
