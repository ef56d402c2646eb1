// rooms: replay
//
// What a full replay buffer of 60 s takes (1080p30, 6 Mbit/s), how long a mark of 8 s lasts beside a plain copy of as many
// bytes, what 500 marks leave in memory, and how long the export takes beside ffmpeg doing the same.

#include <fmt/format.h>
#include <malloc.h>
#include <stdlib.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <thread>

#include "cast/cast_engine.h"
#include "replay/replay_events.h"
#include "replay/replay_export.h"
#include "replay/replay_ring.h"
#include "state/app.h"
#include "support/encoded_clip.h"

using namespace zuno;
using namespace std::chrono_literals;
namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

namespace {

// Fills a replay ring through its packet channel and its own thread, then measures marks, memory
// and export against that full ring. The steps build on each other: the ring must have taken in
// all pictures before the first mark, and the events are cleared before the export so that it
// holds three known clips. Everything is written to a temporary folder, which goes only after the
// ring's thread has ended.
constexpr int64_t second = 10'000'000;

double ms_since(Clock::time_point start) { return std::chrono::duration<double, std::milli>(Clock::now() - start).count(); }

// The kernel gives VmRSS in kB, so 204800 reads as 200 MB. Without that line the answer is 0.
double resident_mb() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmRSS:")) return std::stod(line.substr(6)) / 1024;
  }
  return 0;
}

// Takes a copy, so the caller's order stays. Of 15 values it returns the eighth; the list must not
// be empty.
double median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

// Twelve seconds of noise at the full bit rate; repeated, they fill the buffer.
std::vector<PipelineMessage> noisy_film() {
  auto encoder = open_video_encoder({.width = 1920, .height = 1080, .kbps = 6000, .keyframe_secs = 2}).value();
  // A full luma plane and half as many bytes of chroma, 3,110,400 in all. The chroma stays at 128,
  // which is neutral grey.
  std::vector<uint8_t> picture(1920 * 1080 * 3 / 2, 128);
  std::vector<PipelineMessage> film;
  uint32_t noise = 1;
  for (int64_t n = 0; n < 360; ++n) {
    // Every fourth luma byte gets new noise, plus a ramp that climbs with the rows. The sum lies
    // between 100 and 100 + 31 + 63 = 194, so it fits a byte. The generator wraps at 32 bits and
    // starts from a fixed value, so each run encodes the same film.
    for (size_t i = 0; i < 1920 * 1080; i += 4) picture[i] = static_cast<uint8_t>(100 + (noise = noise * 1664525 + 1013904223) % 32 + i / 1920 % 64);
    auto packets = encoder->encode(picture, n * second / 30).value();
    // One call to encode may give any number of packets, so the whole range is added.
    film.insert(film.end(), packets.begin(), packets.end());
  }
  return film;
}

}  // namespace

