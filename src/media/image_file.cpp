#include "media/image_file.h"

#include <tiffio.h>

#include <array>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "base/strings.h"
#include "base/text.h"
#include "media/media_cache.h"
#include "model/atomic_file.h"
#include "platform/picture_files.h"

namespace zuno {
namespace {

constexpr uint64_t most_memory = uint64_t{512} << 20;
constexpr uint64_t most_shown_pixels = 34'000'000;  // an 8K picture; the pages need seconds for a photo of twice that
constexpr double pixels_of_smaller_copy = 16e6;  // twice those of a 4K screen

using Header = std::array<uint8_t, 32>;

uint32_t little(const uint8_t* at, int bytes) {
  uint32_t value = 0;
  for (int i = bytes; i-- > 0;) value = value << 8 | at[i];
  return value;
}
uint32_t big(const uint8_t* at, int bytes) {
  uint32_t value = 0;
  for (int i = 0; i < bytes; ++i) value = value << 8 | at[i];
  return value;
}

// The frame header of a JPEG stands behind any number of other segments (a camera's preview picture among them).
Result<ImageSize> jpeg_size(std::ifstream& file) {
  file.clear();
  file.seekg(2);
  std::array<uint8_t, 7> bytes{};
  const auto read = [&](int count) { return static_cast<bool>(file.read(reinterpret_cast<char*>(bytes.data()), count)); };
  while (read(1)) {
    if (bytes[0] != 0xff) return fail("JPEG segments are out of order");
    do {
      if (!read(1)) return fail("JPEG without a picture");
    } while (bytes[0] == 0xff);
    const uint8_t marker = bytes[0];
    if (marker == 0x01 || (marker >= 0xd0 && marker <= 0xd8)) continue;  // these have no content
    if (marker == 0xd9 || marker == 0xda || !read(2)) break;
    const uint32_t length = big(bytes.data(), 2);
    const bool frame = marker >= 0xc0 && marker <= 0xcf && marker != 0xc4 && marker != 0xc8 && marker != 0xcc;
    if (frame) {
      if (!read(5)) break;
      return ImageSize{big(&bytes[3], 2), big(&bytes[1], 2)};
    }
    if (length < 2) break;
    file.seekg(length - 2, std::ios::cur);
  }
  return fail("JPEG without a picture");
}

Result<ImageSize> webp_size(const Header& head) {
  const std::string_view kind(reinterpret_cast<const char*>(&head[12]), 4);
  if (kind == "VP8X") return ImageSize{1 + little(&head[24], 3), 1 + little(&head[27], 3)};
  if (kind == "VP8L") {
    const uint32_t bits = little(&head[21], 4);
    return ImageSize{1 + (bits & 0x3fff), 1 + (bits >> 14 & 0x3fff)};
  }
  if (kind == "VP8 ") return ImageSize{little(&head[26], 2) & 0x3fff, little(&head[28], 2) & 0x3fff};
  return fail("WebP without a picture");
}

ImageSize bmp_size(const Header& head) {
  if (little(&head[14], 4) == 12) return {little(&head[18], 2), little(&head[20], 2)};
  const auto height = static_cast<int32_t>(little(&head[22], 4));  // negative: rows run downwards
  return {little(&head[18], 4), height < 0 ? 0u - static_cast<uint32_t>(height) : static_cast<uint32_t>(height)};
}

struct CloseTiff {
  void operator()(TIFF* file) const { TIFFClose(file); }
};
using Tiff = std::unique_ptr<TIFF, CloseTiff>;

// The library's last message goes to `reason`.
int note_error(TIFF*, void* reason, const char*, const char* format, va_list values) {
  std::array<char, 300> text{};
  std::vsnprintf(text.data(), text.size(), format, values);
  *static_cast<std::string*>(reason) = valid_utf8(text.data());
  return 1;
}
int ignore_warning(TIFF*, void*, const char*, const char*, va_list) { return 1; }

Result<Tiff> open_tiff(const std::filesystem::path& path, std::string& reason) {
  TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
  TIFFOpenOptionsSetErrorHandlerExtR(options, note_error, &reason);
  TIFFOpenOptionsSetWarningHandlerExtR(options, ignore_warning, nullptr);
  TIFFOpenOptionsSetMaxSingleMemAlloc(options, most_memory);
  Tiff file(TIFFOpenExt(path.c_str(), "r", options));
  TIFFOpenOptionsFree(options);
  if (!file) return fail(reason);
  return file;
}

Result<ImageSize> tiff_size(TIFF* file, const std::string& reason) {
  ImageSize size;
  if (!TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &size.width) || !TIFFGetField(file, TIFFTAG_IMAGELENGTH, &size.height)) {
    return fail(reason.empty() ? "TIFF without a size" : reason);
  }
  return size;
}

bool is_tiff(std::string_view head) {
  return head.starts_with("II*") || head.starts_with("II+") || head.starts_with(std::string_view("MM\0", 3));
}

Result<ImageSize> size_from_header(const std::filesystem::path& path, std::ifstream& file) {
  Header head{};
  file.read(reinterpret_cast<char*>(head.data()), head.size());
  const std::string_view text(reinterpret_cast<const char*>(head.data()), head.size());
  if (text.starts_with("\x89PNG\r\n\x1a\n")) return ImageSize{big(&head[16], 4), big(&head[20], 4)};
  if (text.starts_with("\xff\xd8\xff")) return jpeg_size(file);
  if (text.starts_with("GIF87a") || text.starts_with("GIF89a")) return ImageSize{little(&head[6], 2), little(&head[8], 2)};
  if (text.starts_with("RIFF") && text.substr(8, 4) == "WEBP") return webp_size(head);
  if (text.starts_with("BM")) return bmp_size(head);
  if (is_tiff(text)) {
    std::string reason;
    const Tiff tiff = TRY(open_tiff(path, reason));
    return tiff_size(tiff.get(), reason);
  }
  return fail("the format is not known");
}

// The library mirrors a picture as its orientation asks, but leaves one that lies on its side lying.
void stand_up(std::vector<uint32_t>& raster, ImageSize& size, uint16_t orientation) {
  if (orientation < ORIENTATION_LEFTTOP || orientation > ORIENTATION_LEFTBOT) return;
  const bool upside_down = orientation == ORIENTATION_RIGHTTOP || orientation == ORIENTATION_LEFTBOT;
  std::vector<uint32_t> upright(raster.size());
  const uint32_t* pixel = raster.data();
  for (size_t y = 0; y < size.height; ++y) {
    for (size_t x = 0; x < size.width; ++x) {
      const size_t place = x * size.height + y;
      upright[upside_down ? upright.size() - 1 - place : place] = *pixel++;
    }
  }
  raster = std::move(upright);
  std::swap(size.width, size.height);
}

Result<> convert_tiff(const std::filesystem::path& path, const std::filesystem::path& png) {
  std::string reason;
  const Tiff tiff = TRY(open_tiff(path, reason));
  ImageSize size = TRY(tiff_size(tiff.get(), reason));
  const uint64_t pixels = uint64_t{size.width} * size.height;
  if (pixels == 0) return fail("the picture is empty");
  if (pixels > most_memory / 4) return fail("the picture needs more than 512 MiB");
  std::vector<uint32_t> raster(pixels);
  if (!TIFFReadRGBAImageOriented(tiff.get(), size.width, size.height, raster.data(), ORIENTATION_TOPLEFT, 1)) {
    return fail(reason.empty() ? "the picture cannot be decoded" : reason);
  }
  uint16_t orientation = ORIENTATION_TOPLEFT;
  TIFFGetField(tiff.get(), TIFFTAG_ORIENTATION, &orientation);
  stand_up(raster, size, orientation);
  // The library hands out colours multiplied by their opacity; PNG stores them plain.
  for (uint32_t& pixel : raster) {
    const uint32_t alpha = TIFFGetA(pixel);
    if (alpha == 0 || alpha == 255) continue;
    const auto plain = [&](uint32_t colour) { return std::min(255u, (colour * 255 + alpha / 2) / alpha); };
    pixel = plain(TIFFGetR(pixel)) | plain(TIFFGetG(pixel)) << 8 | plain(TIFFGetB(pixel)) << 16 | alpha << 24;
  }

  // What the numbers mean as colours: without it, those for print are dull.
  uint32_t length = 0;
  const uint8_t* profile = nullptr;
  TIFFGetField(tiff.get(), TIFFTAG_ICCPROFILE, &length, &profile);
  return write_rgba_png(png, size.width, size.height, raster, {profile, length});
}

// A copy that is there is whole, and nobody waits for another picture's. They are made one at a time: a second caller for
// the same picture finds it made, and two never fill the memory.
Result<> make_once(const std::filesystem::path& copy, const std::function<Result<>(const std::filesystem::path&)>& write) {
  static std::mutex making;
  std::error_code ignored;
  if (std::filesystem::exists(copy, ignored)) return {};
  std::lock_guard held(making);
  if (std::filesystem::exists(copy, ignored)) return {};
  const std::filesystem::path temporary = temporary_name(copy);
  auto made = write(temporary);
  if (made) made = sync_file(temporary);
  if (made) return put_in_place(temporary, copy);
  std::filesystem::remove(temporary, ignored);
  return made;
}

// `picture` is the file at `path` or its PNG copy. The pages hold every picture with 4 bytes a pixel, several times over
// while it goes on air: one of 400 million pixels took 6 GB, and with them the Program page.
Result<std::filesystem::path> path_or_smaller_copy(const std::filesystem::path& path, const std::filesystem::path& picture,
                                                   const char* format) {
  const auto size = read_image_size(picture);
  if (!size || uint64_t{size->width} * size->height <= most_shown_pixels) return picture;
  const std::filesystem::path copy = TRY(get_media_cache_dir("img", path)) / fmt::format("smaller.{}", format);
  const auto made = make_once(
      copy, [&](const auto& temporary) { return write_smaller_copy(picture, temporary, format, pixels_of_smaller_copy); });
  if (made) return copy;
  return fail(trf("the picture has {} x {} pixels, and no smaller copy could be made", "ảnh có {} x {} điểm ảnh và không tạo được bản nhỏ hơn",
                  size->width, size->height),
              made.error());
}

}  // namespace

