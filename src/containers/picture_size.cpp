/*
 * Reads the picture size, and for H.264 also the pixel proportions and whether colours are named,
 * out of a sequence parameter set. Its fields have no fixed places, so avc_shape() and hevc_size()
 * must walk through them in order, including those whose values are of no use; one field missed
 * would shift what follows. Both share the position inside Bits and end in cropped(), which
 * rejects damaged input.
 */
#include "containers/picture_size.h"

#include <cstdint>
#include <iterator>
#include <vector>

namespace zuno {

namespace {

// Reads past the end give zeros and are remembered.
class Bits {
 public:
  explicit Bits(ByteSpan nal) {
    int zeros = 0;
    for (uint8_t byte : nal) {
      // The bytes 0 0 3 1 become 0 0 1. This has to happen before fields are read, as they may run
      // across the dropped byte.
      if (zeros >= 2 && byte == 3) {  // keeps start codes out of the data
        zeros = 0;
        continue;
      }
      zeros = byte == 0 ? zeros + 1 : 0;
      bytes_.push_back(byte);
    }
  }

  uint32_t read(int count) {
    uint32_t value = 0;
    while (count-- > 0) value = value << 1 | bit();
    return value;
  }
  void skip(size_t count) { place_ += count; }
  uint32_t number() {  // Exp-Golomb
    int zeros = 0;
    while (zeros < 32 && !failed() && bit() == 0) ++zeros;
    // The bits 00101 have two zeros, so the result is 3 plus the next two bits, 01: 4. From 32
    // zeros on the shift would be undefined, hence the largest number instead.
    return zeros >= 32 ? UINT32_MAX : (1u << zeros) - 1 + read(zeros);
  }
  int32_t signed_number() {
    const uint32_t value = number();
    // 1, 2, 3, 4 stand for 1, -1, 2, -2.
    return value & 1 ? static_cast<int32_t>(value / 2 + 1) : -static_cast<int32_t>(value / 2);
  }
  // Standing exactly at the end is no failure. The position does not go back, so one late check
  // covers the reads before it.
  bool failed() const { return place_ > bytes_.size() * 8; }

 private:
  uint32_t bit() {
    const size_t at = place_++;
    return at / 8 < bytes_.size() ? bytes_[at / 8] >> (7 - at % 8) & 1 : 0;
  }

