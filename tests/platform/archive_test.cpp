#include "platform/archive.h"

#include <gtest/gtest.h>

#include "support/zip_maker.h"

namespace zuno {

TEST(Archive, GivesMembersInOrderAndByName) {
  const std::string bytes = make_zip({{"xl/b.xml", "<b/>"}, {"Ảnh/a.png", std::string(300'000, 'x')}, {"xl/b.xml", "2"}});
  Result<Archive> archive = read_archive(bytes);
  ASSERT_TRUE(archive) << archive.error().full();
  EXPECT_EQ(archive->names(), (std::vector<std::string>{"xl/b.xml", "Ảnh/a.png", "xl/b.xml"}));
  EXPECT_EQ(archive->find("xl/b.xml"), 0u);
  EXPECT_FALSE(archive->find("XL/b.xml"));
  EXPECT_EQ(archive->read(0, 4).value(), "<b/>");
  EXPECT_EQ(archive->read(2, 4).value(), "2");
  EXPECT_EQ(archive->read(1, 300'000).value()->size(), 300'000u);
  EXPECT_EQ(archive->read(1, 299'999).value(), std::nullopt);
}

TEST(Archive, RefusesDamagedBytes) {
  std::string bytes = make_zip({{"a", "hello"}});
  bytes[bytes.find("hello")] = 'j';
  Result<Archive> archive = read_archive(bytes);
  ASSERT_TRUE(archive);
  EXPECT_FALSE(archive->read(0, 100));
  EXPECT_FALSE(read_archive("PK, but no archive"));
  EXPECT_FALSE(read_archive(""));
}

}  // namespace zuno
