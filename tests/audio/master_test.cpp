// What happens to the sound between the inputs and the encoder.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

#include "audio/audio_output.h"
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

const AudioInput::Clock::time_point start{std::chrono::seconds(1'000)};

// The inputs, each hearing the same value in a second that begins at `start`, and a reader that goes on in blocks of
// 10 ms from its middle.
class Mix {
 public:
  AudioInputPtr add(InputMix settings, int16_t value, int blocks = 100) {
    auto input = std::make_shared<AudioInput>();
    input->set(std::move(settings), {});
    hear(input, value, blocks);
    inputs_->lock()->push_back(input);
    return input;
  }
  void hear(const AudioInputPtr& input, int16_t value, int blocks) {
    for (int i = 0; i < blocks; ++i) {
      std::vector<int16_t> piece = both_sides(480, value);
      input->add(piece, {SoundTimeline::frame_at(start) + 480 * pieces_[input]++, 480, true});
    }
  }
  // The last sample of the next block, whose own sound is 1000.
  int16_t next(const DuckSettings& ducking = {}, const MasterMix::AlreadyIn& already_in = {},
               std::vector<int16_t>* microphones = nullptr) {
    block = both_sides(480, 1'000);
    master_.mix(block, SoundTimeline::frame_at(start) + 480 * blocks_++, ducking, already_in, microphones);
    return block.back();
  }
  AudioInputs& inputs() { return *inputs_; }

  std::vector<int16_t> block;

 private:
  std::shared_ptr<AudioInputs> inputs_ = std::make_shared<AudioInputs>();
  MasterMix master_{inputs_};
  std::map<AudioInputPtr, int> pieces_;
  int blocks_ = 50;
};

}  // namespace

TEST(MasterMix, adds_what_is_routed_to_it) {
  struct Case {
    const char* what;
    InputMix input;
    int16_t expected;
  };
  const Case cases[] = {
      {"an input with its volume and the Master's", {.volume = 0.5, .master = 0.5}, 1'125},
      {"a muted input", {.muted = true}, 1'000},
      {"an input for other outputs", {.to_master = false}, 1'000},
      {"one that is in the captured sound already", {.monitor = true}, 1'000},
      {"an input whose delay has not passed", {.delay_ms = 2'000}, 1'000},
      {"an input whose delay has passed", {.delay_ms = 400}, 1'500},
  };
  for (const Case& one : cases) {
    Mix mix;
    mix.add(one.input, 500);
    EXPECT_EQ(mix.next({}, [](const InputMix& input) { return input.monitor; }), one.expected) << one.what;
  }
}

TEST(MasterMix, keeps_the_microphones_apart_and_clips_once) {
  Mix mix;
  std::vector<int16_t> microphones(7);
  EXPECT_EQ(mix.next({}, {}, &microphones), 1'000);
  EXPECT_EQ(microphones, both_sides(480, 0));
  mix.add({}, 30'000);
  mix.add({}, -20'000);
  EXPECT_EQ(mix.next({}, {}, &microphones), 11'000);
  EXPECT_EQ(microphones, both_sides(480, 10'000));
  mix.add({}, 32'000);
  EXPECT_EQ(mix.next(), 32'767);
}

// A step of the level would click.
TEST(MasterMix, fades_to_a_changed_volume) {
  Mix mix;
  const AudioInputPtr input = mix.add({}, 10'000);
  EXPECT_EQ(mix.next(), 11'000);
  for (const bool muted : {true, false}) {
    input->set({.muted = muted}, {});
    EXPECT_EQ(mix.next(), muted ? 1'000 : 11'000);
    for (size_t i = 2; i < mix.block.size(); ++i) ASSERT_LE(std::abs(mix.block[i] - mix.block[i - 2]), 30);
  }
}

// Every twentieth piece comes 40 ms late.
TEST(MasterMix, a_busy_machine_makes_a_voice_late_but_cuts_no_holes) {
  using std::chrono::milliseconds;
  const auto voice = std::make_shared<AudioInput>();
  const auto inputs = std::make_shared<AudioInputs>(std::vector{voice});
  MasterMix master(inputs);
  int holes = 0;  // once it is known how late they come
  for (int n = 1, came = 1; n <= 1'000; ++n) {
    const auto now = start + milliseconds(10 * n + 5);
    for (; came <= n && (came % 20 != 0 || n >= came + 4); ++came) {
      std::vector<int16_t> piece = both_sides(480, 500);
      voice->add(piece, {SoundTimeline::frame_at(start) + 480 * (came - 1), 480, true}, now);
    }
    std::vector<int16_t> block = both_sides(480, 1'000);
    master.mix(block, SoundTimeline::frame_at(now - milliseconds(50)), {}, {}, nullptr);
    holes += n > 100 && std::ranges::count(block, 1'000) > 0;
  }
  EXPECT_EQ(holes, 0);
}

TEST(MasterMix, lowers_the_rest_while_someone_speaks) {
  const DuckSettings ducking{
      .enabled = true, .triggers = {"mic"}, .amount_db = -20, .threshold_db = -35, .release_ms = 300};
  Mix mix;
  // The Master fader must not decide who speaks loud enough.
  const AudioInputPtr microphone = mix.add({.id = "mic", .master = 0.1f}, 0, 50),
                      music = mix.add({.id = "music"}, 2'000, 50);
  auto go_on = [&](int blocks, int16_t voice) {
    int16_t now = 0;
    for (int i = 0; i < blocks; ++i) {
      mix.hear(microphone, voice, 1);
      mix.hear(music, 2'000, 1);
      now = mix.next(ducking);
    }
    return now;
  };
  EXPECT_EQ(go_on(1, 100), 3'010);                     // breath
  EXPECT_NEAR(go_on(30, 3'000), 300 + 3'000 / 10, 10);  // the voice itself stays
  EXPECT_NEAR(go_on(25, 0), 3'000 / 10, 10);           // a pause between words
  EXPECT_GT(go_on(40, 0), 2'800);
}

TEST(InputMix, is_heard_at_each_output_as_chosen) {
  const InputMix open{.volume = 0.5, .master = 0.5, .monitor = true, .solo = true, .buses = {false, false, true}};
  InputMix muted = open;
  muted.muted = true;
  EXPECT_EQ(output_gain(open, MixOutput::Monitor, 0), 0.25);
  EXPECT_EQ(output_gain(open, MixOutput::Bus, 2), 0.25);
  EXPECT_EQ(output_gain(open, MixOutput::Bus, 3), 0);
  EXPECT_EQ(output_gain(open, MixOutput::Bus, master_bus), 0.25);
  EXPECT_EQ(output_gain(muted, MixOutput::Bus, 2), 0);
  EXPECT_EQ(output_gain(muted, MixOutput::Headphones, 0), 1);  // before the fader
}

TEST(AudioInput, shows_every_peak_to_every_reader) {
  AudioInput input;
  input.set({.volume = 0.5}, {});
  std::vector<int16_t> loud = {-32'768, 0}, soft = {3'276, 0};
  input.add(loud, {0, 1, true});
  input.add(soft, {1, 1, true});
  using std::chrono::milliseconds;
  EXPECT_FLOAT_EQ(input.read_peak(start), 0.5);
  input.add(soft, {2, 1, true});
  EXPECT_FLOAT_EQ(input.read_peak(start + milliseconds(30)), 0.5);
  EXPECT_NEAR(input.read_peak(start + milliseconds(90)), 0.05, 0.001);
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

TEST(AudioEffects, equaliser_band_that_comes_back_begins_in_silence) {
  AudioFx fx;
  fx.eq_mid = 12;
  AudioEffects effects;
  std::vector<int16_t> voice = sine(48'000, 700, 0.3), silence(9'600);
  effects.apply(effect_settings(fx), voice.data(), voice.size());
  effects.apply({}, silence.data(), silence.size());
  effects.apply(effect_settings(fx), silence.data(), silence.size());
  EXPECT_EQ(silence, std::vector<int16_t>(9'600));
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

TEST(MasterFader, is_taken_back_but_never_with_a_bang) {
  using namespace std::chrono_literals;
  MasterFader fader;
  std::vector<int16_t> plain;
  const auto undone = [&](float level, int16_t heard, std::chrono::milliseconds after) {
    fader.undo(level, both_sides(480, heard), plain, start + after);
    return plain.back();
  };
  EXPECT_EQ(undone(0.4f, 4'000, 0ms), 10'000);
  EXPECT_EQ(undone(1, 4'000, 10ms), 4'000) << "the fader was raised, and the sound has not heard of it yet";
  EXPECT_EQ(undone(0.1f, 10'000, 20ms), 10'000) << "likewise";
  EXPECT_EQ(undone(0.1f, 1'000, 1'000ms), 10'000);
  EXPECT_EQ(undone(0, 0, 2'000ms), 0);
}

TEST(MasterOutput, delays_what_it_hands_on) {
  MasterOutput output;
  std::vector<int16_t> first(9'600, 1), second(9'600, 2), third(4'800, 3);
  for (auto* block : {&first, &second, &third}) output.process(*block, {.delay_ms = 100});
  EXPECT_EQ(first, std::vector<int16_t>(9'600, 0));
  EXPECT_EQ(second, std::vector<int16_t>(9'600, 1));
  EXPECT_EQ(third, std::vector<int16_t>(4'800, 2));
}
