/*
 * Samples a bare MP3 or AAC file at even distances and tells whether two samples carry different
 * formats. changes_on_the_way reads one block in four, find_format looks in it for three matching
 * headers in a chain, and read_frame_header takes a single header of either kind apart. A block
 * without such a chain says nothing and is passed over.
 */
#include "media/sound_frames.h"

#include <fcntl.h>

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "base/file_descriptor.h"

namespace zuno {
namespace {

// What the header of one coded piece of sound says.
struct Frame {
  uint32_t format = 0;  // the bits that name its kind, rate and number of channels
  size_t length = 0;    // bytes to the next header
};

std::optional<Frame> read_mp3_header(uint32_t bits) {
  const uint32_t version = bits >> 19 & 3, layer = bits >> 17 & 3, rate_code = bits >> 12 & 15, pace = bits >> 10 & 3;
  if (version == 1 || (layer != 1 && layer != 2) || rate_code == 0 || rate_code == 15 || pace == 3) return {};
  constexpr std::array<int, 15> third{0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320},
      second{0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},
      slow{0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160};
  const bool is_fast = version == 3, is_third = layer == 1;
  const int kilobits = (!is_fast ? slow : is_third ? third : second)[rate_code];
  const int rate = std::array{44100, 48000, 32000}[pace] / (is_fast ? 1 : version == 2 ? 2 : 4);
  // MPEG-1 Layer III with 128 kbit/s at 44100 Hz: 144000 * 128 / 44100 = 417 bytes, 418 with the
  // padding bit set.
  const int bytes = (is_third && !is_fast ? 72000 : 144000) * kilobits / rate + static_cast<int>(bits >> 9 & 1);
  const bool is_mono = (bits >> 6 & 3) == 3;
  // Bit 0 is free under the mask and takes the mono flag, so plain and joint stereo count as the
  // same format.
  return Frame{(bits & 0x1e0c00) | is_mono, static_cast<size_t>(bytes)};
}

std::optional<Frame> read_frame_header(std::span<const uint8_t> at) {
  if (at.size() < 7 || at[0] != 0xff) return {};
  const uint32_t bits = uint32_t{at[1]} << 16 | uint32_t{at[2]} << 8 | at[3];
  if ((at[1] & 0xf6) == 0xf0) {  // AAC: its length stands across three bytes
    // The mask leaves out the private bit, which may differ without any change in the sound.
    return Frame{bits & 0x00fdc0, size_t(at[3] & 3) << 11 | size_t{at[4]} << 3 | at[5] >> 5};
  }
  if ((at[1] & 0xe0) != 0xe0) return {};
  return read_mp3_header(bits);
}

// Three headers in a row, each where the one before says, are no chance.
std::optional<uint32_t> find_format(std::span<const uint8_t> part) {
  for (; part.size() >= 7; part = part.subspan(1)) {
    std::span<const uint8_t> at = part;
    const auto first = read_frame_header(at);
    auto frame = first;
    int alike = 0;
    // A length of 0 would count the same header three times. The third header's own length isn't
    // looked at, so it may point beyond the block.
    while (frame && frame->format == first->format && ++alike < 3 && frame->length > 0 && frame->length < at.size()) {
      at = at.subspan(frame->length);
      frame = read_frame_header(at);
    }
    if (alike == 3) return first->format;
  }
  return {};
}

}  // namespace

bool changes_on_the_way(const std::filesystem::path& path) {
  const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  // Read-ahead would fetch the three quarters that the loop skips.
  posix_fadvise(file.get(), 0, 0, POSIX_FADV_RANDOM);
  std::array<uint8_t, 4096> part{};  // holds three at any rate
  std::optional<uint32_t> beginning;
  ssize_t size = 0;
  // Steps of 16384 bytes are about one second at 128 kbit/s. A failed read ends the loop as the
  // end of the file does, and the answer is false.
  for (off_t at = 0; (size = pread(file.get(), part.data(), part.size(), at)) > 0; at += 4 * static_cast<off_t>(part.size())) {
    const auto format = find_format({part.data(), static_cast<size_t>(size)});
    if (!format) continue;
    if (beginning && *format != *beginning) return true;
    beginning = format;
  }
  return false;
}

}  // namespace zuno
