// rooms: cast
// Streams a moving 1080p30 picture with sound at 6 Mbit/s by RTMP, then lets FFmpeg's x11grab do the same with the same
// encoder settings, to the same kind of server. Brings its own display. Argument: seconds (default 30).
#include <spawn.h>
#include <sys/wait.h>

#include <csignal>
#include <cstdio>
#include <fstream>

#include "cast/stream_pipeline.h"
#include "platform/sockets.h"
#include "support/moving_picture.h"
#include "support/own_display.h"
#include "support/processor_seconds.h"

extern char** environ;

using namespace zuno;
using namespace std::chrono_literals;

namespace {

// Reads the resident memory in kB from the VmRSS line; atol skips the blanks in front of the
// number and stops at the unit behind it. Without such a line the answer is 0.
long memory_kb() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmRSS:")) return std::atol(line.c_str() + 6);
  }
  return 0;
}

// Takes one stream and throws it away. Its own processor time counts for nobody: it is never waited for in between.
struct Server {
  // Port 0 leaves the choice of a free port to the system. Its number goes into the url, which
  // ffmpeg listens at and the stream is then sent to, so both must use this one string.
  const std::string url = "rtmp://127.0.0.1:" + std::to_string((*listen_tcp("127.0.0.1", 0))->port()) + "/live/key";
  pid_t process = 0;
  Server() {
    // With -listen 1 ffmpeg is the server; copying into the null format spares it decoding and
    // writing.
    const char* words[] = {"ffmpeg", "-v",   "quiet", "-listen", "1", "-i",   url.c_str(),
                           "-c",     "copy", "-f",    "null",    "-", nullptr};
    posix_spawnp(&process, "ffmpeg", nullptr, nullptr, const_cast<char**>(words), environ);
    // posix_spawnp returns once the process is started, not when it listens, so the sender has to
    // be held back a moment.
    std::this_thread::sleep_for(1s);
  }
  ~Server() {
    // RUSAGE_CHILDREN counts a child from the moment it was waited for. As this happens at the end
    // of main, neither server is in the figures taken there.
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
  }
};

}  // namespace

int main(int count, char** arguments) {
  const int seconds = count > 1 ? std::atoi(arguments[1]) : 30;
  const OwnDisplay display("1920x1080x24");
  if (!display.ready()) return std::puts("Xvfb is missing"), 1;
  const MovingPicture picture({1920, 1080}, 30);
  const Server our_server, their_server;

  CastEngine engine;
  // Whatever source is asked for, the rectangle of the whole screen is captured, so "pgm:0" needs
  // no window.
  engine.set_capture_resolver([](const std::string&) { return CaptureTarget(Rect{0, 0, 1920, 1080}); });
  StreamStart start;
  start.id = "0";
  start.label = "bench";
  start.url = our_server.url;
  start.video.source = "pgm:0";
  if (auto started = start_stream_pipeline(engine, 30, AudioCaptureMode::App, std::move(start)); !started) {
    return std::puts(started.error().full().c_str()), 1;
  }
  // Connecting and the first pictures fall into these five seconds and stay out of both the memory
  // and the processor time compared below.
  std::this_thread::sleep_for(5s);
  const long memory = memory_kb();
  // RUSAGE_SELF covers the threads of this process together, so the share may exceed one core: 45
  // s spent in 30 s are 150 %.
  const double before = processor_seconds(RUSAGE_SELF);
  std::this_thread::sleep_for(std::chrono::seconds(seconds));
  const double ours = processor_seconds(RUSAGE_SELF) - before;
  const CastStatus status = engine.status();
  const PipelineStatus& stream = status.outputs.front().status;
  std::printf(
      "ours    %6.2f s of processor time (%.0f %% of a core), %.1f pictures a second, %u kbps, %llu dropped, "
      "memory %ld -> %ld KB, %s\n",
      ours, ours * 100 / seconds, static_cast<double>(status.engine.fps), stream.kbps,
      static_cast<unsigned long long>(stream.dropped), memory, memory_kb(),
      std::string(pipeline_state_name(stream.state)).c_str());
  // Our stream ends before FFmpeg's begins, or the two would compete for the processor.
  engine.stop_all();

  // The shell that std::system starts puts in $DISPLAY. Rate, size and length must agree with our
  // stream above, or the two figures can't be compared.
  const std::string command =
      "ffmpeg -v error -f x11grab -framerate 30 -video_size 1920x1080 -draw_mouse 0 -i $DISPLAY -f lavfi -i "
      "anullsrc=r=48000:cl=stereo -c:v libx264 -preset veryfast -tune zerolatency -profile:v high -pix_fmt yuv420p "
      "-threads 3 "
      "-b:v 6000k -maxrate 6000k -bufsize 6000k -g 60 -c:a aac -b:a 160k -t " +
      std::to_string(seconds) + " -f flv " + their_server.url;
  // std::system waits for its shell, so what the children's time grows by is what this command
  // took.
  const double earlier = processor_seconds(RUSAGE_CHILDREN);
  if (std::system(command.c_str()) != 0) return std::puts("ffmpeg failed"), 1;
  const double theirs = processor_seconds(RUSAGE_CHILDREN) - earlier;
  std::printf("FFmpeg  %6.2f s of processor time (%.0f %% of a core)\n", theirs, theirs * 100 / seconds);
}
