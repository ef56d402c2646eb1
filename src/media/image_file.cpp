#include "media/image_file.h"

#include <array>
#include <cerrno>
#include <fstream>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string_view>
#include <utility>
#include <vector>

#include "base/guarded.h"
#include "base/strings.h"
#include "base/text.h"
#include "media/media_cache.h"
#include "media/tiff_picture.h"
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

struct JpegFrame {
  ImageSize size;
  uint8_t kind = 0, bits = 0;
};

// The frame header stands behind any number of other segments (a camera's preview picture among them), with stray bytes
// between them.
Result<JpegFrame> read_jpeg_frame(std::ifstream& file) {
  file.clear();
  file.seekg(2);
  std::array<uint8_t, 6> bytes{};
  const auto read = [&](int count) { return static_cast<bool>(file.read(reinterpret_cast<char*>(bytes.data()), count)); };
  for (uint8_t last = 0; read(1);) {
    const uint8_t marker = std::exchange(last, bytes[0]) == 0xff ? bytes[0] : 0;
    if (marker <= 0x01 || marker == 0xff || (marker >= 0xd0 && marker <= 0xd8)) continue;  // these have no content
    if (marker == 0xd9 || marker == 0xda || !read(2)) break;
    const uint32_t length = big(bytes.data(), 2);
    const bool frame = marker >= 0xc0 && marker <= 0xcf && marker != 0xc4 && marker != 0xc8 && marker != 0xcc;
    if (frame) {
      if (!read(5)) break;
      return JpegFrame{{big(&bytes[3], 2), big(&bytes[1], 2)}, marker, bytes[0]};
    }
    if (length < 2) break;
    file.seekg(length - 2, std::ios::cur);
    last = 0;
  }
  return fail("JPEG without a picture");
}

