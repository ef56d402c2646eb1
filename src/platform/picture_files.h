#pragma once

#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/window_tools.h"

namespace zuno {

// A baseline JPEG. Halved colour resolution does for films and photos; text stays sharp only with the full one.
enum class JpegColours { Halved, Full };
Result<std::vector<uint8_t>> encode_jpeg(const BgraImage& image, int quality, JpegColours colours = JpegColours::Halved);
// One of an NV12 picture of an even size, whose values are taken as they are: those of video, black at 16. A remark
// in the file tells players so.
Result<std::vector<uint8_t>> encode_jpeg_nv12(std::span<const uint8_t> nv12, uint32_t width, uint32_t height, int quality);
// A 24-bit PNG; packed lightly, for speed. The file is either the old one or the whole new one.
Result<> write_png(const std::filesystem::path& path, const BgraImage& image);
// One with opacity, of bytes in the order R, G, B, A. `profile` says what its colours mean; one that is damaged, or of other
// colours (those of a press), is left out.
Result<> write_rgba_png(const std::filesystem::path& path, uint32_t width, uint32_t height, std::span<const uint32_t> pixels,
                        std::span<const uint8_t> profile);
// Whether a PNG, GIF, BMP or WebP file is whole. The pages read no other.
bool is_sound_picture(const std::filesystem::path& picture);
// Writes a PNG of a picture file's bytes that the pages show wrongly or not at all: the decoders of films read more. It is
// turned upright; `orientation` counts as cameras do, from 1 to 8.
Result<> write_plain_copy(std::string_view picture, const std::filesystem::path& png, int orientation);
// Writes a copy of a picture file with about that many pixels, upright, as "jpg" or "png". Takes little memory, however
// large the picture is.
Result<> write_smaller_copy(const std::filesystem::path& picture, const std::filesystem::path& copy, const char* format,
                            double pixels);
// The same in memory: a PNG when the picture can be seen through, else a JPEG.
struct SmallPicture {
  std::string bytes;
  bool see_through = false;
};
Result<SmallPicture> smaller_copy(std::string_view picture, double pixels);

}  // namespace zuno