Result<ImageSize> read_image_size(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) return std::unexpected(system_error(errno));
  Result<ImageSize> size = size_from_header(path, file);
  if (size && (size->width == 0 || size->height == 0)) size = fail("the picture is empty");
  if (size) return size;
  return fail(trf("image is corrupt or unsupported: {}", "ảnh hỏng hoặc không hỗ trợ: {}", size.error().full()));
}

Result<std::filesystem::path> get_displayable_image(const std::filesystem::path& path) {
  std::array<char, 4> head{};
  std::ifstream(path, std::ios::binary).read(head.data(), head.size());
  const std::string_view beginning(head.data(), head.size());
  if (!is_tiff(beginning)) return path_or_smaller_copy(path, path, beginning.starts_with("\xff\xd8") ? "jpg" : "png");
  const std::filesystem::path folder = TRY(get_media_cache_dir("img", path)), copy = folder / "coloured.png";
  const auto convert = [&](const std::filesystem::path& temporary) {
    std::error_code ignored;
    for (const char* earlier : {"image.png", "smaller.png"}) std::filesystem::remove(folder / earlier, ignored);
    return convert_tiff(path, temporary);
  };
  if (auto made = make_once(copy, convert); !made) {
    return fail(trf("cannot read TIFF {}", "không đọc được TIFF {}", valid_utf8(path.native())), made.error());
  }
  return path_or_smaller_copy(path, copy, "png");
}

}  // namespace zuno
