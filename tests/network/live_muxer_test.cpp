/*
 * Feeds made-up pictures and sound to the muxer and measures the tracks that come out. The fixture
 * splits each returned fragment into its boxes and adds the samples up per track, so the tests can
 * ask for length, holes and order without a player. Sound is only queued; fragments come back from
 * the calls that mux a picture, so sound has to be queued before the picture it should travel
 * with. Input times are in units of 100 ns, track times in 90,000 ticks a second for pictures and
 * 48,000 for sound.
 */
#include "network/live_muxer.h"

#include <gtest/gtest.h>

#include <map>

#include "network/bytes.h"
#include "support/encoded_clip.h"

namespace zuno {
namespace {

// One step is 400,000 units, or 40 ms, which is 3600 ticks of the picture track.
constexpr int64_t second = 10'000'000, step = second / 25;

// A track of what the muxer made: where it begins, where it ends, and whether it has a hole or runs over itself.
struct Line {
  uint64_t begin = 0, end = 0;
  size_t samples = 0, breaks = 0;
  std::vector<uint64_t> durations;
  std::vector<int32_t> shown_later;
};

// Each test gets a new muxer and empty lines; a test that runs several cases has to reset both
// itself.
class MuxedStream : public testing::Test {
 protected:
  // A key frame with its parameter sets, or one that builds on it.
  VideoFrame frame(int64_t time, bool key, int64_t shown_later = 0) {
    // The same two payloads serve for every picture and only the times differ, because the tests
    // look at timing and not at the image.
    const EncodedVideoPacket& packet = key ? first_ : second_;
    return {*packet.data, time, time + shown_later, key, false};
  }

  void mux(const VideoFrame& frame) {
    const auto fragment = muxer.mux_live_sample(frame);
    if (!fragment) return;
    const ByteView moof = box(fragment->data, "moof");
    ByteView rest = moof;
    while (!rest.empty()) {
      // The size of a box includes its header of 8 bytes, four for the size and four for the type,
      // hence size - 8 for the contents.
      const size_t size = u32_at(rest, 0);
      if (std::string(rest.begin() + 4, rest.begin() + 8) == "traf") read_track(rest.subspan(8, size - 8));
      rest = rest.subspan(size);
    }
  }
  void play(int64_t from, int pictures) {
    // Counts key pictures from the start of each call, so every run begins with one.
    for (int i = 0; i < pictures; ++i) mux(frame(from + i * step, i % 25 == 0));
  }
  void sound(int64_t time) { muxer.queue_live_audio({{0x21, 0x10, 0x04, 0x60, 0x8c, 0x1c, 0x55}, time}); }

  LiveMuxer muxer;
  std::map<uint32_t, Line> lines;  // 1: pictures, 2: sound

 private:
  // Looks only at the boxes on the top level of data and returns the contents of the first match,
  // or an empty view if there is none.
  static ByteView box(ByteView data, std::string_view type) {
    while (!data.empty()) {
      const size_t size = u32_at(data, 0);
      if (std::equal(type.begin(), type.end(), data.begin() + 4)) return data.subspan(8, size - 8);
      data = data.subspan(size);
    }
    return {};
  }
  void read_track(ByteView traf) {
    // The first four bytes of these boxes are version and flags. The track number follows in tfhd,
    // and the start time in tfdt, here with 64 bits.
    Line& line = lines[u32_at(box(traf, "tfhd"), 4)];
    const uint64_t begin = number_at<8>(box(traf, "tfdt"), 4);
    // The first fragment sets the end too, so that a track which does not start at zero is not
    // counted as broken.
    if (line.samples == 0) line.begin = line.end = begin;
    line.breaks += begin != line.end;
    // Goes on from the actual start, so one jump counts as one break and not again in every later
    // fragment.
    line.end = begin;
    const ByteView run = box(traf, "trun");
    const bool reordered = run[0] == 1;
    for (uint32_t i = 0; i < u32_at(run, 4); ++i) {
      // Samples begin after version and flags, count and data offset, 4 bytes each. An entry has
      // duration, size and flags, plus the display offset in version 1, which makes 16 bytes
      // instead of 12.
      const ByteView sample = run.subspan(12 + i * (reordered ? 16 : 12));
      line.durations.push_back(u32_at(sample, 0));
      line.shown_later.push_back(reordered ? static_cast<int32_t>(u32_at(sample, 12)) : 0);
      line.end += u32_at(sample, 0);
      ++line.samples;
    }
  }

