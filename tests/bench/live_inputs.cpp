// rooms: network selftest
// What live inputs cost before the pages decode them: four of 1080p30 over RTMP, then one of them in H.265; and what a
// thousand reconnections leave behind.
#include <sys/resource.h>

#include <cstdio>
#include <thread>

#include "network/live_input.h"
#include "network/rtmp_publisher.h"
#include "platform/sockets.h"
#include "platform/video_encoder.h"
#include "selftest/network_senders.h"
#include "selftest/process_usage.h"

using namespace zuno;
using namespace std::chrono_literals;

namespace {

// RUSAGE_SELF counts the whole process, RUSAGE_THREAD only the calling thread, so the latter has
// to be asked for on the very thread it is meant to measure.
double thread_seconds(int who) {
  rusage usage{};
  getrusage(who, &usage);
  const auto seconds = [](const timeval& time) { return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6; };
  return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

// Two seconds of something that moves, at 6 Mbit/s.
TestClip make_clip(bool hevc) {
  auto encoder = open_video_encoder({.width = 1920, .height = 1080, .fps = 30, .kbps = 6000, .keyframe_secs = 1, .hevc = hevc}).value();
  // Full-size brightness, then colour at a quarter of the pixels for each of two planes. The
  // colour stays at 128, which is grey; the loop below rewrites the brightness only.
  std::vector<uint8_t> picture(1920 * 1080 * 3 / 2, 128);
  TestClip clip;
  for (size_t n = 0; n < 60; ++n) {
    // The pattern moves by 13 pixels a picture. Its parts reach at most 52 and 134, so the sum of
    // 186 still fits a byte.
    for (size_t i = 0; i < 1920 * 1080; ++i) picture[i] = static_cast<uint8_t>((i + n * 13) * 7 % 211 / 4 + i / 1920 / 8);
    // Time counts in units of 100 ns. Multiplying first keeps the rounding from adding up: picture
    // 1 is at 333'333, picture 30 at exactly 10'000'000.
    const auto packets = encoder->encode(picture, static_cast<int64_t>(n * 10'000'000 / 30)).value();
    clip.insert(clip.end(), packets.begin(), packets.end());
  }
  return clip;
}

// The processor time of this process over some seconds, of which the senders' part is measured by themselves.
void measure(const char* what, bool hevc, int inputs) {
  const TestClip clip = make_clip(hevc);
  StopFlag stop;
  std::vector<LiveInput> running;
  std::vector<std::thread> senders;
  std::atomic<double> sending = 0;
  for (int i = 0; i < inputs; ++i) {
    // Port 0 lets the system pick a free one. The socket is a temporary that goes at the end of
    // this statement, so that the input can take the port.
    const uint16_t port = bind_udp("127.0.0.1", 0).value()->local().port();
    running.push_back(open_live_input(get_live_channel("bench " + std::to_string(port)), "udp://127.0.0.1:" + std::to_string(port)).value());
    // The port is copied because it ends with this turn of the loop. The rest outlives the
    // threads, which are joined below.
    senders.emplace_back([&, port] {
      run_rtp_ts_sender(clip, stop, port, hevc);
      sending = sending + thread_seconds(RUSAGE_THREAD);
    });
  }
  // Taken after the clip was encoded, so that the encoder's work stays out of the figure.
  const double before = thread_seconds(RUSAGE_SELF);
  std::this_thread::sleep_for(10s);
  const double all = thread_seconds(RUSAGE_SELF) - before;
  stop.set();
  for (std::thread& sender : senders) sender.join();
  // Seconds used in 10 s become a share of a core: 4 s in all, 1 s of it by the senders, prints
  // 0.30 and 0.10.
  std::printf("%s: %.2f of a core (their senders took %.2f more)\n", what, (all - sending) / 10, sending.load() / 10);
}

}  // namespace

int main(int count, char** arguments) {
  const int connections = count > 1 ? std::atoi(arguments[1]) : 1000;
  measure("four 1080p30 inputs, H.264", false, 4);
  measure("one 1080p30 input, H.265", true, 1);

  const uint16_t port = listen_tcp("127.0.0.1", 0).value()->port();
  const std::string address = "rtmp://127.0.0.1:" + std::to_string(port) + "/live";
  const LiveChannelPtr channel = get_live_channel("reconnections");
  const LiveInput input = open_live_input(channel, address).value();
  const TestClip clip = encode_test_clip(false, 90, 1).value();
  const auto connect = [&] {
    const auto connection = publish_rtmp({address, "x", {640, 360, 25, 1000, 0, false, false}, {}});
    while (connection->state() == ConnectionState::Connecting) std::this_thread::sleep_for(1ms);
    for (size_t i = 0; i < 5; ++i) (void)connection->send_video(clip[i]);
    connection->close();
  };
  // What is set up once and then kept should already be there when the first figures are taken.
  for (int i = 0; i < 50; ++i) connect();
  const auto show = [&](const char* what) {
    // Gives what the last connections left behind a second to end before it is counted.
    std::this_thread::sleep_for(1s);
    const ProcessUsage usage = sample_process_usage().own;
    std::printf("%s: %.1f MB, %u threads, %u descriptors\n", what, usage.private_mb, usage.threads, usage.handles);
  };
  show("after 50 connections");
  for (int i = 0; i < connections; ++i) connect();
  show(("after " + std::to_string(connections) + " more").c_str());
}
