/*
 * Checks that pictures inside titles are swapped for short addresses while the program runs and
 * put back whole when a show is saved. Taking out, looking up and filling in are tested as a round
 * trip, then once more through a show file on disk. A title loaded from a file has the addresses
 * again.
 */
#include "model/title_pictures.h"

#include <gtest/gtest.h>

#include "model/show_file.h"
#include "temporary_folder.h"

namespace zuno {

TEST(TitlePictures, TravelAsShortAddressesAndAreWholeInFiles) {
  const std::string picture = picture_data_url("image/png", std::string(3000, '\xF7'));
  const std::string unsafe = "data:image/svg+xml;base64," + std::string(2000, 'A') + "\"><script>";
  Json title(Json::Object{{"template", "custom"}, {"items", Json::Array{Json::Object{{"src", picture}}, Json::Object{{"src", unsafe}}}}});
  const Json whole = title;
  take_out_title_pictures(title);
  const std::string address = (*title["items"].as_array())[0]["src"].text_or("");
  // 3000 bytes make 4000 characters of Base64, so an address below 60 cannot contain the picture.
  EXPECT_LT(address.size(), 60u);
  EXPECT_TRUE(address.starts_with("data:image/"));
  EXPECT_EQ((*title["items"].as_array())[1]["src"], Json(unsafe));  // would break out of an attribute
  EXPECT_EQ(title_picture(address), picture);
  // Keeping the same picture again must give the same address; titles that share a photo then
  // compare as equal.
  EXPECT_EQ(keep_title_picture(picture), address);
  EXPECT_EQ(with_title_pictures("<img src=\"" + address + "\">" + address), "<img src=\"" + picture + "\">" + picture);

  ShowFile show = new_empty_show();
  auto cue = std::make_shared<Cue>();
  cue->title = title;
  cue->page_version = 7;
  show.cues.push_back(cue);
  TemporaryFolder folder;
  const auto path = folder.path() / "a.zushow";
  ASSERT_TRUE(write_show_file(show, path));
  EXPECT_TRUE(read_file(path)->contains(picture));
  const auto read = load_show_file(path);
  ASSERT_TRUE(read) << read.error().full();
  EXPECT_EQ(read->cues[0]->title, title);
  EXPECT_EQ(read->cues[0]->page_version, 0u);  // its page is a file of the machine that saved the show
}

// The file holds a picture at each place that names it: an award evening with the same photo behind all names.
TEST(TitlePictures, AShowFullOfThemOpensAgain) {
  // 3 MiB become 4 MiB of Base64, and 65 cues name the picture, so the file holds about 260 MiB of
  // picture text.
  const std::string picture = picture_data_url("image/jpeg", std::string(3 << 20, '\xF7'));
  auto cue = std::make_shared<Cue>();
  cue->title = Json(Json::Object{{"photo", keep_title_picture(picture)}});
  ShowFile show = new_empty_show();
  show.cues.assign(65, cue);
  // On Linux this folder lies in memory, which spares the disk a file of that size.
  TemporaryFolder folder("/dev/shm");
  ASSERT_TRUE(write_show_file(show, folder / "a.zushow"));
  const auto read = load_show_file(folder / "a.zushow");
  ASSERT_TRUE(read) << read.error().full();
  EXPECT_EQ(read->cues.back()->title, cue->title);
}

TEST(TitlePictures, EncodesBase64) {
  // One byte left over is padded with two equals signs, two bytes with one, and three need none.
  for (const auto& [bytes, text] : {std::pair{"", ""}, std::pair{"f", "Zg=="}, std::pair{"fo", "Zm8="}, std::pair{"foo", "Zm9v"}}) {
    EXPECT_EQ(picture_data_url("image/gif", bytes), std::string("data:image/gif;base64,") + text);
  }
}

}  // namespace zuno