  std::vector<uint8_t> bytes_;
  size_t place_ = 0;
};

// What is cut off on each side, in pixels: four numbers in units that depend on how colours are stored.
std::optional<Size> cropped(Bits& bits, uint64_t width, uint64_t height, uint32_t unit_x, uint32_t unit_y) {
  if (bits.read(1)) {
    // Added in 64 bits, where two 32-bit numbers cannot overflow.
    const uint64_t x = uint64_t(bits.number()) + bits.number();
    const uint64_t y = uint64_t(bits.number()) + bits.number();
    // Checked before the subtraction, which would otherwise wrap round.
    if (x * unit_x >= width || y * unit_y >= height) return {};
    width -= x * unit_x;
    height -= y * unit_y;
  }
  if (bits.failed() || width == 0 || height == 0 || width > 65535 || height > 65535) return {};
  return Size{static_cast<int32_t>(width), static_cast<int32_t>(height)};
}

void skip_scaling_lists(Bits& bits, int lists) {
  for (int list = 0; list < lists && !bits.failed(); ++list) {
    if (!bits.read(1)) continue;
    int last = 8, next = 8;
    // The values are of no interest, just where the list ends: a `next` of 0 ends it early, with
    // no further numbers stored.
    for (int i = 0; i < (list < 6 ? 16 : 64) && next != 0; ++i) {
      next = (last + bits.signed_number() + 256) % 256;
      if (next != 0) last = next;
    }
  }
}

void read_usability(Bits& bits, PictureShape& shape) {
  if (bits.read(1)) {
    constexpr struct { uint8_t width, height; } known[] = {
        {1, 1}, {1, 1}, {12, 11}, {10, 11}, {16, 11}, {40, 33}, {24, 11}, {20, 11}, {32, 11},
        {80, 33}, {18, 11}, {15, 11}, {64, 33}, {160, 99}, {4, 3}, {3, 2}, {2, 1}};
    // The code is the place in the table; an unknown one counts as square pixels, and 255 means
    // that both numbers follow.
    const uint32_t kind = bits.read(8);
    uint32_t width = kind < std::size(known) ? known[kind].width : 1, height = kind < std::size(known) ? known[kind].height : 1;
    if (kind == 255) {
      width = bits.read(16);
      height = bits.read(16);
    }
    // Proportions with a zero or beyond 8 to 1 are ignored, and the pixels stay square.
    const bool sane = width > 0 && height > 0 && width <= 8 * height && height <= 8 * width;
    if (sane && !bits.failed()) {
      shape.pixel_width = width;
      shape.pixel_height = height;
    }
  }
  if (bits.read(1)) bits.skip(1);  // whether the edges are meant to be seen
  if (!bits.read(1)) return;
  bits.skip(4);
  // In the standard, 2 means unspecified, so such a stream names no colours.
  shape.names_colours = bits.read(1) && bits.read(8) != 2 && !bits.failed();
}

std::optional<PictureShape> avc_shape(ByteSpan nal) {
  Bits bits(nal.subspan(1));
  const uint32_t profile = bits.read(8);
  bits.skip(16);
  bits.number();
  uint32_t chroma = 1;
  bool separate = false;
  // These profiles store the colour format and scaling lists; for the others the format stays 1,
  // colours halved both ways.
  for (uint32_t high : {100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135}) {
    if (profile != high) continue;
    chroma = bits.number();
    if (chroma == 3) separate = bits.read(1);
    bits.number();
    bits.number();
    bits.skip(1);
    if (bits.read(1)) skip_scaling_lists(bits, chroma == 3 ? 12 : 8);
  }
  bits.number();
  const uint32_t order = bits.number();
  if (order == 0) {
    bits.number();
  } else if (order == 1) {
    bits.skip(1);
    bits.number();
    bits.number();
    // The count comes from the file; without the check for failure a damaged one could keep this
    // running for billions of rounds.
    for (uint32_t left = bits.number(); left > 0 && !bits.failed(); --left) bits.number();
  }
  bits.number();
  bits.skip(1);
  const uint64_t width = (uint64_t(bits.number()) + 1) * 16;
  const uint64_t rows = (uint64_t(bits.number()) + 1) * 16;
  // When the bit is 0 the rows count pairs of fields, so height and cropping unit double and one
  // more bit follows.
  const uint32_t fields = bits.read(1) ? 1 : 2;
  if (fields == 2) bits.skip(1);
  bits.skip(1);
  const bool halved = !separate && (chroma == 1 || chroma == 2);
  // 1080 lines are stored as 68 rows of 16, or 1088; cropping 4 units of 2 gives 1080 again.
  const auto size = cropped(bits, width, rows * fields, halved ? 2 : 1, (chroma == 1 && !separate ? 2 : 1) * fields);
  if (!size) return {};
  PictureShape shape{*size};
  if (bits.read(1)) read_usability(bits, shape);
  return shape;
}

std::optional<Size> hevc_size(ByteSpan nal) {
  Bits bits(nal.subspan(2));
  bits.skip(4);
  const uint32_t layers = bits.read(3);
  bits.skip(1 + 96);
  uint32_t profiles = 0, levels = 0;
  // With sublayers, eight pairs of bits are stored however many layers there are; the pairs beyond
  // `layers` are padding.
  for (uint32_t i = 0; i < (layers > 0 ? 8u : 0u); ++i) {
    const uint32_t has_profile = bits.read(1), has_level = bits.read(1);
    if (i >= layers) continue;
    profiles += has_profile;
    levels += has_level;
  }
  bits.skip(size_t{profiles} * 88 + size_t{levels} * 8);
  bits.number();
  const uint32_t chroma = bits.number();
  const bool separate = chroma == 3 && bits.read(1);
  const uint64_t width = bits.number(), height = bits.number();
  const bool halved = !separate && (chroma == 1 || chroma == 2);
  return cropped(bits, width, height, halved ? 2 : 1, chroma == 1 && !separate ? 2 : 1);
}

}  // namespace

std::optional<PictureShape> picture_shape(ByteSpan sequence_parameters, bool hevc) {
  // Also ensures that the one or two header bytes can be cut off.
  if (sequence_parameters.size() < 4) return {};
  if (!hevc) return avc_shape(sequence_parameters);
  const auto size = hevc_size(sequence_parameters);
  return size ? std::optional(PictureShape{*size}) : std::nullopt;
}

std::optional<Size> picture_size(ByteSpan sequence_parameters, bool hevc) {
  const auto shape = picture_shape(sequence_parameters, hevc);
  return shape ? std::optional(shape->size) : std::nullopt;
}

}  // namespace zuno
