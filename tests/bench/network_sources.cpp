// rooms: devices selftest
// What a source of 1080p30 costs that comes in by NDI or OMT, before the pages decode it: while somebody looks, and while
// nobody does. Beside it, encoding its pictures alone. Then what opening and closing it many times leaves behind.
#include <malloc.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "devices/ndi_library.h"
#include "devices/network_inputs.h"
#include "devices/network_outputs.h"
#include "devices/network_sources.h"
#include "devices/omt_library.h"
#include "network/live_encoder.h"
#include "network/live_input.h"
#include "platform/process.h"
#include "selftest/process_usage.h"
#include "temporary_folder.h"

using namespace zuno;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

constexpr uint32_t width = 1920, height = 1080, fps = 30;

// Something that moves, as a second of pictures.
std::vector<SharedBytes> make_pictures() {
  std::vector<SharedBytes> pictures;
  for (size_t n = 0; n < fps; ++n) {
    std::vector<uint8_t> picture(width * height * 3 / 2, 128);
    // The picture moves by 8 pixels each time. The parts reach at most 199 and 35, so the sum of
    // 234 fits a byte.
    for (size_t i = 0; i < width * height; ++i) picture[i] = static_cast<uint8_t>((i % width + n * 8) / 8 % 200 + i / width / 30);
    pictures.push_back(std::make_shared<const std::vector<uint8_t>>(std::move(picture)));
  }
  return pictures;
}

template <class Each>
void at_rate(std::chrono::seconds time, Each each) {
  // Each moment is counted from the beginning, so a late turn doesn't delay the ones after it.
  // Multiplying before dividing keeps the rate exact: n = 30 is due after 1 s sharp. If a call
  // takes longer than its share, the next follows without a pause.
  const auto begin = Clock::now();
  for (int64_t n = 0; n < time.count() * fps; ++n) {
    std::this_thread::sleep_until(begin + n * 1'000'000us / fps);
    each(n);
  }
}

// Both are asked to load before either is waited for.
void load_libraries() {
  load_ndi_runtime();
  load_omt_library();
  wait_for_ndi(1min);
  wait_for_omt(1min);
}

