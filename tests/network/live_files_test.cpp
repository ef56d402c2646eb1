#include <gmock/gmock.h>
#include <stdlib.h>

#include <fstream>

#include "containers/fragment_file.h"
#include "network/live_muxer.h"
#include "network/mp4_demuxer.h"
#include "support/media_probe.h"

namespace zuno {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr int64_t second = 10'000'000;
constexpr double picture = 0.04;

// A sender's stream: 25 pictures a second, each brighter than the one before, a key picture every 2 s, coded in another
// order than they are shown, with sound. Its time begins at an hour.
class LiveFiles : public testing::Test {
 protected:
  void SetUp() override {
    char name[] = "/tmp/zuno-live-files-XXXXXX";
    ASSERT_TRUE(mkdtemp(name));
    folder_ = name;
    const fs::path sent = folder_ / "sent.mp4";
    run_and_read("ffmpeg -v error -f lavfi -i \"color=gray:s=320x180:r=25,geq=lum='20+N':cb=128:cr=128\" -f lavfi -i sine "
                 "-t 8 -c:v libx264 -g 50 -bf 3 -x264-params scenecut=0 -pix_fmt yuv420p -c:a aac -ar 48000 -ac 2 "
                 "-movflags frag_keyframe+empty_moov '" + sent.string() + "' 2>&1");
    std::ifstream in(sent, std::ios::binary);
    const std::vector<uint8_t> bytes(std::istreambuf_iterator<char>(in), {});
    Mp4Demuxer().demux(bytes, packets_);
    ASSERT_GT(packets_.size(), 500u);
  }
  void TearDown() override { fs::remove_all(folder_); }

  // Sends the packets of this stretch; the sender's clock is `shift` ahead of what its file says. They arrive in time,
  // but with the delays of a network, and none before `held_until`.
  void send(FragmentFile& file, double from, double to, int64_t shift, std::chrono::steady_clock::time_point begin,
            std::chrono::steady_clock::time_point held_until = {}) {
    int n = 0;
    for (const FeedPacket& packet : packets_) {
      if (auto* format = std::get_if<AudioFormat>(&packet)) muxer_.set_audio_format(*format);
      const auto* frame = std::get_if<VideoFrame>(&packet);
      const auto* sound = std::get_if<AudioFrame>(&packet);
      const int64_t time = frame ? frame->decode_time : sound ? sound->time : 0;
      if (time < from * second - 10 || time >= to * second - 10) continue;
      if (sound) muxer_.queue_live_audio({sound->data, sound->time + shift});
      if (!frame) continue;
      if (time == marked_) file.show_from_here();
      const auto made = muxer_.mux_live_sample({frame->data, time + shift, frame->show_time + shift, frame->key, false});
      ASSERT_TRUE(made);
      if (!begun_) {
        ASSERT_TRUE(file.begin(muxer_.init_segment()));
      }
      begun_ = true;
      const auto late = std::chrono::milliseconds(++n * 37 % 60);
      const auto came = begin + std::chrono::nanoseconds((time - static_cast<int64_t>(from * second)) * 100) + late;
      ASSERT_TRUE(file.add(made->data, std::max(came, held_until), made->after_pause));
    }
  }

  FragmentFile new_file() {
    return FragmentFile([this](uint64_t at, std::vector<uint8_t> bytes) {
      std::fstream out(path(), std::ios::in | std::ios::out | std::ios::binary);
      if (!out) out.open(path(), std::ios::out | std::ios::binary);
      out.seekp(static_cast<std::streamoff>(at));
      out.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
      return Result<>();
    });
  }
  fs::path path() const { return folder_ / "film.mp4"; }

  // The brightness of the picture that is shown at that moment of the film.
  int shown_at(double seconds) {
    const std::string raw = run_and_read("ffmpeg -v error -ss " + std::to_string(seconds) + " -i '" + path().string() +
                                         "' -frames:v 1 -f rawvideo -pix_fmt yuv420p - 2>&1");
    return raw.size() == 320 * 180 * 3 / 2 ? static_cast<uint8_t>(raw[5000]) : -1;
  }

