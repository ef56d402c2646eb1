/*
 * Reads TIFF files with libtiff, either just for their size or whole to write them as PNG.
 * convert_tiff checks the size before it reserves memory, lets the library decode to 8-bit RGBA,
 * turns pictures that lie on their side, undoes the multiplied opacity and hands the pixels on
 * with the colour profile. Messages of the library land in the caller's `reason`, which has to
 * outlive the open file and is therefore declared before it.
 */
#include "media/tiff_picture.h"

#include <tiffio.h>

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "base/strings.h"
#include "platform/picture_files.h"

namespace zuno {
namespace {

// Holds for a single allocation inside the library and for the decoded raster.
constexpr uint64_t most_memory = uint64_t{512} << 20;

struct CloseTiff {
  void operator()(TIFF* file) const { TIFFClose(file); }
};
using Tiff = std::unique_ptr<TIFF, CloseTiff>;

// The library's last message goes to `reason`.
int note_error(TIFF*, void* reason, const char*, const char* format, va_list values) {
  // Longer messages are cut at 299 bytes, which may split a character; valid_utf8 deals with the
  // rest of it.
  std::array<char, 300> text{};
  std::vsnprintf(text.data(), text.size(), format, values);
  *static_cast<std::string*>(reason) = valid_utf8(text.data());
  // Anything but 0 keeps the library from calling its global handler as well.
  return 1;
}
int ignore_warning(TIFF*, void*, const char*, const char*, va_list) { return 1; }

Result<Tiff> open_tiff(const std::filesystem::path& path, std::string& reason) {
  TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
  TIFFOpenOptionsSetErrorHandlerExtR(options, note_error, &reason);
  TIFFOpenOptionsSetWarningHandlerExtR(options, ignore_warning, nullptr);
  TIFFOpenOptionsSetMaxSingleMemAlloc(options, most_memory);
  Tiff file(TIFFOpenExt(path.c_str(), "r", options));
  // The open file has its own copy of the settings.
  TIFFOpenOptionsFree(options);
  if (!file) return fail(reason);
  return file;
}

Result<ImageSize> size_of(TIFF* file, const std::string& reason) {
  ImageSize size;
  if (!TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &size.width) || !TIFFGetField(file, TIFFTAG_IMAGELENGTH, &size.height)) {
    return fail(reason.empty() ? "TIFF without a size" : reason);
  }
  return size;
}

// The library mirrors a picture as its orientation asks, but leaves one that lies on its side lying.
void stand_up(std::vector<uint32_t>& raster, ImageSize& size, uint16_t orientation) {
  // The values 5 to 8 are those with rows and columns exchanged; 1 to 4 are already right.
  if (orientation < ORIENTATION_LEFTTOP || orientation > ORIENTATION_LEFTBOT) return;
  const bool upside_down = orientation == ORIENTATION_RIGHTTOP || orientation == ORIENTATION_LEFTBOT;
  std::vector<uint32_t> upright(raster.size());
  const uint32_t* pixel = raster.data();
  for (size_t y = 0; y < size.height; ++y) {
    for (size_t x = 0; x < size.width; ++x) {
      // In a picture 3 wide and 2 high, the pixel at x = 2, y = 0 goes to place 4, which is row 2,
      // column 0 of the upright one; upside down it goes to 6 - 1 - 4 = 1, row 0, column 1.
      const size_t place = x * size.height + y;
      upright[upside_down ? upright.size() - 1 - place : place] = *pixel++;
    }
  }
  raster = std::move(upright);
  std::swap(size.width, size.height);
}

}  // namespace

Result<ImageSize> read_tiff_size(const std::filesystem::path& path) {
  std::string reason;
  const Tiff tiff = TRY(open_tiff(path, reason));
  return size_of(tiff.get(), reason);
}

Result<> convert_tiff(const std::filesystem::path& path, const std::filesystem::path& png) {
  std::string reason;
  const Tiff tiff = TRY(open_tiff(path, reason));
  ImageSize size = TRY(size_of(tiff.get(), reason));
  // Multiplied in 64 bits, as two large sides would overflow 32.
  const uint64_t pixels = uint64_t{size.width} * size.height;
  if (pixels == 0) return fail("the picture is empty");
  // Four bytes for each pixel: 134,217,728 pixels are the most, about 11585 × 11585.
  if (pixels > most_memory / 4) return fail("the picture needs more than 512 MiB");
  std::vector<uint32_t> raster(pixels);
  // The last argument makes a damaged part an error instead of leaving a hole in the picture.
  if (!TIFFReadRGBAImageOriented(tiff.get(), size.width, size.height, raster.data(), ORIENTATION_TOPLEFT, 1)) {
    return fail(reason.empty() ? "the picture cannot be decoded" : reason);
  }
  uint16_t orientation = ORIENTATION_TOPLEFT;
  TIFFGetField(tiff.get(), TIFFTAG_ORIENTATION, &orientation);
  stand_up(raster, size, orientation);
  // The library hands out colours multiplied by their opacity; PNG stores them plain.
  for (uint32_t& pixel : raster) {
    const uint32_t alpha = TIFFGetA(pixel);
    // 0 would be a division by zero, and at 255 nothing changes.
    if (alpha == 0 || alpha == 255) continue;
    // Rounded: colour 64 at opacity 128 gives (16320 + 64) / 128 = 128. The limit catches a colour
    // larger than its opacity.
    const auto plain = [&](uint32_t colour) { return std::min(255u, (colour * 255 + alpha / 2) / alpha); };
    pixel = plain(TIFFGetR(pixel)) | plain(TIFFGetG(pixel)) << 8 | plain(TIFFGetB(pixel)) << 16 | alpha << 24;
  }

  // What the numbers mean as colours: without it, those for print are dull.
  uint32_t length = 0;
  // The bytes belong to the open file. Without a profile both variables stay as they are and an
  // empty span is passed on.
  const uint8_t* profile = nullptr;
  TIFFGetField(tiff.get(), TIFFTAG_ICCPROFILE, &length, &profile);
  return write_rgba_png(png, size.width, size.height, raster, {profile, length});
}

}  // namespace zuno
