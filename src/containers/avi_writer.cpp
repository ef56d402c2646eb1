/*
 * Writes an AVI file as a header of fixed length and parts, which hold picture and sound chunks
 * and end with their indexes. The first picture sets `zero_` and has the header written, whose
 * length decides where the first part begins; sound before that is dropped. append() sends both
 * tracks through one `position_`, and a full part goes through end_part() and begin_part(). Sizes
 * and the header are overwritten where they stand, without moving `position_`. finish() closes the
 * last part before it writes the header, which lists the indexes of all parts.
 */
#include "containers/avi_writer.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>

namespace zuno {

namespace {

constexpr uint64_t part_size = 1000u << 20;  // readers count the bytes of a part with 31 bits
constexpr size_t most_parts = 2048;          // for which the header has room
constexpr uint32_t sound_rate = 48'000, frame_size = 4;
// These are 480 moments, or 10 ms. Smaller deviations are left alone, as otherwise slightly uneven
// times would put gaps into steady sound.
constexpr int64_t sound_tolerance = sound_rate / 100;
constexpr int64_t header_every = 10'000'000;  // 1 s: what a crash may cost of the length that players show

// RIFF: numbers have their lowest byte first; a chunk is a name, its size, and content of an even length.
class Chunks {
 public:
  std::vector<uint8_t> bytes;

  void u8(uint64_t value) { bytes.push_back(static_cast<uint8_t>(value)); }
  void u16(uint64_t value) { little_endian(value, 2); }
  void u32(uint64_t value) { little_endian(value, 4); }
  void u64(uint64_t value) { little_endian(value, 8); }
  void zeros(size_t count) { bytes.insert(bytes.end(), count, 0); }
  void text(std::string_view value) { bytes.insert(bytes.end(), value.begin(), value.end()); }

  template <class Body>
  void chunk(std::string_view name, Body body) {
    text(name);
    const size_t size_at = bytes.size();
    u32(0);
    body();
    // The size leaves out the name, itself and the padding: 5 bytes of content give size 5 and
    // take 14 bytes in the file.
    const size_t size = bytes.size() - size_at - 4;
    for (int i = 0; i < 4; ++i) bytes[size_at + static_cast<size_t>(i)] = static_cast<uint8_t>(size >> (8 * i));
    if (size % 2) u8(0);
  }
  template <class Body>
  void list(std::string_view name, Body body) {
    chunk("LIST", [&] {
      text(name);
      body();
    });
  }

 private:
  void little_endian(uint64_t value, int count) {
    for (int i = 0; i < count; ++i) u8(value >> (8 * i));
  }
};

// `entries` and `part_length` start anew with each part, whereas `parts` and `length` grow until
// the file ends, because the header tells them.
struct Track {
  std::string_view chunk, index;
  struct Entry {
    uint32_t offset, size;  // of the content, from the beginning of the part
  };
  std::vector<Entry> entries;  // of the present part
  struct Part {
    uint64_t offset;
    uint32_t size, length;
  };
  std::vector<Part> parts;
  uint64_t length = 0;       // pictures, or moments of sound
  uint64_t part_length = 0;  // of those the ones in the present part
};

class AviWriter final : public ContainerWriter {
 public:
  AviWriter(const ContainerSettings& settings, WriteAt write) : settings_(settings), write_(std::move(write)) {}

  Result<> write(const PipelineMessage& message) override {
    if (auto* picture = std::get_if<EncodedVideoPacket>(&message)) return write_picture(*picture);
    if (auto* sound = std::get_if<PcmBlock>(&message)) return write_sound(*sound);
    return {};
  }

  Result<> finish() override {
    if (!zero_) return {};
    TRY(end_part());
    TRY(put({}));  // the header tells where the indexes are
    return write_header();
  }

 private:
  // Pictures have no times, only places: those that never came are empty, and players go on showing the last one.
  Result<> write_picture(const EncodedVideoPacket& picture) {
    if (!zero_) {
      zero_ = header_time_ = picture.time;
      // Building the header is what measures it, so it has to come before `position_` and the
      // first part are set.
      TRY(write_header());
      position_ = header_size_;
      TRY(begin_part());
    }
    // Rounded to the nearest place: at 30 pictures a second, 333,333 units of 100 ns give
    // 14,999,990 / 10,000,000, which is place 1. With 31 pictures in the track and the next one
    // due at place 33, two empty ones go in between.
    const int64_t place = ((picture.time - *zero_) * settings_.fps + 5'000'000) / 10'000'000;
    while (static_cast<int64_t>(video_.length) < place) TRY(append(video_, {}, 1));
    TRY(append(video_, *picture.data, 1));
    if (picture.time - header_time_ < header_every) return {};
    header_time_ = picture.time;
    return write_header();
  }

