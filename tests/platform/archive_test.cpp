/*
 * Builds small zip archives, in memory or in a temporary folder, and reads them back by index with
 * a limit on the unpacked size. A read can end in three ways, which the tests keep apart: the
 * content, an empty optional when the member is larger than the limit, or an error when its bytes
 * are damaged.
 */
#include "platform/archive.h"

#include <gtest/gtest.h>

#include <fstream>

#include "support/zip_maker.h"
#include "temporary_folder.h"

namespace zuno {

TEST(Archive, GivesMembersInOrderAndByName) {
  const std::string bytes = make_zip({{"xl/b.xml", "<b/>"}, {"Ảnh/a.png", std::string(300'000, 'x')}, {"xl/b.xml", "2"}});
  Result<Archive> archive = read_archive(bytes);
  ASSERT_TRUE(archive) << archive.error().full();
  EXPECT_EQ(archive->names(), (std::vector<std::string>{"xl/b.xml", "Ảnh/a.png", "xl/b.xml"}));
  // Of two members with one name the first is found; the second can be reached only by its index,
  // 2.
  EXPECT_EQ(archive->find("xl/b.xml"), 0u);
  EXPECT_FALSE(archive->find("XL/b.xml"));
  EXPECT_EQ(archive->read(0, 4).value(), "<b/>");
  EXPECT_EQ(archive->read(2, 4).value(), "2");
  EXPECT_EQ(archive->read(1, 300'000).value()->size(), 300'000u);
  EXPECT_EQ(archive->read(1, 299'999).value(), std::nullopt);
}

// A quarter of a megabyte of file can hold 256 MB of zeros.
TEST(Archive, UnpacksNoMoreThanAsked) {
  const TemporaryFolder folder;
  const std::string path = folder / "zeros.zip";
  ASSERT_TRUE(write_archive(path, {{"zeros", std::string(256 << 20, '\0')}}));
  Result<Archive> archive = open_archive(path);
  ASSERT_TRUE(archive) << archive.error().full();
  const auto peak = [] {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
      if (line.starts_with("VmHWM:")) return std::stol(line.substr(6));
    }
    return 0l;
  };
  std::ofstream("/proc/self/clear_refs") << 5;  // the peak begins anew
  const long before = peak();
  EXPECT_EQ(archive->read(0, 1 << 20).value(), std::nullopt);
  // VmHWM counts in kB, so 16 << 10 allows 16 MB of growth, far below the 256 MB that the whole
  // member would take.
  EXPECT_LT(peak(), before + (16 << 10));
}

TEST(Archive, RefusesDamagedBytes) {
  std::string bytes = make_zip({{"a", "hello"}});
  // The text lies in the zip uncompressed, so it can be found and changed there. Its checksum then
  // no longer fits, which shows when the member is read, not when the archive is opened.
  bytes[bytes.find("hello")] = 'j';
  Result<Archive> archive = read_archive(bytes);
  ASSERT_TRUE(archive);
  EXPECT_FALSE(archive->read(0, 100));
  EXPECT_FALSE(read_archive("PK, but no archive"));
  EXPECT_FALSE(read_archive(""));
}

}  // namespace zuno
