// rooms: network
//
// What a stream's connection costs and bears:
//   SRT over a line with 80 ms round trip that loses every 20th packet, both ways, against another implementation's
//   receiver (srt-live-transmit): every byte must arrive.
//   1000 connections to an RTMP server that ends each: no thread, descriptor or memory may stay.
// The line says when it stood still itself for want of a processor: what is lost then says nothing about the sender.
// bench_streaming [seconds of SRT, 20] [RTMP connections, 1000] [which packets are lost: any number, 7]
#include <fmt/format.h>
#include <spawn.h>
#include <sys/wait.h>

#include <csignal>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <fstream>
#include <random>
#include <thread>

#include "base/thread.h"
#include "containers/ts_muxer.h"
#include "network/rtmp_protocol.h"
#include "network/rtmp_publisher.h"
#include "network/srt_sender.h"
#include "platform/sockets.h"
#include "temporary_folder.h"

extern char** environ;

using namespace zuno;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// Datagrams wait 40 ms in each direction, and one of twenty never arrives.
void run_bad_line(const UdpSocketPtr& sender_side, const UdpSocketPtr& receiver_side, uint32_t seed,
                  const std::atomic<bool>& stop) {
  prefer_this_thread();
  struct Waiting {
    Clock::time_point due;
    Bytes bytes;
    bool to_receiver;
  };
  // Each datagram waits equally long and is put in at the back, so the front is the next one due
  // and the search may end at the first that is not.
  std::deque<Waiting> waiting;
  std::minstd_rand dice(seed);
  // The longest time between two looks, the short sleep included. It is printed at the end to tell
  // a stalled line from a bad sender.
  Clock::duration longest_stop{};
  auto looked = Clock::now();
  // The sender's address is learned from its own datagrams; before the first of them nothing can
  // be passed back.
  std::optional<SocketAddress> sender;
  std::array<uint8_t, 2000> room;
  while (!stop) {
    const auto now = Clock::now();
    longest_stop = std::max(longest_stop, now - std::exchange(looked, now));
    for (const bool to_receiver : {true, false}) {
      const UdpSocketPtr& from = to_receiver ? sender_side : receiver_side;
      // Takes whatever has arrived without waiting; a failed or empty read ends the turn of this
      // direction.
      while (true) {
        const auto datagram = from->receive(room, 0ms);
        if (!datagram || !*datagram) break;
        // Noted before the dice are thrown, so that even a datagram that gets lost tells where
        // answers go.
        if (to_receiver) sender = (*datagram)->sender;
        if (dice() % 20 == 0) continue;
        waiting.push_back({Clock::now() + 40ms,
                           Bytes(room.begin(), room.begin() + static_cast<ptrdiff_t>((*datagram)->size)), to_receiver});
      }
    }
    for (; !waiting.empty() && waiting.front().due <= Clock::now(); waiting.pop_front()) {
      const Waiting& next = waiting.front();
      // The receiver's socket is connected and needs no address, the sender's is merely bound and
      // does. The casts give both branches one type and drop the results: a failed send is one
      // more lost packet.
      next.to_receiver ? void(receiver_side->send(next.bytes))
                       : void(sender && sender_side->send_to(next.bytes, *sender));
    }
    std::this_thread::sleep_for(500us);
  }
  fmt::print("  the line itself stood still for {} ms at most\n", longest_stop / 1ms);
}

// A start code, one byte that differs between key and other pictures, then noise up to the size.
// The lowest bit is set in each noise byte, so none is zero and no second start code can arise.
// The generator treats seed 0 like seed 1; adding 1 keeps pictures 0 and 1 from getting the same
// noise.
SharedBytes picture_of(size_t size, bool key, uint32_t seed) {
  Bytes bytes{0, 0, 0, 1, static_cast<uint8_t>(key ? 0x65 : 0x41)};
  std::minstd_rand noise(seed + 1);
  while (bytes.size() < size) bytes.push_back(static_cast<uint8_t>(noise() >> 8 | 1));
  return std::make_shared<Bytes>(std::move(bytes));
}