bool is_progressive_jpeg(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  if (file.get() != 0xff || file.get() != 0xd8) return false;
  const auto frame = read_jpeg_frame(file);
  return frame && frame->kind == 0xc2;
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

bool is_tiff(std::string_view head) {
  return head.starts_with("II*") || head.starts_with("II+") || head.starts_with(std::string_view("MM\0", 3));
}

// How the camera was held, as EXIF data say it; 1 is upright.
int read_orientation(std::string_view exif) {
  if (exif.starts_with("Exif")) exif.remove_prefix(std::min<size_t>(6, exif.size()));
  const auto number = [&](size_t at, int bytes) -> uint32_t {
    if (at + 4 > exif.size()) return 0;
    const auto* from = reinterpret_cast<const uint8_t*>(exif.data() + at);
    return exif.starts_with('I') ? little(from, bytes) : big(from, bytes);
  };
  const size_t table = number(4, 4);
  for (size_t entry = table + 2, left = number(table, 2); left > 0; --left, entry += 12) {
    if (number(entry, 2) != 0x112) continue;
    const uint32_t value = number(entry + 8, 2);
    return value >= 1 && value <= 8 ? static_cast<int>(value) : 1;
  }
  return 1;
}

// That of a PNG or WebP photo, which the pages would leave lying; they turn a JPEG by themselves. The data stand in one of
// the file's chunks.
int orientation_left_to_us(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  Header head{};
  file.read(reinterpret_cast<char*>(head.data()), 12);
  const std::string_view text(reinterpret_cast<const char*>(head.data()), 12);
  const bool is_png = text.starts_with("\x89PNG"), is_webp = text.starts_with("RIFF") && text.ends_with("WEBP");
  if (!is_png && !is_webp) return 1;
  file.seekg(is_png ? 8 : 12);
  while (file.read(reinterpret_cast<char*>(head.data()), 8)) {
    const uint32_t length = is_png ? big(head.data(), 4) : little(&head[4], 4);
    if (text.substr(is_png ? 4 : 0, 4) == (is_png ? "eXIf" : "EXIF")) {
      std::string exif(std::min<uint32_t>(length, 64 << 10), '\0');
      file.read(exif.data(), static_cast<std::streamsize>(exif.size()));
      return read_orientation(exif);
    }
    file.seekg(is_png ? int64_t{length} + 4 : int64_t{length} + (length & 1), std::ios::cur);
  }
  return 1;
}

Result<ImageSize> size_from_header(const std::filesystem::path& path, std::ifstream& file) {
  Header head{};
  file.read(reinterpret_cast<char*>(head.data()), head.size());
  const std::string_view text(reinterpret_cast<const char*>(head.data()), head.size());
  if (text.starts_with("\x89PNG\r\n\x1a\n")) return ImageSize{big(&head[16], 4), big(&head[20], 4)};
  if (text.starts_with("\xff\xd8\xff")) return TRY(read_jpeg_frame(file)).size;
  if (text.starts_with("GIF87a") || text.starts_with("GIF89a")) return ImageSize{little(&head[6], 2), little(&head[8], 2)};
  if (text.starts_with("RIFF") && text.substr(8, 4) == "WEBP") return webp_size(head);
  if (text.starts_with("BM")) return bmp_size(head);
  if (is_tiff(text)) return read_tiff_size(path);
  return fail("the format is not known");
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
  const uint64_t pixels = size ? uint64_t{size->width} * size->height : 0;
  if (pixels <= most_shown_pixels) return picture;
  const std::filesystem::path copy = TRY(get_media_cache_dir("img", path)) / fmt::format("smaller.{}", format);
  const auto made = make_once(copy, [&](const auto& temporary) -> Result<> {
    // One that appears blurred first and then sharp unpacks as a whole, and a few bytes can promise gigabytes.
    if (is_progressive_jpeg(picture) && pixels > most_memory / 2) return fail("it takes too much memory");
    return write_smaller_copy(picture, temporary, format, pixels_of_smaller_copy);
  });
  if (made) return copy;
  return fail(trf("the picture has {} x {} pixels, and no smaller copy could be made", "ảnh có {} x {} điểm ảnh và không tạo được bản nhỏ hơn",
                  size->width, size->height),
              made.error());
}

// What the pages make of a picture file.
struct PageView {
  bool is_shown = true;
  int orientation = 1;  // how it has to be turned
  bool is_right() const { return is_shown && orientation == 1; }
};

PageView look_at(const std::filesystem::path& path, std::string_view beginning) {
  if (beginning.starts_with("\xff\xd8")) {  // a scanner's may have another coding, or more than 8 bits
    std::ifstream file(path, std::ios::binary);
    const auto frame = read_jpeg_frame(file);
    return {.is_shown = !frame || (frame->kind <= 0xc2 && frame->bits == 8)};
  }
  static auto& known = *new Guarded<std::map<std::filesystem::path, std::pair<FileFacts, PageView>>>;
  const auto facts = file_facts(path);
  if (!facts) return {};
  if (const auto all = known.lock(); all->contains(path) && all->at(path).first == *facts) return all->at(path).second;
  PageView view{.orientation = orientation_left_to_us(path)};
  const auto size = read_image_size(path);
  const bool gets_smaller_copy = size && uint64_t{size->width} * size->height > most_shown_pixels;
  const auto begins = [beginning](std::string_view sign) { return beginning.starts_with(sign); };
  const bool is_strict = begins("\x89PNG") || begins("GIF8") || begins("BM") || begins("RIFF");
  if (is_strict && !gets_smaller_copy) view.is_shown = is_sound_picture(path);
  (*known.lock())[path] = {*facts, view};
  return view;
}

Result<std::filesystem::path> make_plain_copy(const std::filesystem::path& path, int orientation) {
  const std::filesystem::path copy = TRY(get_media_cache_dir("img", path)) / "plain.png";
  TRY(make_once(copy, [&](const auto& temporary) -> Result<> {
    return write_plain_copy(TRY(read_file(path, most_memory)), temporary, orientation);
  }));
  return copy;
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
  if (!is_tiff(beginning)) {
    const PageView view = look_at(path, beginning);
    if (!view.is_right()) {
      const auto copy = make_plain_copy(path, view.orientation);
      if (copy) return path_or_smaller_copy(path, *copy, "png");
      if (!view.is_shown) return fail(tr("image is corrupt or unsupported", "ảnh hỏng hoặc không hỗ trợ"), copy.error());
    }
    return path_or_smaller_copy(path, path, beginning.starts_with("\xff\xd8") ? "jpg" : "png");
  }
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
