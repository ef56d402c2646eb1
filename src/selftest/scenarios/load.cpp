// How many films at once Program plays smoothly while it is recorded.

#include <algorithm>
#include <cstdlib>
#include <thread>

#include "cast/cast_engine.h"
#include "cast/recording_control.h"
#include "commands/cue_edit.h"
#include "media/video_copies.h"
#include "output/channels.h"
#include "platform/desktop.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/process_usage.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// Plays one film or four at once in Program while a recording runs, and judges how many pictures
// are drawn, dropped and recorded. films_at_once() adds the inputs, sets up one recorder and walks
// through a list of stages. For each stage scene() picks or builds the cue, and measure() reads
// the counters of the page and the processes twice and judges the difference. The recording has to
// run before the first stage, because its frame rate is part of the verdict. Before the stage with
// copies, make_copies() stops it and starts it again.
enum Film { Hd30, Hd60, Uhd30, Uhd60, Uhd30Hevc };
// The order must match Film, whose values index the cues made from this list: cues[Uhd60] is
// cues[3].
const std::vector<std::string> films = {"video/v1080p30_h264.mp4", "video/v1080p60_h264.mp4", "video/v4k30_h264.mp4",
                                        "video/v4k60_h264.mp4", "video/v4k30_hevc.mp4"};

// A stage that is not judged is still measured and reported; its figures just cannot fail the
// scenario.
struct Stage {
  std::string_view label;
  std::vector<Film> films;
  double dropped_percent = 5, recorded = 27;  // allowed, needed
  bool judged = true;
  bool with_copies = false;
};

struct Played {
  // Apart from videos these are running totals, so only the difference between two looks says
  // anything about a stretch of time.
  double videos = 0, total = 0, dropped = 0, drawn = 0;
};
Played look_at_films(const std::string& page) {
  // The first call plants a counter in the page that goes up with each animation frame; later
  // calls find it there and only read it. Videos without a width have no picture yet and are left
  // out.
  const Json seen = evaluate_script(page, R"((() => {
    if (window.drawnPictures === undefined) {
      drawnPictures = 0;
      const draw = () => { ++drawnPictures; requestAnimationFrame(draw); };
      draw();
    }
    const films = [...document.querySelectorAll('video')].filter((video) => video.videoWidth > 0);
    const sum = (name) => films.reduce((all, film) => all + film.getVideoPlaybackQuality()[name], 0);
    return {videos: films.length, total: sum('totalVideoFrames'), dropped: sum('droppedVideoFrames'), drawn: drawnPictures};
  })())", 5s).value_or(Json());
  // A figure that is missing, as when the script fails, reads as 0.
  const auto number = [&](std::string_view name) { return seen[name].number_or(0); };
  return {number("videos"), number("total"), number("dropped"), number("drawn")};
}

// The one film, or four in the quarters of the picture.
Result<CuePtr> scene(Step& step, const std::vector<CuePtr>& cues, const Stage& stage) {
  if (stage.films.size() == 1) return cues[stage.films[0]];
  std::vector<LayerCfg> layers;
  for (const Film film : stage.films) {
    const size_t place = layers.size();
    // Places 0 to 3 get x -0.5, 0.5, -0.5, 0.5 and y 0.5, 0.5, -0.5, -0.5, which fills the
    // quarters row by row at half size.
    layers.push_back({cues[film]->id, {.zoom = 0.5f, .x = place % 2 ? 0.5f : -0.5f, .y = place < 2 ? 0.5f : -0.5f}});
  }
  const Uuid id = TRY(save_multi_view_cue(step.app, {}, fmt::format("Perf {}", stage.label), layers, stage.with_copies));
  return step.app.shared->find_cue(id);
}

Result<> measure(Step& step, const std::vector<CuePtr>& cues, const Stage& stage, int number) {
  TRY(show_on_program(step, TRY(scene(step, cues, stage))));
  // The start of playback is left out of the figures.
  std::this_thread::sleep_for(5s);
  const std::string page = window_label("program", *get_channel(step.app, 0));
  const Played before = look_at_films(page);
  const ProgramUsage used = sample_process_usage();
  const MachineTime machine;
  const auto start = Clock::now();
  std::this_thread::sleep_for(15s);
  const Played after = look_at_films(page);
  // Reading the page takes time as well, so the rates are divided by what really passed and not by
  // 15.
  const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
  const ProgramUsage usage = sample_process_usage();
  const double recorded = step.app.cast->status().engine.fps;

  // The page's totals belong to its present video elements and can fall when these change; a
  // negative difference counts as 0.
  const double frames = std::max(0.0, after.total - before.total), dropped = std::max(0.0, after.dropped - before.dropped);
  // With 600 frames and 24 dropped, 4% are lost, which is below the usual limit of 5. Without any
  // frames the division is by 1.
  const double lost = 100 * dropped / std::max(frames, 1.0), drawn = (after.drawn - before.drawn) / seconds;
  const unsigned processors = std::max(1u, std::thread::hardware_concurrency());
  // Share of the whole machine: 30 processor seconds used in 15 s on 8 processors are 25%.
  const auto percent = [&](double from, double to) { return (to - from) / seconds / processors * 100; };
  // The count must be exact, and a film that does not play is not excused by a missing card or a
  // busy machine.
  const bool all_play = after.videos == double(stage.films.size()) && frames > 0;
  const bool smooth = drawn >= 50 && lost < stage.dropped_percent && recorded >= stage.recorded;
  // Drawn by four processors, a single film in 1080p60 loses a quarter of its pictures.
  const bool needs_card = !smooth && !has_render_device(), excused = !smooth && machine.was_short();
  // A judged stage that is not smooth passes here if there is no render device or the machine was
  // short of time, and is then reported as skipped below.
  step.check(!stage.judged || (all_play && (smooth || needs_card || excused)),
             "{}: {} video dang phat (truoc {}), cua so Program ve {:.1f} khung/s, video {} khung / {:.1f} s, roi {} ({:.1f}%), "
             "duong ong ghi hinh {:.1f} khung/s, CPU Zuno {:.0f}% + trang {:.0f}% ({} tien trinh, {} luong CPU), bo nho {:.0f} + "
             "{:.0f} MB",
             stage.label, after.videos, before.videos, drawn, frames, seconds, dropped, lost, recorded,
             percent(used.own.cpu_seconds, usage.own.cpu_seconds), percent(used.children.cpu_seconds, usage.children.cpu_seconds),
             usage.child_count, processors, usage.own.private_mb, usage.children.private_mb);
  if (stage.judged && needs_card) step.skip(fmt::format("{}: may khong co card do hoa", stage.label));
  else if (stage.judged && excused) step.skip(std::string(stage.label) + Step::busy_machine(machine));
  see_program(step, fmt::format("stage{}.jpg", number));
  return {};
}

