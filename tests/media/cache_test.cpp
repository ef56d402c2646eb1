/*
 * Checks what the media code keeps and hands out for files on disk: keys, picture sizes,
 * displayable copies, open handles, paths for the pages and the bytes of drawn pages. The tests on
 * files write small real ones into the fixture's folder and ask for a result. Several then change
 * the file and ask again, so the order of writing and asking is part of what they check. The
 * picture tests share one pattern: get_displayable_image gives back the path it was given when the
 * pages can show the file as it is, otherwise the path of a copy, or an error. The page cache is
 * tested alone, with made-up keys and sizes.
 */
#include "media/image_file.h"
#include "media/media.h"
#include "media/media_cache.h"
#include "media/page_cache.h"
#include "media/pdf_queue.h"
#include "media/picture.h"
#include "media/video_copies.h"
#include "media_fixture.h"
#include "model/atomic_file.h"
#include "platform/file_scope.h"
#include "platform/picture_files.h"
#include "platform/picture_reading.h"
#include "support/synced_files.h"
#include "temporary_folder.h"

#include <fcntl.h>
#include <png.h>
#include <sys/ioctl.h>
#include <tiffio.h>
#include <turbojpeg.h>

#include <future>

namespace zuno {
namespace {

using CacheTest = MediaTest;

// The digits are written out, so a change of the hash itself fails here, too, not only a change of
// what goes into it. The second path differs in case alone and gives the same key; the third case
// has one byte more in size and gives quite another.
TEST(MediaKey, DependsOnPathWithoutCaseAndOnSizeAndTime) {
  const int64_t time = 133'000'000'000'000'000;
  EXPECT_EQ(media_key_hash("C:\\Show\\Intro.PDF", {1000, time}).digits(), "e7e66719c4930db8");
  EXPECT_EQ(media_key_hash("c:\\show\\intro.pdf", {1000, time}).digits(), "e7e66719c4930db8");
  EXPECT_EQ(media_key_hash("C:\\Show\\Intro.PDF", {1001, time}).digits(), "a0d4cbf89832fd17");
}

// The count is in steps of 100 nanoseconds: 116444736000000000 of them lie between 1601 and 1970,
// and the 1.5 seconds add 15'000'000. The half second shows that fractions are kept.
TEST_F(CacheTest, FileTimesCountFrom1601) {
  const std::string path = write("a", "12345");
  std::system(("touch -d '1970-01-01 00:00:01.5 UTC' " + path).c_str());
  EXPECT_EQ(file_facts(path), (FileFacts{5, 116444736000000000 + 15'000'000}));
}

TEST_F(CacheTest, SizesAreReadFromTheContent) {
  const BgraImage picture{std::vector<uint8_t>(4 * 30 * 20, 100), 30, 20};
  const auto jpeg = encode_page_jpeg(picture);
  ASSERT_TRUE(write_png(folder / "a.png", picture));
  std::string riff = "RIFF----WEBPVP8X----";
  // The lengths 10 and 26 are given because the headers contain zero bytes, at which a plain
  // literal would end. Every case is written under the name wrong.txt, so only the bytes can tell
  // the format.
  const std::vector<std::pair<std::string, ImageSize>> cases = {
      {*read_file(folder / "a.png"), {30, 20}},
      {std::string(jpeg->begin(), jpeg->end()), {30, 20}},
      {std::string("GIF89a\x1e\x00\x14\x00", 10) + std::string(30, '\0'), {30, 20}},
      {std::string("BM............\x28\0\0\0\x1e\0\0\0\xec\xff\xff\xff", 26) + std::string(30, '\0'), {30, 20}},
      {riff + std::string("\0\0\0\0\x1d\0\0\x13\0\0", 10) + "--", {30, 20}},
  };
  for (const auto& [bytes, size] : cases) EXPECT_EQ(read_image_size(write("wrong.txt", bytes)), size) << bytes.substr(0, 8);

  // An empty file, plain text and two files that stop right after a valid beginning. A known
  // signature alone must not give a size.
  for (const std::string_view broken : {"", "text", "\x89PNG\r\n\x1a\n", "\xff\xd8\xff\xe0"}) {
    const auto size = read_image_size(write("broken.png", broken));
    ASSERT_FALSE(size);
    EXPECT_TRUE(size.error().full().starts_with("image is corrupt or unsupported: ")) << size.error().full();
  }
  // A missing file keeps the system's own message, so it can be told from a corrupt one.
  EXPECT_EQ(read_image_size(folder / "none.png").error().full(), "No such file or directory");
}

// Writes a grey TIFF of a single row, so one scanline is the whole picture and the width alone
// sets the size of the file. An empty profile leaves the tag out.
void make_tiff(const std::string& path, uint32_t width, int orientation = ORIENTATION_TOPLEFT, const std::string& profile = {}) {
  TIFF* file = TIFFOpen(path.c_str(), "w");
  TIFFSetField(file, TIFFTAG_IMAGEWIDTH, width);
  TIFFSetField(file, TIFFTAG_IMAGELENGTH, 1);
  TIFFSetField(file, TIFFTAG_ORIENTATION, orientation);
  TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 8);
  TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, 1);
  TIFFSetField(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
  // TIFFSetField takes variable arguments and cannot convert them, so the length has to be passed
  // as exactly the 32 bits that libtiff reads.
  if (!profile.empty()) TIFFSetField(file, TIFFTAG_ICCPROFILE, static_cast<uint32_t>(profile.size()), profile.data());
  std::vector<uint8_t> row(width, 77);
  TIFFWriteScanline(file, row.data(), 0);
  TIFFClose(file);
}

TEST_F(CacheTest, TiffGetsAPngCopyForEachVersion) {
  const std::string path = folder / "a.TIFF";
  make_tiff(path, 5);
  const auto first = get_displayable_image(path);
  ASSERT_TRUE(first) << first.error().full();
  EXPECT_EQ(read_image_size(*first), (ImageSize{5, 1}));
  EXPECT_TRUE(is_on_disk(*first));  // else a torn copy would be shown for good after a power failure
  // The same path now holds 55 more bytes of pixels, so the file differs in size even if the clock
  // has not moved on between the two writes. The old copy, 5 pixels wide, must not come back.
  make_tiff(path, 60);
  EXPECT_EQ(read_image_size(*get_displayable_image(path)), (ImageSize{60, 1}));

  // The copy is stored already turned: 7 x 1 with this orientation becomes 1 x 7, and whoever
  // shows it need not know the tag.
  make_tiff(path, 7, ORIENTATION_RIGHTTOP);
  EXPECT_EQ(read_image_size(*get_displayable_image(path)), (ImageSize{1, 7}));

  // The content decides, not the ending: what begins like a JPEG is handed back under its own path
  // without a copy.
  const std::string photo = write("photo.tif", "\xff\xd8\xff a JPEG with a wrong name");
  EXPECT_EQ(get_displayable_image(photo), photo);
  // The length 11 keeps the zero byte in the middle. The file begins like a TIFF and so reaches
  // the TIFF reader, whose error is expected below.
  write("b.tif", std::string_view("II*\0 broken", 11));
  const auto broken = get_displayable_image(folder / "b.tif");
  ASSERT_FALSE(broken);
  EXPECT_TRUE(broken.error().text.starts_with("cannot read TIFF ")) << broken.error().full();
}

TEST_F(CacheTest, TiffKeepsItsColours) {
  // A profile without any curves; libpng looks only at its head.
  std::string profile(132, '\0');
  // The first four bytes state the length of the profile, 0x84 = 132, which has to agree with the
  // string made above. All replacements put in as many bytes as they take out, so the later
  // offsets stay right.
  profile.replace(0, 4, std::string("\0\0\0\x84", 4)).replace(12, 12, "mntrRGB XYZ ").replace(36, 4, "acsp");
  profile.replace(68, 12, std::string("\0\0\xf6\xd6\0\1\0\0\0\0\xd3\x2d", 12));
  const auto has_profile = [&](const char* name, const std::string& colours) {
    // Changes the captured profile in place; the next call overwrites the same four bytes, so the
    // calls do not disturb each other as long as the colours have four characters.
    make_tiff(folder / name, 5, ORIENTATION_TOPLEFT, profile.replace(16, 4, colours));
    const auto copy = get_displayable_image(folder / name);
    EXPECT_EQ(read_image_size(*copy), (ImageSize{5, 1}));
    // A PNG names its chunks in plain letters, so finding iCCP in the bytes shows that a profile
    // was written.
    return read_file(*copy)->find("iCCP") != std::string::npos;
  };
  EXPECT_TRUE(has_profile("photo.tif", "RGB "));
  EXPECT_FALSE(has_profile("press.tif", "CMYK"));  // the copy has none of its colours
}

// One conversion is held up in the middle by a pipe while another picture, whose copy is made
// beforehand, is asked for. If both waited for the same lock, the second call would not come back
// until the pipe is closed.
TEST_F(CacheTest, APictureWithACopyWaitsForNoOther) {
  const std::string ready = folder / "ready.tif", slow = folder / "slow.tif";
  make_tiff(ready, 5);
  const auto copy = get_displayable_image(ready);
  // A pipe: its conversion goes on until the other end closes.
  ASSERT_EQ(mkfifo(slow.c_str(), 0600), 0);
  auto converting = std::async(std::launch::async, [&] { return get_displayable_image(slow); });
  const int pipe = open(slow.c_str(), O_RDWR);  // for reading, too: nobody else does while the file is opened anew
  for (int look = 0; look < 2; ++look) {  // first the kind of the file is looked at, then the picture is read
    // Four bytes: the three letters and the zero that ends the literal. The loop writes again only
    // after the pipe has been emptied, so the two reads of the converter do not get each other's
    // bytes.
    EXPECT_EQ(::write(pipe, "II*", 4), 4);
    EXPECT_TRUE(wait_until([&] {
      int unread = 0;
      return ioctl(pipe, FIONREAD, &unread) == 0 && unread == 0;
    }));
  }
  auto shown = std::async(std::launch::async, [&] { return get_displayable_image(ready); });
  // This must not end the test early: the destructor of a future from std::async waits for its
  // task, and the conversion ends only after the close below.
  EXPECT_EQ(shown.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  close(pipe);
  EXPECT_EQ(shown.get(), copy);
  // After the close the reader meets the end of the file with no picture in it, so the conversion
  // fails instead of hanging.
  EXPECT_FALSE(converting.get());
}

// 9000 x 8000 are 72 million pixels, and the copy has about 16 million: both sides shrink by the
// root of 16 / 72, or 0.4714, to 4243 and 3771. They are swapped because the picture also carries
// a mark that it lies on its side.
TEST_F(CacheTest, PicturesThatWouldFillTheMemoryGetASmallerCopyThatStandsUpright) {
  const int width = 9000, height = 8000;
  const std::vector<uint8_t> grey(size_t{width} * height, 77);
  unsigned char* bytes = nullptr;
  unsigned long size = 0;
  const tjhandle encoder = tjInitCompress();
  // With no buffer given, the encoder allocates one itself, which is why it is released with
  // tjFree once the bytes have been copied.
  ASSERT_EQ(tjCompress2(encoder, grey.data(), width, 0, height, TJPF_GRAY, &bytes, &size, TJSAMP_GRAY, 50, 0), 0);
  const std::string plain(reinterpret_cast<const char*>(bytes), size);
  // The literal is split before Exif because E is a hexadecimal digit and would be taken into the
  // escape before it. The length 0x22 = 34 counts the whole segment of 36 bytes but for its two
  // marker bytes.
  const std::string turned("\xff\xe1\0\x22" "Exif\0\0II*\0\x08\0\0\0\x01\0\x12\x01\x03\0\x01\0\0\0\x06\0\0\0\0\0\0\0", 36);
  // The segment has to follow the two bytes that start a JPEG.
  const std::string photo = write("wall.jpg", plain.substr(0, 2) + turned + plain.substr(2));
  tjFree(bytes);
  tjDestroy(encoder);
  const auto shown = get_displayable_image(photo);
  ASSERT_TRUE(shown) << shown.error().full();
  EXPECT_EQ(read_image_size(*shown), (ImageSize{3771, 4243}));
}

TEST_F(CacheTest, PicturesThatThePagesShowWronglyGetACopy) {
  const std::string scan = folder / "scan.jpg";  // lossless
  ASSERT_EQ(std::system(("ffmpeg -v error -f lavfi -i color=lime:s=30x20 -frames:v 1 -c:v ljpeg -pix_fmt bgr24 -strict -1 " + scan).c_str()), 0);
  const auto shown = get_displayable_image(scan);
  ASSERT_TRUE(shown) << shown.error().full();
  EXPECT_NE(*shown, scan);
  // Byte 1 of a BGRA pixel is green, which is full in lime. The margin of 2 allows for rounding in
  // the conversion of colours.
  EXPECT_NEAR(read_picture(*shown)->bytes[1], 255, 2);

  ASSERT_TRUE(write_png(folder / "a.png", {std::vector<uint8_t>(4 * 30 * 20, 100), 30, 20}));
  std::string photo = *read_file(folder / "a.png");
  // The counterpart to the cases around it: an ordinary PNG is shown from its own file.
  EXPECT_EQ(get_displayable_image(folder / "a.png"), folder / "a.png");
  const std::string to_the_right("\0\0\0\x1a" "eXIfII*\0\x08\0\0\0\x01\0\x12\x01\x03\0\x01\0\0\0\x06\0\0\0\0\0\0\0\xb7\x48\x11\x29", 38);
  // 33 = 8 bytes of signature and 25 of the header chunk, which must stay first in a PNG. The
  // inserted chunk has 38 bytes: length, name, 26 of data and a checksum.
  photo.insert(33, to_the_right);
  EXPECT_EQ(read_image_size(*get_displayable_image(write("photo.png", photo))), (ImageSize{20, 30}));

  // The new chunk ends at byte 71, so the cut at 90 leaves header and orientation whole and breaks
  // off in what follows. Knowing the size is not enough to accept a picture.
  const auto torn = get_displayable_image(write("torn.png", photo.substr(0, 90)));
  ASSERT_FALSE(torn);
  EXPECT_EQ(torn.error().text, "image is corrupt or unsupported");
}

// A file of some kilobytes that the pages would unpack to gigabytes.
TEST_F(CacheTest, GreyPicturesGetASmallerCopyTooAndTheLargestAreRefused) {
  const auto make_png = [&](const char* name, uint32_t width, uint32_t height, int depth) {
    const std::string path = write(name, "");
    FILE* file = std::fopen(path.c_str(), "wb");
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    png_init_io(png, file);
    png_set_IHDR(png, info, width, height, depth, PNG_COLOR_TYPE_GRAY, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_set_filter(png, 0, PNG_FILTER_NONE);
    png_write_info(png, info);
    // The one byte more covers widths that do not fill their last byte. For 10000 pixels of 16
    // bits the row has 20001 bytes, for 20000 pixels of 1 bit 2501.
    const std::vector<uint8_t> row(size_t{width} * size_t(depth) / 8 + 1, 0x55);
    for (uint32_t y = 0; y < height; ++y) png_write_row(png, row.data());
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    std::fclose(file);
    return path;
  };
  // 50 million pixels shrink to about 16 million: the factor is the root of 16 / 50, or 0.5657,
  // which gives 5657 x 2828.
  const auto shown = get_displayable_image(make_png("grey.png", 10000, 5000, 16));
  ASSERT_TRUE(shown) << shown.error().full();
  EXPECT_EQ(read_image_size(*shown), (ImageSize{5657, 2828}));
  // 400 million pixels are refused outright rather than made smaller, although at 1 bit each they
  // take just 50 megabytes before unpacking.
  const auto refused = get_displayable_image(make_png("white.png", 20000, 20000, 1));
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().text.starts_with("the picture has 20000 x 20000 pixels")) << refused.error().full();
}

TEST_F(CacheTest, PagesLoadAChangedFileAnewAndFindIt) {
  const std::string film = write("film.mp4", "one");
  // This first call has to come before the change: the version seen here keeps the plain path, and
  // later ones are told apart from it.
  EXPECT_EQ(path_for_pages(film), film);
  write("film.mp4", "another");
  // The new path is the old one with something put before it, so that the pages do not take the
  // file for the one they have loaded. path_on_disk removes the addition and leaves a plain path
  // alone.
  const std::string changed = path_for_pages(film);
  EXPECT_NE(changed, film);
  EXPECT_TRUE(changed.ends_with(film));
  EXPECT_EQ(path_on_disk(changed), film);
  EXPECT_EQ(path_on_disk(film), film);
}

TEST_F(CacheTest, PagesGetTheFileThatSomeoneKeeps) {
  // Reads through the descriptor and not through the path, which after the rename leads to another
  // file.
  const auto content = [](const KeptFile& file) { return *read_file("/proc/self/fd/" + std::to_string(file->get())); };
  const std::string film = write("film.mp4", "old");
  KeptFile on_air = keep_file(film);
  std::filesystem::rename(write("export.tmp", "new"), film);
  // While on_air holds the old file, whoever asks for the path shares it. Once the last holder has
  // let go, the path is opened anew.
  EXPECT_EQ(content(keep_file(film)), "old");
  on_air.reset();
  EXPECT_EQ(content(keep_file(film)), "new");
}

// Its drive was away, and nothing can be read from the old one any more.
TEST_F(CacheTest, PagesGetAFileThatHasComeBackOnAnotherDevice) {
  const TemporaryFolder stick("/dev/shm");
  const std::string film = folder / "film.mp4", back = stick / "film.mp4";
  std::filesystem::create_symlink(write("before.mp4", "film"), film);
  const KeptFile on_air = keep_file(film);
  std::ofstream(back) << "film";
  // Content, size and time now equal those of the first file, so the device is what remains to
  // tell them apart. The time is read through the link and must be taken before the link is
  // removed.
  std::filesystem::last_write_time(back, std::filesystem::last_write_time(film));
  std::filesystem::remove(film);
  std::filesystem::create_symlink(back, film);
  const KeptFile now = keep_file(film);
  EXPECT_EQ(std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(now->get())), back);
}

TEST_F(CacheTest, KnowsWhatTheShowNeedsOfTheCache) {
  auto list = std::make_shared<Cue>();
  list->list = ListCfg{.files = {make_pdf("a.pdf", 1), write("film.mov", "x")}};
  const auto used = cache_folders_in_use({list});
  EXPECT_TRUE(used.contains((*identify_pdf(folder / "a.pdf"))->folder));
  // Nothing has been converted here: the folder counts as in use as soon as the show names the
  // film.
  EXPECT_TRUE(used.contains(get_converted_video_path(folder / "film.mov")->parent_path()));
}

// The limit is 100, counted in bytes of pages. A key may be pinned before anything is stored under
// it.
TEST(PageCache, KeepsWhatIsShownAndWhatIsNew) {
  PageCache cache(100);
  const auto page = [](size_t size) { return std::vector<uint8_t>(size); };
  cache.pin("shown");
  cache.insert("shown", page(40));
  cache.insert("a", page(30));
  cache.insert("b", page(30));
  // Reading counts as use: without it a would be older than b and would have to go instead.
  cache.read("a");
  cache.insert("c", page(20));  // 120: the one used longest ago goes, the pinned one stays
  EXPECT_TRUE(cache.contains("shown") && cache.contains("a") && cache.contains("c"));
  EXPECT_FALSE(cache.contains("b"));
  // Replaces the 30 under the same key instead of adding to them: 40 + 10 + 20 = 70.
  cache.insert("a", page(10));
  EXPECT_EQ(cache.size(), 70);

  cache.unpin("shown");
  cache.insert("huge", page(500));  // alone, until the next comes
  EXPECT_EQ(cache.size(), 500);
  // The newest entry stays even if it is over the limit by itself, but it is the first to go now,
  // which leaves the 1 byte.
  cache.insert("small", page(1));
  EXPECT_EQ(cache.size(), 1);
}

}  // namespace
}  // namespace zuno
