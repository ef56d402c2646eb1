/*
 * Feeds an encoded film into a running replay buffer, marks events in it and looks at the clips
 * that come out. The buffer's thread reads the packets that record sends through a channel; a mark
 * cuts a clip from what the buffer holds and adds an event to the global replay state. The fixture
 * gives each of its tests a data folder of its own and empties the state at the end.
 */
#include "replay/replay_events.h"

#include <gmock/gmock.h>
#include <stdlib.h>

#include <thread>

#include "cast/cast_engine.h"
#include "replay/replay_commands.h"
#include "replay/replay_ring.h"
#include "state/app.h"
#include "support/encoded_clip.h"
#include "support/media_probe.h"

namespace zuno {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
// Times are counted in steps of 100 nanoseconds.
constexpr int64_t second = 10'000'000;

// The brightness of a film's first picture, and how many pictures it has.
std::pair<int, size_t> first_picture(const fs::path& film) {
  // A raw yuv420p picture has 320 * 180 brightness bytes first and half as many for colour, 86,400
  // in all. Byte 5000 is thus a brightness, in row 15. Output without one whole picture gives -1.
  const std::string raw = run_and_read("ffmpeg -v error -i '" + film.string() + "' -f rawvideo -pix_fmt yuv420p - 2>&1");
  constexpr size_t size = 320 * 180 * 3 / 2;
  return {raw.size() < size ? -1 : static_cast<uint8_t>(raw[5000]), raw.size() / size};
}

// A running buffer with a film in it: 30 pictures a second, each 5 brighter than the one before, with a key picture every
// second.
class ReplayEvents : public testing::Test {
 protected:
  void SetUp() override {
    char folder[] = "/tmp/zuno-replay-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    folder_ = folder;
    setenv("ZUNO_DATA_DIR", folder, 1);
    app.cast = std::make_shared<CastEngine>();
    auto [sender, receiver] = make_channel<PipelineMessage>(0);
    packets_ = std::move(sender);
    parts_.packets = std::move(receiver);
    parts_.stop = std::make_shared<std::atomic<bool>>(false);
    parts_.status = std::make_shared<Guarded<PipelineStatus>>();
    ring_ = std::make_shared<ReplayRing>(10 * second, VideoEncodeSettings{.width = 320, .height = 180}, true);
    thread_ = std::thread([this] { run_replay_ring_thread(parts_, ring_); });
  }
  // Closing the channel lets the thread end, without which join would wait for ever. The state is
  // emptied before the folder goes, because a clip's file is removed with its last owner.
  void TearDown() override {
    packets_.close();
    thread_.join();
    *replay_state().lock() = {};
    fs::remove_all(folder_);
  }

  // Returns only when the last picture is in the buffer. The thread takes packets in its own time,
  // and a mark made sooner would see too little.
  void record(int pictures) {
    int64_t last = 0;
    for (const PipelineMessage& message : encoded_clip(pictures, false, start_)) {
      if (const auto* picture = std::get_if<EncodedVideoPacket>(&message)) last = picture->time;
      packets_.send(message);
    }
    while (!replay_buffer_span() || replay_buffer_span()->last < last) std::this_thread::yield();
  }
  std::string marked(std::string_view kind, double seconds = 8) {
    const Result<> done = mark_replay_event(app, kind, seconds);
    return done ? "" : done.error().full();
  }
  std::vector<uint32_t> ids() {
    std::vector<uint32_t> ids;
    for (const ReplayEvent& event : replay_state().lock()->events) ids.push_back(event.id);
    return ids;
  }
  static ReplayEvent newest() { return replay_state().lock()->events.back(); }

  App app;
  fs::path folder_;
  const int64_t start_ = 70 * second;

