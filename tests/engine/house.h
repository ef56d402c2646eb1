/*
 * Fixture for engine tests: it starts the engine with fake services and outputs, and offers short
 * calls to send requests, read snapshots and wait for results. start() must come first, since
 * send() and query() use app.engine unchecked. A typical pass is put_on_air(), which loads a cue,
 * waits for the preview to be Ready and takes it, after which the view can be read from the
 * FakeScreen. The services note ended videos and program changes in a World, which outlives the
 * fixture.
 */
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/guarded.h"
#include "engine/requests.h"
#include "engine/services.h"
#include "engine/start.h"
#include "engine/video_reports.h"
#include "recorder.h"
#include "state/app.h"
#include "state/save_queue.h"
#include "temporary_folder.h"

namespace zuno {

// The whole engine with its thread, between screens that record what they are shown and a renderer that works when
// a test lets it.

inline std::string file_of(const RenderSpec& view) {
  // Just the file name counts, so folders and the version prefix from displayable_image() drop
  // out: "/v2/tmp/a.png" gives "a.png".
  if (auto* image = std::get_if<RenderImage>(&view)) return std::filesystem::path(image->path).filename();
  if (auto* video = std::get_if<RenderVideo>(&view)) return std::filesystem::path(video->path).filename();
  return std::holds_alternative<RenderNone>(view) ? "black" : "other";
}

// Records program views only; show_preview() ignores its input, so preview has to be checked
// through snapshots or a mirror output.
class FakeScreen : public OutputScreen {
 public:
  explicit FakeScreen(uint64_t window) : window_{window} {}
  ScreenId window_number() const override { return window_; }
  Size picture_size() override { return size; }
  bool canva_preview_ready() override { return canva_ready; }
  Result<> step_web_page(bool live, bool forward) override {
    steps.lock()->push_back(fmt::format("{} {}", live ? "program" : "preview", forward ? "forward" : "back"));
    return {};
  }
  Result<> show_program(const RenderSpec& view, const CuePtr&, std::optional<Transition>) override {
    shown.lock()->push_back(view);
    return {};
  }
  void show_preview(const RenderSpec&) override {}

  RenderSpec last() {
    auto views = shown.lock();
    return views->empty() ? RenderSpec{} : views->back();
  }
  std::vector<std::string> files() {
    std::vector<std::string> names;
    for (const RenderSpec& view : *shown.lock()) names.push_back(file_of(view));
    return names;
  }

  Size size{1280, 720};
  std::atomic<bool> canva_ready{false};
  Guarded<std::vector<RenderSpec>> shown;
  Guarded<std::vector<std::string>> steps;

 private:
  const ScreenId window_;
};

// Pages become ready when the test says so.
struct FakeRenderer {
  struct Page {
    PdfPageState state = PdfPageState::Missing;
    std::string error;
  };
  uint32_t pages = 20;
  std::map<uint32_t, Page> made;
  std::vector<std::string> wishes;  // "3 on air"
  uint32_t kept = 0;
  // Open views: FakePdfView counts itself in and out, so 0 means that none is left open.
  int views = 0;
  int edition = 1;  // of the file on the disk
};

class FakePdfView : public PdfView {
 public:
  explicit FakePdfView(Guarded<FakeRenderer>& renderer) : renderer_(renderer) { ++renderer_.lock()->views; }
  ~FakePdfView() override { --renderer_.lock()->views; }
  uint32_t page_count() const override { return renderer_.lock()->pages; }
  bool outdated() override { return edition_ != renderer_.lock()->edition; }
  // Records repeated wishes too, but moves a page only from Missing to Queued, so a state set by
  // the test is kept. The names are indexed by the priority's number and must follow the order of
  // PdfPriority.
  void want_page(uint32_t page, Size, PdfPriority priority) override {
    static const char* names[] = {"on air", "next", "preview", "next in preview"};
    auto renderer = renderer_.lock();
    renderer->wishes.push_back(fmt::format("{} {}", page, names[static_cast<int>(priority)]));
    auto& made = renderer->made[page];
    if (made.state == PdfPageState::Missing) made.state = PdfPageState::Queued;
  }
  PdfPageState page_state(uint32_t page, Size) override { return renderer_.lock()->made[page].state; }
  std::string page_error(uint32_t page, Size) override { return renderer_.lock()->made[page].error; }
  std::string page_address(uint32_t page, Size box) override {
    return fmt::format("zupage:doc-p{}-{}x{}", page, box.w, box.h);
  }
  void keep_page(uint32_t page, Size) override { renderer_.lock()->kept = page; }
  void promote_pages(uint32_t, uint32_t) override {}
  void want_thumbnails() override {}
  std::string thumbnail(uint32_t page) override { return page == 2 ? "thumb2.png" : ""; }

