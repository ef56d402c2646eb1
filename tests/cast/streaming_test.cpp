/*
 * Checks what goes out to a streaming server: the address made from the settings, the filler that
 * holds the bit rate, and the stream thread against an RTMP receiver on this machine. In the
 * thread tests one thread sends numbered pictures through a channel to the stream thread, and the
 * receiver's callback reads the numbers back and counts gaps and wrong times. Setting stalled_
 * holds that callback, so reading stops and the line backs up. Both threads use the fixture's
 * members, so TearDown() joins them before those go.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <charconv>
#include <thread>

#include "base/thread.h"
#include "cast/stream_thread.h"
#include "cast/streaming_control.h"
#include "network/rtmp_receiver.h"
#include "platform/sockets.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

TEST(StreamAddress, SrtOptionsAreAddedUnlessTheyStandThere) {
  StreamDest srt;
  srt.url = "srt://host:9000";
  srt.srt_latency = 5;
  srt.srt_gcm = true;
  // A latency of 5 is raised to 20. The passphrase is percent-encoded, so that an & in it cannot
  // begin another option.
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
  // Nothing is added here, so the same buffer comes back and not a copy.
  EXPECT_EQ(filler.fill(small, now).data, small.data);  // the first one has no time behind it yet
  size_t sent = 0;
  for (int i = 0; i < 250; ++i) sent += filler.fill(small, now += 40ms).data->size();
  // 250 pictures of 40 ms are ten seconds at 125,000 bytes; the margin is three pictures.
  EXPECT_NEAR(static_cast<double>(sent), 1'250'000, 15'000);
  EXPECT_EQ(small.data->size(), 1000u);  // recordings share it

  // Filling follows the untouched 1000 bytes as an H.264 filler data unit: start code, type 12,
  // 0xFF bytes and a closing 0x80.
  const auto filled = filler.fill(small, now += 40ms);
  const std::vector<uint8_t> begin(filled.data->begin() + 1000, filled.data->begin() + 1006);
  EXPECT_EQ(begin, (std::vector<uint8_t>{0, 0, 0, 1, 0x0C, 0xFF}));
  EXPECT_EQ(filled.data->back(), 0x80);

  // After a large picture the following ones make up for it before anything is added.
  const EncodedVideoPacket large{std::make_shared<std::vector<uint8_t>>(50'000, 1), 0, true};
  EXPECT_EQ(filler.fill(large, now += 40ms).data, large.data);
  // The large picture used up the share of ten, so the stream is still ahead of its rate.
  EXPECT_EQ(filler.fill(small, now += 40ms).data, small.data);
}

// A stream to a receiver that can be taken away, or stop reading. Its pictures are numbered, and whoever shows them
// notices when one comes without the one it refers to.
class StreamTest : public testing::Test {
 protected:
  void SetUp() override {
    auto [sender, receiver] = make_channel<PipelineMessage>(stream_queue);
    StreamJob job;
    job.packets = std::move(receiver);
    job.url = fmt::format("rtmp://127.0.0.1:{}/live", port_);
    job.key = "key";
    job.encoding = {.width = 320, .height = 180, .video_kbps = kbps_};
    job.request_key_frame = [this] { key_wanted_ = true; };
    job.stop = stop_;
    job.status = status_;
    stream_ = std::thread([job = std::move(job)]() mutable { run_stream_thread(std::move(job)); });
    pictures_ = std::thread([this, packets = std::move(sender)]() mutable {
      for (int n = 0; !*stop_; sent_ = ++n) {
        // exchange() takes the request back as it reads it, so one request gives one key picture
        // and not a row of them.
        packets.send(picture(n, n == 0 || key_wanted_.exchange(false) || n % 400 == 0));
        std::this_thread::sleep_for(pause_);
      }
    });
  }
  void TearDown() override {
    stalled_ = false;
    *stop_ = true;
    pictures_.join();
    stream_.join();
  }

  EncodedVideoPacket picture(int n, bool key) const {
    std::string bytes;
    // The length is given because the zeros would otherwise end the string at once.
    const std::string start("\0\0\0\1", 4);
    if (key) bytes += start + "\x67\x64\x01\x28\xac" + start + "\x68\xee\x3c\xb0";
    bytes += start + (key ? '\x65' : '\x41') + fmt::format("#{:08}", n) + std::string(size_, 'U');
    return {std::make_shared<std::vector<uint8_t>>(bytes.begin(), bytes.end()), int64_t{n} * 400'000, key};
  }

  LiveInput receive() {
    const auto take = [this](FeedPacket packet) {
      const auto* frame = std::get_if<VideoFrame>(&packet);
      if (!frame) return;
      const std::string_view text(reinterpret_cast<const char*>(frame->data.data()), frame->data.size());
      int n = -1;
      if (const size_t at = text.rfind('#'); at != text.npos) std::from_chars(&text[at + 1], &text[at + 9], n);
      // A key picture can stand alone; any other needs the one just before it.
      unshowable_ += !frame->key && n != last_ + 1;
      misplaced_ += frame->show_time != (n - first_) * 400'000;
      // For the very first picture first_ is still -1 and the comparison above means nothing, so
      // its result is thrown away. first_ then stays over a reconnect: times have to go on from
      // the first connection.
      if (first_ < 0) first_ = n, misplaced_ = 0;
      last_ = n;
      while (stalled_) std::this_thread::sleep_for(1ms);
    };
    return start_rtmp_ingest(fmt::format("rtmp://127.0.0.1:{}/live/key", port_), take, [](const std::string&) {}).value();
  }

  template <class Condition>
  static bool soon(Condition condition) {
    const auto deadline = std::chrono::steady_clock::now() + 30s;
    while (!condition() && std::chrono::steady_clock::now() < deadline) std::this_thread::sleep_for(1ms);
    return condition();
  }
  PipelineState state() const { return status_->lock()->state; }

  uint32_t kbps_ = 800;
  size_t size_ = 40'000;  // of a picture
  std::chrono::milliseconds pause_ = 5ms;
  // Port 0 asks the system for a free one. The listener is gone at the end of this line, so the
  // receiver can take the port.
  const uint16_t port_ = (*listen_tcp("127.0.0.1", 0))->port();
  std::shared_ptr<std::atomic<bool>> stop_ = std::make_shared<std::atomic<bool>>(false);
  SharedStatus status_ = std::make_shared<Guarded<PipelineStatus>>();
  std::atomic<bool> key_wanted_{false}, stalled_{false};
  std::atomic<int> sent_{0}, first_{-1}, last_{-1}, unshowable_{0}, misplaced_{0};
  std::thread stream_, pictures_;
};

TEST_F(StreamTest, ViewersSeeAPauseAndThenTheShowGoesOn) {
  auto receiver = std::make_unique<LiveInput>(receive());
  ASSERT_TRUE(soon([&] { return last_ > 50; }));

  stalled_ = true;  // the line is too slow: pictures are left out, whole groups of them
  EXPECT_TRUE(soon([&] { return status_->lock()->dropped > 20; }));
  EXPECT_LT(sent_ - last_, 1000);  // and not piled up for viewers to see late
  int before = last_;
  stalled_ = false;
  EXPECT_TRUE(soon([&] { return last_ > before + 500; }));

  receiver.reset();  // the server is gone, and comes back
  EXPECT_TRUE(soon([&] { return state() == PipelineState::Reconnecting; }));
  // Read again once the old receiver is gone, so that only pictures of the new connection count.
  before = last_;
  receiver = std::make_unique<LiveInput>(receive());
  EXPECT_TRUE(soon([&] { return last_ > before + 50; }));
  EXPECT_EQ(state(), PipelineState::Live);
  EXPECT_EQ(unshowable_, 0);
  EXPECT_EQ(misplaced_, 0);
}

class FastStreamTest : public StreamTest {
 protected:
  // Runs before SetUp(), which hands these on. 10,000 bytes each millisecond are at most 80
  // Mbit/s, far below the 1000 stated here, so the queue can fill before the bit rate is a limit.
  FastStreamTest() { kbps_ = 1'000'000, size_ = 10'000, pause_ = 1ms; }
};

TEST_F(FastStreamTest, AFullQueueIsLikeASlowLine) {
  const LiveInput receiver = receive();
  ASSERT_TRUE(soon([&] { return last_ > 50; }));
  stalled_ = true;
  EXPECT_TRUE(soon([&] { return status_->lock()->dropped > 20; }));
  // Counts from what was sent, not from what was shown, so the test waits for pictures made after
  // the stall.
  const int before = sent_;
  stalled_ = false;
  EXPECT_TRUE(soon([&] { return last_ > before + 500; }));
  EXPECT_EQ(unshowable_, 0);
}

}  // namespace
}  // namespace zuno
