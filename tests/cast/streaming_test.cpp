#include <gtest/gtest.h>

#include "cast/stream_thread.h"
#include "cast/streaming_control.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

TEST(StreamAddress, SrtOptionsAreAddedUnlessTheyStandThere) {
  StreamDest srt;
  srt.url = "srt://host:9000";
  srt.srt_latency = 5;
  srt.srt_gcm = true;
  EXPECT_EQ(stream_address(srt, "a b&c/d"), "srt://host:9000?latency=20&passphrase=a%20b%26c%2Fd&cryptomode=2");
  srt.url = " srt://host:9000?latency=700&streamid=x ";
  EXPECT_EQ(stream_address(srt, ""), "srt://host:9000?latency=700&streamid=x&cryptomode=2");
  srt.srt_gcm = false;
  EXPECT_EQ(stream_address(srt, ""), "srt://host:9000?latency=700&streamid=x");

  StreamDest rtmp;
  rtmp.url = "rtmp://host/live";
  rtmp.srt_gcm = true;
  EXPECT_EQ(stream_address(rtmp, "secret"), "rtmp://host/live");
  rtmp.url = "  ";
  rtmp.service = "youtube";
  EXPECT_TRUE(stream_address(rtmp, "").starts_with("rtmp://"));
  EXPECT_TRUE(stream_address(rtmp, "").ends_with("/live2"));
}

TEST(StreamFiller, KeepsSmallPicturesAtTheBitRate) {
  StreamFiller filler(1000, 25, false);  // 125,000 bytes a second, 5,000 a picture
  const EncodedVideoPacket small{std::make_shared<std::vector<uint8_t>>(1000, 1), 0, true};
  auto now = StreamFiller::Clock::now();
  EXPECT_EQ(filler.fill(small, now).data, small.data);  // the first one has no time behind it yet
  size_t sent = 0;
  for (int i = 0; i < 250; ++i) sent += filler.fill(small, now += 40ms).data->size();
  EXPECT_NEAR(static_cast<double>(sent), 1'250'000, 15'000);
  EXPECT_EQ(small.data->size(), 1000u);  // recordings share it

  const auto filled = filler.fill(small, now += 40ms);
  const std::vector<uint8_t> begin(filled.data->begin() + 1000, filled.data->begin() + 1006);
  EXPECT_EQ(begin, (std::vector<uint8_t>{0, 0, 0, 1, 0x0C, 0xFF}));
  EXPECT_EQ(filled.data->back(), 0x80);

  // After a large picture the following ones make up for it before anything is added.
  const EncodedVideoPacket large{std::make_shared<std::vector<uint8_t>>(50'000, 1), 0, true};
  EXPECT_EQ(filler.fill(large, now += 40ms).data, large.data);
  EXPECT_EQ(filler.fill(small, now += 40ms).data, small.data);
}

}  // namespace
}  // namespace zuno
