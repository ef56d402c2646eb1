/*
 * Converts 32-bit screen pixels and UYVY rows to NV12, and works out where a source lies in a
 * picture. Brightness is computed for each pixel, colour for the first pixel of each two in even
 * rows. With SSE2 the rows go 16 pixels at a time, and plain loops finish what is left with the
 * same arithmetic, so both ways must be changed together. The functions keep no state and write
 * into memory of the caller, which must hold nv12_size() bytes.
 */
#include "capture/nv12.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace zuno {

namespace {

// The matrix scaled by 256. Divisions of the colour differences round toward zero.
uint8_t luma(uint32_t pixel) {
  uint32_t b = pixel & 255, g = pixel >> 8 & 255, r = pixel >> 16 & 255;
  // The weights add up to 220, so white gives (220 * 255 + 128) >> 8 = 219, and 235 with the
  // offset; black gives 16.
  return static_cast<uint8_t>(((47 * r + 157 * g + 16 * b + 128) >> 8) + 16);
}

struct ColourPair {
  uint8_t cb, cr;
};
ColourPair colour(uint32_t pixel) {
  auto b = static_cast<int>(pixel & 255), g = static_cast<int>(pixel >> 8 & 255), r = static_cast<int>(pixel >> 16 & 255);
  // The Cb weights add up to -1, so white gives -255 + 128 = -127. Division rounds that to 0 and
  // Cb stays at the neutral 128; a plain right shift would give -1 and tint it to 127.
  return {static_cast<uint8_t>(128 + (-26 * r - 87 * g + 112 * b + 128) / 256),
          static_cast<uint8_t>(128 + (112 * r - 102 * g - 10 * b + 128) / 256)};
}

#ifdef __SSE2__
// Four pixels as 16-bit lanes: blue and red in one register, green (and the unused byte) in the other.
struct Lanes {
  __m128i blue_red, green;
  explicit Lanes(__m128i pixels)
      : blue_red(_mm_and_si128(pixels, _mm_set1_epi32(0x00ff00ff))),
        green(_mm_and_si128(_mm_srli_epi32(pixels, 8), _mm_set1_epi32(0x000000ff))) {}
  // blue x b + green x g + red x r + 128, as 32-bit lanes.
  __m128i weigh(int b, int g, int r) const {
    // Each 32-bit lane holds the red weight above the blue one. The mask stops a negative blue
    // weight from borrowing from red: 112 * 65536 - 10 would leave 111 in the upper half.
    __m128i outer = _mm_madd_epi16(blue_red, _mm_set1_epi32(r * 65536 + (b & 0xffff)));
    __m128i middle = _mm_madd_epi16(green, _mm_set1_epi32(g & 0xffff));
    return _mm_add_epi32(_mm_add_epi32(outer, middle), _mm_set1_epi32(128));
  }
};

__m128i load(const uint32_t* pixels) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels)); }

__m128i luma4(const uint32_t* pixels) { return _mm_srli_epi32(Lanes(load(pixels)).weigh(16, 157, 47), 8); }

__m128i divide_by_256(__m128i value) {
  // A shift alone rounds down. Adding 255 to negative values first makes it round toward zero, as
  // colour() does: -127 + 255 = 128, which shifts to 0.
  __m128i toward_zero = _mm_and_si128(_mm_srai_epi32(value, 31), _mm_set1_epi32(255));
  return _mm_srai_epi32(_mm_add_epi32(value, toward_zero), 8);
}

// Pairs Cb, Cr of every second pixel out of eight, as 16 bits in each 32-bit lane.
__m128i colour4(const uint32_t* pixels) {
  // Picks pixels 0, 2, 4 and 6, the same ones that the plain loop of colour_row uses.
  __m128 even = _mm_shuffle_ps(_mm_castsi128_ps(load(pixels)), _mm_castsi128_ps(load(pixels + 4)), _MM_SHUFFLE(2, 0, 2, 0));
  Lanes lanes(_mm_castps_si128(even));
  __m128i offset = _mm_set1_epi32(128);
  __m128i cb = _mm_add_epi32(divide_by_256(lanes.weigh(112, -87, -26)), offset);
  __m128i cr = _mm_add_epi32(divide_by_256(lanes.weigh(-10, -102, 112)), offset);
  __m128i pair = _mm_or_si128(cb, _mm_slli_epi32(cr, 8));
  return _mm_srai_epi32(_mm_slli_epi32(pair, 16), 16);  // sign-extended, so that packing keeps the bits
}
#endif

void luma_row(const uint32_t* pixels, uint8_t* out, int32_t width) {
  int32_t i = 0;
#ifdef __SSE2__
  for (; i + 16 <= width; i += 16) {
    __m128i low = _mm_packs_epi32(luma4(pixels + i), luma4(pixels + i + 4));
    __m128i high = _mm_packs_epi32(luma4(pixels + i + 8), luma4(pixels + i + 12));
    // The packed values are at most 219, so adding 16 can't wrap a byte.
    __m128i bytes = _mm_add_epi8(_mm_packus_epi16(low, high), _mm_set1_epi8(16));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i), bytes);
  }
#endif
  for (; i < width; ++i) out[i] = luma(pixels[i]);
}

