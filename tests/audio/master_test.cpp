// What happens to the sound between the inputs and the encoder.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "audio/master_mix.h"
#include "audio/master_output.h"

using namespace zuno;

namespace {

std::vector<int16_t> both_sides(size_t frames, int16_t value) { return std::vector<int16_t>(frames * 2, value); }

std::vector<int16_t> sine(size_t frames, double hertz, double amplitude) {
  std::vector<int16_t> samples(frames * 2);
  for (size_t i = 0; i < frames; ++i) {
    samples[2 * i] = samples[2 * i + 1] =
        int16_t(amplitude * 32767 * std::sin(2 * std::numbers::pi * hertz * double(i) / 48'000));
  }
  return samples;
}

int peak(const std::vector<int16_t>& samples, size_t from = 0) {
  int highest = 0;
  for (size_t i = from; i < samples.size(); ++i) highest = std::max(highest, std::abs(int(samples[i])));
  return highest;
}

AudioInputPtr add_input(MasterMix& mix, InputMix settings, int16_t value, size_t samples = 40'000) {
  auto input = std::make_shared<AudioInputState>();
  *input->mix.lock() = std::move(settings);
  const std::vector<int16_t> block(samples, value);
  for (SampleQueue* queue : {&input->master, &input->monitor, &input->solo, &input->buses[2]}) {
    queue->push(block.data(), block.size(), samples);
  }
  mix.inputs().lock()->push_back(input);
  return input;
}

int16_t mixed(MasterMix& mix, bool app_only = true, std::vector<int16_t>* microphones = nullptr) {
  std::vector<int16_t> block = both_sides(480, 1'000);
  mix.mix(block, app_only, microphones);
  return block.back();
}

}  // namespace

TEST(SampleQueue, reads_behind_its_delay_and_catches_up) {
  std::vector<int16_t> samples(40'000);
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = int16_t(i % 30'000);
  SampleQueue queue;
  std::vector<int32_t> sum(1'920, 1);

  queue.push(samples.data(), 1'000, 96'000);
  queue.read_delayed(1'920, 0, 1, sum.data());
  EXPECT_EQ(sum[0], 1);  // too few: nothing is taken
  queue.push(samples.data() + 1'000, 1'920, 96'000);
  queue.read_delayed(1'920, 1'000, 0.5, sum.data());
  EXPECT_EQ(sum[100], 51);  // the oldest first, the newest 1000 wait

  queue.clear();
  queue.push(samples.data(), 40'000, 39'000);
  queue.read_delayed(1'920, 0, 1, sum.data());
  EXPECT_EQ(sum[0] - 1, (40'000 - 9'600) % 30'000);  // a reader that was held up goes on 100 ms behind
}

TEST(MasterMix, adds_what_is_routed_to_it) {
  struct Case {
    const char* what;
    InputMix input;
    bool app_only;
    int16_t expected;
  };
  const Case cases[] = {
      {"an input with its volume", {.volume = 0.5}, true, 1'250},
      {"a muted input", {.muted = true}, true, 1'000},
      {"an input for other outputs", {.to_master = false}, true, 1'000},
      {"one on the speakers that only pages are taken from", {.on_speakers = true}, true, 1'500},
      {"one that is in the captured sound already", {.on_speakers = true}, false, 1'000},
      {"an input whose delay has not passed", {.delay_ms = 2'000}, true, 1'000},
  };
  for (const Case& one : cases) {
    MasterMix mix;
    add_input(mix, one.input, 500);
    EXPECT_EQ(mixed(mix, one.app_only), one.expected) << one.what;
  }
}

TEST(MasterMix, keeps_the_microphones_apart_and_clips_once) {
  MasterMix mix;
  std::vector<int16_t> microphones(7);
  EXPECT_EQ(mixed(mix, true, &microphones), 1'000);
  EXPECT_EQ(microphones, both_sides(480, 0));
  add_input(mix, {}, 30'000);
  add_input(mix, {}, -20'000);
  EXPECT_EQ(mixed(mix, true, &microphones), 11'000);
  EXPECT_EQ(microphones, both_sides(480, 10'000));
  add_input(mix, {}, 32'000);
  EXPECT_EQ(mixed(mix), 32'767);
}

TEST(MasterMix, lowers_the_rest_while_someone_speaks) {
  MasterMix mix;
  mix.set_ducking({.enabled = true, .triggers = {"mic"}, .amount_db = -20, .threshold_db = -35, .release_ms = 300});
  const AudioInputPtr microphone = add_input(mix, {.id = "mic"}, 0, 0), music = add_input(mix, {.id = "music"}, 0, 0);
  auto go_on = [&](int blocks, int16_t voice) {  // 10 ms each
    int16_t now = 0;
    for (int i = 0; i < blocks; ++i) {
      microphone->master.push(both_sides(480, voice).data(), 960, 96'000);
      music->master.push(both_sides(480, 2'000).data(), 960, 96'000);
      now = mixed(mix);
    }
    return now;
  };
  EXPECT_EQ(go_on(1, 100), 3'100);                        // breath
  EXPECT_NEAR(go_on(30, 3'000), 3'000 + 3'000 / 10, 10);  // the voice itself stays
  EXPECT_NEAR(go_on(25, 0), 3'000 / 10, 10);              // a pause between words
  EXPECT_GT(go_on(40, 0), 2'800);
  mix.set_ducking({});
  EXPECT_EQ(go_on(1, 3'000), 6'000);
}

TEST(MixInputsForOutput, takes_what_each_output_hears) {
  MasterMix mix;
  add_input(mix, {.volume = 0.5, .monitor = true, .solo = true}, 1'000);
  add_input(mix, {.muted = true, .monitor = true}, 400);
  EXPECT_EQ(mix_inputs_for_output(mix.inputs(), MixOutput::Monitor, 0, 960).back(), 500);
  EXPECT_EQ(mix_inputs_for_output(mix.inputs(), MixOutput::Headphones, 0, 960).back(), 1'000);  // before the fader
  EXPECT_EQ(mix_inputs_for_output(mix.inputs(), MixOutput::Bus, 2, 960).back(), 500);
  EXPECT_EQ(mix_inputs_for_output(mix.inputs(), MixOutput::Bus, 3, 960).back(), 0);
}

TEST(AudioEffects, leave_alone_what_nothing_is_set_for) {
  AudioFx slight;
  slight.gain_db = 0.04f;
  slight.gate_db = NAN;
  std::vector<int16_t> block = {-32'768, 32'767, 5, -5};
  AudioEffects().apply(effect_settings(slight), block.data(), block.size());
  EXPECT_EQ(block, (std::vector<int16_t>{-32'768, 32'767, 5, -5}));
}

TEST(AudioEffects, change_each_frame_as_set) {
  struct Case {
    const char* what;
    void (*set)(AudioFx&);
    int16_t left, right;
  };
  const Case cases[] = {
      {"6 dB louder", [](AudioFx& fx) { fx.gain_db = 6; }, 1'995, 5'985},
      {"never more than 24 dB", [](AudioFx& fx) { fx.gain_db = 40; }, 15'848, 32'767},
      {"left on both sides", [](AudioFx& fx) { fx.channels = "left"; }, 1'000, 1'000},
      {"right on both sides", [](AudioFx& fx) { fx.channels = "right"; }, 3'000, 3'000},
      {"mono", [](AudioFx& fx) { fx.channels = "mono"; }, 2'000, 2'000},
      {"half to the right", [](AudioFx& fx) { fx.pan = 0.5; }, 500, 3'000},
      {"all to the left", [](AudioFx& fx) { fx.pan = -7; }, 1'000, 0},
  };
  for (const Case& one : cases) {
    AudioFx fx;
    one.set(fx);
    std::vector<int16_t> block = {1'000, 3'000, 77};
    AudioEffects().apply(effect_settings(fx), block.data(), block.size());
    EXPECT_NEAR(block[0], one.left, 1) << one.what;
    EXPECT_NEAR(block[1], one.right, 1) << one.what;
    EXPECT_EQ(block[2], 77) << "half a frame";
  }
}

TEST(AudioEffects, equaliser_turns_its_band_only) {
  const struct {
    float AudioFx::*band;
    double inside, outside;
  } cases[] = {{&AudioFx::eq_low, 30, 5'000}, {&AudioFx::eq_mid, 1'000, 30}, {&AudioFx::eq_high, 16'000, 300}};
  for (const auto& one : cases) {
    AudioFx fx;
    fx.*one.band = -12;
    for (double hertz : {one.inside, one.outside}) {
      std::vector<int16_t> tone = sine(48'000, hertz, 0.5);
      AudioEffects().apply(effect_settings(fx), tone.data(), tone.size());
      const double db = 20 * std::log10(peak(tone, 48'000) / 16'383.0);
      EXPECT_NEAR(db, hertz == one.inside ? -12 : 0, 1) << hertz;
    }
  }
}

TEST(AudioEffects, gate_closes_after_speech_and_compressor_holds_the_level) {
  AudioFx gate;
  gate.gate = true;
  gate.gate_db = -40;
  AudioEffects effects;
  std::vector<int16_t> speech = sine(48'000, 500, 0.03), noise = sine(48'000, 500, 0.002);
  effects.apply(effect_settings(gate), speech.data(), speech.size());
  EXPECT_NEAR(peak(speech, 48'000), 983, 10);
  effects.apply(effect_settings(gate), noise.data(), noise.size());
  EXPECT_NEAR(peak({noise.begin(), noise.begin() + 9'600}), 65, 3);  // still open
  EXPECT_LT(peak(noise, 90'000), 3);

  AudioFx compressor;
  compressor.comp = true;
  compressor.comp_db = -20;
  AudioEffects compressing;
  std::vector<int16_t> loud = sine(48'000, 500, 1);
  compressing.apply(effect_settings(compressor), loud.data(), loud.size());
  EXPECT_NEAR(compressing.reduction_db(), 15, 1);
}

TEST(MasterOutput, delays_what_it_hands_on) {
  MasterOutput output;
  output.set({}, 100);
  std::vector<int16_t> first(9'600, 1), second(9'600, 2), third(4'800, 3);
  output.process(first);
  output.set({}, 100);  // applied anew: what waits is kept
  output.process(second);
  output.process(third);
  EXPECT_EQ(first, std::vector<int16_t>(9'600, 0));
  EXPECT_EQ(second, std::vector<int16_t>(9'600, 1));
  EXPECT_EQ(third, std::vector<int16_t>(4'800, 2));
}
