#pragma once

#include <cstddef>
#include <cstdint>

#include "base/geometry.h"
#include "platform/screen_capture.h"

namespace zuno {

// An NV12 picture of w x h (both even): h rows of w luma bytes, then h / 2 rows of w / 2 pairs Cb, Cr, each for 2 x 2
// pixels. BT.709, limited range: black is luma 16 with Cb = Cr = 128.
constexpr size_t nv12_size(Size size) { return static_cast<size_t>(size.w) * static_cast<size_t>(size.h) * 3 / 2; }

void fill_black(uint8_t* picture, Size size);

// Where a source of that shape lies in a picture of `out`: as large as fits, centred, everything even.
Rect fit_area(Size source, Size out);

// The 9:16 slice of a picture; `position` in percent, 0 at the left edge.
Rect upright_slice(Rect picture, double position);

// Writes the pixels into the middle of a picture, black around them. Their size is even and fits into it.
void convert_to_nv12(const PixelView& pixels, uint8_t* picture, Size out);

// The same picture as UYVY: rows of U, Y, V, Y for every two pixels, `pitch` bytes from one to the next. The colours are
// those of the even rows.
void convert_uyvy_to_nv12(const uint8_t* uyvy, size_t pitch, uint8_t* picture, Size size);

}  // namespace zuno
