/*
 * Codes NV12 pictures into whole ProRes frames. The constructor fixes the slices and the size to
 * aim at; `encode` then lets several threads take rows of macroblocks, each widened to ten bits by
 * `fill_row` and coded slice by slice, and `assemble` joins the results behind the headers. The
 * rows share neither samples nor results, so one atomic counter is enough to divide them. The size
 * of the finished frame moves the quantiser for the next picture, so frames depend on those before
 * them.
 */
#include "cast/prores_frames.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include "containers/box_writer.h"

namespace zuno {

namespace {

constexpr size_t most_workers = 16;
constexpr uint64_t least_frame = 20'000;

constexpr ProResMatrix flat = [] {
  ProResMatrix matrix{};
  matrix.fill(4);
  return matrix;
}();
constexpr ProResMatrix standard = {4, 4, 5, 5,  6,  7,  7,  9,   //
                                   4, 4, 5, 6,  7,  7,  9,  9,   //
                                   5, 5, 6, 7,  7,  9,  9,  10,  //
                                   5, 5, 6, 7,  7,  9,  9,  10,  //
                                   5, 6, 7, 7,  8,  9,  10, 12,  //
                                   6, 7, 7, 8,  9,  10, 12, 15,  //
                                   6, 7, 7, 9,  10, 11, 14, 17,  //
                                   7, 7, 9, 10, 11, 14, 17, 21};

// Bytes a second at 1920 x 1080 with 30 frames.
double rate_of(ProResProfile profile) {
  switch (profile) {
    case ProResProfile::Proxy: return 5'625'000;
    case ProResProfile::Lt: return 12'750'000;
    case ProResProfile::Hq: return 27'500'000;
    default: return 18'375'000;
  }
}

}  // namespace

// At 1920 x 1080 Hq aims at 27,500,000 / 30 = 916,666 bytes a frame. Very small pictures aim at
// `least_frame` instead.
ProResFrames::ProResFrames(uint32_t width, uint32_t height, ProResProfile profile)
    : width_(width & ~1u),
      height_(height & ~1u),
      matrix_(profile == ProResProfile::Hq ? flat : standard),
      wanted_size_(std::max(least_frame, static_cast<uint64_t>(static_cast<double>(width) * height *
                                                               (rate_of(profile) / 30) / 2'073'600))),
      quantiser_(profile == ProResProfile::Hq ? 2 : 4) {
  // Whole macroblocks of 16: 1080 rows become 1088. Chroma has half the columns but all the rows.
  planes_.width = (width_ + 15) / 16 * 16;
  planes_.height = (height_ + 15) / 16 * 16;
  planes_.luma.resize(planes_.width * planes_.height);
  planes_.cb.resize(planes_.luma.size() / 2);
  planes_.cr.resize(planes_.luma.size() / 2);
  const auto across = static_cast<uint32_t>(planes_.width / 16);
  for (uint32_t y = 0; y < planes_.height / 16; ++y) {
    // Slices of 8 macroblocks, halved until they fit the rest: 45 across give five of 8, one of 4
    // and one of 1. Each row is divided alike, which `encode` relies on to find a row's slices.
    for (uint32_t x = 0, size = 8; x < across; x += size) {
      while (size > across - x) size /= 2;
      slices_.push_back({x, y, size});
    }
  }
}

Result<std::vector<uint8_t>> ProResFrames::encode(std::span<const uint8_t> nv12) {
  if (nv12.size() < size_t{width_} * height_ * 3 / 2) return fail("short frame");
  const size_t processors = std::thread::hardware_concurrency();  // those that this process may use
  const size_t workers = processors == 0 ? 4 : std::min(most_workers, processors);
  const size_t rows = planes_.height / 16, per_row = slices_.size() / rows;
  std::vector<std::vector<uint8_t>> coded(slices_.size());
  // Each takes the next row: one that the system lets wait holds up no more than that.
  std::atomic<size_t> next_row = 0;
  const ParallelWork::Job job = [&] {
    // The counter gives each row to one thread only. A slice reads nothing outside the row just
    // filled, so no thread waits for another.
    for (size_t row = next_row++; row < rows; row = next_row++) {
      fill_row(nv12, row);
      for (size_t i = row * per_row; i < (row + 1) * per_row; ++i) {
        coded[i] = encode_prores_slice(slices_[i], planes_, matrix_, quantiser_);
      }
    }
  };
  workers_.run(std::vector(std::min(workers, rows), job));
  // A coded slice has at least its header, so an empty one was never finished.
  if (std::ranges::any_of(coded, &std::vector<uint8_t>::empty)) return fail("a part of the picture was not encoded");

  std::vector<uint8_t> frame = assemble(coded);
  // From 80 to 110 percent of the aim nothing changes. Too large a frame raises the quantiser by a
  // quarter, at least 1 (8 to 10, 3 to 4), up to 128; too small a one lowers it by 1, down to 1.
  if (frame.size() > wanted_size_ * 11 / 10) {
    quantiser_ = std::min(quantiser_ + std::max(quantiser_ / 4, 1u), 128u);
  } else if (frame.size() < wanted_size_ * 8 / 10 && quantiser_ >= 2) {
    --quantiser_;
  }
  return frame;
}

// From 8 bits and 4:2:0. Beyond the picture its last column and row go on.
void ProResFrames::fill_row(std::span<const uint8_t> nv12, size_t macroblock_row) {
  // The top bits fill the new low ones, so that the range stays full: 255 becomes 1023, 128
  // becomes 514.
  const auto ten_bits = [](uint8_t value) { return static_cast<uint16_t>(value << 2 | value >> 6); };
  for (size_t r = macroblock_row * 16; r < (macroblock_row + 1) * 16; ++r) {
    const size_t row = std::min<size_t>(r, height_ - 1);
    const uint8_t* luma = nv12.data() + row * width_;
    // `row / 2` uses each chroma row twice, which makes 4:2:2 out of 4:2:0. Cb and Cr alternate,
    // so such a row has `width_` bytes too.
    const uint8_t* chroma = nv12.data() + size_t{width_} * height_ + row / 2 * width_;
    uint16_t* y = planes_.luma.data() + r * planes_.width;
    uint16_t* cb = planes_.cb.data() + r * planes_.width / 2;
    uint16_t* cr = planes_.cr.data() + r * planes_.width / 2;
    for (size_t c = 0; c < width_; ++c) y[c] = ten_bits(luma[c]);
    for (size_t c = 0; c < width_ / 2; ++c) {
      cb[c] = ten_bits(chroma[2 * c]);
      cr[c] = ten_bits(chroma[2 * c + 1]);
    }
    std::fill(y + width_, y + planes_.width, y[width_ - 1]);
    std::fill(cb + width_ / 2, cb + planes_.width / 2, cb[width_ / 2 - 1]);
    std::fill(cr + width_ / 2, cr + planes_.width / 2, cr[width_ / 2 - 1]);
  }
}

std::vector<uint8_t> ProResFrames::assemble(const std::vector<std::vector<uint8_t>>& coded) const {
  constexpr size_t frame_header = 148, picture_header = 8;
  // A table with two bytes for each slice's size goes before the slices: 2,040 bytes for the 1,020
  // slices of 1920 x 1080.
  size_t picture_size = picture_header + 2 * coded.size();
  for (const auto& slice : coded) picture_size += slice.size();

  Boxes out;
  out.bytes.reserve(8 + frame_header + picture_size);
  out.u32(8 + frame_header + picture_size);
  out.text("icpf");
  // The 148 bytes are 20 of fields, this one included, and two matrices of 64.
  out.u16(frame_header);
  out.u16(0);
  out.text("zuno");
  out.u16(width_);
  out.u16(height_);
  out.u8(0x80);                           // 4:2:2, progressive
  out.u8(0);                              // neither shape nor rate of the pictures
  for (int i = 0; i < 3; ++i) out.u8(1);  // BT.709
  out.u8(0);                              // no alpha
  out.u8(0);
  out.u8(3);  // both matrices follow
  for (int component = 0; component < 2; ++component) {
    for (uint8_t value : matrix_) out.u8(value);
  }

  out.u8(picture_header << 3);
  out.u32(picture_size);
  out.u16(coded.size());
  out.u8(3 << 4);  // slices of 8 macroblocks
  for (const auto& slice : coded) out.u16(slice.size());
  for (const auto& slice : coded) out.data(slice);
  return std::move(out.bytes);
}

}  // namespace zuno
