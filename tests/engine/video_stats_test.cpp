/*
 * Feeds made-up playback reports to the video statistics and checks which of them lead to a
 * complaint, what is logged and what is stored. Reports go in directly through take_video_stats,
 * or as JSON through the command table. The order of the checks matters, because each report is
 * judged against those that came before it under the same label.
 */
#include "engine/video_stats.h"

#include "house.h"

namespace zuno {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class VideoReports : public House {
 protected:
  VideoStats playing(const std::string& src, double time) {
    VideoStats stats;
    stats.playing = true;
    stats.time = time;
    stats.duration = 10;
    stats.width = 1920;
    stats.height = 1080;
    stats.presented = 30;
    stats.src = src;
    return stats;
  }
  void take_in(VideoStats stats, const std::string& label = "program-1") {
    take_video_stats(*app.engine, given, label, std::move(stats));
  }
  EngineServices given = services();
};

TEST_F(VideoReports, tell_the_operator_what_the_audience_cannot_see) {
  start(1);
  // Clears the recorder but not the reports taken in so far, so a later call carries on where the
  // last one ended.
  auto complaints = [&](std::vector<VideoStats> reports) {
    recorder().clear();
    for (VideoStats& stats : reports) take_in(std::move(stats));
    return recorder().complaints();
  };
  // broken is copied before opening loses its size and length, so it is the one that brings the
  // 1920x1080 and 10.0 s logged below.
  VideoStats opening = playing("a.mp4", 0), broken = opening;
  opening.duration = opening.width = opening.height = 0;
  broken.error = 4;
  VideoStats still = playing("b.mp4", 0);
  still.presented = 0;
  VideoStats blind = playing("c.mov?x=1", 2);
  blind.width = 0;
  // Same as blind but for the name: the ending must be recognised in capitals, before a query and
  // after a folder with a dot in it.
  VideoStats sound = playing("c.d/song.MP3?x=1", 2);
  sound.width = 0;
  VideoStats smooth = playing("d.mp4", 1), at_limit = smooth, over_limit = smooth, again = smooth;
  smooth.presented = at_limit.presented = over_limit.presented = again.presented = 40;
  at_limit.dropped = 4;
  over_limit.dropped = 9;
  again.dropped = 30;

  EXPECT_THAT(complaints({opening, broken, broken}), ElementsAre(HasSubstr("Video on Screen 1 cannot play: unsupported format")));
  EXPECT_TRUE(recorder().logged("Video on Screen 1: 1920x1080, 10.0 s, first frame after None ms"));
  // Three reports without progress are tolerated; the fourth, in the next call, brings the
  // complaint.
  EXPECT_THAT(complaints({still, still, still}), IsEmpty());
  EXPECT_THAT(complaints({still}), ElementsAre(HasSubstr("is frozen at 0:00 (1920x1080)")));
  EXPECT_THAT(complaints({blind, blind}), ElementsAre(HasSubstr("has no picture (sound only)")));
  EXPECT_THAT(complaints({sound}), IsEmpty());
  EXPECT_THAT(complaints({smooth, at_limit}), IsEmpty());
  // The drop count is a running total: from 4 in the last call to 9 here makes 5. The jump to 31
  // right after must not complain again.
  EXPECT_THAT(complaints({over_limit, again}), ElementsAre(HasSubstr("dropping 5 frames/s (1920x1080, showing 40")));
  // More reports than the history holds, to show that it stops growing at 600.
  for (int i = 0; i < 700; ++i) take_in(smooth);
  EXPECT_EQ(get_video_stats("program-1")->history.size(), 600u);
}

TEST_F(VideoReports, come_in_as_a_command) {
  start(1);
  auto run = [&](const std::string& stats) {
    return app.commands.run("video_stats", Json(Json::Object{{"stats", parse_json(stats).value()}}));
  };
  const std::string report =
      R"({"playing":true,"rate":0,"time":2,"duration":8.5,"width":640,"height":360,"total":50,"dropped":0,)"
      R"("presented":30,"maxGapMs":40,"src":"a.mp4"})";
  ASSERT_TRUE(run(report));
  // The command was given no label, so the report is found under the empty one.
  EXPECT_EQ(get_video_stats("")->last.duration, 8.5);
  // The report said rate 0, yet 1 is expected to be kept.
  EXPECT_EQ(find_video_report("")->rate, 1);
  EXPECT_FALSE(run(R"({"playing":true})"));
}

}  // namespace
}  // namespace zuno