[[noreturn]] void send() {
  load_libraries();
  const auto ndi = open_ndi_output("Bench", {width, height, fps}).value(), omt = open_omt_output("Bench", {width, height, fps}).value();
  const auto pictures = make_pictures();
  // The hour is only an upper bound; main() ends this process when it is done.
  at_rate(1h, [&](int64_t n) {
    // In units of 100 ns and starting with the first picture's end, 333'333, not with 0. Each
    // picture comes with its share of silence: 48'000 / 30 frames of two channels are 3'200
    // samples.
    const int64_t time = (n + 1) * 10'000'000 / fps;
    for (FrameOutput* output : {ndi.get(), omt.get()}) {
      (void)output->send_picture({pictures[size_t(n) % fps], time});
      (void)output->send_sound({std::vector<int16_t>(48'000 / fps * 2), time});
    }
  });
  _exit(0);
}

// Counts this process alone, so the sender's work stays out. The time given must be how long the
// work lasts: 5 s of processor time in 10 s is 0.50.
double used_cores(std::chrono::seconds time, const std::function<void()>& work) {
  const auto before = processor_time(getpid());
  work();
  return std::chrono::duration<double>(processor_time(getpid()) - before) / time;
}

// Has no limit: it returns only once the channel is active.
void wait_for_picture(LiveChannel& channel) {
  while (!channel.get_live_status().active) std::this_thread::sleep_for(5ms);
}

}  // namespace

int main(int count, char** words) {
  mallopt(M_ARENA_MAX, 2);  // as in the program
  if (count > 1 && !std::strcmp(words[1], "send")) send();
  const int repetitions = count > 1 ? std::atoi(words[1]) : 1000;
  const TemporaryFolder folder;
  const std::filesystem::path here = std::filesystem::path(program_path()).parent_path(), build = here.parent_path();
  for (const auto& file : std::filesystem::directory_iterator(build)) {  // the programs beside Zuno are looked for here
    // Collects the error instead of throwing, as the link may be left from an earlier run.
    std::error_code there;
    if (file.path().filename().native().starts_with("zuno-")) create_symlink(file, here / file.path().filename(), there);
  }
  // These are set before the fork, so that the sender gets the same libraries and the same folder
  // as this process.
  setenv("ZUNO_NDI_DLL", (build / "standin/libndi.so.6").c_str(), 1);
  setenv("ZUNO_OMT_DLL", (build / "standin/libomt.so").c_str(), 1);
  setenv("ZUNO_STANDIN_DIR", folder.path().c_str(), 1);
  // Sending happens in a process of its own, so that its cost doesn't mix with that of receiving.
  // It starts this program anew with the word that main() checks for above.
  const pid_t sender = fork();
  if (sender == 0) execl(program_path().c_str(), program_path().c_str(), "send", nullptr);
  load_libraries();
  add_network_source_schemes();

  const auto pictures = make_pictures();
  const auto encoder = open_live_encoder({width, height}, fps).value();
  std::printf("encoding alone: %.2f of a core\n", used_cores(10s, [&] {
                at_rate(10s, [&](int64_t n) { (void)encoder->encode(*pictures[size_t(n) % fps], n * 10'000'000 / fps); });
              }));
  for (const auto& [scheme, list] : {std::pair("ndi://", &list_ndi_sources), std::pair("omt://", &list_omt_sources)}) {
    // The sender needs a while to start up, so the list is asked for again until something is in
    // it.
    std::vector<std::string> found;
    while (found.empty()) found = list(500ms).value();
    // Stays the same for all openings of this scheme; only the input is made anew.
    const LiveChannelPtr channel = get_live_channel(scheme);
    const auto open = [&] { return open_live_input(channel, scheme + found[0]).value(); };
    {
      const LiveInput input = open();
      wait_for_picture(*channel);
      std::this_thread::sleep_for(6s);
      std::printf("%s while nobody looks: %.2f of a core\n", scheme, used_cores(10s, [] { std::this_thread::sleep_for(10s); }));
      // The subscription is what makes somebody look. Until here nobody has read from the channel,
      // and the input itself is the same one.
      const auto reader = channel->subscribe_live_channel(NewFormat::Follow, 1'000'000);
      int came = 0;
      const double cores = used_cores(10s, [&] {
        const auto end = Clock::now() + 10s;
        while (reader->pieces.receive_until(end)) ++came;
      });
      std::printf("%s while somebody looks: %.2f of a core, %.1f pictures a second\n", scheme, cores, came / 10.0);
    }
    const auto show = [&](int times) {
      const ProcessUsage usage = sample_process_usage().own;
      // The C library keeps what was given back for later.
      const struct mallinfo2 heap = mallinfo2();
      std::printf("%s after %d times: %.1f MB, %.1f of them in use, %u threads, %u descriptors\n", scheme, times, usage.private_mb,
                  double(heap.uordblks + heap.hblkhd) / 1e6, usage.threads, usage.handles);
    };
    for (int i = 0; i <= repetitions; ++i) {
      // With 1'000 repetitions this shows at 20, 250, 500, 750 and 1'000. The figures come before
      // the opening, so i is the number of rounds completed. With 0 repetitions the first test is
      // already true and the division by zero is never reached.
      if (i == std::min(20, repetitions) || (i > 0 && i * 4 % repetitions == 0)) show(i);
      // Closed again at the end of each turn, after 50 ms.
      const LiveInput input = open();
      std::this_thread::sleep_for(50ms);
    }
  }
  kill(sender, SIGTERM);
  // Collects the ended child, so that none is left behind as a zombie.
  waitpid(sender, nullptr, 0);
}
