/*
 * Checks how a device id is split into a name and a channel pair, and that listeners of one device
 * agree on where its sound lies. A single SoundClock gives each piece its place, and both
 * timelines take that same place. So they match although one of them starts later.
 */
#include "audio/sound_cards.h"

#include <gtest/gtest.h>

using namespace zuno;
using namespace std::chrono_literals;

TEST(SoundCards, an_id_names_a_device_and_a_pair) {
  // Only digits after the last bar that fit the number make a pair; otherwise the bar stays in the
  // name.
  const std::pair<const char*, DevicePair> cases[] = {{"mic", {"mic", 0}},          {"asio:card", {"card", 0}}, {"asio:card|1", {"card", 1}},
                                                      {"a|b|2", {"a|b", 2}},        {"dev|", {"dev|", 0}},      {"dev|3a", {"dev|3a", 0}},
                                                      {"dev|99999999999", {"dev|99999999999", 0}}};
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(split_device_id(text).id, expected.id) << text;
    EXPECT_EQ(split_device_id(text).pair, expected.pair) << text;
  }
}

// One who joins later would find other places by itself: the first piece that it hears may be held up.
TEST(SoundCards, all_who_hear_a_device_are_in_step) {
  SoundClock clock;
  SoundTimeline early, late;
  const SoundClock::Clock::time_point start{1000s};
  for (int n = 0; n < 300; ++n) {
    std::vector<int16_t> piece(960);
    for (int i = 0; i < 480; ++i) piece[2 * i] = static_cast<int16_t>(n * 480 + i);
    // The first piece that late gets is held up by 1.5 ms.
    const auto came = start + n * 10ms + (n == 150 ? 1500us : 0us);
    const SoundPlace place = clock.place(480, came);
    early.add(piece.data(), 480, place, came);
    if (n >= 150) late.add(piece.data(), 480, place, came);
  }
  std::vector<int16_t> a(9600), b(9600);
  early.read(SoundClock::frame_at(start + 2500ms), 4800, a.data());
  late.read(SoundClock::frame_at(start + 2500ms), 4800, b.data());
  EXPECT_EQ(a, b);
  EXPECT_NE(a.front(), 0);
}
