#include "devices/decklink.h"

#include <gmock/gmock.h>
#include <stdlib.h>

#include <filesystem>
#include <thread>

#include "temporary_folder.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

TEST(Decklink, WithoutADriverTheReasonIsSaid) {
  EXPECT_EQ(list_decklink_devices().error().text, "Blackmagic Desktop Video is not installed (no DeckLink driver)");
  EXPECT_EQ(open_decklink_output("Any", decklink_modes[0]).error().text, list_decklink_devices().error().text);
}

class DecklinkCard : public testing::Test {
 protected:
  void SetUp() override { setenv("ZUNO_CARD_STANDIN", folder_.path().c_str(), 1); }
  const TemporaryFolder folder_;
};

TEST_F(DecklinkCard, GetsPicturesInTheRhythmOfItsMode) {
  EXPECT_EQ(*list_decklink_devices(), std::vector<std::string>{"Stand-in"});
  // Names are compared with their case, so this is another device.
  EXPECT_EQ(open_decklink_output("stand-in", decklink_modes[0]).error().text, "DeckLink \"stand-in\" not found");

  const DecklinkMode mode = *decklink_mode_from_name("720p50");
  auto output = open_decklink_output("Stand-in", mode);
  ASSERT_TRUE(output) << output.error().full();
  const auto picture = std::make_shared<const std::vector<uint8_t>>(size_t{mode.width} * mode.height * 3 / 2, 77);
  const auto now = std::chrono::steady_clock::now().time_since_epoch() / 100ns;
  // Times are in 100 ns: 400'000 is 40 ms, or 25 pictures a second. The mode wants 50, so the card
  // has to get each picture twice.
  constexpr int64_t pictures = 25, period = 400'000;  // a second of them
  constexpr int64_t late = 4'000'000;  // pictures are longer on their way than sound
  for (int64_t i = 0; i < pictures; ++i) {
    ASSERT_TRUE((*output)->send_picture({picture, now + i * period - late}));
    ASSERT_TRUE((*output)->send_sound({std::vector<int16_t>(1920 * 2, 5), now + i * period}));
    std::this_thread::sleep_for(40ms);
  }
  // The card's pictures take two bytes per pixel, unlike the one and a half of those sent. A pair
  // of sound samples takes four bytes.
  const auto played = [&] { return std::filesystem::file_size(folder_ / "picture") / (size_t{mode.width} * mode.height * 2); };
  const auto heard = [&] { return std::filesystem::file_size(folder_ / "sound") / 4; };
  for (int i = 0; i < 1000 && (played() < 45 || heard() < 40'000); ++i) std::this_thread::sleep_for(10ms);
  // A full second would be 50 pictures and 25 * 1920 = 48000 pairs of samples; the limits leave
  // some room at the ends.
  EXPECT_GE(played(), 45u);  // each of them twice
  EXPECT_GE(heard(), 40'000u);
}

TEST_F(DecklinkCard, ThatCannotPlayIsAnError) {
  std::filesystem::create_directory(folder_ / "picture");  // in the way of the file
  const auto refused = open_decklink_output("Stand-in", decklink_modes[0]);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().text, "DeckLink \"Stand-in\" cannot output 1080p25 (in use or mode not supported)");
}

}  // namespace
}  // namespace zuno
