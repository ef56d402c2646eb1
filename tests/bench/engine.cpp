// rooms: engine
//
// How soon the engine answers, and what it costs while nothing happens. The reference beside each time is a bare
// queue between two threads of this machine, measured in the same run.

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include "base/log.h"
#include "engine/requests.h"
#include "engine/start.h"
#include "state/app.h"
#include "state/events.h"
#include "support/processor_seconds.h"

using namespace zuno;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// A screen that draws nothing and succeeds at once, so the measured times hold the engine's own
// work and no rendering.
class Screen : public OutputScreen {
 public:
  explicit Screen(uint64_t window) : window_{window} {}
  ScreenId window_number() const override { return window_; }
  Size picture_size() override { return {1920, 1080}; }
  bool canva_preview_ready() override { return false; }
  Result<> step_web_page(bool, bool) override { return {}; }
  Result<> show_program(const RenderSpec&, const CuePtr&, std::optional<Transition>) override { return {}; }
  void show_preview(const RenderSpec&) override {}

 private:
  const ScreenId window_;
};

// A PDF of 500 pages that are ready as soon as they are asked for. Addresses and thumbnail paths
// are built anew at each call, so an engine that keeps asking for them pays for it in the idle
// measurement.
class LongDocument : public PdfView {
 public:
  uint32_t page_count() const override { return 500; }
  void want_page(uint32_t, Size, PdfPriority) override {}
  PdfPageState page_state(uint32_t, Size) override { return PdfPageState::Ready; }
  std::string page_error(uint32_t, Size) override { return {}; }
  std::string page_address(uint32_t page, Size box) override { return fmt::format("zupage:0f3a9c2e-p{}-{}x{}", page, box.w, box.h); }
  void keep_page(uint32_t, Size) override {}
  void promote_pages(uint32_t, uint32_t) override {}
  void want_thumbnails() override {}
  std::string thumbnail(uint32_t page) override { return fmt::format("/home/operator/.local/share/zuno/cache/pdf/p{}_320x180.png", page); }
};

struct Times {
  std::vector<double> ms;
  void add(Clock::duration time) { ms.push_back(std::chrono::duration<double, std::milli>(time).count()); }
  // Sorts the times in place and needs at least one. With an even count the median is the upper of
  // the two middle values: of 300 times, the one at index 150.
  std::string text() {
    std::ranges::sort(ms);
    return fmt::format("median {:7.3f} ms, worst {:7.3f} ms", ms[ms.size() / 2], ms.back());
  }
};

// Looks again after each 100 µs, so a time measured with it can be too long by about one such
// pause. There is no time limit: a test that never comes true hangs the bench.
template <class Test>
void wait_for(Test test) {
  while (!test()) std::this_thread::sleep_for(100us);
}

// Times a number's way to another thread and back, as the least that two thread changes cost on
// this machine.
Times measure_bare_queue(int rounds) {
  auto there = make_channel<int>();
  auto back = make_channel<int>();
  std::thread echo([&] {
    while (auto item = there.receiver.receive()) back.sender.send(*item);
  });
  Times times;
  for (int i = 0; i < rounds; ++i) {
    // The pause lets the echo thread fall asleep again, so that each round includes waking it, as
    // the engine's rounds do.
    std::this_thread::sleep_for(2ms);
    auto began = Clock::now();
    there.sender.send(i);
    back.receiver.receive();
    times.add(Clock::now() - began);
  }
  // Closing ends the loop of the echo thread; without it the join would never return.
  there.sender.close();
  echo.join();
  return times;
}

}  // namespace

