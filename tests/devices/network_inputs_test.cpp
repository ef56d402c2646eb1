/*
 * Runs sender and receiver in one process: a Studio sends through an NDI or OMT output, a live
 * input receives it into a channel, and the tests read the channel's status text and its pieces.
 * The NetworkInputs tests run once for each of the two libraries. The others replace the
 * connection, capture monitors of a display of their own, or try addresses that must be refused.
 */
#include "devices/network_inputs.h"

#include <gmock/gmock.h>
#include <stdlib.h>

#include "base/thread.h"
#include "devices/ndi_library.h"
#include "devices/network_outputs.h"
#include "devices/network_sources.h"
#include "devices/omt_library.h"
#include "devices/receive_frames.h"
#include "devices/standin.h"
#include "live/desktop_capture.h"
#include "network/live_input.h"
#include "network/mp4_demuxer.h"
#include "state/app.h"
#include "support/own_display.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;

// Asks every 10 ms, for at least 30 seconds before it gives up, and returns as soon as the
// condition holds.
template <class Condition>
bool eventually(Condition holds) {
  for (int i = 0; i < 3000; ++i) {
    if (holds()) return true;
    std::this_thread::sleep_for(10ms);
  }
  return false;
}

// Sends grey pictures and, when asked to, sound, as long as it lives.
class Studio {
 public:
  using Open = Result<std::unique_ptr<FrameOutput>> (*)(const std::string&, const FrameFormat&);
  Studio(Open open, uint32_t width, uint32_t height, bool sounds = true) : sounds(sounds) {
    const FrameFormat format{width, height, 25};
    // The output is opened here, before the thread starts, so the source exists once the
    // constructor is done. The thread's function owns it.
    thread_ = std::thread([this, output = *open("Stage", format), format] { run(*output, format); });
  }
  ~Studio() {
    stop_ = true;
    // The thread uses members of this object and must end before they go.
    thread_.join();
  }
  std::atomic<bool> sounds;

 private:
  void run(FrameOutput& output, const FrameFormat& format) {
    const auto picture = std::make_shared<const std::vector<uint8_t>>(size_t(format.width) * format.height * 3 / 2, 128);
    // Times are counted, not measured, and begin again at 400'000 in each Studio. A sender that
    // comes back therefore has earlier stamps than before, which the receiver has to cope with.
    for (int64_t time = 400'000; !stop_; time += 400'000) {
      (void)output.send_picture({picture, time});
      if (sounds) (void)output.send_sound({std::vector<int16_t>(1920 * 2, 1000), time});
      std::this_thread::sleep_for(40ms);
    }
  }
  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

// Ties the name, which is also the scheme of the address, to the functions that open an output and
// list sources.
struct Maker {
  std::string name;
  Studio::Open open;
  Result<std::vector<std::string>> (*list)(std::chrono::milliseconds);
};
// GoogleTest finds this by the type's namespace and prints the name instead of the bytes.
void PrintTo(const Maker& maker, std::ostream* out) { *out << maker.name; }

class NetworkInputs : public testing::TestWithParam<Maker> {
 protected:
  void SetUp() override {
    setenv("ZUNO_NDI_DLL", standin_ndi().c_str(), 1);
    setenv("ZUNO_OMT_DLL", standin_omt().c_str(), 1);
    load_ndi_runtime();
    load_omt_library();
    ASSERT_TRUE(wait_for_ndi(60s) && wait_for_omt(60s));
    add_network_source_schemes();
  }
  Result<LiveInput> open_stage() {
    const auto found = TRY(GetParam().list(300ms));
    // Needs a living Studio and no second source. ASSERT cannot be used here, since it returns
    // without a value.
    EXPECT_THAT(found, testing::ElementsAre(EndsWith("(Stage)")));
    return open_live_input(channel_, GetParam().name + "://" + found.at(0));
  }
  bool tells(std::string_view text) {
    // Only the end is compared, as the text before it contains the name of the computer.
    return eventually([&] { return channel_->get_live_status().text.ends_with(text); });
  }

  const StandIn standin_;
  const LiveChannelPtr channel_ = get_live_channel("stage");
};

// The sender ends, comes back, comes back in another size, loses its sound and gets it again.
TEST_P(NetworkInputs, FollowTheirSource) {
  auto studio = std::make_unique<Studio>(GetParam().open, 640, 360);
  const auto input = open_stage();
  ASSERT_TRUE(input) << input.error().full();
  EXPECT_TRUE(tells("(Stage) 640x360 25 fps")) << channel_->get_live_status().text;
  EXPECT_TRUE(eventually([&] { return channel_->get_live_status().active; }));
  // This reader stays subscribed while the source goes and changes its size.
  const auto reader = channel_->subscribe_live_channel(NewFormat::Follow);
  ASSERT_TRUE(reader);
  EXPECT_THAT(reader->codecs, HasSubstr("mp4a"));

  studio = nullptr;
  EXPECT_TRUE(tells("(Stage)'")) << channel_->get_live_status().text;  // waiting for it
  studio = std::make_unique<Studio>(GetParam().open, 640, 360);
  EXPECT_TRUE(tells("640x360 25 fps"));
  // The old sender has to be gone first: assigning the new one directly would open it while the
  // old one still held the same name.
  studio = nullptr;
  studio = std::make_unique<Studio>(GetParam().open, 320, 180);
  EXPECT_TRUE(tells("320x180 25 fps"));
  studio->sounds = false;
  EXPECT_TRUE(tells("320x180 25 fps, no sound"));
  studio->sounds = true;
  EXPECT_TRUE(tells("320x180 25 fps"));
}

TEST_P(NetworkInputs, ALibraryThatHangsHoldsNobodyUp) {
  Studio studio(GetParam().open, 320, 180);
  auto input = open_stage();
  ASSERT_TRUE(input);
  EXPECT_TRUE(tells("320x180 25 fps"));
  // Set only once pictures have arrived, so that the hang meets a running connection and not its
  // opening.
  standin_.make_fault("hang-receive");
  EXPECT_TRUE(eventually([&] { return !channel_->get_live_status().active; }));
  const auto begin = std::chrono::steady_clock::now();
  // Putting an error in its place destroys the live input, which must come back although the
  // library does not.
  input = fail("");
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 10s);
}