int main() {
  char folder[] = "/tmp/zuno-bench-replay-XXXXXX";
  if (!mkdtemp(folder)) return 1;
  // Set before App is built, so that whatever looks for the data folder from then on finds this
  // one.
  setenv("ZUNO_DATA_DIR", folder, 1);
  App app;
  app.cast = std::make_shared<CastEngine>();
  app.shared->settings.lock()->cast.recorders = {RecorderCfg()};
  app.shared->settings.lock()->cast.recorders[0].folder = folder;

  const std::vector<PipelineMessage> film = noisy_film();
  auto [sender, receiver] = make_channel<PipelineMessage>(0);
  PipelineParts parts;
  parts.packets = std::move(receiver);
  parts.stop = std::make_shared<std::atomic<bool>>(false);
  parts.status = std::make_shared<Guarded<PipelineStatus>>();
  const auto ring = std::make_shared<ReplayRing>(60 * second, VideoEncodeSettings{}, false);
  std::thread thread([&] { run_replay_ring_thread(parts, ring); });
  // Read after the film is made, so that the film's own memory is not charged to the buffer.
  const double before = resident_mb();
  // Seven rounds of 12 s make 84 s, more than the 60 s the ring is made for, so it also has to let
  // old pictures go.
  for (int64_t round = 0; round < 7; ++round) {
    for (const PipelineMessage& message : film) {
      auto picture = std::get<EncodedVideoPacket>(message);
      // Moves each round behind the one before: round 6 adds 72 s, and its last picture is at
      // about 83.97 s.
      picture.time += round * 12 * second;
      // Copies the bytes themselves. Otherwise all rounds would share the buffers of the one film,
      // and the memory figure would come out far too small.
      picture.data = std::make_shared<const std::vector<uint8_t>>(*picture.data);
      sender.send(picture);
    }
  }
  while (!replay_buffer_span() || replay_buffer_span()->last < 84 * second - second / 10) std::this_thread::sleep_for(10ms);
  // By now the span has reached 83.9 s, which only the last few pictures of the last round can
  // bring about.
  const double held = replay_buffer_span()->seconds();
  fmt::print("buffer: {:.1f} s, {:.1f} MB of pictures, {:.1f} MB of memory\n", held, static_cast<double>(ring->bytes()) / 1e6,
             resident_mb() - before);

  std::vector<double> marks, copies;
  // 6 Mbit/s for 8 s is 48 Mbit, or 6 MB.
  const std::string bytes(6'000'000, 'x');  // 8 s
  for (int i = 0; i < 15; ++i) {
    auto start = Clock::now();
    if (!mark_replay_event(app, "last", 8)) return 1;
    marks.push_back(ms_since(start));
    start = Clock::now();
    // The stream is a temporary that closes at the end of the statement, so flushing and closing
    // are timed too.
    std::ofstream(fs::path(folder) / "copy", std::ios::binary).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    copies.push_back(ms_since(start));
  }
  fmt::print("mark of 8 s: {:.0f} ms; writing 6 MB: {:.0f} ms\n", median(marks), median(copies));

  // The first 60 marks come before the baseline, so that what grows only at the start is not taken
  // for growth with each mark.
  for (int i = 0; i < 60; ++i) (void)mark_replay_event(app, "last", 1);
  // Hands freed heap pages back to the system; otherwise resident memory would still show them as
  // used.
  malloc_trim(0);
  const double after_60 = resident_mb();
  for (int i = 0; i < 500; ++i) (void)mark_replay_event(app, "last", 1);
  malloc_trim(0);
  fmt::print("memory after 60 marks: {:.1f} MB, after 500 more: {:.1f} MB\n", after_60, resident_mb());

  // The export takes the collected events, so the many short marks have to go first. Three marks
  // of 8 s then make the 24 s.
  replay_state().lock()->events.clear();
  for (int i = 0; i < 3; ++i) (void)mark_replay_event(app, "last", 8);
  // One line for each clip, in the form that ffmpeg's concat demuxer reads.
  std::string list;
  for (const ReplayEvent& event : replay_state().lock()->events) list += "file '" + event.angles[0].clip->path.string() + "'\n";
  std::ofstream(fs::path(folder) / "list.txt") << list;
  for (int i = 0; i < 2; ++i) {
    auto start = Clock::now();
    if (!export_replay_highlights(app, collect_replay_events(false, {}), 1)) return 1;
    while (replay_state().lock()->exported->running) std::this_thread::sleep_for(5ms);
    // The export runs in the background and is polled every 5 ms, so the figure may be a few
    // milliseconds too long.
    const double own = ms_since(start);
    start = Clock::now();
    // -safe 0 lets the list name files by absolute path.
    const std::string command = fmt::format(
        "nice -n 5 ffmpeg -v error -y -f concat -safe 0 -i {0}/list.txt -an -r 30 -c:v libx264 -preset veryfast -tune zerolatency -g 30 "
        "-b:v 8709k -maxrate 8709k -bufsize 8709k -movflags faststart {0}/reference.mp4", folder);
    if (std::system(command.c_str()) != 0) return 1;
    const double reference = ms_since(start);
    // 3000 ms against 2000 ms prints as 1.50 times; below 1 the export is the faster one.
    fmt::print("export of 24 s: {:.0f} ms, ffmpeg: {:.0f} ms ({:.2f} times)\n", own, reference, own / reference);
  }
  // The stop flag stays false, so closing the channel is what tells the ring's thread to end; only
  // then can it be joined.
  sender.close();
  thread.join();
  fs::remove_all(folder);
}
