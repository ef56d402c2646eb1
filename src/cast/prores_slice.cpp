/*
 * Codes one slice of a picture: `encode_prores_slice` turns luma, Cb and Cr into quantised levels,
 * block by block, and `code_component` writes each component as variable-length codes through
 * ProResBits. The codebook for a value mostly follows from the values before it, so a decoder must
 * meet them in exactly this order. Each component ends on a whole byte, and the sizes in the slice
 * header tell where the next begins.
 */
#include "cast/prores_slice.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <utility>

// Built without fused multiply-add: the same picture gives the same bytes on every processor.

namespace zuno {

namespace {

// Codebooks, by what was coded before, and the order of the frequencies in a progressive frame.
constexpr uint8_t first_dc_codebook = 0xB8;
constexpr uint8_t dc_codebooks[] = {0x04, 0x28, 0x28, 0x4D, 0x4D, 0x70, 0x70};
constexpr uint8_t run_codebooks[] = {0x06, 0x06, 0x05, 0x05, 0x04, 0x29, 0x29, 0x29,
                                     0x29, 0x28, 0x28, 0x28, 0x28, 0x28, 0x28, 0x4C};
constexpr uint8_t level_codebooks[] = {0x04, 0x0A, 0x05, 0x06, 0x04, 0x28, 0x28, 0x28, 0x28, 0x4C};
constexpr uint8_t scan[64] = {0,  1,  8,  9,  2,  3,  10, 11, 16, 17, 24, 25, 18, 19, 26, 27, 4,  5,  12, 20, 13, 6,
                              7,  14, 21, 28, 29, 22, 15, 23, 30, 31, 32, 33, 40, 48, 41, 34, 35, 42, 49, 56, 57, 50,
                              43, 36, 37, 44, 51, 58, 59, 52, 45, 38, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

using Row = float __attribute__((vector_size(32)));
using Levels = std::array<int32_t, 64>;

struct Cosines {
  float rows[8][8];  // by frequency, then sample
  Row columns[8];    // by sample, all frequencies at once

  Cosines() {
    for (int k = 0; k < 8; ++k) {
      for (int n = 0; n < 8; ++n) {
        const double value =
            k == 0 ? 1 / (2 * std::numbers::sqrt2) : 0.5 * std::cos((2 * n + 1) * k * std::numbers::pi / 16);
        // `columns` holds the same numbers turned round, so that one sample times one vector adds
        // to all eight frequencies.
        rows[k][n] = columns[n][k] = static_cast<float>(value);
      }
    }
  }
};
const Cosines cosines;

int32_t rounded(float value) {  // halves away from zero
  const auto whole = static_cast<int32_t>(value);
  const float rest = value - static_cast<float>(whole);
  return whole + (rest >= 0.5f) - (rest <= -0.5f);
}

// Four times the orthonormal transform, divided by the quantisers and cut towards zero. What is divided stays far below
// 2^23, where the quotient of two floats is cut exactly as that of the integers.
void transform(const uint16_t* samples, size_t stride, const std::array<float, 64>& quantisers, Levels& levels) {
  Row half[8];
  for (int r = 0; r < 8; ++r) {
    Row sum{};
    // First along the rows: `half[r]` gets the eight horizontal frequencies of row r. The second
    // loop does the same down the columns.
    for (int c = 0; c < 8; ++c) sum += cosines.columns[c] * static_cast<float>(samples[r * stride + c]);
    half[r] = sum;
  }
  for (int v = 0; v < 8; ++v) {
    Row sum{};
    for (int r = 0; r < 8; ++r) sum += half[r] * cosines.rows[v][r];
    sum *= 4.0f;
    for (int u = 0; u < 8; ++u) {
      // The mean is taken relative to middle grey: an even block of 512 gives 8 * 512 * 4 = 16384,
      // hence 0.
      const int32_t coefficient = rounded(sum[u]) - (u + v == 0 ? 16384 : 0);
      // Cutting widens the zero: with a divisor of 20, everything from -19 to 19 becomes 0 and
      // lengthens a run.
      levels[static_cast<size_t>(v * 8 + u)] =
          static_cast<int32_t>(static_cast<float>(coefficient) / quantisers[static_cast<size_t>(v * 8 + u)]);
    }
  }
}

// 0, -1, 1, -2, 2 become 0, 1, 2, 3, 4, so small values of either sign stay small.
uint32_t with_sign(int32_t value) { return static_cast<uint32_t>(value >= 0 ? 2 * value : -2 * value - 1); }

std::vector<uint8_t> code_component(const std::vector<Levels>& blocks) {
  ProResBits bits;
  // The mean values, each as its difference from the one before.
  bits.put_value(first_dc_codebook, with_sign(blocks[0][0]));
  uint32_t code = 5;
  bool was_negative = false;
  for (size_t b = 1; b < blocks.size(); ++b) {
    const int32_t difference = blocks[b][0] - blocks[b - 1][0];
    const uint8_t codebook = dc_codebooks[std::min(code, 6u)];
    // After a fall the sign is turned, so falling on gives an even code and rising again an odd
    // one. Means of 10, 7, 5 give differences -3 and -2, coded as 5 and 4; 10, 7, 9 would end in
    // 3.
    code = with_sign(was_negative ? -difference : difference);
    was_negative = difference < 0;
    bits.put_value(codebook, code);
  }
  // The rest frequency by frequency, as stretches of zeros and what ends them.
  uint32_t run = 0, run_before = 4, level_before = 2;
  // Runs go on across blocks and into the next frequency. The levels 0, 0, -3 write a run of 2,
  // then 3 - 1 = 2 and a set sign bit. Zeros at the very end are not written; the component's
  // length implies them.
  for (size_t p = 1; p < 64; ++p) {
    for (const Levels& block : blocks) {
      const int32_t level = block[scan[p]];
      if (level == 0) {
        ++run;
        continue;
      }
      const auto size = static_cast<uint32_t>(std::abs(level));
      bits.put_value(run_codebooks[std::min(run_before, 15u)], run);
      bits.put_value(level_codebooks[std::min(level_before, 9u)], size - 1);
      bits.put_bit(level < 0);
      run_before = std::exchange(run, 0);
      level_before = size;
    }
  }
  return bits.take();
}

void append_u16(std::vector<uint8_t>& out, size_t value) {
  out.push_back(static_cast<uint8_t>(value >> 8));
  out.push_back(static_cast<uint8_t>(value));
}

}  // namespace

void ProResBits::put(uint32_t bits, uint32_t count) {
  // `bits` must fit in `count`, for nothing is masked. Bits already written stay above the pending
  // ones, and the cast drops them.
  pending_ = pending_ << count | bits;
  pending_bits_ += count;
  while (pending_bits_ >= 8) {
    pending_bits_ -= 8;
    bytes_.push_back(static_cast<uint8_t>(pending_ >> pending_bits_));
  }
}

void ProResBits::put_value(uint8_t codebook, uint32_t value) {
  // Values below `changes_at` are zeros, a one and `rice` low bits; larger ones are zeros that
  // tell the length, then the number. Codebook 0x28 gives `rice` 1, `exponential` 2 and
  // `changes_at` 2: value 1 is written as 11, value 2 as 0100, value 6 as 001000.
  const uint32_t rice = codebook >> 5, exponential = codebook >> 2 & 7, changes_at = ((codebook & 3u) + 1) << rice;
  if (value < changes_at) {
    put(0, value >> rice);
    put(1u << rice | (value & ((1u << rice) - 1)), rice + 1);
    return;
  }
  const uint32_t rest = value - changes_at + (1u << exponential);
  const auto size = static_cast<uint32_t>(std::bit_width(rest));
  put(0, (codebook & 3u) + 1 + size - 1 - exponential);
  put(rest, size);
}

std::vector<uint8_t> ProResBits::take() {
  // Zeros fill the last byte: 3 pending bits get 5 more.
  if (pending_bits_ > 0) put(0, 8 - pending_bits_);
  return std::move(bytes_);
}

std::vector<uint8_t> encode_prores_slice(const ProResSlice& slice, const ProResPlanes& planes,
                                         const ProResMatrix& matrix, uint32_t quantiser) {
  std::array<float, 64> quantisers;
  for (size_t i = 0; i < 64; ++i) quantisers[i] = static_cast<float>(matrix[i] * quantiser);

  std::vector<Levels> blocks;
  const auto component = [&](const std::vector<uint16_t>& plane, size_t macroblock_width) {
    // A macroblock covers 16 columns of luma but 8 of the half-wide chroma planes, and 16 rows in
    // both: four blocks against two. A slice of 8 macroblocks has 32 luma blocks and 16 of each
    // chroma.
    const size_t stride = planes.width * macroblock_width / 16;
    const uint16_t* corner = plane.data() + slice.y * 16 * stride + slice.x * macroblock_width;
    blocks.clear();
    for (size_t m = 0; m < slice.width; ++m) {
      for (size_t y : {0, 8}) {
        for (size_t x = 0; x < macroblock_width; x += 8) {
          transform(corner + y * stride + m * macroblock_width + x, stride, quantisers, blocks.emplace_back());
        }
      }
    }
    return code_component(blocks);
  };
  const std::vector<uint8_t> luma = component(planes.luma, 16), cb = component(planes.cb, 8),
                             cr = component(planes.cr, 8);

  // The upper five bits hold the length of this header, 6. The size of Cr is not written: it is
  // what remains of the slice's size in the frame's table.
  std::vector<uint8_t> out{6 << 3, static_cast<uint8_t>(quantiser)};
  out.reserve(6 + luma.size() + cb.size() + cr.size());
  append_u16(out, luma.size());
  append_u16(out, cb.size());
  for (const auto* coded : {&luma, &cb, &cr}) out.insert(out.end(), coded->begin(), coded->end());
  return out;
}

}  // namespace zuno