// The way of the bytes: stream, sender_side, the line's thread, receiver_side, srt-live-transmit,
// file. Beside it the same pictures go through a muxer here, and the file must equal its output
// byte for byte.
void stream_over_bad_line(int seconds, uint32_t seed) {
  const TemporaryFolder folder;
  const std::string file = folder / "received.ts";
  const uint16_t port = (*bind_udp("127.0.0.1", 0))->local().port();
  // exec puts the receiver in the shell's place, so the process number below is the receiver's own
  // and the signal at the end reaches it.
  const std::string command = fmt::format(
      "exec srt-live-transmit -q 'srt://127.0.0.1:{}?mode=listener&latency=400' file://con > {}", port, file);
  const char* words[] = {"sh", "-c", command.c_str(), nullptr};
  pid_t receiver = 0;
  posix_spawnp(&receiver, "sh", nullptr, nullptr, const_cast<char**>(words), environ);
  std::this_thread::sleep_for(1s);

  std::atomic<bool> stop{false};
  const UdpSocketPtr sender_side = *bind_udp("127.0.0.1", 0);
  const UdpSocketPtr receiver_side = *connect_udp(resolve("127.0.0.1", port, 1s)->front());
  // The thread holds references to the sockets, the seed and the flag, so it must be joined before
  // this function returns.
  std::thread line([&] { run_bad_line(sender_side, receiver_side, seed, stop); });

  constexpr uint32_t kbps = 6000, fps = 30;
  // The caller is given the port of the line, not the receiver's; otherwise the packets would go
  // past the delay and the losses.
  auto stream = connect_srt_caller(fmt::format("srt://127.0.0.1:{}?latency=400", sender_side->local().port()),
                                   {.video_kbps = kbps});
  while (stream->state() == ConnectionState::Connecting) std::this_thread::sleep_for(1ms);
  TsMuxer muxer(false, true);
  Bytes expected;
  const auto start = Clock::now();
  for (int n = 0; n < seconds * static_cast<int>(fps); ++n) {
    // Counted from the start and not from the picture before, so that delays don't add up: picture
    // 1 is due after 33,333 us, picture 30 after exactly one second.
    std::this_thread::sleep_until(start + n * 1'000'000us / fps);
    const bool key = n % 60 == 0;  // as large as eight others
    // 6000 kbit/s are 6000 * 125 / 30 = 25,000 bytes a picture. A group of 60 has one key picture
    // of eight shares and 59 of one, 67 in all, so a share is 25,000 * 60 / 67 = 22,388 bytes and
    // a key picture 179,104. The time counts in units of 100 ns: picture 30 is at 10,000,000.
    const EncodedVideoPacket picture{
        picture_of(kbps * 125 / fps * (key ? 8 : 1) * 60 / 67, key, static_cast<uint32_t>(n)),
        int64_t{n} * 10'000'000 / fps, key};
    muxer.write_video(picture, expected);
    if (auto sent = stream->send_video(picture); !sent) fmt::print("  {}\n", sent.error().full());
  }
  stream->close();
  // Rounded down to a multiple of 4096: of 10,000 bytes 8192 are expected.
  expected.resize(expected.size() / 4096 * 4096);  // the receiver writes whole blocks
  std::error_code ignored;
  // Waits up to 500 * 10 ms, five seconds, for the last packets, some of which may have to be sent
  // again.
  for (int i = 0; i < 500 && std::filesystem::file_size(file, ignored) < expected.size(); ++i) {
    std::this_thread::sleep_for(10ms);
  }
  std::ifstream in(file, std::ios::binary);
  const Bytes received(std::istreambuf_iterator<char>(in), {});
  fmt::print("SRT, 400 ms latency, 80 ms round trip, 5 % lost: {} of {} bytes in {} s, {}\n", received.size(),
             expected.size(), seconds, received == expected ? "all as sent" : "NOT AS SENT");
  // The line may stop only after the file was read; until then it still carries repeated packets
  // and the requests for them.
  stop = true;
  if (!stream->problem().empty()) fmt::print("  the stream ended: {}\n", stream->problem());
  line.join();
  kill(receiver, SIGKILL);
  waitpid(receiver, nullptr, 0);
}

struct Usage {
  long kb = 0;
  size_t threads = 0, descriptors = 0;
};
// The kernel shows one entry for each thread in task and for each open descriptor in fd. The
// status file and the folder being read are open themselves, but equally so in both measurements,
// and so cancel out.
Usage usage() {
  Usage now;
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmRSS:")) now.kb = std::atol(line.c_str() + 6);
  }
  const auto count = [](const char* folder) {
    return static_cast<size_t>(std::distance(std::filesystem::directory_iterator(folder), {}));
  };
  now.threads = count("/proc/self/task");
  now.descriptors = count("/proc/self/fd");
  return now;
}

void connect_again_and_again(int times) {
  const ListenerPtr listener = *listen_tcp("127.0.0.1", 0);
  std::thread server([&] {
    // Waits for the next client until listener->stop() below makes accept fail, which ends the
    // loop and lets the thread be joined.
    while (auto client = listener->accept(1h)) {
      Bytes hello(rtmp_client_hello_size);
      size_t got = 0;
      while (got < hello.size()) {
        // A read may bring a part of the hello; the next one goes on behind what is there.
        const auto read = (*client)->read(std::span(hello).subspan(got), 1s);
        if (!read || read->state != ReadState::Data) break;
        got += read->size;
      }
      (void)(*client)->write_all(*rtmp_server_hello(hello), 1s);  // and is gone
    }
  });
  // One connection from beginning to end: it waits until the state is no longer Connecting,
  // whether that went well or not, and then lets go of the stream.
  const auto connect = [&] {
    auto stream = publish_rtmp({fmt::format("rtmp://127.0.0.1:{}/live", listener->port()), "key", {}});
    while (stream->state() == ConnectionState::Connecting) std::this_thread::sleep_for(200us);
  };
  // Fifty connections go ahead uncounted, so that what is set up once for the whole process
  // doesn't look like a leak.
  for (int i = 0; i < 50; ++i) connect();
  std::this_thread::sleep_for(200ms);
  const Usage before = usage();
  const auto start = Clock::now();
  for (int i = 0; i < times; ++i) connect();
  const std::chrono::duration<double> took = Clock::now() - start;
  // The same pause as before the first measurement, for threads that are still ending.
  std::this_thread::sleep_for(200ms);
  const Usage after = usage();
  fmt::print("{} RTMP connections, {:.2f} ms each: memory {} -> {} KB, threads {} -> {}, descriptors {} -> {}\n", times,
             took.count() * 1000 / times, before.kb, after.kb, before.threads, after.threads, before.descriptors,
             after.descriptors);
  listener->stop();
  server.join();
}

}  // namespace

int main(int count, char** words) {
  stream_over_bad_line(count > 1 ? std::atoi(words[1]) : 20,
                       count > 3 ? static_cast<uint32_t>(std::atoi(words[3])) : 7);
  connect_again_and_again(count > 2 ? std::atoi(words[2]) : 1000);
  // _Exit doesn't flush the output, so the lines printed so far would be lost when they go to a
  // pipe or a file.
  std::fflush(stdout);
  std::_Exit(0);  // the connections' threads may still be about
}
