// What the pages get of streams as encoders make them, and what the operator reads.
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <thread>

#include "containers/annexb.h"
#include "network/live_feed.h"
#include "network/mp4_demuxer.h"
#include "network/ts_demuxer.h"
#include "support/media_probe.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto aac = "-c:a aac", avc = "-c:v libx264 -g 10";

class Streams : public testing::Test {
 protected:
  // Has ffmpeg make two seconds of a moving test picture and a tone, coded as the caller says, and
  // returns the whole file. The next call overwrites the clip, so the bytes are read into memory
  // at once.
  std::vector<uint8_t> transport_stream(const std::string& encoders) {
    const std::string file = folder_.path() / "clip.ts";
    run_and_read("ffmpeg -y -v error -f lavfi -i testsrc2=size=320x180:rate=25:duration=2 -f lavfi -i sine=duration=2 " + encoders +
                 " '" + file + "'");
    std::ifstream in(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }
  // Waits up to about 10 s (1000 times 10 ms) for a status that may come later than the call that
  // caused it. It returns the status it finds then, so a failing test shows the actual text.
  LiveStatus status_once(const std::string& text) {
    for (int i = 0; i < 1000 && channel_->get_live_status().text != text; ++i) std::this_thread::sleep_for(10ms);
    return channel_->get_live_status();
  }

  const TemporaryFolder folder_;
  const LiveChannelPtr channel_ = std::make_shared<LiveChannel>("one");
  const TsSink sink_ = new_ts_sink(channel_, "UDP");
};

TEST_F(Streams, WhatCannotBeHeardIsNamed) {
  const struct {
    std::string encoders, status;
    bool flawed;
  } cases[] = {
      {std::string(avc) + " -c:a mp2", "UDP 320x180 H.264, the sound is MP2: send AAC", true},
      {std::string(avc) + " -c:a ac3", "UDP 320x180 H.264, the sound is AC-3: send AAC", true},
      {std::string(avc) + " " + aac, "UDP 320x180 H.264 + AAC", false},
  };
  for (const auto& [encoders, status, flawed] : cases) {
    // A fresh sink for each stream keeps the formats found in one case out of the next, while the
    // channel and its status are shared.
    const TsSink sink = new_ts_sink(channel_, "UDP");
    const auto stream = transport_stream(encoders);
    sink(stream);
    const LiveStatus said = status_once(status);
    EXPECT_EQ(said.text, status);
    EXPECT_EQ(said.flawed, flawed);
  }
  // Nothing is sent any more, so the status has to change by itself.
  EXPECT_EQ(status_once("UDP: no data - waiting").text, "UDP: no data - waiting");
}

TEST_F(Streams, WhatCannotBeSeenIsNamedAfterABreakAsWell) {
  const auto stream = transport_stream("-c:v mpeg2video -an");
  const std::string status = "UDP: video type 0x02 (e.g. H.265) is not supported - send H.264";
  sink_(stream);
  // No waiting here: the sink has to name the problem before its call returns.
  EXPECT_EQ(channel_->get_live_status().text, status);
  // Overwrites the complaint, as a new connection would. The stream is then sent again and again
  // until the sink repeats it, because saying it just once would leave the operator with
  // "receiving".
  channel_->set_live_status("UDP: receiving");
  for (int i = 0; i < 1000 && channel_->get_live_status().text != status; ++i) {
    std::this_thread::sleep_for(10ms);
    sink_(stream);
  }
  EXPECT_EQ(channel_->get_live_status().text, status);
}

// One clean start and then only points of recovery: whoever comes later would see nothing.
TEST_F(Streams, OpenGroupsAreConvertedSoThatPlayersCanBeginAnywhere) {
  sink_(transport_stream("-c:v libx264 -bf 2 -x264-params open-gop=1:keyint=10:scenecut=0 -c:a aac"));
  const std::string status = "UDP 320x180 H.264 with open groups, converted + AAC";
  EXPECT_EQ(status_once(status).text, status);
  // Subscribing after the stream went through makes this a late viewer, whose first picture comes
  // from the backlog.
  const auto late = channel_->subscribe_live_channel(NewFormat::Follow);
  ASSERT_TRUE(late && !late->backlog.empty());
  Mp4Demuxer demuxer;
  std::vector<FeedPacket> packets;
  // The init segment has to go first, since it describes the tracks that the pieces refer to.
  // Sound may precede the first picture, hence the search below.
  demuxer.demux(*late->init, packets);
  demuxer.demux(*late->backlog[0].data, packets);
  const auto first = std::ranges::find_if(packets, [](const FeedPacket& each) { return std::holds_alternative<VideoFrame>(each); });
  ASSERT_NE(first, packets.end());
  EXPECT_EQ(find_start_point(std::get<VideoFrame>(*first).data, false), StartPoint::Clean);
}

TEST_F(Streams, PixelsKeepTheirShape) {
  // The pixels are not square: 720/576 is 1.25, and times 64/45 that gives 1.78, which is 16:9. If
  // the pixel shape were lost on the way, the probe would report 5:4.
  sink_(transport_stream(std::string(avc) + " -vf scale=720:576,setsar=64/45 -an"));
  const auto stream = channel_->subscribe_live_channel(NewFormat::Follow);
  ASSERT_TRUE(stream);
  const std::string file = folder_.path() / "live.mp4";
  std::ofstream out(file, std::ios::binary);
  const auto write = [&](const SharedBytes& data) { out.write(reinterpret_cast<const char*>(data->data()), static_cast<std::streamsize>(data->size())); };
  write(stream->init);
  for (const LivePiece& piece : stream->backlog) write(piece.data);
  // Closing writes out what is still buffered; the probe reads the file by its name and would
  // otherwise miss the end.
  out.close();
  EXPECT_EQ(probe_media(file).at(0)["display_aspect_ratio"], "16:9");
}

// The numbers of its packets may go on just where those of the one before ended.
TEST_F(Streams, NoPacketOfASenderThatReturnsIsTakenForARepetition) {
  const auto stream = transport_stream(std::string(avc) + " -an");
  // The counter in a packet has four bits, so 16 shifts cover each way in which the second stream
  // can meet the end of the first.
  for (uint8_t number = 0; number < 16; ++number) {
    TsDemuxer demuxer;
    std::vector<FeedPacket> packets;
    demuxer.demux_ts_bytes(stream, packets);
    demuxer.finish(packets);
    // What finish hands over still belongs to the first stream and must not be taken for the start
    // of the second.
    packets.clear();
    std::vector<uint8_t> again = stream;
    // Transport packets are 188 bytes long, and the low half of their fourth byte is the counter.
    // The upper half is kept, and the sum wraps at 16: a counter of 14 shifted by 3 becomes 1.
    for (size_t at = 0; at < again.size(); at += 188) again[at + 3] = static_cast<uint8_t>((again[at + 3] & 0xf0) | ((again[at + 3] + number) & 15));
    demuxer.demux_ts_bytes(again, packets);
    ASSERT_FALSE(packets.empty());
    // The stream begins with a key picture. Had its first packet been dropped as a repetition,
    // that picture would be lost or damaged and another might come first.
    EXPECT_TRUE(std::get<VideoFrame>(packets[0]).key) << int{number};
  }
}

}  // namespace
}  // namespace zuno
