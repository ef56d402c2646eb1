// What the mixer's page commands keep.
#include "audio/mixer_commands.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <thread>

#include "audio/audio_mixer.h"
#include "engine/requests.h"
#include "engine/services.h"
#include "temporary_folder.h"

using namespace zuno;
using namespace std::chrono_literals;

namespace {

class MixerCommands : public testing::Test {
 protected:
  MixerCommands() {
    setenv("ZUNO_DATA_DIR", folder_.path().c_str(), 1);
    app_.audio = std::make_shared<AudioMixer>(app_.shared);
    add_mixer_commands(app_);
  }
  // The new state, or the error's text.
  Json run(std::string_view name, std::string_view arguments) {
    const auto answer = app_.commands.run(name, *parse_json(arguments));
    return answer ? std::get<Json>(*answer) : Json(answer.error().text);
  }
  std::string set_input(std::string_view change) {
    const std::string id = app_.shared->settings.lock()->audio_inputs.at(0).id;
    return run("audio_input_set", fmt::format(R"({{"id":"{}",{}}})", id, change))["inputs"].as_array()->at(0).dump();
  }
  AppSettings settings() { return app_.shared->settings.copy(); }

  TemporaryFolder folder_;
  App& app_ = *new App;  // saving goes on in the background
};

}  // namespace

TEST_F(MixerCommands, keep_every_value_within_its_range) {
  run("mixer_set", R"({"target":"master","volume":120,"mute":null})");
  run("mixer_set", R"({"target":"ppt","volume":null,"mute":true})");
  EXPECT_EQ(settings().audio_master, 100);
  EXPECT_TRUE(settings().audio_ppt_mute);
  EXPECT_FALSE(settings().audio_master_mute);
  EXPECT_EQ(run("mixer_set", R"({"target":"Master","volume":1,"mute":null})").text_or(""), "unknown mixer target");

  run("mixer_duck", R"({"duck":{"enabled":true,"amountDb":-80,"thresholdDb":5,"releaseMs":20}})");
  EXPECT_EQ(settings().audio_duck, (DuckSettings{.enabled = true, .amount_db = -60, .threshold_db = 0, .release_ms = 50}));

  run("mixer_buses", R"({"busA":" hall|1 ","busB":"","masterPhones":"","masterDelayMs":3000,"more":["c "," ","","","g","x","y"]})");
  EXPECT_EQ(settings().audio_bus_a, "hall|1");
  EXPECT_EQ(settings().audio_master_delay_ms, 2'000u);
  EXPECT_EQ(settings().audio_bus_more, (std::vector<std::string>{"c", "", "", "", "g"}));
}

TEST_F(MixerCommands, change_an_input_as_asked) {
  EXPECT_EQ(run("audio_input_add", R"({"deviceId":"  ","name":"x"})").text_or(""), "Choose an audio device");
  EXPECT_TRUE(settings().audio_inputs.empty());
  run("audio_input_add", R"({"deviceId":" mic","name":" Host "})");
  EXPECT_EQ(settings().audio_inputs.at(0).device_id, " mic");
  EXPECT_EQ(settings().audio_inputs.at(0).name, "Host");

  const std::pair<const char*, const char*> cases[] = {
      {R"("volume":200)", R"("volume":100)"},        {R"("delayMs":4000)", R"("delayMs":2000)"},
      {R"("deviceId":" ")", R"("deviceId":" mic")"}, {R"("bus":" c ")", R"("busesMore":"C")"},
      {R"("bus":"E")", R"("busesMore":"CE")"},       {R"("bus":"C")", R"("busesMore":"E")"},
      {R"("bus":"B")", R"("busesMore":"E")"},        {R"("solo":true)", R"("solo":true)"},
  };
  for (const auto& [change, expected] : cases) EXPECT_NE(set_input(change).find(expected), std::string::npos) << change;
  EXPECT_EQ(run("audio_input_set", R"({"id":"none","volume":1})").text_or(""), "no such input");
  run("audio_input_remove", fmt::format(R"({{"id":"{}"}})", settings().audio_inputs.at(0).id));
  EXPECT_TRUE(settings().audio_inputs.empty());
}

TEST_F(MixerCommands, give_keys_lights_and_triggers_an_input_s_new_name) {
  run("audio_input_add", R"({"deviceId":"a","name":"Mic 1"})");
  run("audio_input_add", R"({"deviceId":"a","name":"mic 1"})");
  EXPECT_EQ(settings().audio_inputs.at(1).name, "mic 1 (2)") << "each can be chosen";
  auto cue = std::make_shared<Cue>();
  cue->triggers = {{"in", "AudioOn", "MIC 1", "", 0}, {"in", "SetText", "Mic 1", "", 0}};
  {
    auto show = app_.shared->show.lock();
    show->cues = {cue};
    show->shortcuts = {{"F1", " setvolume", " mic 1 ", "50"}, {"F2", "AudioOff", "Master", ""}};
    show->activators = {{"F1", "AudioMuted", "Mic 1", ""}, {"F2", "Input", "Mic 1", ""}};
  }
  set_input(R"("name":" Anna ")");
  const auto show = app_.shared->show.lock();
  EXPECT_EQ(show->cues[0]->triggers, (std::vector<Trigger>{{"in", "AudioOn", "Anna", "", 0}, {"in", "SetText", "Mic 1", "", 0}}));
  EXPECT_EQ(show->shortcuts, (std::vector<Shortcut>{{"F1", " setvolume", "Anna", "50"}, {"F2", "AudioOff", "Master", ""}}));
  EXPECT_EQ(show->activators, (std::vector<Activator>{{"F1", "AudioMuted", "Anna", ""}, {"F2", "Input", "Mic 1", ""}}));
}

TEST_F(MixerCommands, a_microphone_follows_what_the_audience_sees_on_any_screen) {
  EngineServices services;
  add_audio_services(app_, services);
  EngineSnapshot state;
  state.channels.emplace_back();
  for (auto bus : {&ChannelSnapshot::program, &ChannelSnapshot::aux}) {
    const auto before = std::make_shared<EngineSnapshot>(state);
    const auto camera = std::make_shared<Cue>();
    camera->id = Uuid{{static_cast<uint8_t>(state.channels[0].program ? 2 : 1)}};
    state.channels[0].*bus = BusState{camera, {}, {}};
    app_.seen_by_audience = [camera](auto) { return std::set{camera->id}; };
    services.published.at(0)(before, std::make_shared<EngineSnapshot>(state));
    const std::vector followed{camera->id};
    for (int i = 0; i < 1'000 && app_.audio->on_program() != followed; ++i) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(app_.audio->on_program(), followed);
  }
}
