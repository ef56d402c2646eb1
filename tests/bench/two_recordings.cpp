// rooms: cast
// Records the same moving picture twice at once, 1080p30 and 720p30, and watches pictures, losses and memory. Brings
// its own display. Arguments: minutes (default 1; the promise is for 10).
#include <cstdio>
#include <fstream>

#include "support/moving_picture.h"
#include "support/own_display.h"
#include "support/record_screen.h"

using namespace zuno;

namespace {

// statm counts in pages, the whole size first and the resident part second: 25,600 pages of 4096
// bytes are 100 MiB.
double resident_mib() {
  std::ifstream facts("/proc/self/statm");
  long pages = 0, resident = 0;
  facts >> pages >> resident;
  return static_cast<double>(resident * sysconf(_SC_PAGESIZE)) / 1048576;
}

}  // namespace

int main(int count, char** arguments) {
  int minutes = count > 1 ? std::atoi(arguments[1]) : 1;
  OwnDisplay display("1920x1080x24");
  if (!display.ready()) return std::puts("Xvfb is missing"), 1;
  // An array and not a pointer to a literal, since mkdtemp writes the name it found over the six
  // X.
  char folder[] = "/tmp/zuno-bench-XXXXXX";
  if (!mkdtemp(folder)) return 1;
  MovingPicture picture({1920, 1080}, 30);
  CastEngine engine;
  engine.set_capture_resolver([](const std::string&) { return CaptureTarget(Rect{0, 0, 1920, 1080}); });

  VideoEncodeSettings large, small;
  // Both record one source; the small one differs in size and bit rate, so the two run side by
  // side in one engine.
  large.source = small.source = "pgm:0";
  small.width = 1280;
  small.height = 720;
  small.video_kbps = 2500;
  std::vector<std::string> files{record_screen(engine, "large", large, folder), record_screen(engine, "small", small, folder)};
  // What the recordings allocate as they begin should not count as growth, so the first
  // measurement comes after 20 seconds.
  std::this_thread::sleep_for(std::chrono::seconds(20));
  double warm = resident_mib();
  for (int minute = 1; minute <= minutes; ++minute) {
    // 20 seconds of the first minute are over already; with 40 more the reports fall on whole
    // minutes.
    std::this_thread::sleep_for(std::chrono::seconds(minute == 1 ? 40 : 60));
    CastStatus status = engine.status();
    std::printf("minute %2d: %.1f pictures/s, %.1f MiB", minute, static_cast<double>(status.engine.fps), resident_mib());
    for (const NamedStatus& output : status.outputs) {
      std::printf(", %s %.1f MB, %lu dropped", output.id.c_str(), static_cast<double>(output.status.bytes) / 1e6, output.status.dropped);
    }
    std::puts("");
    std::fflush(stdout);
  }
  // The warm value was taken a third of a minute in, so 10 minutes leave 9.67 to divide by, and
  // one minute leaves 0.67.
  double growth = (resident_mib() - warm) / (minutes - 1 / 3.0);
  // The recordings must have ended before their files are opened to count the pictures.
  engine.stop_all();
  std::printf("memory grew by %.2f MiB a minute\n", growth);
  for (const std::string& file : files) {
    MovingPicture::Count pictures = MovingPicture::count(file);
    // 30 pictures a second for 60 seconds make 1800 a minute.
    std::printf("%s: %zu of %d pictures, %zu different\n", file.c_str(), pictures.all, minutes * 1800, pictures.different);
  }
  std::filesystem::remove_all(folder);
}
