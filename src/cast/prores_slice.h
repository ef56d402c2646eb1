#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace zuno {

// The coding of one slice of a ProRes 422 frame (SMPTE RDD 36): transform, quantiser, variable-length codes. Slices
// know nothing of each other, so that any number of threads can work on one frame.

// 10-bit samples in 4:2:2, padded to whole macroblocks of 16 x 16.
struct ProResPlanes {
  size_t width = 0, height = 0;
  std::vector<uint16_t> luma, cb, cr;  // chroma: half as wide
};

struct ProResSlice {
  uint32_t x = 0, y = 0, width = 0;  // in macroblocks; the width is 8, 4, 2 or 1
};

using ProResMatrix = std::array<uint8_t, 64>;

// `quantiser` is 1 to 128.
std::vector<uint8_t> encode_prores_slice(const ProResSlice& slice, const ProResPlanes& planes,
                                         const ProResMatrix& matrix, uint32_t quantiser);

// Appends codewords bit by bit, the highest first.
class ProResBits {
 public:
  // The codebook names the order of its Rice part, that of its exponential part, and where it changes over.
  void put_value(uint8_t codebook, uint32_t value);
  void put_bit(bool bit) { put(bit, 1); }
  // The last byte is filled with zero bits.
  std::vector<uint8_t> take();

 private:
  void put(uint32_t bits, uint32_t count);  // at most 32

  std::vector<uint8_t> bytes_;
  uint64_t pending_ = 0;
  uint32_t pending_bits_ = 0;
};

}  // namespace zuno
