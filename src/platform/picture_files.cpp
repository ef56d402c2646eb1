/*
 * Packs pixels into JPEGs in memory with TurboJPEG and into PNG files with libpng. The JPEG
 * functions differ in their input: one hands over packed pixels and lets the library convert them,
 * the other hands over planes whose values go in unconverted. Both PNG functions end in
 * write_png_file, and write_png adds a temporary name and a rename around it.
 */
#include "platform/picture_files.h"

#include <png.h>
#include <turbojpeg.h>

#include <cerrno>
#include <cstdio>
#include <memory>

namespace zuno {

Result<std::vector<uint8_t>> encode_jpeg(const BgraImage& image, int quality, JpegColours colours) {
  const std::unique_ptr<void, int (*)(tjhandle)> encoder(tjInitCompress(), tjDestroy);
  if (!encoder) return fail("the JPEG encoder does not start");
  const bool full = colours == JpegColours::Full;
  unsigned char* made = nullptr;  // grows with the picture's content, which needs far less than the largest
  unsigned long size = 0;
  const int failed = tjCompress2(encoder.get(), image.bytes.data(), static_cast<int>(image.width), 0,
                                 static_cast<int>(image.height), TJPF_BGRX, &made, &size,
                                 full ? TJSAMP_444 : TJSAMP_420, quality, full ? TJFLAG_ACCURATEDCT : 0);
  // The library allocated this memory, so tjFree must release it. It is taken over before the
  // check so that a failure frees it too.
  const std::unique_ptr<unsigned char, void (*)(unsigned char*)> bytes(made, tjFree);
  if (failed) return fail(tjGetErrorStr2(encoder.get()));
  return std::vector<uint8_t>(made, made + size);
}

Result<std::vector<uint8_t>> encode_jpeg_nv12(std::span<const uint8_t> nv12, uint32_t width, uint32_t height, int quality) {
  const size_t pixels = size_t{width} * height;
  // Brightness takes one byte for each pixel and the two colour planes a quarter each: 1920 x 1080
  // needs 2,073,600 + 1,036,800 = 3,110,400 bytes.
  if (nv12.size() < pixels * 3 / 2) return fail("short frame");
  std::vector<uint8_t> cb(pixels / 4), cr(pixels / 4);
  for (size_t i = 0; i < cb.size(); ++i) {
    // NV12 keeps both colour values side by side after the brightness, while the encoder wants a
    // plane for each.
    cb[i] = nv12[pixels + 2 * i];
    cr[i] = nv12[pixels + 2 * i + 1];
  }
  const std::unique_ptr<void, int (*)(tjhandle)> encoder(tjInitCompress(), tjDestroy);
  if (!encoder) return fail("the JPEG encoder does not start");
  const auto w = static_cast<int>(width), h = static_cast<int>(height);
  // Room for the worst case, because TJFLAG_NOREALLOC forbids the library to replace memory that
  // belongs to the vector.
  std::vector<uint8_t> bytes(tjBufSize(w, h, TJSAMP_420));
  const unsigned char* planes[] = {nv12.data(), cb.data(), cr.data()};
  const int strides[] = {w, w / 2, w / 2};
  unsigned char* out = bytes.data();
  unsigned long size = bytes.size();
  if (tjCompressFromYUVPlanes(encoder.get(), planes, w, strides, h, TJSAMP_420, &out, &size, quality,
                              TJFLAG_NOREALLOC | TJFLAG_ACCURATEDCT)) {
    return fail(std::string("jpeg: ") + tjGetErrorStr2(encoder.get()));
  }
  bytes.resize(size);
  // The JFIF header ends at byte 20: 2 bytes of start marker and a segment of 18. The remark goes
  // right behind it.
  constexpr size_t version_minor = 12, after_jfif = 20;
  if (size > after_jfif) {
    // A comment segment: its length, 11, counts its own two bytes and the nine letters.
    static constexpr uint8_t remark[] = {0xFF, 0xFE, 0, 11, 'C', 'S', '=', 'I', 'T', 'U', '6', '0', '1'};
    bytes[version_minor] = 2;
    bytes.insert(bytes.begin() + after_jfif, std::begin(remark), std::end(remark));
  }
  return bytes;
}

namespace {

// Four bytes for each pixel.
Result<> write_png_file(const std::filesystem::path& path, uint32_t width, uint32_t height, const uint8_t* pixels, bool see_through,
                        std::span<const uint8_t> profile) {
  std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path.c_str(), "wb"), std::fclose);
  if (!file) return std::unexpected(system_error(errno));
  png_structp writer = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, [](png_structp, png_const_charp) {});
  png_infop info = writer ? png_create_info_struct(writer) : nullptr;
  // Everything that the jump must clean up is made before this point; the file closes itself on
  // return.
  if (!info || setjmp(png_jmpbuf(writer))) {  // libpng comes back here when it fails
    png_destroy_write_struct(&writer, &info);
    return fail("the PNG picture could not be written");
  }
  png_init_io(writer, file.get());
  // Turns errors that libpng can live with into warnings, which the empty function above swallows.
  // Without it a bad profile would cost the whole picture.
  png_set_benign_errors(writer, true);
  png_set_IHDR(writer, info, width, height, 8, see_through ? PNG_COLOR_TYPE_RGBA : PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE,
               PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  png_set_compression_level(writer, 1);
  png_set_filter(writer, 0, PNG_FILTER_SUB);
  if (!profile.empty()) {
    png_set_iCCP(writer, info, "profile", PNG_COMPRESSION_TYPE_DEFAULT, profile.data(), static_cast<uint32_t>(profile.size()));
  }
  png_write_info(writer, info);
  if (!see_through) {
    // The rows hold blue, green, red and a fourth byte: libpng swaps the colours and drops that
    // byte as it writes. Pixels with opacity are in the file's order already.
    png_set_bgr(writer);
    png_set_filler(writer, 0, PNG_FILLER_AFTER);
  }
  for (uint32_t y = 0; y < height; ++y) png_write_row(writer, pixels + size_t{4} * width * y);
  png_write_end(writer, nullptr);
  png_destroy_write_struct(&writer, &info);
  // The last buffered bytes may reach the disk only here, so a full disk can show this late.
  // Releasing first keeps the pointer from closing the file again.
  if (std::fclose(file.release()) != 0) return std::unexpected(system_error(errno));
  return {};
}

}  // namespace

Result<> write_png(const std::filesystem::path& path, const BgraImage& image) {
  std::filesystem::path unfinished = path;
  unfinished += ".part";
  auto written = write_png_file(unfinished, image.width, image.height, image.bytes.data(), false, {});
  // The new name is in the same folder, so the rename replaces the old file in one step. When
  // writing or renaming fails, the unfinished file is removed.
  if (written && std::rename(unfinished.c_str(), path.c_str()) != 0) written = std::unexpected(system_error(errno));
  if (!written) std::remove(unfinished.c_str());
  return written;
}

Result<> write_rgba_png(const std::filesystem::path& path, uint32_t width, uint32_t height, std::span<const uint32_t> pixels,
                        std::span<const uint8_t> profile) {
  return write_png_file(path, width, height, reinterpret_cast<const uint8_t*>(pixels.data()), true, profile);
}

}  // namespace zuno
