/*
 * Checks what inviting a guest does to the show and the settings, and that the relay's password
 * stays out of the address made for a call. The first tests run against a real App whose data lies
 * in a temporary folder: a command changes the shared state, and the test then reads the cues and
 * a copy of the settings. Steps within a test build on each other, so their order matters. The
 * last test needs no App and passes sound straight through a call's feed.
 */
#include "calls/call_commands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "audio/audio_mixer.h"
#include "base/text.h"
#include "calls/call_feed.h"
#include "calls/calls.h"
#include "platform/secrets.h"
#include "state/app.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

constexpr std::string_view room = "testroomAAAA", key = "testkeyAAAAAA";

class CallCommands : public testing::Test {
 protected:
  void SetUp() override {
    // Both variables are set before the App is made, so that it finds the temporary folder and not
    // the user's own.
    setenv("ZUNO_DATA_DIR", folder_.path().c_str(), 1);
    setenv("XDG_CONFIG_HOME", folder_.path().c_str(), 1);
    app_ = new App;  // for life, as in the program: threads may still use it
    app_->audio = std::make_shared<AudioMixer>(app_->shared);
    set_up_calls(*app_);
    // The two slashes at the end must not show up in the invitation's address, which is compared
    // below.
    set_call_server("https://calls.example//");
  }
  AppSettings settings() { return app_->shared->settings.copy(); }

  TemporaryFolder folder_;
  App* app_ = nullptr;
};

TEST_F(CallCommands, invite_a_guest_who_is_heard_with_the_picture) {
  // Each pair has one fault: a room with 11 characters instead of 12, a dot in the room, a dot in
  // the key. The answer is the same for all three.
  for (const auto& [bad_room, bad_key] : {std::pair("testroomAAA", "testkeyAAAAAA"), {"testroom.AAA", "testkeyAAAAAA"},
                                          {"testroomAAAA", "testkey.AAAAA"}}) {
    const auto refused = create_call(*app_, bad_room, bad_key, "", 0);
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().full(), "bad room");
  }
  EXPECT_TRUE(app_->shared->cues().empty());

  // A name of blanks becomes "Guest", and the last argument comes back at the end of the cue's
  // source.
  EXPECT_EQ(create_call(*app_, room, key, "  ", 1), "https://calls.example/call/testroomAAAA");
  // Cut after 40 characters, not bytes: the Vietnamese letters take several bytes each and none
  // may be split.
  const std::string long_name = "Người khách có một cái tên dài hơn bốn mươi chữ cái";
  ASSERT_TRUE(create_call(*app_, room, key, long_name, 0));
  const auto cues = app_->shared->cues();
  ASSERT_EQ(cues.size(), 2u);
  EXPECT_EQ(cues[0]->source, "call:testroomAAAA:testkeyAAAAAA:1");
  EXPECT_EQ(cues[0]->display_name, "Guest");
  EXPECT_EQ(cues[1]->display_name, "Người khách có một cái tên dài hơn bốn m");
  ASSERT_EQ(settings().audio_inputs.size(), 1u) << "one voice for each room";
  EXPECT_EQ(settings().audio_inputs[0].name, "Guest (audio)");
  EXPECT_EQ(settings().audio_inputs[0].follow, cues[0]->id);
  EXPECT_TRUE(settings().audio_inputs[0].monitor) << "also by the audience in the hall";

  // Differs from the first voice's name in the capital letter alone and gets a number all the
  // same, so names are compared without regard to case.
  ASSERT_TRUE(create_call(*app_, "testroomBBBB", key, "guest", 0));
  EXPECT_EQ(settings().audio_inputs[1].name, "guest (audio) (2)") << "a key mutes this one, not the first";
  const auto second = app_->shared->cues().back();
  Cue renamed = *second;
  renamed.display_name = "Guest";
  rename_call_voice(*app_, *second, renamed);
  EXPECT_EQ(settings().audio_inputs[1].name, "Guest (audio) (2)");

  // The command gets the cue before and after the change and renames the voice; the cue in the
  // show stays as it is. That is why the next step has to build its own "before".
  renamed = *cues[0];
  renamed.display_name = "Mai";
  rename_call_voice(*app_, *cues[0], renamed);
  EXPECT_EQ(settings().audio_inputs[0].name, "Mai (audio)");
  // The voice was named in English, yet it must be recognised and renamed while the program speaks
  // Vietnamese.
  set_ui_language(Language::Vietnamese);
  renamed.display_name = "An";
  Cue before = renamed;
  before.display_name = "Mai";
  rename_call_voice(*app_, before, renamed);
  // The language holds for the whole process, so it is set back for what follows.
  set_ui_language(Language::English);
  EXPECT_EQ(settings().audio_inputs[0].name, "An (tiếng)");
  app_->shared->settings.lock()->audio_inputs[0].name = "Host";
  rename_call_voice(*app_, renamed, *cues[0]);
  EXPECT_EQ(settings().audio_inputs[0].name, "Host") << "a name that the operator gave stays";
}

TEST_F(CallCommands, keep_the_relay_s_password_to_themselves) {
  // Only the capital letters are wrong here: an address without port, user and password is
  // accepted further down.
  EXPECT_FALSE(set_call_relay(*app_, "TURN:relay.example", "", ""));
  // Blanks around the address and the user are dropped; the password is stored sealed, so the
  // settings hold something other than its text.
  ASSERT_TRUE(set_call_relay(*app_, " turn:relay.example:3478 ", " anna ", "a secret"));
  EXPECT_EQ(unseal_secret(settings().call_turn_pass), "a secret");
  EXPECT_NE(settings().call_turn_pass, "a secret");
  const auto address = build_call_config(*app_, "call:testroomAAAA:testkeyAAAAAA", "A. B");
  ASSERT_TRUE(address);
  EXPECT_THAT(*address, testing::AllOf(testing::HasSubstr("turn%3Arelay.example%3A3478"), testing::HasSubstr("anna"),
                                       testing::Not(testing::HasSubstr("secret")), testing::EndsWith("&name=A%2E%20B")));
  // An empty password leaves the stored one in place; an empty address, below, removes it.
  ASSERT_TRUE(set_call_relay(*app_, "turns:relay.example", "", ""));
  EXPECT_FALSE(settings().call_turn_pass.empty());
  ASSERT_TRUE(set_call_relay(*app_, " ", "", ""));
  EXPECT_TRUE(settings().call_turn_pass.empty());
  EXPECT_FALSE(build_call_config(*app_, "https://page.example", ""));
}

TEST(CallFeed, tells_whether_the_guest_is_heard) {
  EXPECT_FALSE(get_call_status("feedroomAAAA")) << "asking makes none";
  size_t heard = 0;
  // Asking for the feed creates it, unlike asking for its status. The returned use turns true once
  // sound has come through; the callback refers to heard, which therefore has to outlive it.
  const SoundDeviceUse voice = get_call_feed("feedroomAAAA")->hear_guest([&](const int16_t*, size_t frames) { heard += frames; });
  EXPECT_FALSE(*voice);
  // 960 samples are 480 frames of two channels; the callback counts frames.
  const std::vector<int16_t> samples(960);
  find_call_feed("feedroomAAAA")->add_guest_sound(samples.data(), 480);
  EXPECT_EQ(heard, 480u);
  EXPECT_TRUE(*voice);
  EXPECT_TRUE(get_call_status("feedroomAAAA")->active);
}

}  // namespace
}  // namespace zuno
