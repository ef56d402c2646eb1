// rooms: cast
// Records a moving 1080p30 picture with sound, then lets FFmpeg's x11grab do the same with the same encoder settings.
// Brings its own display. Arguments: seconds (default 20), and anything to keep the files.
#include <cstdio>

#include "support/moving_picture.h"
#include "support/own_display.h"
#include "support/processor_seconds.h"
#include "support/record_screen.h"

using namespace zuno;

namespace {

// Records the same moving picture twice, one after the other on one private display, and compares
// processor time, pictures and file size. CastEngine works inside this process, so its time comes
// from RUSAGE_SELF; ffmpeg is a child, so its time comes from RUSAGE_CHILDREN. The display has to
// be ready before the picture and the engine start, and both files must be finished before
// report() counts their pictures.
void report(const char* who, const std::string& file, double processor, int seconds) {
  MovingPicture::Count pictures = MovingPicture::count(file);
  std::printf("%-10s %5zu pictures, %5.2f different ones a second, %6.2f s of processor time (%.0f %% of a core), %.1f MB\n",
              who, pictures.all, static_cast<double>(pictures.different) / seconds, processor, processor * 100 / seconds,
              static_cast<double>(std::filesystem::file_size(file)) / 1e6);
}

}  // namespace

int main(int count, char** arguments) {
  int seconds = count > 1 ? std::atoi(arguments[1]) : 20;
  OwnDisplay display("1920x1080x24");
  if (!display.ready()) return std::puts("Xvfb is missing"), 1;
  // mkdtemp writes the real name over the X's, so this must be a writable array.
  char folder[] = "/tmp/zuno-bench-XXXXXX";
  if (!mkdtemp(folder)) return 1;
  MovingPicture picture({1920, 1080}, 30);
  // Gives the picture time to reach the screen before recording starts.
  std::this_thread::sleep_for(std::chrono::seconds(1));

  VideoEncodeSettings settings;
  settings.source = "pgm:0";
  CastEngine engine;
  // Whatever source is asked for, the answer is the whole screen, so "pgm:0" needs no Program
  // window here.
  engine.set_capture_resolver([](const std::string&) { return CaptureTarget(Rect{0, 0, 1920, 1080}); });
  double before = processor_seconds(RUSAGE_SELF);
  std::string ours = record_screen(engine, "ours", settings, folder);
  std::this_thread::sleep_for(std::chrono::seconds(seconds));
  // Read while the output is still running, before stop_all ends it.
  uint64_t dropped = engine.status().outputs.front().status.dropped;
  engine.stop_all();
  // Taken after stop_all, so the work of ending the recording counts too.
  double our_time = processor_seconds(RUSAGE_SELF) - before;

  std::string theirs = std::string(folder) + "/ffmpeg.mp4";
  // The shell fills in $DISPLAY. anullsrc supplies silent stereo, so ffmpeg has sound to encode as
  // well.
  std::string command =
      "ffmpeg -v error -f x11grab -framerate 30 -video_size 1920x1080 -draw_mouse 0 -i $DISPLAY -f lavfi -i "
      "anullsrc=r=48000:cl=stereo -c:v libx264 -preset veryfast -tune zerolatency -profile:v high -pix_fmt yuv420p -threads 3 "
      "-b:v 6000k -maxrate 6000k -bufsize 6000k -g 60 -c:a aac -b:a 160k -t " +
      std::to_string(seconds) + " " + theirs;
  // A child's time is added only once it has been waited for, which std::system does before it
  // returns.
  before = processor_seconds(RUSAGE_CHILDREN);
  if (std::system(command.c_str()) != 0) return std::puts("ffmpeg failed"), 1;
  double their_time = processor_seconds(RUSAGE_CHILDREN) - before;

  std::printf("%d s of 1080p30, H.264 6000 kbps veryfast, AAC 160 kbps; dropped packets: %lu\n", seconds, dropped);
  report("Zuno", ours, our_time, seconds);
  report("x11grab", theirs, their_time, seconds);
  // A second argument, whatever it says, skips the removal of the folder; the comma drops printf's
  // result and returns 0.
  if (count > 2) return std::printf("the files stay in %s\n", folder), 0;
  std::filesystem::remove_all(folder);
}
