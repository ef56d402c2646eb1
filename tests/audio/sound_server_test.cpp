// The mixer with a sound server of the test's own and players in place of pages.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <numbers>
#include <optional>
#include <thread>

#include "audio/audio_mixer.h"
#include "platform/process.h"
#include "temporary_folder.h"

using namespace zuno;
using namespace std::chrono_literals;

namespace {

constexpr const char* hall_channels = "aux0,aux1,aux2,aux3,aux4,aux5,aux6,aux7";

// Runs a command for as long as the object lives. It can't be copied, as two destructors would
// then kill and wait for the same process id.
class Program {
 public:
  explicit Program(std::vector<std::string> words) {
    std::vector<char*> arguments;
    // execvp() wants writable pointers with a null at the end; they point into words, which this
    // constructor owns, so they hold until the child has called it.
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    process_ = fork();
    if (process_ != 0) return;
    const int null = open("/dev/null", O_RDWR);
    for (int stream : {0, 1, 2}) dup2(null, stream);
    execvp(arguments[0], arguments.data());
    // Reached only if execvp() failed. _exit() skips the exit handlers and buffers that the child
    // got from the test program.
    _exit(127);
  }
  ~Program() {
    // After a failed fork() the id is -1, and kill() with that would signal every process that the
    // user may signal.
    if (process_ <= 0) return;
    kill(process_, SIGKILL);
    // Collects the ended child, so that it doesn't stay behind as a zombie.
    waitpid(process_, nullptr, 0);
  }
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;
  int process() const { return process_; }

