#include <gmock/gmock.h>
#include <stdlib.h>

#include "devices/ndi_library.h"
#include "devices/network_outputs.h"
#include "devices/omt_library.h"
#include "devices/standin.h"
#include "devices/start_send.h"
#include "support/own_display.h"
#include "support/test_window.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

class Sends : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(display_.ready());
    setenv("ZUNO_NDI_DLL", standin_ndi().c_str(), 1);
    setenv("ZUNO_OMT_DLL", standin_omt().c_str(), 1);
    load_ndi_runtime();
    load_omt_library();
    ASSERT_TRUE(wait_for_ndi(60s) && wait_for_omt(60s));
    // Whatever is asked for, the upper left 1280x720 of the display is captured; the order below
    // halves it to 640x360.
    engine_.set_capture_resolver([](const std::string&) { return CaptureTarget(Rect{0, 0, 1280, 720}); });
  }
  void TearDown() override { engine_.stop_all(); }

  Result<> start(const std::string& name, OpenFrameOutput open) {
    SendOrder order;
    order.pipeline = order.label = name;
    order.thread = "zuno-test-send";
    order.picture = {"pgm:0", 640, 360};
    order.fps = 25;
    return start_send(engine_, std::move(order), std::move(open));
  }
  PipelineStatus status(const std::string& name) {
    for (const NamedStatus& output : engine_.status().outputs) {
      if (output.id == name) return output.status;
    }
    // An unknown name gives an empty status, so a condition that waits for a value simply goes on
    // waiting.
    return {};
  }
  template <class Condition>
  bool eventually(Condition holds) {
    for (int i = 0; i < 2000; ++i) {
      if (holds()) return true;
      std::this_thread::sleep_for(10ms);
    }
    return false;
  }

  const StandIn standin_;
  OwnDisplay display_;
  // Declared last and so destroyed first, while the display that it captures still exists.
  CastEngine engine_;
};

TEST_F(Sends, NdiReceiversGetPicturesAndSoundAndAreCounted) {
  TestWindow window({0, 0, 1280, 720}, {.color = 0xffffff});
  ASSERT_TRUE(start("ndi", [](const FrameFormat& format) { return open_ndi_output("Stage", format); }));
  const NdiRecvApi& api = **ndi_recv_api();
  NdiFinder* finder = api.create_finder(nullptr);
  uint32_t count = 0;
  const NdiSource* sources = api.sources(finder, &count);
  ASSERT_EQ(count, 1u);
  EXPECT_THAT(sources->name, testing::EndsWith("(Stage)"));
  const NdiReceiverSettings settings{*sources, 1, 100, false, "test"};
  NdiReceiver* receiver = api.create(&settings);
  // Only after the receiver is created, as the source's name in the settings points to memory of
  // the finder.
  api.destroy_finder(finder);

  NdiPicture picture{};
  NdiSound sound{};
  // Remembered from call to call: the first pictures may be older than the window, and sound comes
  // in calls of its own.
  bool white = false;
  EXPECT_TRUE(eventually([&] {
    if (api.capture(receiver, &picture, &sound, nullptr, 200) == ndi_got_picture) white |= picture.data[1] > 230;
    return white && sound.samples > 0;
  }));
  EXPECT_EQ(picture.width, 640);
  EXPECT_EQ(picture.height, 360);
  // Multiplied out, so that 25 / 1 and 25000 / 1000 both count as 25.
  EXPECT_EQ(picture.rate_numerator, 25 * picture.rate_denominator);
  EXPECT_EQ(sound.rate, 48000);
  EXPECT_EQ(sound.channels, 2);
  EXPECT_TRUE(eventually([&] { return status("ndi").connections == 1; }));
  api.destroy(receiver);
  engine_.stop_pipelines({"ndi"});
  EXPECT_FALSE(engine_.status().running);
}

TEST_F(Sends, OmtTellsItsAddress) {
  ASSERT_TRUE(start("omt", [](const FrameFormat& format) { return open_omt_output("Stage", format); }));
  const OmtApi& api = **omt_api();
  int32_t count = 0;
  char** addresses = api.discover(&count);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(status("omt").name, "omt (" + std::string(addresses[0]) + ")");
  OmtReceiver* receiver = api.create_receiver(addresses[0], omt_picture + omt_sound, 1, 0);
  int32_t types = 0;
  EXPECT_TRUE(eventually([&] {
    // A call brings one frame or, after 200 ms, none. The kinds are gathered until both have been
    // seen.
    if (const OmtFrame* frame = api.receive(receiver, omt_picture + omt_sound, 200)) types |= frame->type;
    return types == omt_picture + omt_sound;
  }));
  api.destroy_receiver(receiver);
}

