/*
 * Checks that a large title picture is shrunk to a far smaller JPEG data URL, and that input it
 * can't shrink is handed back.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "model/atomic_file.h"
#include "model/title_pictures.h"
#include "platform/picture_files.h"
#include "temporary_folder.h"
#include "titles/title_save.h"

namespace zuno {

TEST(TitlePicture, ComesSmallForTheConsole) {
  const TemporaryFolder folder;
  BgraImage photo;
  photo.width = photo.height = 1000;
  photo.bytes.resize(size_t{4} * photo.width * photo.height);
  // Noise barely compresses, so the PNG stays large; the default seed makes each run identical.
  std::ranges::generate(photo.bytes, std::minstd_rand());
  ASSERT_TRUE(write_png(folder.path() / "photo.png", photo));
  const std::string whole = read_title_image(folder.path() / "photo.png").value();
  const std::string small = small_title_picture(whole, 320);
  EXPECT_TRUE(small.starts_with("data:image/jpeg;base64,"));
  EXPECT_LT(small.size() * 10, whole.size());
  // Empty, SVG and undecodable PNG inputs must come back unchanged, not emptied.
  for (const char* other : {"", "data:image/svg+xml;base64,AAAA", "data:image/png;base64,AAAA"}) {
    EXPECT_EQ(small_title_picture(other, 320), other);
  }
}

}  // namespace zuno