 private:
  Sender<PipelineMessage> packets_;
  PipelineParts parts_;
  ReplayRingPtr ring_;
  std::thread thread_;
};

TEST_F(ReplayEvents, ClipBeginsExactlyAtTheMark) {
  record(100);
  // The last picture is number 99 and 1.5 s are 45 pictures, so the clip runs from 54 to 99, which
  // makes 46. Number 54 has the brightness 16 + 270 % 200 = 86; the key pictures around it are 30
  // and 60.
  ASSERT_EQ(marked("last", 1.5), "");  // picture 54, between two key pictures
  const auto [brightness, pictures] = first_picture(newest().angles[0].clip->path);
  EXPECT_NEAR(brightness, 16 + 54 * 5 % 200, 3);
  EXPECT_EQ(pictures, 46u);
  EXPECT_NEAR(newest().secs, 46 / 30.0, 0.01);
  const auto streams = probe_media(newest().angles[0].clip->path);
  ASSERT_EQ(streams.size(), 3u);
  EXPECT_NEAR(streams[1].number("start_time"), 0, 0.001);
  EXPECT_NEAR(streams[1].number("duration"), 1.5, 0.1);
}

TEST_F(ReplayEvents, BufferHoldsItsTimeAndBeginsWithAKeyPicture) {
  record(15 * 30);
  const auto span = replay_buffer_span();
  // The last picture stands at 14.97 s. A buffer that begins with the key picture at 5 s spans
  // 9.97 s, and one that begins at 6 s still 8.97 s.
  EXPECT_LE(span->seconds(), 10);
  EXPECT_GT(span->seconds(), 8.9);
  EXPECT_EQ((span->first - start_) % second, 0);
  ASSERT_EQ(marked("last", 30), "");  // more than there is
  EXPECT_NEAR(newest().secs, span->seconds(), 0.05);
}

TEST_F(ReplayEvents, MarksThatMakeNoEventChangeNothing) {
  record(60);
  EXPECT_EQ(marked("out"), "Press Mark In first");
  EXPECT_EQ(marked("in"), "");
  EXPECT_EQ(marked("out"), "The event is too short");
  // The event that failed has used up its Mark In.
  EXPECT_EQ(marked("out"), "Press Mark In first");
  EXPECT_EQ(marked("sideways"), "unknown mark");
  EXPECT_THAT(ids(), ElementsAre());
}

TEST_F(ReplayEvents, OldestEventWithoutAStarMakesRoom) {
  record(60);
  ASSERT_EQ(marked("last", 1), "");
  toggle_replay_star(app, 1);
  // The last of these is event 51, one too many for 50. Event 1 has a star, so 2 goes, and its
  // file with it.
  for (int i = 0; i < 50; ++i) ASSERT_EQ(marked("last", 1), "");
  EXPECT_EQ(ids().size(), 50u);
  EXPECT_EQ(ids()[0], 1u);
  EXPECT_EQ(ids()[1], 3u);
  EXPECT_FALSE(fs::exists(replay_folder() / "event_2.mp4"));
  EXPECT_TRUE(fs::exists(replay_folder() / "event_3.mp4"));
  // With a star on all of them the oldest goes after all, here event 1.
  for (ReplayEvent& event : replay_state().lock()->events) event.star = true;
  ASSERT_EQ(marked("last", 1), "");
  EXPECT_EQ(newest().id, 52u);
  EXPECT_EQ(ids()[0], 3u);
}

TEST_F(ReplayEvents, ClipStaysAsLongAsSomebodyShowsIt) {
  record(60);
  ASSERT_EQ(marked("last", 1), "");
  // A second owner of the clip, as a player would be: the file goes with the last owner and not
  // with the event.
  ClipPtr shown = newest().angles[0].clip;
  delete_replay_event(app, 1);
  EXPECT_THAT(ids(), ElementsAre());
  const fs::path path = shown->path;
  EXPECT_TRUE(fs::exists(path));
  shown.reset();
  EXPECT_FALSE(fs::exists(path));
}

TEST_F(ReplayEvents, QueuesTakeTheStarredOnesWithTheirChosenAngle) {
  record(60);
  for (int i = 0; i < 3; ++i) ASSERT_EQ(marked("last", 1), "");
  toggle_replay_star(app, 1);
  // Without an id the newest event is meant, here 3; the unknown 99 changes nothing.
  toggle_replay_star(app, {});
  toggle_replay_star(app, 99);
  const auto items = collect_replay_events(true, {{1, 7}});
  ASSERT_EQ(items.size(), 2u);
  EXPECT_EQ(items[0].event, 1u);
  EXPECT_EQ(items[0].angle, 0u);  // it has only one
  EXPECT_EQ(items[1].event, 3u);
}

TEST(ReplayNumbers, WhatIsNoNumberAboveZeroIsTheUsualOne) {
  EXPECT_EQ(parse_replay_number(" 0.25 ", 1), 0.25);
  // A nan is neither above nor below zero, so it is sorted out only by asking whether the number
  // is above zero.
  for (const char* text : {"", "0", "-1", "abc", "nan"}) EXPECT_EQ(parse_replay_number(text, 8), 8) << text;
}

}  // namespace
}  // namespace zuno
