// rooms: audio
// What the mixer costs and how late it is, with a sound server of its own: bench_mixer [pipewire] [seconds]
#include <malloc.h>

#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <numbers>
#include <set>
#include <thread>

#include "audio/audio_mixer.h"
#include "audio/mixer_commands.h"
#include "base/thread.h"
#include "platform/shared_memory.h"
#include "support/processor_seconds.h"
#include "temporary_folder.h"

using namespace zuno;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

double milliseconds(Clock::duration time) { return std::chrono::duration<double, std::milli>(time).count(); }

// Tests every 10 ms, so the answer can come that much after the event. When the limit passes it
// returns false; nothing is thrown, and callers that ignore the result simply go on.
bool comes_true(const std::function<bool()>& test, Clock::duration limit = 10s) {
  for (const auto end = Clock::now() + limit; Clock::now() < end; std::this_thread::sleep_for(10ms)) {
    if (test()) return true;
  }
  return false;
}

// When a click arrives at an input, to the sample.
struct Ear {
  // The clock's zero means that nothing was heard yet. The sound callback writes this while the
  // measuring thread reads and resets it, hence the atomic.
  std::atomic<Clock::time_point> heard{Clock::time_point()};
  // Declared after the time it writes to, so that it is destroyed first.
  SoundDeviceUse use;