  // Must stay before first_ and second_, which are initialised from it in the order of
  // declaration. The clip has to begin with a picture and hold a second one: the search below has
  // no other end.
  const std::vector<PipelineMessage> clip_ = encoded_clip(2, false);
  EncodedVideoPacket first_ = std::get<EncodedVideoPacket>(clip_[0]), second_ = [&] {
    for (size_t i = 1;; ++i) {
      if (const auto* picture = std::get_if<EncodedVideoPacket>(&clip_[i])) return *picture;
    }
  }();
};

TEST_F(MuxedStream, HasNoHolesWhateverTheSenderDoesWithItsTimes) {
  struct Case {
    const char* what;
    int64_t jump;      // from where the next picture was due
    double lasts;      // how much longer than without the jump the whole line is
  };
  // Without a jump, 100 pictures last 4 s. Going back 50 steps or ahead an hour adds nothing, ten
  // lost pictures keep their gap of 10 * 40 ms = 0.4 s, and half a step early costs 0.02 s.
  for (const Case& each : {Case{"a clip that begins anew", -50 * step, 0.0}, Case{"another day", 3600 * second, 0.0},
                           Case{"ten lost pictures", 10 * step, 0.4}, Case{"a clock that is a little off", -step / 2, -0.02}}) {
    muxer = {};
    lines.clear();
    play(100 * second, 50);
    play(100 * second + 50 * step + each.jump, 50);
    EXPECT_EQ(lines[1].samples, 100u) << each.what;
    EXPECT_EQ(lines[1].breaks, 0u) << each.what;
    EXPECT_NEAR(static_cast<double>(lines[1].end - lines[1].begin) / 90'000, 4 + each.lasts, 0.03) << each.what;
  }
}

TEST_F(MuxedStream, KeepsTheOrderInWhichPicturesAreShown) {
  // The offsets of 2, 3 and -1 steps become 7200, 10800 and -3600 ticks. The last needs signed
  // values, since that picture is shown before its decode time.
  for (int i = 0; i < 9; ++i) mux(frame(second + i * step, i == 0, i % 3 == 0 ? 2 * step : i % 3 == 1 ? 3 * step : -step));
  EXPECT_EQ(lines[1].breaks, 0u);
  EXPECT_EQ(lines[1].shown_later, (std::vector<int32_t>{7200, 10800, -3600, 7200, 10800, -3600, 7200, 10800, -3600}));
}

// Signed times of 32 bits end after 6:37:41 h of pictures and 12:25:39 h of sound.
TEST_F(MuxedStream, GoesOnThroughTheNight) {
  muxer.set_audio_format({});
  constexpr int64_t hours = 13;
  // Two pictures a second for 13 hours are 93,600, a number that still runs quickly and passes
  // both limits. No sound is queued, so the sound track has to be filled up by the muxer itself.
  for (int64_t half = 0; half < hours * 7200; ++half) mux(frame(half * second / 2, half % 4 == 0));
  EXPECT_EQ(lines[1].breaks + lines[2].breaks, 0u);
  EXPECT_NEAR(static_cast<double>(lines[1].end - lines[1].begin) / 90'000, hours * 3600, 1);
  EXPECT_NEAR(static_cast<double>(lines[2].end - lines[2].begin) / 48'000, hours * 3600, 2);
}

TEST_F(MuxedStream, SoundThatPausesDoesNotStopThePicture) {
  constexpr double rate = 48'000;
  muxer.set_audio_format({});
  int64_t heard = 0;
  for (int i = 0; i < 500; ++i) {
    const int64_t now = i * step;
    const bool pauses = i >= 200 && i < 350;  // six seconds
    // Moves on by one AAC frame of 1024 samples, about 21.3 ms, even during the pause, so the
    // sound comes back at its proper time.
    for (; heard <= now; heard += 1024 * second / 48'000) {
      if (!pauses) sound(heard);
    }
    mux(frame(now, i % 25 == 0));
    const double behind = static_cast<double>(lines[1].end) / 90'000 - static_cast<double>(lines[2].end) / rate;
    // The sound track may trail by 2 s during the first four seconds, by 0.9 s after that, even in
    // the pause, and by 0.1 s at the last picture.
    EXPECT_LT(behind, i < 100 ? 2 : i < 499 ? 0.9 : 0.1) << i;
  }
  EXPECT_EQ(lines[2].breaks, 0u);
  EXPECT_NEAR(static_cast<double>(lines[2].end - lines[2].begin) / rate, 20, 0.2);
}

TEST_F(MuxedStream, SoundOfAClipThatRepeatsStaysWithItsPictures) {
  muxer.set_audio_format({});
  for (int pass = 0; pass < 3; ++pass) {
    // Sound comes a little later than its picture: after the jump the end of the old pass is still on its way.
    for (int i = 0; i < 100; ++i) {
      // Sound runs three steps late. For i = 0 in a later pass that is -3 + 100, so it carries
      // time 97 of the pass before, although the picture is already back at 0.
      const int64_t late = i * step - 3 * step;
      sound(late >= 0 || pass == 0 ? late : late + 100 * step);
      sound((late >= 0 || pass == 0 ? late : late + 100 * step) + step / 2);
      mux(frame(i * step, i % 25 == 0));
    }
  }
  EXPECT_EQ(lines[1].breaks + lines[2].breaks, 0u);
  // Three passes of 100 pictures at 40 ms make 12 s.
  EXPECT_NEAR(static_cast<double>(lines[2].end - lines[2].begin) / 48'000, 12, 0.3);
}

TEST_F(MuxedStream, TakesAnotherFormatAtAKeyFrame) {
  mux(frame(0, false));
  EXPECT_EQ(lines[1].samples, 0u);  // nothing before the first key frame
  play(0, 10);
  EXPECT_EQ(muxer.formats(), 1u);
  EXPECT_EQ(muxer.width(), 320u);
  EXPECT_EQ(muxer.height(), 180u);
  EXPECT_TRUE(muxer.codecs().starts_with("avc1.")) << muxer.codecs();

  muxer.set_audio_format({{0x12, 0x10}, 44'100, 2});  // joins with the next key frame
  mux(frame(10 * step, false));
  EXPECT_EQ(muxer.formats(), 1u);
  mux(frame(11 * step, true));
  EXPECT_EQ(muxer.formats(), 2u);
  EXPECT_TRUE(muxer.codecs().ends_with(",mp4a.40.2")) << muxer.codecs();
  // A key frame without a change leaves the count alone: it counts formats, not key frames.
  mux(frame(12 * step, true));
  EXPECT_EQ(muxer.formats(), 2u);
}

}  // namespace
}  // namespace zuno
