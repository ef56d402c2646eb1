#include "audio/input_rules.h"

#include <gtest/gtest.h>

using namespace zuno;

TEST(InputRules, decide_who_is_heard) {
  const Uuid followed{{1}}, other{{2}};
  struct Case {
    const char* what;
    void (*set)(AppSettings&, AudioInputCfg& input, AudioInputCfg& neighbour);
    bool muted, held_off, in_headphones;
  };
  const Case cases[] = {
      {"nothing set", [](auto&, auto&, auto&) {}, false, false, false},
      {"muted", [](auto&, auto& input, auto&) { input.muted = true; }, true, false, false},
      {"Master muted", [](auto& all, auto&, auto&) { all.audio_master_mute = true; }, true, false, false},
      {"another one soloed, though muted",
       [](auto&, auto&, auto& neighbour) { neighbour.solo = neighbour.muted = true; }, true, true, false},
      {"soloed itself", [](auto&, auto& input, auto&) { input.solo = true; }, false, false, false},
      {"another one soloed, with headphones",
       [](auto& all, auto&, auto& neighbour) {
         neighbour.solo = true;
         all.audio_phones = "usb";
       },
       false, false, false},
      {"soloed itself, with headphones",
       [](auto& all, auto& input, auto&) {
         input.solo = true;
         all.audio_phones = " usb ";
       },
       false, false, true},
      {"follows what is on Program", [](auto&, auto& input, auto&) { input.follow = Uuid{{1}}; }, false, false, false},
      {"follows something else", [](auto&, auto& input, auto&) { input.follow = Uuid{{3}}; }, true, true, false},
  };
  for (const Case& one : cases) {
    AppSettings settings;
    settings.audio_inputs.resize(2);
    one.set(settings, settings.audio_inputs[0], settings.audio_inputs[1]);
    const InputMix mix = input_mix(settings, settings.audio_inputs[0], {other, followed});
    EXPECT_EQ(mix.muted, one.muted) << one.what;
    EXPECT_EQ(mix.solo, one.in_headphones) << one.what;
    EXPECT_EQ(is_held_off(settings, settings.audio_inputs[0], {other, followed}), one.held_off) << one.what;
  }
}

TEST(InputRules, work_in_both_faders_and_the_buses) {
  AppSettings settings;
  settings.audio_master = 50;
  const AudioInputCfg input{.volume = 200, .delay_ms = 9'000, .bus_b = true, .buses_more = "Gc?"};
  const InputMix mix = input_mix(settings, input, {});
  EXPECT_EQ(mix.gain(), 0.5);
  EXPECT_EQ(mix.delay_ms, 2'000u);
  EXPECT_EQ(mix.buses, (std::array<bool, 7>{false, true, false, false, false, false, true}));
}
