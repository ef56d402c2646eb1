// rooms: media
// A playable copy of an HEVC clip, beside the ffmpeg program with the same encoder settings. From the source folder:
//   build/release/tests/bench_transcode [clip]
#include <fmt/format.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <tuple>

#include "media/transcoder.h"
#include "media/video_reader.h"

using namespace zuno;

namespace {

struct Cost {
  double wall, processor;  // seconds; the second hardly depends on what else the machine does
};

// Runs the work once. Children count after they were waited for, which std::system does, so the
// same function measures our code in this process and ffmpeg in another.
Cost cost(const std::function<void()>& work) {
  const auto processor = [] {
    double sum = 0;
    for (const int who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
      rusage used{};
      getrusage(who, &used);
      // Time in the program and in the kernel for it, in seconds: 2 s and 500,000 us make 2.5.
      for (const timeval& time : {used.ru_utime, used.ru_stime}) sum += static_cast<double>(time.tv_sec) + 1e-6 * static_cast<double>(time.tv_usec);
    }
    return sum;
  };
  const auto start = std::chrono::steady_clock::now();
  const double before = processor();
  work();
  return {std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(), processor() - before};
}

// Both sides get the same clip; the size that the reader gives for a 1920x1080 box becomes
// ffmpeg's scale.
void run(const std::string& clip) {
  const auto reader = VideoReader::open(clip, {.box = Size{1920, 1080}});
  if (!reader) return fmt::print("{}\n", reader.error().full());
  const Size size = reader->size();
  const std::string ours = "build/bench-ours.mp4", theirs = "build/bench-ffmpeg.mp4";
  // 1920x1080 gives 2,073,600 * 420 / 100,000 = 8709 kbit/s; 640x360 would give 967 and is raised
  // to 2000. Multiplied in 64 bits, as 3840x2160 times 420 no longer fits an int.
  const auto kbps = std::clamp<int64_t>(int64_t{size.w} * size.h * 420 / 100'000, 2'000, 20'000);
  // A key picture every two seconds: 29.97 pictures a second give 59.94, printed as 60. -y lets
  // the second round write over the first one's file.
  const std::string command = fmt::format(
      "ffmpeg -nostdin -v error -y -i '{}' -vf scale={}:{} -pix_fmt nv12 -c:v libx264 -preset veryfast -profile:v high "
      "-b:v {}k -g {:.0f} -bf 0 -c:a aac -b:a 160k -ar 48000 -ac 2 -movflags frag_keyframe+delay_moov+default_base_moof {}",
      clip, size.w, size.h, kbps, reader->frame_rate() * 2, theirs);
  fmt::print("{}: {:.1f} s of video\n", clip, reader->duration());
  // In the second round the clip has been read before by both, so neither has the disk against it
  // alone.
  for (int round = 0; round < 2; ++round) {
    const Cost own = cost([&] {
      const auto made = transcode_to_mp4({.source = clip, .destination = ours, .box = {1920, 1080}});
      if (!made) fmt::print("{}\n", made.error().full());
    });
    // The negation makes use of the result, which a cast to void alone doesn't do for every
    // compiler.
    const Cost other = cost([&] { (void)!std::system(command.c_str()); });
    for (const auto& [who, spent, file] : {std::tuple("Zuno", own, ours), std::tuple("ffmpeg", other, theirs)}) {
      fmt::print("  {:<7}{:7.2f} s, {:6.2f} s of processor time, {:.1f} MB\n", who, spent.wall, spent.processor,
                 static_cast<double>(std::filesystem::file_size(file)) / 1e6);
    }
  }
  std::filesystem::remove(ours);
  std::filesystem::remove(theirs);
}

}  // namespace

int main(int count, char** arguments) {
  if (count > 1) return run(arguments[1]), 0;
  // Makes the samples first; if that fails there is nothing to measure, and the program ends with
  // 1.
  if (std::system("tests/samples/make-samples build/samples video/v1080p30_hevc.mp4 video/v4k30_hevc.mp4 video/clip.mkv")) return 1;
  for (const char* clip : {"v1080p30_hevc.mp4", "v4k30_hevc.mp4", "clip.mkv"}) run(fmt::format("build/samples/video/{}", clip));
}
