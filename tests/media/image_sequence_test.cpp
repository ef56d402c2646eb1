/*
 * Checks which files of a folder make up an image sequence and in what order, and that their names
 * cannot break out of the page that plays them.
 */
#include "media/image_sequence.h"

#include <gmock/gmock.h>

#include <fstream>

#include "temporary_folder.h"

namespace zuno {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Numbers count by value, so 2 comes before 10 even with more digits than 64 bits hold. Names that
// are nothing but a number come last, and 07 and 7, equal in value, still have a fixed order. Text
// files, folders and names that are not UTF-8 are left out.
TEST(ImageSequence, PlaysTheNumberedPicturesInTheirOrder) {
  TemporaryFolder folder;
  for (const char* name : {"frame10.png", "frame2.PNG", "frame1.png", "7.png", "07.png", "a.webp", "notes.txt", "x\xFF.png",
                           "v99999999999999999999999.png", "v3.png"}) {
    std::ofstream(folder / name) << "x";
  }
  std::filesystem::create_directory(folder / "0.png");
  EXPECT_THAT(list_sequence_images(folder.path()),
              ElementsAre("a.webp", "frame1.png", "frame2.PNG", "frame10.png", "v3.png", "v99999999999999999999999.png",
                          "07.png", "7.png"));
  EXPECT_TRUE(list_sequence_images(folder / "gone").empty());
}

TEST(ImageSequence, NamesOfStrangersStayNamesInThePage) {
  const std::string page = sequence_page({.folder = "/a b/'\"</script>", .fps = 29.97}, {"ả $loop.png", "</script>.png"});
  EXPECT_THAT(page, HasSubstr("FOLDER=\"/a%20b/%27%22%3C/script%3E/\""));
  EXPECT_THAT(page, HasSubstr("%E1%BA%A3%20%24loop.png\",\"%3C/script%3E.png\""));
  EXPECT_THAT(page, HasSubstr("FPS=29.97,LOOP=true"));
}

}  // namespace
}  // namespace zuno