TEST_F(Sends, SoundBecomesOneChannelAfterTheOther) {
  auto output = open_omt_output("Sound", {640, 360, 25});
  ASSERT_TRUE(output);
  const OmtApi& api = **omt_api();
  int32_t count = 0;
  OmtReceiver* receiver = api.create_receiver(api.discover(&count)[0], omt_sound, 1, 0);
  const OmtFrame* frame = nullptr;
  EXPECT_TRUE(eventually([&] {
    // Sent again in each round, since sound sent before the receiver is connected may be lost.
    EXPECT_TRUE((*output)->send_sound({{16384, -32768, 8192, 0}, 0}));
    return (frame = api.receive(receiver, omt_sound, 10));
  }));
  ASSERT_TRUE(frame);
  EXPECT_EQ(frame->time, 1);  // 0 would mean that there is none
  EXPECT_EQ(frame->samples, 2);
  const auto* samples = static_cast<const float*>(frame->data);
  // Pairs come in and channels go out: 16384 and 8192 are the left side, divided by 32768 to 0.5
  // and 0.25, then -1 and 0 for the right.
  EXPECT_THAT(std::vector<float>(samples, samples + 4), testing::ElementsAre(0.5f, 0.25f, -1, 0));
  api.destroy_receiver(receiver);
}

// Loses its first connection.
class Moody : public FrameOutput {
 public:
  explicit Moody(int opened) : opened_(opened) {}
  // Only the output opened first fails, and it does so with its first picture; sound alone would
  // not show the loss.
  Result<> send_picture(const RawPicture&) override { return opened_ == 1 ? fail("cable pulled") : Result<>(); }
  Result<> send_sound(const RawSound&) override { return {}; }

 private:
  const int opened_;
};

TEST_F(Sends, ALostOutputIsOpenedAgainAndOneThatCannotBeOpenedLeavesNothing) {
  // Shared with the function that opens, because the send goes on until TearDown, when this
  // variable is gone.
  auto opened = std::make_shared<std::atomic<int>>(0);
  ASSERT_TRUE(start("moody", [opened](const FrameFormat&) { return std::make_unique<Moody>(++*opened); }));
  EXPECT_TRUE(eventually([&] { return status("moody").error == "cable pulled"; }));
  EXPECT_EQ(status("moody").state, PipelineState::Reconnecting);
  EXPECT_TRUE(eventually([&] { return status("moody").state == PipelineState::Live; }));
  EXPECT_EQ(*opened, 2);

  // The first opening decides the result of the start: its error comes back to the caller, and no
  // pipeline stays behind.
  const auto refused = start("none", [](const FrameFormat&) { return fail("no such card"); });
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().text, "no such card");
  EXPECT_FALSE(engine_.is_pipeline_running("none"));
}

// Keeps the time of the first that it gets.
class Punctual : public FrameOutput {
 public:
  explicit Punctual(std::shared_ptr<std::atomic<int64_t>> first) : first_(std::move(first)) {}
  Result<> send_picture(const RawPicture& picture) override { return keep(picture.time); }
  Result<> send_sound(const RawSound& sound) override { return keep(sound.time); }

 private:
  Result<> keep(int64_t time) {
    int64_t none = -1;
    // Replaces the value only while it is still -1, so later pictures and sound leave the first
    // time as it is.
    first_->compare_exchange_strong(none, time);
    return {};
  }
  const std::shared_ptr<std::atomic<int64_t>> first_;
};

TEST_F(Sends, WhatCameWhileAnOutputWasOpenedIsNotSent) {
  auto first = std::make_shared<std::atomic<int64_t>>(-1);
  ASSERT_TRUE(start("slow", [first](const FrameFormat&) {
    std::this_thread::sleep_for(1500ms);
    return std::make_unique<Punctual>(first);
  }));
  EXPECT_TRUE(eventually([&] { return *first >= 0; }));
  // One second in steps of 100 ns. Opening takes 1.5 seconds, so a smaller time would belong to
  // something captured during the wait.
  EXPECT_GT(*first, 10'000'000);
}

TEST_F(Sends, AHangingLibraryKeepsNobodyWaiting) {
  standin_.make_fault("hang-send");
  const auto begin = std::chrono::steady_clock::now();
  ASSERT_TRUE(start("ndi", [](const FrameFormat& format) { return open_ndi_output("Stage", format); }));
  std::this_thread::sleep_for(500ms);  // it hangs with the first picture
  // Has to return although the library is still inside a call; the limit below covers the start,
  // the half second and this stop.
  engine_.stop_pipelines({"ndi"});
  EXPECT_FALSE(engine_.status().running);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 15s);
}

}  // namespace
}  // namespace zuno
