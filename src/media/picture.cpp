/*
 * Fits sizes into boxes and turns page pictures into JPEG bytes and back. Reading a file and
 * decoding it are separate steps, so that pages can be kept compressed.
 */
#include "media/picture.h"

#include <turbojpeg.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "model/atomic_file.h"
#include "platform/picture_files.h"

namespace zuno {
namespace {

struct CloseTurbo {
  void operator()(void* handle) const { tjDestroy(handle); }
};
using Turbo = std::unique_ptr<void, CloseTurbo>;

}  // namespace

// Keeps the proportions and also enlarges: 800x600 in a box of 320x180 is scaled by 0.3 to
// 240x180. No side falls below 1; width and height must not be 0.
Size fit_size(double width, double height, Size box) {
  const double scale = std::min(box.w / width, box.h / height);
  const auto side = [&](double length) { return std::max(1, static_cast<int>(std::lround(length * scale))); };
  return {side(width), side(height)};
}

Result<std::vector<uint8_t>> encode_page_jpeg(const BgraImage& picture) {
  return encode_jpeg(picture, 92, JpegColours::Full);
}

Result<BgraImage> decode_page_jpeg(const std::vector<uint8_t>& bytes) {
  Turbo turbo(tjInitDecompress());
  if (!turbo) return fail(tjGetErrorStr2(nullptr));
  int width = 0, height = 0, sampling = 0, colours = 0;
  if (tjDecompressHeader3(turbo.get(), bytes.data(), bytes.size(), &width, &height, &sampling, &colours) != 0) {
    return fail(tjGetErrorStr2(turbo.get()));
  }
  // Counted in 64 bits and before the buffer is made: at 4 bytes a pixel, up to 134,217,728 pixels
  // pass.
  if (uint64_t{4} * static_cast<uint64_t>(width) * static_cast<uint64_t>(height) > uint64_t{512} << 20) {
    return fail("the picture needs more than 512 MiB");
  }
  BgraImage picture;
  picture.width = static_cast<uint32_t>(width);
  picture.height = static_cast<uint32_t>(height);
  picture.bytes.resize(size_t{4} * picture.width * picture.height);
  // A pitch of 0 means rows without padding.
  if (tjDecompress2(turbo.get(), bytes.data(), bytes.size(), picture.bytes.data(), width, 0, height, TJPF_BGRX, 0) != 0) {
    return fail(tjGetErrorStr2(turbo.get()));
  }
  return picture;
}

Result<std::vector<uint8_t>> read_page_jpeg(const std::filesystem::path& path) {
  const std::string bytes = TRY(read_file(path));
  // Start and end markers of a JPEG: a file cut short lacks the second.
  if (bytes.size() < 5 || !bytes.starts_with("\xff\xd8") || !bytes.ends_with("\xff\xd9")) return fail("no whole JPEG");
  return std::vector<uint8_t>(bytes.begin(), bytes.end());
}

}  // namespace zuno