  explicit Ear(const std::string& device) {
    use = capture_input("ear", device, [this](const int16_t* samples, size_t frames, uint32_t) {
      // Samples are interleaved in pairs, so a block has twice as many as frames. The threshold
      // lies between silence at 0 and the click at 20'000.
      const auto loud = std::find_if(samples, samples + 2 * frames, [](int16_t sample) { return std::abs(sample) > 5'000; });
      if (loud == samples + 2 * frames || heard.load() != Clock::time_point()) return;
      // The block has just ended, so the click lies back by the frames that follow it, at 48 to
      // the millisecond. Loud from frame 240 of 480: 240 * 1'000 / 48 is 5'000 µs before now.
      heard = Clock::now() - std::chrono::microseconds((int64_t(frames) - (loud - samples) / 2) * 1'000 / 48);
    });
  }
};

// From what a microphone hears to the same sound on a bus.
void measure_way_to_bus() {
  std::atomic<int> click{0};
  const auto speaker = play_on_output("speaker", "room", 0, [&](int16_t* samples, size_t frames) {
    // The exchange takes the click back while reading it, so exactly one block is loud.
    std::fill_n(samples, 2 * frames, int16_t(click.exchange(0) ? 20'000 : 0));
  });
  // The first hears the room that the speaker plays into, the second the hall that main() has set
  // as bus A. Input 1 must be on that bus, or no click gets there.
  Ear microphone("mic"), hall("hall_ear");
  std::vector<double> late;
  for (int n = 0; n < 30; ++n) {
    // The pause grows from 300 to 503 ms, so that the clicks don't all fall on the same moment of
    // the sound's 10 ms rhythm.
    std::this_thread::sleep_for(std::chrono::milliseconds(300 + 7 * n));
    // Must come before the click is asked for: an ear that still holds a time ignores whatever it
    // hears next.
    microphone.heard = hall.heard = Clock::time_point();
    click = 1;
    // The earlier of the two times is zero as long as either ear has heard nothing.
    const auto both = [&] { return std::min(microphone.heard.load(), hall.heard.load()) != Clock::time_point(); };
    if (!comes_true(both, 1s)) continue;  // a machine with too much to do loses sound
    // Only the difference between the ears counts, so the way from the speaker into the room is
    // left out.
    late.push_back(milliseconds(hall.heard.load() - microphone.heard.load()));
  }
  if (late.empty()) return void(std::puts("no click came"));
  std::ranges::sort(late);
  std::printf("microphone to bus output: %.0f ms, between %.0f and %.0f (%zu of 30 clicks)\n", late[late.size() / 2],
              late.front(), late.back(), late.size());
}

// The phase step from sample to sample of a 440 Hz tone at 48 kHz. main() plays with it and
// disturbed() checks with it, so both must use the same one.
constexpr double turn = 2 * std::numbers::pi * 440 / 48'000;

// How many tenths of a second hold a click or a hole. Each sample of a pure tone follows from the two before it.
size_t disturbed(const std::vector<int16_t>& heard) {
  std::set<size_t> places;
  for (size_t i = 2; i < heard.size(); ++i) {
    // For a sine, x[i] = 2 cos(turn) x[i-1] - x[i-2] at any loudness and phase. What remains is
    // rounding, a few units; a sample that is 1'000 off gives about 1'000.
    const double off = std::abs(heard[i] - 2 * std::cos(turn) * heard[i - 1] + heard[i - 2]);
    // Silence fulfils the equation too, so holes need a test of their own: two zeros in a row,
    // which a loud tone doesn't have, as it passes zero in steps of hundreds. Sample 9'700 falls
    // into tenth 2, and the set counts each tenth once.
    if (off > 100 || (heard[i] == 0 && heard[i - 1] == 0)) places.insert(i / 4'800);
  }
  return places.size();
}

// A recorded tone while the fader moves all the time, beside what the sound server delivered; then a mute.
void measure_fader(AudioMixer& mixer, SharedState& shared) {
  const auto source = mixer.open_source(AudioCaptureMode::App);
  std::vector<int16_t> heard, delivered;
  AudioBlock block;
  auto next = Clock::now();
  // Reads 480 frames every 10 ms, as a listener in real time would. The moments are counted on
  // from each other and not from the wake-up, so a late turn is caught up. Only the first channel
  // is kept.
  const auto read_on = [&](int blocks) {
    for (int i = 0; i < blocks; ++i) {
      std::this_thread::sleep_until(next += 10ms);
      source->read(480, false, block);
      for (size_t s = 0; s < block.master.size(); s += 2) heard.push_back(block.master[s]);
    }
  };
  // Two seconds for the mixer to get going, whose sound is then thrown away.
  read_on(200);
  heard.clear();
  std::atomic<bool> listens{true};
  auto ear = capture_input("ear", "mic", [&](const int16_t* samples, size_t frames, uint32_t) {
    for (size_t i = 0; listens && i < frames; ++i) delivered.push_back(samples[2 * i]);
  });
  for (int move = 0; move < 1'000; ++move) {
    // Goes from 100 down to 60 and up again in steps of 1: move 0 gives 100, move 40 gives 60,
    // move 79 gives 99. The lock ends with the statement, before apply() is called.
    shared.settings.lock()->audio_inputs[0].volume = uint8_t(60 + std::abs(move % 80 - 40));
    mixer.apply();
    read_on(1);
  }
  // The callback grows the list of delivered samples on another thread, so it is told to stop and
  // the capture is ended before that list is looked at.
  listens = false;
  ear.reset();
  std::this_thread::sleep_for(100ms);
  // The second number shows how many of the disturbances were there before the mixer got the
  // sound.
  std::printf("1000 fader moves in a tone of 10 s: %zu disturbed moments, %zu in what the server delivered\n",
              disturbed(heard), disturbed(delivered));
  shared.settings.lock()->audio_inputs[0].muted = true;
  // Starts the rhythm of read_on() anew as well. The search for disturbances took time, and with
  // the old moment the first blocks would be read without a pause to catch up.
  const auto asked = next = Clock::now();
  mixer.apply();
  // Both channels have to be zero throughout a block, so the time is exact to about one block of
  // 10 ms.
  do read_on(1); while (std::ranges::any_of(block.master, [](int16_t sample) { return sample != 0; }));
  std::printf("mute: silent after %.0f ms\n", milliseconds(Clock::now() - asked));
  // No apply() here: measure_plugin_blocks(), which main() calls next, does that.
  shared.settings.lock()->audio_inputs[0].muted = false;
}

void measure_cost(App& app, int seconds) {
  {
    // Held until the end of the inner block, so that it is free again for apply() and for the
    // locks further down.
    auto settings = app.shared->settings.lock();
    const AudioFx all{.gain_db = 3, .eq_low = 3, .eq_mid = -3, .eq_high = 3, .gate = true, .comp = true, .pan = 0.2f};
    settings->audio_inputs.clear();
    for (int i = 0; i < 8; ++i) settings->audio_inputs.push_back({.id = std::to_string(i), .device_id = "mic", .fx = all});
  }
  app.audio->apply();
  std::this_thread::sleep_for(2s);
  // Counts the bytes in use, not what the heap keeps in reserve, so the difference shows what
  // piles up while the mixer only runs.
  const size_t memory = mallinfo2().uordblks;
  const double before = processor_seconds();
  std::this_thread::sleep_for(std::chrono::seconds(seconds));
  // Half a second of processor time in 10 s prints 5.0 %. The byte counts become doubles before
  // the subtraction, as unsigned numbers would wrap if memory had shrunk.
  std::printf("8 inputs with all effects: %.1f %% of a core, %+.1f kB of memory in %d s\n",
              (processor_seconds() - before) * 100 / seconds, (double(mallinfo2().uordblks) - double(memory)) / 1'000, seconds);

  // A copy is extended and put back, so the lock is held only for a moment each time. The first
  // eight inputs keep their effects, the added ones have none.
  auto sixteen = app.shared->settings.lock()->audio_inputs;
  for (int i = 8; i < 16; ++i) sixteen.push_back({.id = std::to_string(i), .device_id = "mic"});
  app.shared->settings.lock()->audio_inputs = sixteen;
  app.audio->apply();
  std::this_thread::sleep_for(1s);
  std::vector<double> took;
  for (int i = 0; i < 300; ++i) {
    const auto start = Clock::now();
    const std::string answer = mixer_state(app).dump();
    took.push_back(milliseconds(Clock::now() - start));
    std::this_thread::sleep_for(10ms);
  }
  std::ranges::sort(took);
  // Of 300 sorted times, these are number 150 and number 297, counted from 0.
  std::printf("state of 16 inputs: %.2f ms, 99 of 100 within %.2f\n", took[took.size() / 2], took[took.size() * 99 / 100]);
}

// --- Plug-ins: the test's own, which only multiplies

const std::string gain = std::filesystem::path(program_path()).parent_path() / "Gain.vst3";

VstSlot plugin(const std::string& path = gain) { return {.path = path}; }

// A missing chain counts as no plug-ins, so waiting for 0 works as well, also for an owner that
// never had one.
bool has_loaded(AudioMixer& mixer, const std::string& owner, size_t count) {
  return comes_true([&] {
    const auto chain = mixer.plugins(owner);
    return (chain ? chain->loaded().size() : 0) == count;
  });
}

// Takes a copy to sort, so the caller's list keeps its order. The list must not be empty.
void print_spread(const char* what, std::vector<double> took) {
  std::ranges::sort(took);
  std::printf("%s: %.3f ms, 99 of 100 within %.3f, worst %.3f\n", what, took[took.size() / 2], took[took.size() * 99 / 100],
              took.back());
}

// How long the machine itself takes to hand something to another thread and back.
class Handover {
 public:
  // The thread starts within the initializer list and uses both numbers at once, so they must be
  // declared before it.
  Handover() : other_([this] {
    prefer_this_thread();
    for (uint32_t done = 0;;) {
      wait_for_change(asked_, done);
      done = asked_;
      // Zero is kept as the sign to end; the destructor sends it, while rounds count up from 1.
      if (done == 0) return;
      answered_ = done;
      wake_waiting(answered_);
    }
  }) {}
  ~Handover() {
    hand(0);
    other_.join();
  }
  void there_and_back() {
    hand(asked_ + 1);
    // The answer still holds the number of the round before, so leaving that value means that this
    // round is done. In the first round asked_ is 1 and the wait is for answered_ to leave 0. Only
    // one thread may call this, one round at a time.
    wait_for_change(answered_, asked_ - 1);
  }

 private:
  void hand(uint32_t number) {
    asked_ = number;
    wake_waiting(asked_);
  }
  std::atomic<uint32_t> asked_{0}, answered_{0};
  std::thread other_;
};

void measure_plugin_blocks(App& app) {
  app.shared->settings.lock()->audio_master_fx.vst = {plugin(), plugin(), plugin()};
  app.audio->apply();
  // Without the wait, the first blocks could go through fewer than three plug-ins.
  has_loaded(*app.audio, master_owner, 3);
  const auto chain = app.audio->plugins(master_owner);
  std::vector<double> took, machine;
  // A thread of its own, so that the preference ends with it. It is joined at once, which is why
  // it may use the locals by reference.
  std::thread([&] {
    prefer_this_thread();  // as those of the inputs are
    Handover handover;
    std::vector<int16_t> block(960, 10'000);
    const auto note = [](std::vector<double>& into, auto work) {
      const auto start = Clock::now();
      work();
      into.push_back(milliseconds(Clock::now() - start));
    };
    auto next = Clock::now();
    for (int i = 0; i < 2'000; ++i) {  // by turns, each at both times: the sound server works every 10 ms, too
      // The order is chain, machine, machine, chain, and again. Turns are 5 ms apart, so an even i
      // falls on a full 10 ms step and an odd one between two; each kind of work gets as many of
      // both, 1'000 turns in all.
      if (i / 2 % 2 == i % 2) {
        note(took, [&] { chain->process(block.data(), 480); });
      } else {
        note(machine, [&] { handover.there_and_back(); });
      }
      std::this_thread::sleep_until(next += 5ms);
    }
  }).join();
  print_spread("10 ms of sound through three plug-ins", took);
  print_spread("to another thread and back", machine);
}

// Each load is a plug-in more for a moment; a tone is heard through it all.
void measure_plugin_loads(App& app) {
  const auto source = app.audio->open_source(AudioCaptureMode::App);
  std::atomic<bool> reads{true};
  std::vector<int16_t> heard;
  std::thread reader([&] {
    AudioBlock block;
    for (auto next = Clock::now(); reads;) {
      std::this_thread::sleep_until(next += 10ms);
      source->read(480, false, block);
      for (size_t s = 0; s < block.master.size(); s += 2) heard.push_back(block.master[s]);
    }
  });
  const auto set = [&](std::vector<VstSlot> slots) {
    // Taken before the slots are moved away, which leaves nothing to count.
    const size_t count = slots.size();
    app.shared->settings.lock()->audio_master_fx.vst = std::move(slots);
    app.audio->apply();
    has_loaded(*app.audio, master_owner, count);
    return app.shared->settings.lock()->audio_master_fx.vst;  // with the marks of its plug-ins
  };
  std::this_thread::sleep_for(1s);
  set({});
  const std::vector<VstSlot> one = set({plugin()});
  heard.reserve(48'000 * 600);
  const auto memory = [&] { return double(mallinfo2().uordblks) / 1'000; };
  double before = 0;
  for (int i = 0; i < 1'000; ++i) {
    // The first 50 rounds may fill what is kept for good, so the memory printed is the growth over
    // the other 950.
    if (i == 50) before = memory();
    // one[0] carries the mark it got when it was set, so it stands for the plug-in that is loaded
    // already and only the second slot is new. Swapping the returned slots then asks for a move,
    // not for two new loads.
    std::vector<VstSlot> two = set({one[0], plugin()});
    std::swap(two[0], two[1]);
    set(two);
    set(one);
  }
  std::printf("1000 plug-ins loaded, moved and removed: %+.1f kB of memory\n", memory() - before);
  // The reader has to be joined before its samples are looked at, as it adds to them until then.
  reads = false;
  reader.join();
  // Leaves out the first second, in which the source starts.
  std::printf("%zu disturbed moments in %.0f s of tone\n", disturbed({heard.begin() + 48'000, heard.end()}), double(heard.size()) / 48'000);
}

void measure_plugin_cost(App& app, const std::string& folder, int seconds) {
  const std::string heavy = folder + "/heavy.vst3";
  // Throws if the file is there already, so this can be called once per folder.
  std::filesystem::copy_file(gain, heavy);
  const auto cost = [&](bool with) {
    {
      auto settings = app.shared->settings.lock();
      // measure_plugin_loads() leaves one plug-in on the master, which would count in both
      // figures.
      settings->audio_master_fx.vst.clear();
      settings->audio_inputs.clear();
      for (int i = 0; i < 8; ++i) settings->audio_inputs.push_back({.id = std::to_string(i), .device_id = "mic"});
      for (AudioInputCfg& input : settings->audio_inputs) {
        if (with) input.fx.vst = {plugin(heavy)};
      }
    }
    app.audio->apply();
    // The flag serves as the number to wait for: 1 plug-in per input, or 0 once the old ones are
    // gone.
    for (int i = 0; i < 8; ++i) has_loaded(*app.audio, std::to_string(i), with);
    std::this_thread::sleep_for(2s);
    const double before = processor_seconds();
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    return (processor_seconds() - before) * 100 / seconds;
  };
  // Measured first and on its own line, because the run with plug-ins must be the last: it leaves
  // them loaded for the state measured below.
  const double without = cost(false);
  std::printf("8 inputs: %.1f %% of a core, with a plug-in each %.1f\n", without, cost(true));
  app.audio->read_plugin_settings(20s);  // a megabyte each
  std::vector<double> took;
  for (int i = 0; i < 300; ++i) {
    const auto start = Clock::now();
    const std::string answer = mixer_state(app).dump();
    took.push_back(milliseconds(Clock::now() - start));
    std::this_thread::sleep_for(10ms);
  }
  print_spread("state of 8 inputs whose plug-ins have 1 MB of settings each", took);
}

}  // namespace

int main(int count, char** words) {
  const bool pipewire = count > 1 && std::string(words[1]) == "pipewire";
  // The flag counts as 1 and shifts the place of the seconds. "pipewire 30" takes the second word,
  // "30" alone the first, and "pipewire" alone leaves 10.
  const int seconds = count > 1 + pipewire ? std::atoi(words[1 + pipewire]) : 10;
  const TemporaryFolder folder;
  // Set before any sound program starts, so that server, pactl and mixer all meet in the temporary
  // folder and not at the user's own sound server.
  setenv("XDG_RUNTIME_DIR", folder.path().c_str(), 1);
  setenv("HOME", folder.path().c_str(), 1);
  setenv("PULSE_SERVER", ("unix:" + std::string(folder / "pulse/native")).c_str(), 1);
  // The server runs in the background under setsid, in a process group of its own, and its number
  // is written down so that the whole group can be ended at the bottom.
  const std::string server = pipewire
      ? "dbus-run-session sh -c 'pipewire & sleep 1; wireplumber & sleep 1; exec pipewire-pulse' >/dev/null 2>&1 & echo $! >"
      : "pulseaudio --daemonize=no --exit-idle-time=-1 -n --load=module-native-protocol-unix >/dev/null 2>&1 & echo $! >";
  if (std::system(("setsid " + server + std::string(folder / "pid")).c_str()) != 0) return 1;
  // The command above returns before the server is ready, so pactl asks until it gets an answer.
  comes_true([&] { return std::system("pactl info >/dev/null 2>&1") == 0; });
  // The sinks come first, because each remapped source needs the monitor of one. What is played
  // into room is what mic hears; hall does the same for hall_ear.
  for (const char* module : {"module-null-sink sink_name=speakers", "module-null-sink sink_name=room", "module-null-sink sink_name=hall",
                             "module-remap-source master=room.monitor source_name=mic",
                             "module-remap-source master=hall.monitor source_name=hall_ear"}) {
    if (std::system(("pactl load-module " + std::string(module) + " >/dev/null").c_str()) != 0) std::printf("no %s\n", module);
  }

  start_page_sound("zuno_bench");
  App& app = *new App;
  app.audio = std::make_shared<AudioMixer>(app.shared);
  app.shared->settings.lock()->audio_inputs = {{.id = "1", .device_id = "mic", .bus_a = true}};
  app.shared->settings.lock()->audio_bus_a = "hall";
  app.audio->apply();
  measure_way_to_bus();
  app.shared->settings.lock()->audio_inputs[0].fx.vst = {plugin()};
  app.audio->apply();
  // Otherwise clicks could pass before the plug-in is in their way.
  has_loaded(*app.audio, "1", 1);
  std::printf("with a plug-in, ");
  measure_way_to_bus();
  {
    // Runs on from block to block, so the tone has no jump where two blocks meet. The speaker
    // lives until the end of this scope, and all the measurements in it depend on its tone.
    double phase = 0;
    const auto speaker = play_on_output("speaker", "room", 0, [&](int16_t* samples, size_t frames) {
      for (size_t i = 0; i < frames; ++i, phase += turn) {
        samples[2 * i] = samples[2 * i + 1] = int16_t(10'000 * std::sin(phase));
      }
    });
    app.shared->settings.lock()->audio_inputs = {{.id = "1", .device_id = "mic"}};
    app.audio->apply();
    std::this_thread::sleep_for(2s);
    measure_fader(*app.audio, *app.shared);
    measure_plugin_blocks(app);
    measure_plugin_loads(app);
    measure_plugin_cost(app, folder.path(), seconds);
    measure_cost(app, seconds);
  }
  stop_page_sound();
  [[maybe_unused]] const int ended = std::system(("kill -- -$(ps -o pgid= -p $(cat " + std::string(folder / "pid") + ") | tr -d ' ')").c_str());
  // _Exit() doesn't write out what printf still holds, which matters when the output goes to a
  // file or a pipe.
  std::fflush(stdout);
  std::_Exit(0);
}