// One pair for every two pixels, taken from the first of them.
void colour_row(const uint32_t* pixels, uint8_t* out, int32_t width) {
  int32_t i = 0;
#ifdef __SSE2__
  for (; i + 16 <= width; i += 16) {
    __m128i pairs = _mm_packs_epi32(colour4(pixels + i), colour4(pixels + i + 8));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i), pairs);
  }
#endif
  // Writes two bytes a turn, so the width must be even.
  for (; i < width; i += 2) {
    auto [cb, cr] = colour(pixels[i]);
    out[i] = cb;
    out[i + 1] = cr;
  }
}

}  // namespace

void fill_black(uint8_t* picture, Size size) {
  size_t luma_bytes = static_cast<size_t>(size.w) * static_cast<size_t>(size.h);
  std::memset(picture, 16, luma_bytes);
  std::memset(picture + luma_bytes, 128, nv12_size(size) - luma_bytes);
}

Rect fit_area(Size source, Size out) {
  // At least 1, so that an empty source doesn't divide by zero.
  int64_t sw = std::max(source.w, 1), sh = std::max(source.h, 1);
  int64_t fw = out.w, fh = out.h;
  // Compares the shapes by cross products, without fractions. A source wider than the picture
  // keeps the full width and gets a smaller height; otherwise the height is kept.
  if (sh * out.w < sw * out.h) {
    fh = sh * out.w / sw & ~1;
  } else {
    fw = sw * out.h / sh & ~1;
  }
  // A monitor that is almost of that shape (1366x768) would leave a black line beside the picture.
  if (out.w - fw <= out.w / 200) fw = out.w;
  // 1366x768 in 1280x720 comes out 718 high; the gap of 2 is within 720 / 200 = 3, so the full
  // height is taken.
  if (out.h - fh <= out.h / 200) fh = out.h;
  return {static_cast<int32_t>((out.w - fw) / 2 & ~1), static_cast<int32_t>((out.h - fh) / 2 & ~1),
          static_cast<int32_t>(fw), static_cast<int32_t>(fh)};
}

Rect upright_slice(Rect picture, double position) {
  int32_t width = static_cast<int32_t>(std::lround(picture.h * 9.0 / 16.0));
  // A height of 1080 asks for 607.5, rounded to 608. The slice is no wider than a picture of at
  // least 2 pixels, and even for the colour pairs.
  width = std::min(std::max(width, 2), std::max(picture.w, 2)) & ~1;
  // The percentage is of the room left over, so 100 puts the slice at the right edge: in
  // 1920x1080, 50 gives 1312 / 2 = 656.
  auto offset = static_cast<int32_t>(std::lround(position * (picture.w - width) / 100.0));
  return {picture.x + offset, picture.y, width, picture.h};
}

void convert_to_nv12(const PixelView& pixels, uint8_t* picture, Size out) {
  if (pixels.width != out.w || pixels.height != out.h) fill_black(picture, out);
  auto width = static_cast<size_t>(out.w);
  // The same centring as in fit_area. Both offsets are even, so a colour pair isn't split and even
  // source rows land on even picture rows.
  auto left = static_cast<size_t>((out.w - pixels.width) / 2 & ~1), top = static_cast<size_t>((out.h - pixels.height) / 2 & ~1);
  uint8_t* colours = picture + width * static_cast<size_t>(out.h);
  for (size_t j = 0; j < static_cast<size_t>(pixels.height); ++j) {
    auto* row = reinterpret_cast<const uint32_t*>(pixels.pixels + j * pixels.pitch);
    luma_row(row, picture + (top + j) * width + left, pixels.width);
    // A colour row has as many bytes as a luma row, two for every two pixels, so `left` serves for
    // both.
    if (j % 2 == 0) colour_row(row, colours + (top + j) / 2 * width + left, pixels.width);
  }
}

void convert_uyvy_to_nv12(const uint8_t* uyvy, size_t pitch, uint8_t* picture, Size size) {
  const auto width = static_cast<size_t>(size.w), height = static_cast<size_t>(size.h);
  uint8_t* colours = picture + width * height;
  for (size_t y = 0; y < height; ++y, uyvy += pitch, picture += width) {
    size_t x = 0;
#ifdef __SSE2__
    const __m128i low_bytes = _mm_set1_epi16(0xff);
    for (; x + 16 <= width; x += 16) {
      const __m128i first = _mm_loadu_si128(reinterpret_cast<const __m128i*>(uyvy + 2 * x));
      const __m128i second = _mm_loadu_si128(reinterpret_cast<const __m128i*>(uyvy + 2 * x + 16));
      // Read as little-endian 16-bit units, UYVY has luma in the high byte and colour in the low
      // one; the shift leaves the luma.
      const __m128i luma = _mm_packus_epi16(_mm_srli_epi16(first, 8), _mm_srli_epi16(second, 8));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(picture + x), luma);
      if (y % 2) continue;
      const __m128i colour = _mm_packus_epi16(_mm_and_si128(first, low_bytes), _mm_and_si128(second, low_bytes));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(colours + x), colour);
    }
#endif
    for (; x < width; ++x) {
      picture[x] = uyvy[2 * x + 1];
      // The colour bytes already alternate U, V, which is the Cb, Cr order of NV12, so they are
      // copied as they come.
      if (y % 2 == 0) colours[x] = uyvy[2 * x];
    }
    if (y % 2 == 0) colours += width;
  }
}

}  // namespace zuno