  fs::path folder_;
  std::vector<FeedPacket> packets_;
  LiveMuxer muxer_;
  bool begun_ = false;
  int64_t marked_ = -1;
};

TEST_F(LiveFiles, FilmBeginsAtZeroHoweverLongTheSenderHasRun) {
  FragmentFile file = new_file();
  send(file, 0, 8, 3600 * second, std::chrono::steady_clock::now());
  for (const bool finished : {false, true}) {  // a crash leaves the file as it is before the end
    if (finished) {
      ASSERT_TRUE(file.finish());
    }
    const auto streams = probe_media(path());
    ASSERT_EQ(streams.size(), 3u);
    EXPECT_EQ(streams[0]["nb_read_packets"], "200") << finished;
    EXPECT_NEAR(streams[0].number("start_time"), finished ? 0 : 2 * picture, 0.001);
    EXPECT_NEAR(streams[2].number("duration"), 8, 0.15) << finished;
    EXPECT_NEAR(streams[1].number("nb_read_packets"), 8 * 48000 / 1024, 8) << finished;
    EXPECT_EQ(decoding_errors(path()), "") << finished;
  }
  EXPECT_NEAR(file.seconds(), 8, 0.05);
  EXPECT_NEAR(shown_at(3), 20 + 75, 1);
}

TEST_F(LiveFiles, SenderThatWasAwayLeavesAPauseOfThatLength) {
  FragmentFile file = new_file();
  const auto begin = std::chrono::steady_clock::now();
  send(file, 0, 4, 3600 * second, begin);
  send(file, 4, 8, 0, begin + 14s);  // it starts anew, 10 s later
  ASSERT_TRUE(file.finish());
  const auto streams = probe_media(path());
  ASSERT_EQ(streams.size(), 3u);
  EXPECT_NEAR(streams[2].number("duration"), 18, 0.15);
  EXPECT_EQ(streams[0]["nb_read_packets"], "200");
  // Sound without holes: programs that lay it end to end keep it in step, too.
  EXPECT_NEAR(streams[1].number("nb_read_packets"), 18 * 48000 / 1024, 10);
  EXPECT_NEAR(shown_at(10), 20 + 99, 1);
  EXPECT_NEAR(shown_at(16), 20 + 150, 2);
  EXPECT_EQ(decoding_errors(path()), "");
}

// A busy machine takes its time with a new connection.
TEST_F(LiveFiles, PicturesHeldUpAfterAPauseDoNotPutTheRestOutOfStep) {
  FragmentFile file = new_file();
  const auto begin = std::chrono::steady_clock::now();
  send(file, 0, 4, 3600 * second, begin);
  send(file, 4, 8, 0, begin + 14s, begin + 14900ms);
  ASSERT_TRUE(file.finish());
  const auto streams = probe_media(path());
  ASSERT_EQ(streams.size(), 3u);
  EXPECT_NEAR(streams[2].number("duration"), 18, 0.15);
  EXPECT_NEAR(streams[1].number("nb_read_packets"), 18 * 48000 / 1024, 10);
  EXPECT_NEAR(shown_at(10), 20 + 99, 1);
  EXPECT_NEAR(shown_at(16), 20 + 150, 2);
  EXPECT_EQ(decoding_errors(path()), "");
}

TEST_F(LiveFiles, ClipBeginsExactlyWhereItIsToBeShown) {
  marked_ = 33 * second / 25;  // between two key pictures
  FragmentFile file = new_file();
  send(file, 0, 6, 3600 * second, std::chrono::steady_clock::now());
  ASSERT_TRUE(file.finish());
  EXPECT_NEAR(shown_at(0), 20 + 33, 1);
  EXPECT_NEAR(shown_at(1), 20 + 58, 1);
  EXPECT_NEAR(file.seconds(), 6 - 33 * picture, 0.05);
  const auto streams = probe_media(path());
  ASSERT_EQ(streams.size(), 3u);
  EXPECT_NEAR(streams[1].number("start_time"), 0, 0.022);
  EXPECT_NEAR(streams[1].number("duration"), 6 - 33 * picture, 0.2);
}

}  // namespace
}  // namespace zuno
