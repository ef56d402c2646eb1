#include "platform/hardware_encoder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "base/guarded.h"
#include "base/log.h"
#include "platform/encoder_trial.h"
#include "support/stand_in_card.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

class HardwareEncoderTest : public testing::Test {
 protected:
  void SetUp() override {
    set_log_sink([this](LogLevel level, std::string_view, std::string_view text) {
      if (level != LogLevel::Info) warnings_.lock()->emplace_back(text);
    });
  }
  // The sink holds a pointer to this fixture, so it must be gone before the fixture is.
  void TearDown() override { set_log_sink({}); }

  Guarded<std::vector<std::string>> warnings_;
};

// At any size, and with few bits, a card that does its work is never taken for a broken one.
TEST(EncoderTrial, IsPassedByWhatEncodesRightly) {
  // Besides usual sizes the list has extremes: very few bits for a large picture, very many for a
  // small one, an upright picture, and a height of 854x480 that is paired with a width no multiple
  // of 16.
  for (const bool hevc : {false, true}) {
    for (const VideoEncoderSettings& wanted : {VideoEncoderSettings{.width = 1920, .height = 1080, .fps = 60, .kbps = 9000},
                                               {.width = 1920, .height = 1080, .kbps = 500},
                                               {.width = 320, .height = 240, .fps = 10, .kbps = 300},
                                               {.width = 854, .height = 480, .kbps = 60'000},
                                               {.width = 1080, .height = 1920, .profile = VideoProfile::Baseline}}) {
      VideoEncoderSettings settings = wanted;
      settings.hevc = hevc;
      const auto passed = try_encoder(**stand_in_card("good").open(settings), settings);
      EXPECT_TRUE(passed) << settings.width << "x" << settings.height << (hevc ? " HEVC: " : ": ") << passed.error().full();
    }
  }
}

TEST_F(HardwareEncoderTest, CardWithAFaultIsPassedOverWithOneLine) {
  const struct {
    const char* name;
    CardFault fault;
    const char* reason;
  } cards[] = {{"closed", {.opens = false}, "no driver"},
               {"deaf", {.fails_at = 0}, "broken picture"},
               {"stuck", {.hangs_at = 1}, "hardware encoder stopped requesting input"},
               {"swapped", {.paint = CardFault::Paint::ColoursSwapped}, "its pictures are wrong"},
               {"cut", {.paint = CardFault::Paint::LastRowsLost}, "its pictures are wrong"},
               {"keyless", {.ignores_key_wishes = true}, "no key picture when one was asked for"}};
  for (const auto& card : cards) {
    // The card is offered twice, and both times the caller gets a working x264 encoder instead of
    // an error.
    for (int time = 0; time < 2; ++time) {
      auto encoder = open_video_encoder({.width = 640, .height = 360}, {stand_in_card(card.name, card.fault)}).value();
      EXPECT_EQ(encoder->name(), "x264 H.264") << card.name;
    }
    // Taking the list away empties it, so the next card is judged by its own first warning.
    EXPECT_THAT(*std::exchange(*warnings_.lock(), {}).begin(), HasSubstr(card.reason));
  }
}

TEST_F(HardwareEncoderTest, OnlyACardWhenNothingElseWillDo) {
  // Asking for the GPU rules x264 out. With no card left the result is an error that names each
  // card tried and its reason, or "none found" for an empty list.
  const VideoEncoderSettings wanted{.width = 640, .height = 360, .device = EncoderDevice::Gpu};
  EXPECT_EQ(open_video_encoder(wanted, {}).error().full(), "no usable hardware H.264 encoder (none found)");
  EXPECT_EQ(open_video_encoder(wanted, {stand_in_card("absent", {.opens = false})}).error().full(),
            "no usable hardware H.264 encoder (absent: no driver)");
  EXPECT_EQ((*open_video_encoder(wanted, {stand_in_card("away", {.opens = false}), stand_in_card("there")}))->name(), "there");
}

// An export waits for the card: no picture may be missing in its film.
TEST_F(HardwareEncoderTest, CardThatHangsInAFilmCostsNoPicture) {
  // Both faults lie at 13, well inside the 30 pictures, so the film begins on a card and has to
  // change encoders twice: to the second card, then to x264.
  std::vector<HardwareEncoder> cards{stand_in_card("film-1", {.hangs_at = 13}), stand_in_card("film-2", {.fails_at = 13})};
  const VideoEncoderSettings wanted{.width = 640, .height = 360};
  auto encoder = open_video_encoder(wanted, cards).value();
  // One full plane of brightness and two quarter planes of colour: 640 * 360 * 3 / 2 = 345,600
  // bytes, all mid-grey.
  const std::vector<uint8_t> picture(640 * 360 * 3 / 2, 128);
  std::vector<int64_t> times;
  for (int64_t time = 0; time < 30; ++time) {
    const auto packets = encoder->encode(picture, time).value();
    for (const EncodedVideoPacket& packet : packets) times.push_back(packet.time);
  }
  // Nothing is flushed after the loop, so 30 calls must have given out 30 packets, including those
  // for pictures that a failing card had taken in.
  ASSERT_EQ(times.size(), 30u);
  EXPECT_TRUE(std::ranges::is_sorted(times));
  EXPECT_EQ(encoder->name(), "x264 H.264");
  // One warning for each card that was given up.
  EXPECT_EQ(warnings_.lock()->size(), 2u);
  EXPECT_EQ((*open_video_encoder(wanted, cards))->name(), "x264 H.264");  // neither is trusted again
}

}  // namespace
}  // namespace zuno
