/*
 * Connects the engine with presentations: it installs the services through which the engine opens
 * decks, asks for pictures and starts shows, and it starts the threads that do this work. Both
 * halves, preparation and shows, live in one object that slides() hands out. What an analysis
 * finds goes back into the cues as health and issues, while a pass each second picks a deck to
 * open before it is needed. add_slide_services has to come before start_slides and
 * prepare_presentations, as these use the pointer that it sets.
 */
#include "slides/slides.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <numeric>
#include <thread>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "engine/media_file.h"
#include "engine/requests.h"
#include "media/folder_visits.h"
#include "platform/left_windows.h"
#include "slides/installed_fonts.h"
#include "slides/slide_shows.h"
#include "state/app.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

// The order of the members counts: shows is built with a reference to preparation, which must
// exist by then.
struct Slides {
  explicit Slides(App& app);
  Preparation preparation;
  SlideShows shows;
};

// Made with the services, and never destroyed: its threads run until the program ends.
Slides*& slides() {
  static Slides* all = nullptr;
  return all;
}

// A cue is never changed in place: a changed copy takes its slot, so whoever still holds the old
// pointer keeps reading a steady cue. Several cues may name the same file, and each gets the
// result. The inner block gives the lock back before the show is saved and announced.
void write_into_cues(App& app, const std::string& path, CueHealth health, const std::vector<std::string>& issues) {
  {
    auto show = app.shared->show.lock();
    for (CuePtr& cue : show->cues) {
      if (cue->kind != SourceKind::PowerPoint || cue->source != path) continue;
      auto checked = std::make_shared<Cue>(*cue);
      checked->health = health;
      checked->issues = issues;
      cue = std::move(checked);
    }
  }
  app.shared->autosave_and_emit_show();
}

void report(App& app, const std::string& path, const Result<PptMeta>& analysed) {
  if (!analysed) {
    const std::string reason = analysed.error().full();
    log_error("zuno::state", "{}", trf("Analyzing {} failed: {}", "Phân tích {} lỗi: {}", path, reason));
    return write_into_cues(app, path, CueHealth::Error, {reason});
  }
  const PptMeta& meta = *analysed;
  log_info("zuno::state", "{}", trf("Analyzed {} ({} slides)", "Đã phân tích {} ({} slide)", path, meta.slides));
  // The 64-bit zero makes the whole sum 64-bit. Clicks of 2, 0 and 3 on three slides give 5 steps.
  const uint64_t steps = std::accumulate(meta.clicks.begin(), meta.clicks.end(), uint64_t{0});
  // The Vietnamese text skips arguments 1 and 3, the English plural endings.
  std::vector<std::string> issues{trf("{} slide{}, {} click step{}", "{0} slide, {2} bước click", meta.slides,
                                      meta.slides == 1 ? "" : "s", steps, steps == 1 ? "" : "s")};
  // Fonts in the file itself are not used either: whoever relies on one must install it.
  std::vector<std::string> missing;
  for (const auto& [name, embedded] : meta.fonts) {
    if (!name.empty() && !can_show_font(name, installed_font_names())) missing.push_back(name);
  }
  if (!missing.empty()) {
    issues.push_back(trf("Fonts not installed (will be substituted): {}", "Font chưa cài (sẽ bị thay thế): {}",
                         fmt::join(missing, ", ")));
  }
  for (const std::string& link : meta.links) {
    // Web links are not looked for on the disk; the prefix covers https too.
    if (link.starts_with("http") || is_file(link)) continue;
    issues.push_back(trf("Linked media not found: {}", "Media liên kết không tồn tại: {}", link));
  }
  // The summary of slides and clicks is always the first issue, so a single entry means that
  // nothing is wrong. One missing font makes it two, and the cue gets a warning.
  write_into_cues(app, path, issues.size() > 1 ? CueHealth::Warning : CueHealth::Ok, issues);
}

// Does nothing while there is no engine yet, so preparation and shows may call it early.
void wake_engine(App& app) {
  if (app.engine) app.engine->poll();
}

// The callbacks look up app.engine when they run, not here. The last one needs the engine to be
// set by then.
Slides::Slides(App& app)
    : preparation([&app] { wake_engine(app); },
                  [&app](const std::string& path, const Result<PptMeta>& meta) { report(app, path, meta); }),
      shows(preparation, [&app] { wake_engine(app); }, [&app]() -> EngineWatch& { return app.engine->watch(); }) {}