  Result<> write_sound(const PcmBlock& block) {
    if (!settings_.sound || !zero_ || block.time < *zero_) return {};
    const int64_t place = ((block.time - *zero_) * sound_rate + 5'000'000) / 10'000'000;
    // With 47,000 moments written and a block due at 48,000, `late` is 1000, and 4000 zero bytes
    // go before the block. One that begins more than 480 moments before the end of the track is
    // dropped, since its time is already filled.
    const int64_t late = place - static_cast<int64_t>(sound_.length);
    if (late < -sound_tolerance) return {};
    std::vector<uint8_t> bytes(late > sound_tolerance ? static_cast<size_t>(late) * frame_size : 0);  // silence
    const auto* samples = reinterpret_cast<const uint8_t*>(block.samples->data());
    bytes.insert(bytes.end(), samples, samples + block.samples->size() * 2);
    return append(sound_, bytes, bytes.size() / frame_size);
  }

  Result<> append(Track& track, const std::vector<uint8_t>& content, uint64_t length) {
    // This comes before the entry is made: a new part changes `part_at_`, from which the offset
    // counts.
    if (position_ - part_at_ + content.size() > part_size) {
      TRY(end_part());
      TRY(begin_part());
    }
    // The 8 bytes are the chunk's name and size. The place has to be read before put() moves
    // `position_`.
    track.entries.push_back({static_cast<uint32_t>(position_ + 8 - part_at_), static_cast<uint32_t>(content.size())});
    track.length += length;
    track.part_length += length;
    Chunks out;
    out.bytes.reserve(content.size() + 9);
    out.chunk(track.chunk, [&] { out.bytes.insert(out.bytes.end(), content.begin(), content.end()); });
    return put(std::move(out.bytes));
  }

  // --- Parts: the first lies in the header's own RIFF, each further one begins another ---

  Result<> begin_part() {
    part_at_ = position_;
    Chunks out;
    if (!video_.parts.empty()) {
      out.text("RIFF");
      out.u32(0);
      out.text("AVIX");
    }
    out.text("LIST");
    out.u32(0);
    out.text("movi");
    // The size stands 8 bytes before the end of `out`: at 4 in the first part, and at 16 in later
    // ones, which begin with 12 bytes of their own RIFF header.
    movi_at_ = position_ + out.bytes.size() - 8;
    return put(std::move(out.bytes));
  }

  Result<> end_part() {
    for (Track* track : tracks()) TRY(write_index(*track));
    // The indexes just written belong to the list, but the old index that may follow does not, so
    // the end of the list is noted in between.
    const uint64_t movi_end = position_;
    if (part_at_ == header_size_) {
      TRY(write_old_index());
      first_end_ = position_;
      first_pictures_ = video_.part_length;
    } else {
      TRY(write_number(part_at_ + 4, position_ - part_at_ - 8));
    }
    // The old index reads the entries of both tracks, so they can be cleared only after it is
    // written.
    for (Track* track : tracks()) {
      track->entries.clear();
      track->part_length = 0;
    }
    return write_number(movi_at_, movi_end - movi_at_ - 4);
  }

  Result<> write_index(Track& track) {
    Chunks out;
    out.chunk(track.index, [&] {
      out.u16(2);
      out.u8(0);
      out.u8(1);  // an index of chunks
      out.u32(track.entries.size());
      out.text(track.chunk);
      out.u64(part_at_);
      out.u32(0);
      for (const Track::Entry& entry : track.entries) {
        out.u32(entry.offset);
        out.u32(entry.size);
      }
    });
    // Tested before this index is listed or written, because one more would make the header longer
    // than its reserved room.
    if (track.parts.size() == most_parts) return fail("the file is full");
    // The offset is that of the chunk's name, and the size includes its 8 bytes: two entries give
    // 8 + 24 + 16 = 48.
    track.parts.push_back(
        {position_, static_cast<uint32_t>(out.bytes.size()), static_cast<uint32_t>(track.part_length)});
    return put(std::move(out.bytes));
  }

  // For players that know only the first part.
  Result<> write_old_index() {
    constexpr uint32_t key_frame = 0x10;
    struct Line {
      std::string_view chunk;
      Track::Entry entry;
    };
    std::vector<Line> lines;
    for (Track* track : tracks()) {
      for (const Track::Entry& entry : track->entries) lines.push_back({track->chunk, entry});
    }
    // The entries were gathered track by track; sorting brings them into the order in which they
    // lie in the file.
    std::ranges::sort(lines, {}, [](const Line& line) { return line.entry.offset; });
    const uint64_t names_from = movi_at_ + 4 - part_at_;
    Chunks out;
    out.chunk("idx1", [&] {
      for (const Line& line : lines) {
        out.text(line.chunk);
        out.u32(key_frame);
        // Here offsets lead to the chunk's name and count from the word "movi". The first chunk
        // has offset 20 and `names_from` is 8, which gives 4.
        out.u32(line.entry.offset - 8 - names_from);
        out.u32(line.entry.size);
      }
    });
    return put(std::move(out.bytes));
  }

  // --- The header: written anew every second, so that a file whose recording crashed has its length ---