int main() {
  const auto folder = std::filesystem::temp_directory_path() / fmt::format("zuno-bench-{}", getpid());
  std::filesystem::create_directories(folder);
  // Set before the App and the engine's threads exist, so that they find the temporary folder from
  // the start.
  setenv("ZUNO_DATA_DIR", folder.c_str(), 1);
  std::atomic<int> events{0}, takes{0}, slowest_take{0};
  // The comparison adds 1 for an event named "engine" and 0 for others.
  set_event_sink([&](auto&&, const std::string& event, auto&&) { events += event == "engine"; });
  set_log_sink([&](LogLevel, std::string_view, std::string_view line) {
    if (!line.starts_with("TAKE '")) return;
    // Takes the number before the last " ms": in a line that ends with "in 12 ms", end is the
    // blank after 12 and begin the 1.
    size_t end = line.rfind(" ms"), begin = line.rfind(' ', end - 1) + 1;
    int ms = 0;
    std::from_chars(line.data() + begin, line.data() + end, ms);
    slowest_take = std::max(slowest_take.load(), ms);
    // Counted last, so that whoever sees the count change finds slowest_take already up to date.
    ++takes;
  });

  App& app = *new App;
  std::vector<std::shared_ptr<Screen>> screens;
  std::vector<std::shared_ptr<OutputChannel>> outputs;
  for (uint64_t window = 0; window < 8; ++window) {
    auto screen = screens.emplace_back(std::make_shared<Screen>(window));
    // The pointer shares ownership of the Screen but carries the type the engine wants. No
    // OutputChannel stands behind it, so it may only be handed on and cast back.
    outputs.emplace_back(screen, reinterpret_cast<OutputChannel*>(screen.get()));  // the engine never looks inside
  }
  EngineServices services;
  // Undoes the cast made above. It has to go to Screen first, since that is the object the pointer
  // really leads to.
  services.screen = [](const std::shared_ptr<OutputChannel>& output) {
    return std::shared_ptr<OutputScreen>(output, reinterpret_cast<Screen*>(output.get()));
  };
  services.windows_with_overlays = [] { return std::vector<ScreenId>(); };
  services.screen_name = [](ScreenId) { return std::string("Screen"); };
  services.open_pdf = [](const std::string&) -> Result<std::unique_ptr<PdfView>> { return std::make_unique<LongDocument>(); };
  // The path is handed back without opening the file, which is why cues can point to files that
  // hold a single letter.
  services.displayable_image = [](const std::string& path) -> Result<std::string> { return path; };
  services.online = [] { return true; };
  if (!start_engine(app, services, outputs)) return 1;

  auto cue = [&](SourceKind kind, const std::string& name) {
    std::ofstream(folder / name) << "x";
    auto made = std::make_shared<Cue>();
    made->id = new_uuid().value();
    made->kind = kind;
    made->source = folder / name;
    return made;
  };
  auto take_files = [&](int rounds) {
    Times times;
    // Starts afresh, so that the logged maximum belongs to this run alone. The caller has to print
    // it before the next run.
    slowest_take = 0;
    for (int i = 0; i < rounds; ++i) {
      std::this_thread::sleep_for(10ms);
      app.engine->send(request::LoadPreview{cue(SourceKind::Image, fmt::format("{}.png", i)), {}, ScreenId{0}});
      // Loading ends before the clock starts; only the take itself is timed.
      wait_for([&] { return app.engine->query(ScreenId{0})->preview->info.state == SessionState::Ready; });
      // Read before the command goes out; a take logged right after sending would otherwise be
      // missed.
      int before = takes;
      auto began = Clock::now();
      app.engine->send(request::ProgramCommand{ScreenId{0}, Action::TakeNow});
      wait_for([&] { return takes != before; });
      times.add(Clock::now() - began);
    }
    return times;
  };

  Times answers;
  for (int i = 0; i < 300; ++i) {
    std::this_thread::sleep_for(2ms);
    // Remembered before sending, for the same reason as in take_files. The wait below yields
    // instead of sleeping, as a pause of 100 µs would blur times this short.
    int before = events;
    auto began = Clock::now();
    app.engine->send(request::Refresh{});
    while (events == before) std::this_thread::yield();
    answers.add(Clock::now() - began);
  }
  fmt::print("request to its engine event      {}   (limit 20 ms)\n", answers.text());
  fmt::print("  bare queue, there and back     {}\n", measure_bare_queue(300).text());

  std::string takes_alone = take_files(200).text();
  fmt::print("TAKE of a local file             {}   logged at most {} ms (limit 50 ms)\n", takes_alone,
             slowest_take.load());

  // Repeats the takes while one thread saves the settings about once a millisecond and another
  // forces 16 MB blocks to the disk in the same folder. A take that waited for the disk would show
  // in the difference between the two runs.
  std::atomic<bool> busy{true};
  std::atomic<int> saves{0}, flushed{0};
  std::vector<std::thread> writers;
  writers.emplace_back([&] {
    for (; busy; ++saves) {
      app.shared->save_settings();
      std::this_thread::sleep_for(1ms);
    }
  });
  writers.emplace_back([&] {
    const std::string block(16 << 20, 'x');
    while (busy) {
      int file = open((folder / "ballast").c_str(), O_CREAT | O_TRUNC | O_WRONLY, 0600);
      if (write(file, block.data(), block.size()) < 0) break;
      fsync(file);
      close(file);
      flushed += 16;
    }
  });
  std::string takes_beside = take_files(200).text();
  fmt::print("  while settings are flushed     {}   logged at most {} ms, {} saves and {} MB flushed meanwhile\n",
             takes_beside, slowest_take.load(), saves.load(), flushed.load());
  // Both writers must have ended before the idle measurement, or their work would be counted in
  // it.
  busy = false;
  for (std::thread& writer : writers) writer.join();

  // Puts the long PDF on channel 0 and an image on each of the other seven, so all eight have
  // something loaded while nothing happens.
  app.engine->send(request::LoadPreview{cue(SourceKind::Pdf, "long.pdf"), {}, ScreenId{0}});
  wait_for([&] { return app.engine->query(ScreenId{0})->preview->info.state == SessionState::Ready; });
  app.engine->send(request::ProgramCommand{ScreenId{0}, Action::TakeNow});
  for (uint64_t ch = 1; ch < 8; ++ch) {
    app.engine->send(request::LoadPreview{cue(SourceKind::Image, "idle.png"), {}, ScreenId{ch}});
    wait_for([&] { return app.engine->query(ScreenId{ch})->preview->info.state == SessionState::Ready; });
    app.engine->send(request::ProgramCommand{ScreenId{ch}, Action::TakeNow});
  }
  // Gives the last takes time to finish, so that their work stays out of the idle share.
  std::this_thread::sleep_for(1s);
  double used = processor_seconds();
  auto began = Clock::now();
  std::this_thread::sleep_for(10s);
  // Divides by the time that really passed, as a sleep may last longer than asked. 0.3 processor
  // seconds within 10 seconds give 3 %.
  double share = (processor_seconds() - used) / std::chrono::duration<double>(Clock::now() - began).count();
  fmt::print("8 idle channels, a 500-page PDF  {:.2f} % of one core (limit 3 %)\n", share * 100);

  app.exiting = true;
  app.engine->stop();
  // With an error code given, a folder that cannot be removed does not end the bench with an
  // exception.
  std::error_code ignored;
  std::filesystem::remove_all(folder, ignored);
}