 private:
  pid_t process_;
};

bool comes_true(const std::function<bool()>& test) {
  // 400 tries with 25 ms between them make about 10 s, and longer if the test itself takes time.
  for (int i = 0; i < 400; ++i, std::this_thread::sleep_for(25ms)) {
    if (test()) return true;
  }
  return false;
}

// A minute of a tone that measures `lufs`.
std::string write_tone(const TemporaryFolder& folder, const std::string& name, double lufs) {
  // A 1 kHz sine that is equal in both channels measures about its peak in decibels: -20 gives
  // 3'277, a peak of 0.1, and -8 gives one of 0.4.
  const double amplitude = 32767 * std::pow(10, lufs / 20);
  std::vector<int16_t> second(96'000);
  for (size_t i = 0; i < second.size(); ++i) {
    // i / 2 is a whole-number division, so left and right of a frame get the same value. A second
    // holds 1'000 full waves, and its repeats join without a click.
    second[i] =
        static_cast<int16_t>(amplitude * std::sin(2 * std::numbers::pi * 1'000 * static_cast<double>(i / 2) / 48'000));
  }
  std::ofstream file(folder / name, std::ios::binary);
  for (int n = 0; n < 60; ++n) file.write(reinterpret_cast<const char*>(second.data()), 192'000);
  return folder / name;
}

std::vector<std::string> play(const std::string& file, const std::string& device = "") {
  std::vector<std::string> words = {"pacat", "--raw", "--rate=48000", "--channels=2", "--format=s16le",
                                    "--latency-msec=50"};
  if (!device.empty()) words.push_back("--device=" + device);
  words.push_back(file);
  return words;
}

// How loud each channel of the output "hall" is for half a second.
std::array<float, 8> hall_peaks(const TemporaryFolder& folder) {
  const std::string file = folder / "hall.raw";
  // The recording of an earlier call would otherwise meet the size check below at once.
  std::filesystem::remove(file);
  const Program recorder({"parec", "--raw", "--rate=48000", "--format=s16le", "--latency-msec=50", "--no-remix",
                          "--channels=8", std::string("--channel-map=") + hall_channels, "--device=hall.monitor", file});
  std::vector<int16_t> samples(8 * 24'000);
  const auto size = static_cast<std::streamsize>(samples.size() * 2);
  // If the recording stays too short, the samples not read remain 0 and so do their peaks.
  comes_true([&] { return std::filesystem::exists(file) && std::filesystem::file_size(file) >= size_t(size); });
  std::ifstream(file, std::ios::binary).read(reinterpret_cast<char*>(samples.data()), size);
  std::array<float, 8> peaks{};
  for (size_t i = 0; i < samples.size(); ++i) {
    peaks[i % 8] = std::max(peaks[i % 8], std::abs(float(samples[i])) / 32'768);
  }
  return peaks;
}

}  // namespace

// Follows one mixer through a sequence in which each step builds on the settings and players left
// by the one before, so the order matters. The foreign player is loud and the page quiet, which
// lets the level alone tell which of them is heard.
TEST(AudioMixer, hears_and_governs_what_the_program_plays) {
  if (std::system("command -v pulseaudio >/dev/null") != 0) GTEST_SKIP() << "pulseaudio is not installed";
  const TemporaryFolder folder;
  const std::string socket = folder / "pulse/native";
  // Set before anything is started, because the server and the players inherit these variables;
  // they keep the test away from the user's own sound server and its settings.
  setenv("XDG_RUNTIME_DIR", folder.path().c_str(), 1);
  setenv("HOME", folder.path().c_str(), 1);
  setenv("PULSE_SERVER", ("unix:" + socket).c_str(), 1);
  const std::string own = write_tone(folder, "own.raw", -20), foreign = write_tone(folder, "foreign.raw", -8);
  const Program server({"pulseaudio", "--daemonize=no", "--exit-idle-time=-1", "-n", "--load=module-stream-restore",
                        "--load=module-native-protocol-unix", "--load=module-null-sink sink_name=speakers",
                        "--load=module-null-sink sink_name=room",
                        "--load=module-remap-source master=room.monitor source_name=mic",
                        std::string("--load=module-null-sink sink_name=hall channels=8 channel_map=") + hall_channels});
  ASSERT_TRUE(comes_true([&] { return std::filesystem::exists(socket); }));

  std::optional<Program> other(play(foreign));
  start_page_sound("zuno_test");
  const auto shared = std::make_shared<SharedState>();
  const auto mixer = std::make_shared<AudioMixer>(shared);
  {
    // The player counts as part of the program while this guest lives; its peak of 0.4 is above
    // the 0.3 asked for.
    const SoundGuest window = host_program_sound(other->process());
    EXPECT_TRUE(comes_true([&] { return mixer->read_program_level().peak > 0.3f; })) << "a window that is shown, alone";
    other.reset();
  }
  // The server remembers where it played last: started again, it must not be heard with the pages.
  const std::vector<std::string> words = play(foreign);
  const Result<int> again = start_program(words[0], {words.begin() + 1, words.end()});
  ASSERT_TRUE(again);
  const Program page(play(own));  // as the web engine does, it obeys the environment
  const auto measures = [&](AudioCaptureMode mode, float lufs) {
    return comes_true([&] { return std::abs(mixer->read_loudness(mode).momentary - lufs) < 0.3; });
  };

  EXPECT_TRUE(measures(AudioCaptureMode::App, -20));
  EXPECT_TRUE(comes_true([&] {
    const ProgramLevel level = mixer->read_program_level();
    // Had the foreign player been mixed in, the peak would go well beyond the page's 0.1.
    return level.playing && std::abs(level.peak - 0.1f) < 0.005f;
  }));

  // Half the amplitude is 6 dB less, so -20 becomes -26.
  shared->settings.lock()->audio_master = 50;
  mixer->apply();
  EXPECT_TRUE(measures(AudioCaptureMode::App, -26));
  shared->settings.lock()->audio_master_mute = true;
  mixer->apply();
  EXPECT_TRUE(measures(AudioCaptureMode::App, -99));
  EXPECT_TRUE(measures(AudioCaptureMode::System, -8));  // a meter that runs takes the new mode

  // A microphone beside the silent pages: in the master, and on the chosen pair of another device.
  const Program voice(play(own, "room"));
  shared->settings.lock()->audio_master_mute = false;
  shared->settings.lock()->audio_master = 0;
  mixer->apply();
  // The microphone is a source made from the monitor of "room", where voice plays with a peak of
  // 0.1; at volume 50 that leaves 0.05.
  shared->settings.lock()->audio_inputs = {{.id = "1", .device_id = "mic", .volume = 50, .bus_b = true}};
  shared->settings.lock()->audio_bus_b = "hall|1";
  shared->settings.lock()->audio_master = 100;
  mixer->apply();
  EXPECT_TRUE(comes_true([&] {
    const std::vector<InputReading> inputs = mixer->read_inputs();
    return inputs.size() == 1 && inputs[0].running && std::abs(inputs[0].peak - 0.05f) < 0.005f;
  }));
  EXPECT_TRUE(comes_true([&] {
    const std::array<float, 8> peaks = hall_peaks(folder);
    const auto near = [](float peak) { return std::abs(peak - 0.05f) < 0.005f; };
    // Pairs count from 0, so "hall|1" means the channels 2 and 3; the other six must be exactly
    // silent.
    return near(peaks[2]) && near(peaks[3]) && std::ranges::count(peaks, 0.0f) == 6;
  }));
  // This player was started without a Program object, so no destructor ends it.
  end_program(*again);
  stop_page_sound();
}