  Result<> write_header() {
    Chunks out;
    // The first header is written at position 0, and the 8 keeps its size from going below zero.
    // Once the first part is closed its end stays, as later parts have RIFF sizes of their own.
    const uint64_t end = first_end_ ? first_end_ : std::max<uint64_t>(position_, 8);
    out.text("RIFF");
    out.u32(end - 8);
    out.text("AVI ");
    out.list("hdrl", [&] {
      out.chunk("avih", [&] {
        out.u32(1'000'000 / settings_.fps);
        out.u32(0);
        out.u32(0);
        out.u32(0x910);  // with an index, interleaved, every picture a key frame
        // Once the first part is closed this counts its pictures alone; the number for the whole
        // file is in `dmlh`.
        out.u32(first_end_ ? first_pictures_ : video_.length);
        out.u32(0);
        out.u32(tracks().size());
        out.u32(0);
        out.u32(settings_.width);
        out.u32(settings_.height);
        out.zeros(16);
      });
      describe_video(out);
      if (settings_.sound) describe_sound(out);
      out.list("odml", [&] {
        out.chunk("dmlh", [&] {
          out.u32(video_.length);
          out.zeros(244);
        });
      });
    });
    header_size_ = out.bytes.size();
    // As long as the first part is open its list has no final size, so it is brought up to date
    // together with the header. Afterwards end_part() has set it.
    if (movi_at_ && part_at_ == header_size_ && !first_end_) TRY(write_number(movi_at_, position_ - movi_at_ - 4));
    return write_(0, std::move(out.bytes));
  }

  void describe_video(Chunks& out) const {
    out.list("strl", [&] {
      describe_stream(out, "vidsMJPG", 1, settings_.fps, video_.length, 0);
      out.chunk("strf", [&] {
        out.u32(40);
        out.u32(settings_.width);
        out.u32(settings_.height);
        out.u16(1);
        out.u16(24);
        out.text("MJPG");
        out.u32(settings_.width * settings_.height * 3);
        out.zeros(16);
      });
      describe_parts(out, video_);
    });
  }

  void describe_sound(Chunks& out) const {
    out.list("strl", [&] {
      // The length 8 is given because the literal would otherwise end at its first zero. Rate over
      // scale is 192,000 / 4, so 48,000 moments a second.
      describe_stream(out, std::string_view("auds\0\0\0\0", 8), frame_size, sound_rate * frame_size, sound_.length,
                      frame_size);
      out.chunk("strf", [&] {
        out.u16(1);  // PCM
        out.u16(2);
        out.u32(sound_rate);
        out.u32(sound_rate * frame_size);
        out.u16(frame_size);
        out.u16(16);
      });
      describe_parts(out, sound_);
    });
  }

  // `rate` / `scale` pictures or moments a second.
  void describe_stream(Chunks& out, std::string_view kind, uint32_t scale, uint32_t rate, uint64_t length,
                       uint32_t sample_size) const {
    out.chunk("strh", [&] {
      out.text(kind);
      out.zeros(12);
      out.u32(scale);
      out.u32(rate);
      out.u32(0);
      out.u32(length);
      out.u32(0);
      out.u32(~0u);  // quality: not told
      out.u32(sample_size);
      out.zeros(4);
      out.u16(sample_size ? 0 : settings_.width);
      out.u16(sample_size ? 0 : settings_.height);
    });
  }

  static void describe_parts(Chunks& out, const Track& track) {
    out.chunk("indx", [&] {
      out.u16(4);
      out.u16(0);  // an index of indexes
      out.u32(track.parts.size());
      out.text(track.chunk);
      out.zeros(12);
      for (const Track::Part& part : track.parts) {
        out.u64(part.offset);
        out.u32(part.size);
        out.u32(part.length);
      }
      // Places not yet used are filled, so the table takes 32,768 bytes per track from the
      // beginning. A header that grew would overwrite the first part, and end_part() could no
      // longer recognize that part by `header_size_`.
      out.zeros((most_parts - track.parts.size()) * 16);
    });
  }

  std::vector<Track*> tracks() {
    if (!settings_.sound) return {&video_};
    return {&video_, &sound_};
  }

  Result<> put(std::vector<uint8_t> bytes) {
    const uint64_t at = position_;
    position_ += bytes.size();
    return write_(at, std::move(bytes));
  }
  Result<> write_number(uint64_t at, uint64_t value) {
    Chunks out;
    out.u32(value);
    return write_(at, std::move(out.bytes));
  }

  ContainerSettings settings_;
  WriteAt write_;
  Track video_{.chunk = "00dc", .index = "ix00"}, sound_{.chunk = "01wb", .index = "ix01"};
  std::optional<int64_t> zero_;
  int64_t header_time_ = 0;
  uint64_t position_ = 0, header_size_ = 0;
  uint64_t part_at_ = 0, movi_at_ = 0;  // the present part, and where the size of its list stands
  uint64_t first_end_ = 0, first_pictures_ = 0;
};

}  // namespace

std::unique_ptr<ContainerWriter> make_avi_writer(const ContainerSettings& settings, WriteAt write) {
  return std::make_unique<AviWriter>(settings, std::move(write));
}

}  // namespace zuno