 private:
  Guarded<FakeRenderer>& renderer_;
  // Must be declared after renderer_, which its initializer reads, because members are initialized
  // in order of declaration.
  int edition_ = renderer_.lock()->edition;
};

// Tries the test at least once and checks the limit between tries, so a try that blocks can
// overrun it. An EXPECT that fails inside a try, such as the one in query(), fails the whole test
// even if a later try succeeds.
template <class Test>
testing::AssertionResult eventually(Test test, std::chrono::seconds limit = std::chrono::seconds(10)) {
  auto deadline = std::chrono::steady_clock::now() + limit;
  while (!test()) {
    if (std::chrono::steady_clock::now() > deadline) return testing::AssertionFailure() << "it never came";
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  return testing::AssertionSuccess();
}

// What the threads of one engine reach. They may outlive the test by a moment, so it is never given back.
struct World {
  App app;
  Guarded<FakeRenderer> renderer;
  Guarded<std::vector<ScreenId>> with_overlays;
  Guarded<std::vector<std::string>> ended, program_changes;
  std::atomic<bool> pdf_is_slow{false}, online{true};
};

class House : public testing::Test {
 protected:
  House() {
    setenv("ZUNO_DATA_DIR", folder.path().c_str(), 1);
    // The recorder is shared between tests; left as it was, earlier events would enter
    // count_events().
    recorder().clear();
  }
  // The engine is stopped before the saves are awaited, and both come before `folder` is
  // destroyed, so late saves still find their folder. app.engine is null if the test did not call
  // start().
  ~House() override {
    world.app.exiting = true;
    if (app.engine) app.engine->stop();
    wait_until_saved();
  }

  void start(size_t channels) {
    // Windows count from 1: start(2) gives places 0 and 1 the windows 1 and 2.
    for (size_t i = 0; i < channels; ++i) screens.push_back(std::make_shared<FakeScreen>(i + 1));
    std::vector<std::shared_ptr<OutputChannel>> outputs;
    for (const auto& screen : screens) outputs.push_back(output(screen));
    ASSERT_TRUE(start_engine(app, services(), outputs));
  }

  virtual EngineServices services() {
    // A local reference, so that the lambdas capture the World and not `this`: engine threads may
    // call them after the fixture is gone.
    World& world = this->world;
    EngineServices services;
    services.screen = [](const std::shared_ptr<OutputChannel>& output) {
      return std::shared_ptr<OutputScreen>(output, reinterpret_cast<FakeScreen*>(output.get()));
    };
    services.windows_with_overlays = [&world] { return world.with_overlays.copy(); };
    services.screen_name = [](ScreenId window) { return fmt::format("Screen {}", window); };
    services.open_pdf = [&world](const std::string&) -> Result<std::unique_ptr<PdfView>> {
      while (world.pdf_is_slow) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      return std::make_unique<FakePdfView>(world.renderer);
    };
    // Content "x" stands for the plain file and returns its own path; content "v2" turns
    // "/tmp/a.png" into "/v2/tmp/a.png", so a test can see which version was shown.
    services.displayable_image = [](const std::string& path) -> Result<std::string> {
      if (path.ends_with("broken.png")) return fail("no picture");
      std::string name;  // of the version that its content stands for
      std::ifstream(path) >> name;
      return name == "x" ? path : "/" + name + path;
    };
    services.playable_video = [](const std::string& path) -> Result<std::string> {
      std::string content;
      std::ifstream(path) >> content;
      if (path.ends_with(".mov") && content != "converted") return fail("being converted");
      return path;
    };
    services.small_video_copy = [](const std::string& path) { return std::optional(path + ".small"); };
    services.list_play_order = [](const Cue& cue) { return cue.list->files; };
    services.online = [&world] { return world.online.load(); };
    services.video_ended.push_back([&world](const VideoEnd& end) {
      // Indexed by the number of end.how, so the texts must follow the order of its enumerators.
      const char* how[] = {"", ", begins again", ", failed"};
      world.ended.lock()->push_back(fmt::format("{} on {}{}", end.cue->display_name, end.window, how[static_cast<int>(end.how)]));
    });
    services.published.push_back([&world](const EngineSnapshotPtr& before, const EngineSnapshotPtr& now) {
      // Comparing the two snapshots yields one line per change, such as "1: a.png to b.png"; "-"
      // stands for no cue.
      for (const ProgramChange& change : program_changes(*before, *now)) {
        auto name = [](const CuePtr& cue) { return cue ? cue->display_name : "-"; };
        world.program_changes.lock()->push_back(
            fmt::format("{}: {} to {}", change.window, name(change.before), name(change.now)));
      }
    });
    return services;
  }

  // The engine never looks into an output; only screen() does.
  static std::shared_ptr<OutputChannel> output(const std::shared_ptr<FakeScreen>& screen) {
    // Shares the reference count of the screen, so use_count() shows whether the engine still
    // holds it. The pointer is merely relabelled and must not be used as an OutputChannel.
    return {screen, reinterpret_cast<OutputChannel*>(screen.get())};
  }

  std::string file(const std::string& name, const std::string& content = "x") {
    // Overwrites an existing file. The temporary stream closes at the end of the statement, so the
    // content is written before the path is handed out.
    std::ofstream(folder / name) << content;
    return folder / name;
  }
  std::shared_ptr<Cue> cue(SourceKind kind, const std::string& source) {
    auto made = std::make_shared<Cue>();
    // Each call makes a new id, so picture("a.png") twice gives two different cues.
    made->id = new_uuid().value();
    made->kind = kind;
    made->source = source;
    made->display_name = std::filesystem::path(source).filename();
    return made;
  }
  std::shared_ptr<Cue> picture(const std::string& name) { return cue(SourceKind::Image, file(name)); }
  std::shared_ptr<Cue> video(const std::string& name) { return cue(SourceKind::Video, file(name)); }

  void send(EngineRequest request) { app.engine->send(std::move(request)); }
  // By its place in `screens`, also when an earlier one has been removed.
  ScreenId screen_id(size_t place = 0) { return screens[place]->window_number(); }
  // A missing answer fails the test; where none is expected, call app.engine->query() directly.
  ChannelSnapshot query(size_t place = 0) {
    auto state = app.engine->query(screen_id(place));
    EXPECT_TRUE(state);
    return state.value_or(ChannelSnapshot{});
  }
  void load(CuePtr cue, size_t place = 0) { send(request::LoadPreview{std::move(cue), {}, screen_id(place)}); }
  void take(size_t place = 0) { send(request::ProgramCommand{screen_id(place), Action::TakeNow}); }
  void put_on_air(CuePtr cue, size_t place = 0) {
    load(cue, place);
    EXPECT_TRUE(eventually([&] { return query(place).preview->info.state == SessionState::Ready; }));
    take(place);
    EXPECT_TRUE(eventually([&] {
      auto program = query(place).program;
      return program && program->cue->id == cue->id;
    }));
  }
  // Without a program, or with one that is not a video, the result is a default RenderVideo.
  RenderVideo video_on(size_t place = 0) {
    auto program = query(place).program;
    auto* view = program ? std::get_if<RenderVideo>(&program->render) : nullptr;
    return view ? *view : RenderVideo{};
  }
  // What the page on that screen says of its video now.
  void report(uint64_t window, const std::string& path, double position, double duration = 60, bool playing = true) {
    // The key names the window, as in "program-2". The duration comes before the position here,
    // the reverse of the parameters.
    store_video_report(fmt::format("program-{}", window), {"zuno://files" + path, duration, position, playing, 1});
  }
  size_t count_events(std::string_view event) {
    auto list = recorder().events.lock();
    return static_cast<size_t>(std::ranges::count(*list, event, &Recorder::Event::event));
  }
  std::string last_event(std::string_view event) {
    auto list = recorder().events.lock();
    for (auto one = list->rbegin(); one != list->rend(); ++one) {
      if (one->event == event) return one->json;
    }
    return {};
  }

  static World& new_world() {
    // Deliberately not deleted, even at exit. Each World is held by pointer, so it keeps its
    // address when the vector grows.
    static auto* worlds = new std::vector<std::unique_ptr<World>>;
    return *worlds->emplace_back(std::make_unique<World>());
  }

  TemporaryFolder folder;
  World& world = new_world();
  App& app = world.app;
  // A removed screen stays in the list, so later places do not shift.
  std::vector<std::shared_ptr<FakeScreen>> screens;
};

}  // namespace zuno
