/*
 * Sends encoded pictures into the camera commands the way a page does and checks what comes out as
 * a live channel. The fixture registers the commands and keeps the last event told to the page as
 * text. A test first says which cameras are wanted, which gives them their channels, then sends
 * pictures as raw bodies with headers and reads them from a subscription.
 */
#include "replay/camera_pictures.h"

#include <gtest/gtest.h>

#include "state/app.h"
#include "state/events.h"
#include "support/encoded_clip.h"

namespace zuno {
namespace {

class CameraPictures : public testing::Test {
 protected:
  CameraPictures() {
    add_camera_picture_commands(app);
    set_event_sink([this](const std::string&, const std::string& event, std::string json) { told = event + " " + json; });
  }
  // The cameras end while the sink still stands; then the sink goes, since it writes into this
  // fixture.
  ~CameraPictures() override {
    want_camera_pictures({});
    set_event_sink({});
  }

  static std::vector<EncodedVideoPacket> pictures() {
    std::vector<EncodedVideoPacket> all;
    for (const PipelineMessage& message : encoded_clip(5, false)) {
      if (const auto* picture = std::get_if<EncodedVideoPacket>(&message)) all.push_back(*picture);
    }
    return all;
  }

  // Calls the body directly, because a picture travels as raw bytes with headers and not as JSON.
  Result<CommandAnswer> send(const Uuid& input, const EncodedVideoPacket& picture, std::string time) {
    CommandPayload payload{*picture.data, {{"x-id", input.text()}, {"x-ts", std::move(time)}, {"x-key", picture.key ? "1" : "0"}}};
    return app.commands.find("replay_cam_frame")->body(CommandArgs("replay_cam_frame", std::move(payload), "main"));
  }

  App app;
  const Uuid left = *new_uuid(), right = *new_uuid();
  const std::vector<EncodedVideoPacket> clip = pictures();
  std::string told;
};

TEST_F(CameraPictures, AWantedCameraIsALiveChannelUntilItIsWantedNoMore) {
  want_camera_pictures({left, right});
  EXPECT_TRUE(told.starts_with("replay-cams {\"ids\":[\"")) << told;
  EXPECT_NE(told.find(left.text()), std::string::npos);
  EXPECT_TRUE(told.ends_with("\"on\":true}")) << told;

  const LiveChannelPtr channel = camera_pictures(left);
  ASSERT_TRUE(channel);
  // Without a picture there is nothing to begin with, so nobody can subscribe yet.
  EXPECT_FALSE(channel->subscribe_live_channel(NewFormat::Follow));
  for (size_t i = 0; i < 3; ++i) ASSERT_TRUE(send(left, clip[i], std::to_string(i * 40'000)));
  auto reader = channel->subscribe_live_channel(NewFormat::Follow);
  ASSERT_TRUE(reader);
  EXPECT_EQ(reader->backlog.size(), 3u);

  want_camera_pictures({left});  // goes on without a gap
  EXPECT_EQ(camera_pictures(left), channel);
  EXPECT_FALSE(camera_pictures(right));
  ASSERT_TRUE(send(right, clip[0], "0"));  // on its way when it ended
  ASSERT_TRUE(send(left, clip[3], "120000"));
  EXPECT_TRUE(reader->pieces.try_receive());

  want_camera_pictures({});
  EXPECT_EQ(told, "replay-cams {\"ids\":[],\"on\":false}");
  // The fourth picture was taken out above, so this meets the end of the channel and does not
  // wait.
  EXPECT_EQ(reader->pieces.receive().state, ReceiveState::Closed);
}

TEST_F(CameraPictures, WhatIsNoPictureOfACameraIsRefused) {
  EXPECT_EQ(app.commands.run("replay_cam_frame", Json::Object{}).error().text, "raw body expected");
  // The text is no id, and the error names the header that is wrong.
  const CommandPayload nameless{Bytes{1, 2, 3}, {{"x-id", "the left one"}}};
  EXPECT_EQ(app.commands.find("replay_cam_frame")->body(CommandArgs("", nameless)).error().text, "x-id");
}

}  // namespace
}  // namespace zuno