// A film that the pages cannot play has a copy that is small already.
bool has_copy(const std::string& path) {
  return small_video_copy(path) || check_video_conversion(path).kind == VideoCheck::Ready;
}

// Shows a single light film and halts the recording while the conversions run, then records again
// for the stage that follows.
Result<> make_copies(Step& step, const std::vector<CuePtr>& cues, const std::vector<Film>& wanted) {
  TRY(show_on_program(step, cues[Hd30]));
  TRY(run_cast_record(step.app, false));
  const auto start = Clock::now();
  for (const Film film : wanted) queue_video_conversion(cues[film]->source);
  // Gives up after 599 s. The result is only noted, so the stage is measured either way.
  const bool ready = wait_until([&] { return std::ranges::all_of(wanted, [&](Film film) { return has_copy(cues[film]->source); }); }, 599s);
  step.note("proxy 1080p san sang sau {:.0f} s: {}", std::chrono::duration<double>(Clock::now() - start).count(), ready);
  TRY(run_cast_record(step.app, true));
  return {};
}

}  // namespace

static Result<> films_at_once(Step& step) {
  place_output(step);
  std::vector<CuePtr> cues = TRY(add_inputs(step, films));
  // An edit hands back a new cue pointer, which has to replace the old one. Looping keeps a film
  // going that is shorter than the 20 s a stage takes.
  for (CuePtr& cue : cues) cue = TRY(edit_input(step, cue, [](Cue& edited) { edited.loop_video = edited.muted = true; }));
  // The copy for the pages that cannot play HEVC is made at once, and would be measured, too.
  wait_until([&] { return check_video_conversion(cues[Uhd30Hevc]->source).kind != VideoCheck::Converting; }, 180s);
  {
    // The braces end the lock before the recording is started.
    auto settings = step.app.shared->settings.lock();
    settings->cast.audio = "app";
    settings->cast.fps = 30;
    for (RecorderCfg& recorder : settings->cast.recorders) recorder.enabled = false;
    RecorderCfg& first = settings->cast.recorders.at(0);
    // This assignment puts the fields it does not name back to their defaults, enabled among them,
    // so it has to come after the loop above and before the frame rate is set.
    first = {.folder = step.evidence.string(), .name_pattern = "PERF_{time}"};
    first.quality.fps = 30;
  }
  TRY(run_cast_record(step.app, true));

  const std::vector<Film> four{Uhd30, Uhd60, Uhd30Hevc, Uhd60};
  // 1080p60 comes a second time after the 4K stage to show whether playback recovers. The last
  // stage allows 20% dropped and, with recorded at 0, does not judge the recording's rate.
  const Stage stages[] = {
      {.label = "1 video 4K60", .films = {Uhd60}, .judged = false},
      {.label = "1 video 1080p60", .films = {Hd60}},
      {.label = "1080p: 2x 1080p30 + 2x 1080p60", .films = {Hd30, Hd60, Hd30, Hd60}},
      {.label = "4K: 4K30 + 4K60 + 4K30 HEVC + 4K60", .films = four, .judged = false},
      {.label = "1 video 1080p60 sau qua tai 4K", .films = {Hd60}},
      {.label = "4K x4 dung proxy 1080p", .films = four, .dropped_percent = 20, .recorded = 0, .with_copies = true},
  };
  int number = 0;
  for (const Stage& stage : stages) {
    // Counted before a stage can be left out, so the pictures of the others keep their numbers.
    ++number;
    if (stage.with_copies && std::getenv("ZUNO_PERF_NOPROXY")) continue;
    if (stage.with_copies) TRY(make_copies(step, cues, stage.films));
    TRY(measure(step, cues, stage, number));
  }
  TRY(run_cast_record(step.app, false));
  std::error_code ignored;
  // The recorded films go once the recording has stopped; the pictures of the stages stay.
  for (const auto& entry : fs::directory_iterator(step.evidence, ignored)) {
    if (entry.path().extension() == ".mp4") fs::remove(entry.path(), ignored);
  }
  return {};
}

Scenarios load_scenarios() {
  static constexpr Scenario all[] = {{"perf", "Tai nang", films_at_once}};
  return all;
}

}  // namespace zuno::scenario