INSTANTIATE_TEST_SUITE_P(Makers, NetworkInputs,
                         testing::Values(Maker{"ndi", open_ndi_output, list_ndi_sources},
                                         Maker{"omt", open_omt_output, list_omt_sources}),
                         [](const auto& info) { return info.param.name; });

// Brings 40 pictures, and is lost.
class ShortConnection : public FrameInput {
 public:
  Result<> receive(FrameTaker& taker) override {
    // Calls 1 to 40 bring a picture, about 1.6 seconds in all, and the next one fails.
    if (left_-- == 0) return fail("cable pulled");
    std::this_thread::sleep_for(40ms);
    taker.take_picture({four_letters("UYVY"), 320, 180, 640, pixels_.data(), {}, 25, 1, {}});
    return {};
  }

 private:
  int left_ = 40;
  const std::vector<uint8_t> pixels_ = std::vector<uint8_t>(640 * 180, 128);
};

TEST(ReceivedFrames, GoOnInThePlayersTimeAfterALostConnection) {
  const LiveChannelPtr channel = get_live_channel("lost");
  LiveInput input;
  ASSERT_TRUE(input.run("zuno-test-in", [&, stop = input.stop_flag()] {
    // Each connection comes from this function, so after a loss a fresh one with 40 pictures
    // follows.
    receive_frames("NDI", "Stage", [] { return std::make_unique<ShortConnection>(); }, stop, channel);
  }));
  ASSERT_TRUE(channel->wait_for_format(30s));
  const auto reader = channel->subscribe_live_channel(NewFormat::Follow);
  ASSERT_TRUE(reader);
  Mp4Demuxer demuxer;
  std::vector<FeedPacket> packets;
  // The demuxer needs the init segment before any piece, then the backlog, then what arrives live.
  demuxer.demux(*reader->init, packets);
  for (const LivePiece& piece : reader->backlog) demuxer.demux(*piece.data, packets);
  // 60 is more than one connection brings, so the packets span a loss. Their decode times must not
  // step back there.
  while (packets.size() < 60) {
    auto piece = reader->pieces.receive_for(30s);
    ASSERT_TRUE(piece);
    demuxer.demux(*piece->data, packets);
  }
  EXPECT_TRUE(std::ranges::is_sorted(packets, {}, [](const FeedPacket& each) { return std::get<VideoFrame>(each).decode_time; }));
}

TEST(DesktopInputs, ACapturedMonitorIsNeverReplacedByTheNext) {
  static OwnDisplay& display = *new OwnDisplay("1600x900x24");  // threads keep their connection to it
  ASSERT_TRUE(display.ready());
  const auto xrandr = [](const std::string& change) { ASSERT_EQ(std::system(("xrandr " + change).c_str()), 0); };
  // Three monitors on one screen: two of 640x360 side by side, and one of 320x180 below the first.
  // AIR is the second.
  xrandr("--setmonitor MAIN 640/160x360/90+0+0 screen");
  xrandr("--setmonitor AIR 640/160x360/90+640+0 none");
  xrandr("--setmonitor NOTES 320/80x180/45+0+360 none");
  const LiveChannelPtr channel = get_live_channel("monitor");
  // The App is never deleted, so it outlives the input and its threads.
  const auto input = open_desktop_input(*new App, channel, "desk://monitor/2");
  ASSERT_TRUE(input);
  const auto tells = [&](std::string_view text) { return eventually([&] { return channel->get_live_status().text == text; }); };
  EXPECT_TRUE(tells("Capture: screen 2 640x360")) << channel->get_live_status().text;
  // NOTES moves up to second place in the list now. The capture must say that its monitor is gone,
  // and not show NOTES.
  xrandr("--delmonitor AIR");
  EXPECT_TRUE(tells("Capture: screen 2 is not connected")) << channel->get_live_status().text;
  xrandr("--setmonitor AIR 640/160x360/90+640+0 none");
  EXPECT_TRUE(tells("Capture: screen 2 640x360")) << channel->get_live_status().text;
}

TEST(NetworkInputAddresses, NeedTheirLibraryAndTheirScheme) {
  setenv("ZUNO_NDI_DLL", "/missing/libndi.so.6", 1);
  load_ndi_runtime();
  ASSERT_TRUE(wait_for_ndi(60s));
  add_network_source_schemes();
  const LiveChannelPtr channel = get_live_channel("missing");
  EXPECT_EQ(open_live_input(channel, "ndi://A (B)").error().text, "ZUNO_NDI_DLL: /missing/libndi.so.6 not found");
  // The scheme is compared with its case. This error is about the address, although the library is
  // missing too.
  EXPECT_THAT(open_live_input(channel, "Ndi://A (B)").error().text, HasSubstr("must start with"));
}

}  // namespace
}  // namespace zuno