class View : public DeckView {
 public:
  View(PreparedDeckPtr deck, Slides& all) : deck_(std::move(deck)), all_(all) {}
  DeckContentsPtr contents() override { return deck_->contents.copy(); }
  void want_picture(uint32_t slide) override { all_.preparation.want_picture(deck_, slide); }
  bool outdated() override { return deck_->outdated; }
  std::optional<DeckPlace> goes_on_at() override { return all_.shows.goes_on_at(*deck_); }

 private:
  PreparedDeckPtr deck_;
  Slides& all_;
};

// The presentation that the operator is likely to take next: those in Preview, else in the order of the show. One in
// Preview may be taken at any moment, and would wait for seconds while another one is being opened. One that cannot be
// opened would hold up every take meanwhile.
std::vector<std::string> candidates(App& app, const EngineSnapshot& state) {
  std::vector<std::string> paths;
  const auto add = [&](const CuePtr& cue) {
    if (!cue || cue->kind != SourceKind::PowerPoint) return;
    // The flag is shared and the path copied, so a read that outlasts the 250 ms still finds both
    // alive. A file that has not answered by then counts as absent for this pass.
    const auto is_there = std::make_shared<std::atomic<bool>>(false);
    read_in_time(cue->source, 250ms, [is_there, path = cue->source] { *is_there = is_file(path); });
    if (*is_there) paths.push_back(cue->source);
  };
  for (const ChannelSnapshot& channel : state.channels) {
    if (channel.preview && channel.preview->info.state != SessionState::Error) add(channel.preview->cue);
  }
  // One usable deck in Preview is enough to leave the rest of the show out.
  if (!paths.empty()) return paths;
  for (const CuePtr& cue : app.shared->cues()) {
    if (cue->health != CueHealth::Error) add(cue);
  }
  return paths;
}

// Only while nothing moves on Program: opening a deck of large photos would hold up the show on air for a second.
void open_next_ahead(App& app) {
  const auto state = app.engine->latest();
  // An empty Program counts as quiet, and so does a still image; a single channel with anything
  // else does not.
  const bool quiet = std::ranges::all_of(state->channels, [](const ChannelSnapshot& channel) {
    return !channel.program || channel.program->cue->kind == SourceKind::Image;
  });
  SlideShows& shows = slides()->shows;
  const std::vector<std::string> paths = candidates(app, *state);
  // While Program is busy, only the office itself is started, and only if some deck could use it.
  if (!quiet && !paths.empty() && is_powerpoint_installed()) shows.start_office_ahead();
  if (!quiet || shows.waiting().size() >= 4 || shows.screen() || slides()->preparation.busy()) return;
  shows.open_ahead(paths);
}

}  // namespace

void add_slide_services(App& app, EngineServices& services) {
  Slides* all = slides() = new Slides(app);
  services.open_deck = [all](const std::string& path, uint32_t slide) -> Result<std::unique_ptr<DeckView>> {
    return std::make_unique<View>(TRY(all->preparation.open(path, slide)), *all);
  };
  services.start_slide_show = [all](SlideShowOrder order) { return all->shows.start(std::move(order)); };
  services.slide_show_screen = [all] { return all->shows.screen(); };
  // The check for PowerPoint runs once, here, and its result is kept. With no show running,
  // value_or gives back the window asked about, so any screen will do. With a show on screen 2,
  // only 2 gets a yes.
  services.can_run_slide_show = [all, installed = is_powerpoint_installed()](ScreenId window) {
    return installed && all->shows.screen().value_or(window) == window;
  };
  services.preparing_decks = [all] { return all->preparation.busy(); };
  services.waiting_slide_shows = [all] { return all->shows.waiting(); };
}

void start_slides(App& app) {
  // Comes before the threads start, so that it cannot meet windows of the new shows.
  destroy_left_windows();  // of a presenter that was killed, and Zuno with it
  start_detached("zuno-slides", [] { slides()->shows.run(); });
  start_detached("zuno-slide-pictures", [] { slides()->preparation.run(); });
  start_detached("zuno-slides-ahead", [&app] {
    while (!app.exiting) {
      std::this_thread::sleep_for(1s);
      guarded("opening presentations ahead", [&] { open_next_ahead(app); });
    }
  });
}

// Only queues the files; the results arrive later through report().
void prepare_presentations(App&, const std::vector<CuePtr>& cues) {
  visit_by_folder(cues, [](const Cue& cue) {
    if (cue.kind == SourceKind::PowerPoint) slides()->preparation.queue(cue.source);
  });
}

}  // namespace zuno
