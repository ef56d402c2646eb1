// rooms: replay
// Records eight network inputs, 1080p30 at 6 Mbit/s, each into a file of its own, and says what that costs beside taking
// them in alone; then FFmpeg copies one such film in real time. Arguments: seconds (default 20).
#include <cstdio>
#include <fstream>
#include <thread>

#include "network/live_channel.h"
#include "network/live_muxer.h"
#include "network/mp4_demuxer.h"
#include "replay/live_recorder.h"
#include "support/media_probe.h"
#include "support/processor_seconds.h"
#include "temporary_folder.h"

using namespace zuno;

namespace {

// Finds the price of recording as a difference in processor time: send() feeds the same film to
// eight live channels at its real pace, first with nobody recording, then with a recorder thread
// on each channel. The recorders are stopped and joined before their files are probed, and the
// packets found there are set against the pictures sent. Last, the processor time of an ffmpeg
// child that copies the film is measured in the same unit, parts of one core.
constexpr int inputs = 8;
// Times count in steps of 100 ns, so one picture at 30 a second lasts about 333,333 of them.
constexpr int64_t second = 10'000'000;

// Loads the whole file and demuxes it in one call, keeping only the video packets in their order.
std::vector<VideoFrame> read_film(const std::filesystem::path& film) {
  std::ifstream in(film, std::ios::binary);
  const std::vector<uint8_t> bytes(std::istreambuf_iterator<char>(in), {});
  std::vector<FeedPacket> packets;
  Mp4Demuxer().demux(bytes, packets);
  std::vector<VideoFrame> pictures;
  for (FeedPacket& packet : packets) {
    if (auto* picture = std::get_if<VideoFrame>(&packet)) pictures.push_back(std::move(*picture));
  }
  return pictures;
}

// All inputs send the film over and over; the processor time that passes meanwhile.
double send(const std::vector<VideoFrame>& film, int seconds) {
  std::vector<LiveMuxer> muxers(inputs);
  const double before = processor_seconds(RUSAGE_SELF);
  const auto begin = std::chrono::steady_clock::now();
  for (int n = 0; n < seconds * 30; ++n) {
    // Each wait is reckoned from begin and not from the last picture, so delays and rounding do
    // not add up: pictures 1, 2 and 3 are due at 33, 66 and 100 ms.
    std::this_thread::sleep_until(begin + std::chrono::milliseconds(n * 1000 / 30));
    // The film has about 120 pictures, so picture 120 is film[0] again. With a keyframe every 60
    // pictures, the film starts over on one.
    VideoFrame picture = film[static_cast<size_t>(n) % film.size()];
    // The film's own times would jump back at each repeat; these keep rising. Both may be equal
    // because the film is encoded without B-frames.
    picture.decode_time = picture.show_time = n * second / 30;
    for (int i = 0; i < inputs; ++i) {
      const LiveChannelPtr channel = get_live_channel(std::to_string(i));
      auto fragment = muxers[static_cast<size_t>(i)].mux_live_sample(picture);
      if (!fragment) continue;
      // The init segment is read after the muxer has taken the first picture, and reaches the
      // channel before the first fragment does.
      if (n == 0) channel->set_live_init(muxers[static_cast<size_t>(i)].init_segment(), muxers[static_cast<size_t>(i)].codecs());
      channel->push_live_fragment(std::move(fragment->data), fragment->key, fragment->after_pause);
    }
  }
  return processor_seconds(RUSAGE_SELF) - before;
}

}  // namespace

int main(int count, char** arguments) {
  const int seconds = count > 1 ? std::atoi(arguments[1]) : 20;
  const TemporaryFolder folder;
  const std::string film = (folder / "film.mp4").string();
  run_and_read("ffmpeg -v error -f lavfi -i testsrc2=s=1920x1080:r=30 -t 4 -c:v libx264 -preset veryfast -bf 0 -g 60 -b:v 6M "
               "-minrate 6M -maxrate 6M -bufsize 6M -x264-params nal-hrd=cbr -pix_fmt yuv420p -movflags frag_keyframe+empty_moov '" +
               film + "'");
  const std::vector<VideoFrame> pictures = read_film(film);
  // Four seconds at 30 a second should give 120 pictures; far fewer mean that the film was not
  // made.
  if (pictures.size() < 100) return std::puts("ffmpeg is missing"), 1;

  const double alone = send(pictures, seconds);
  // The second run then starts on new channels, without fragments from the first.
  for (int i = 0; i < inputs; ++i) remove_live_channel(get_live_channel(std::to_string(i)));
  std::atomic<bool> stop{false};
  std::vector<std::jthread> recorders;
  for (int i = 0; i < inputs; ++i) {
    recorders.emplace_back([&, i] {
      InputFiles files("Input", folder.path(), "input" + std::to_string(i), std::make_shared<Guarded<InputProgress>>());
      record_live_input(std::to_string(i), files, stop);
    });
  }
  const double recorded = send(pictures, seconds);
  stop = true;
  // Destroying a jthread joins it, so every recorder has returned before its file is probed. stop
  // has to be set first.
  recorders.clear();
  int lost = 0;
  for (int i = 0; i < inputs; ++i) {
    const auto streams = probe_media(folder / ("input" + std::to_string(i) + ".mp4"));
    // In 20 s each input sends 600 pictures; a file without streams counts as 600 lost.
    lost += seconds * 30 - (streams.empty() ? 0 : static_cast<int>(streams[0].number("nb_read_packets")));
  }
  // With 1.6 s of processor time alone and 4.8 s recorded over 20 s, this prints 0.0200 of a core
  // for recording and 0.0100 for taking in.
  std::printf("%d inputs: %.4f of a core each to record, %.4f to take in; %d pictures lost\n", inputs,
              (recorded - alone) / seconds / inputs, alone / seconds / inputs, lost);

  // RUSAGE_CHILDREN also holds the ffmpeg that made the film, so that share is taken off again
  // below.
  const double before = processor_seconds(RUSAGE_CHILDREN);
  run_and_read("ffmpeg -v error -re -stream_loop -1 -i '" + film + "' -t " + std::to_string(seconds) + " -c copy '" +
               (folder / "copy.mp4").string() + "' 2>&1");
  std::printf("ffmpeg -c copy: %.4f of a core\n", (processor_seconds(RUSAGE_CHILDREN) - before) / seconds);
  return 0;
}
