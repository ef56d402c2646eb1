/*
 * Records marked inputs to files of their own, beside the program's recording or without it. start
 * makes a recorder for each marked input that has none: a camera gets a CameraRecorder fed by
 * iso_chunk, a stream gets a thread that reads its receiver. stop ends them together, waits for
 * the last data and logs the results. Starts and stops take one mutex for their whole course,
 * while the list has a short lock of its own, so that commands and the console can read it
 * meanwhile. Numbers taken with the list give the page's events their order.
 */
#include "replay/iso_recording.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <utility>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "cast/cast_state.h"
#include "cast/input_recording.h"
#include "cast/recording_plan.h"
#include "containers/file_names.h"
#include "live/live_inputs.h"
#include "model/live_key.h"
#include "model/render.h"
#include "replay/camera_recorder.h"
#include "replay/live_recorder.h"
#include "replay/page_bytes.h"
#include "state/app.h"
#include "state/events.h"
#include "state/exit_steps.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
constexpr std::string_view log_target = "zuno::iso";

// One input that is recorded: a camera by the console's page, all others by a thread of their own.
struct Recorder {
  CuePtr cue;  // as it was when it began
  SharedInputProgress progress = std::make_shared<Guarded<InputProgress>>();

  // Set for a camera only; the receiver and the thread below are for the other inputs.
  std::shared_ptr<CameraRecorder> camera = {};
  LiveInputUse receiver = {};
  // Shared with the thread, which holds its own reference to the flag.
  std::shared_ptr<std::atomic<bool>> stop = std::make_shared<std::atomic<bool>>(false);
  std::thread thread = {};
};

struct Recorders {
  std::vector<std::shared_ptr<Recorder>> all;  // in the order of their start
  // Begun with the program's recording, and so to be ended with it.
  bool tied = false;
};
Guarded<Recorders>& recorders() {
  static auto* running = new Guarded<Recorders>;  // threads use it until the process ends
  return *running;
}

// One start or stop at a time.
std::mutex starting_or_stopping;

// `cameras` are those to be recorded from now on beside the ones that are, or none to end them all.
void tell_page(uint64_t number, const std::vector<Uuid>& cameras) {
  Json::Array ids;
  for (const Uuid& camera : cameras) ids.emplace_back(camera.text());
  Json event;
  event["on"] = !ids.empty();
  event["cams"] = std::move(ids);
  emit_state("main", "iso", number, event.dump());
}

// The name of the input and the time stay whole, however long the show's name is.
std::string file_name(std::string show, const std::string& input) {
  constexpr size_t longest = 100;
  if (show.size() > longest) {
    // The limit counts bytes, and the cut must not split a letter. If one takes bytes 99 to 101,
    // byte 100 is a continuation, so the cut moves back to 99 and the letter is left out whole.
    size_t end = longest;
    while ((show[end] & 0xc0) == 0x80) --end;  // within a letter
    show.resize(end);
  }
  // The doubled braces come out of the formatting as {date} and {time}, which the template then
  // fills in.
  return expand_name_template(fmt::format("{}_ISO_{}_{{date}}_{{time}}", is_blank(show) ? "Zuno" : show, input), 1);
}

bool is_marked(const Cue& cue) {
  return cue.iso && (cue.kind == SourceKind::Camera || cue.kind == SourceKind::Stream);
}

// One whose receiver cannot start yet is in the list, too: the console says why.
std::shared_ptr<Recorder> start_recorder(App& app, const CuePtr& cue, const std::string& show, const std::filesystem::path& folder) {
  auto recorder = std::make_shared<Recorder>();
  recorder->cue = cue;
  const auto files =
      std::make_shared<InputFiles>(cue->display_name, folder, file_name(show, cue->display_name), recorder->progress);
  // A camera needs no thread here: its pieces come with the page's commands.
  if (cue->kind == SourceKind::Camera) {
    recorder->camera = std::make_shared<CameraRecorder>(files);
    return recorder;
  }
  const std::string key = live_key(*cue);
  recorder->receiver = keep_live_input(key);
  // Used by the thread and, when that cannot start, by the code below it. It holds the progress
  // itself, not the recorder.
  const auto failed = [cue, progress = recorder->progress](const std::string& reason) {
    log_message(LogLevel::Warn, log_target, fmt::format("ISO \"{}\": {}", cue->display_name, reason));
    progress->lock()->error = reason;
  };
  auto thread = start_thread("zuno-iso", [&app, cue, key, files, failed, stop = recorder->stop] {
    if (!start_receiver(app, *cue, *stop, failed)) return;
    // The receiver runs now, so a reason noted while it was being started no longer holds.
    files->progress()->lock()->error.reset();
    record_live_input(key, *files, *stop);
  });
  if (thread) recorder->thread = std::move(*thread);
  else failed(thread.error().full());
  return recorder;
}

// Gives the number of recorders that run afterwards, with those from before; 0 means that nothing
// is being recorded. The caller holds starting_or_stopping, so the list cannot change between the
// copy taken here and its return below.
size_t start(App& app, bool tied) {
  const std::string show = app.shared->show.lock()->name;
  std::vector<CuePtr> marked = app.shared->cues();
  std::erase_if(marked, [](const CuePtr& cue) { return !is_marked(*cue); });
  std::vector<std::shared_ptr<Recorder>> running = recorders().lock()->all;
  if (marked.empty()) return running.size();

  const std::filesystem::path folder = first_recording_folder(app);
  if (const Result<> reached = reach_folder(folder); !reached) {
    log_message(LogLevel::Error, log_target, trf("ISO: cannot create {}: {}", "ISO: không tạo được {}: {}", folder.string(),
                                                 reached.error().full()));
    return running.size();
  }

  // An input that is recorded already keeps its recorder and its file, so a second start adds just
  // the newly marked ones.
  const auto is_recorded = [&](const Uuid& id) {
    return std::ranges::any_of(running, [&](const auto& recorder) { return recorder->cue->id == id; });
  };
  std::vector<Uuid> cameras;
  for (const CuePtr& cue : marked) {
    if (is_recorded(cue->id)) continue;
    auto recorder = start_recorder(app, cue, show, folder);
    if (recorder->camera) cameras.push_back(cue->id);
    running.push_back(std::move(recorder));
  }
  uint64_t number = 0;
  {
    auto held = recorders().lock();
    held->all = running;
    // The latest start decides for the whole list: one by hand during a tied recording unties it,
    // and it then goes on after the program's recording has ended.
    if (!running.empty()) held->tied = tied;
    // Taken under the list's lock, so that a higher number belongs to a later state of the list.
    number = next_state_number();
  }
  if (!cameras.empty()) tell_page(number, cameras);
  log_message(LogLevel::Info, log_target, trf("ISO recording started: {} inputs -> {}", "Bắt đầu ghi ISO: {} input -> {}",
                                              running.size(), folder.string()));
  return running.size();
}

void report(Recorder& recorder) {
  // A copy, so that the recorder is not held up while the text is made and logged. The megabytes
  // are rounded down: 5,000,000 bytes show as 4 MB.
  const InputProgress progress = recorder.progress->copy();
  const std::string text =
      progress.path ? fmt::format("ISO \"{}\": {} ({} MB)", recorder.cue->display_name, *progress.path, progress.bytes / 1'048'576)
                    : trf("ISO \"{}\": nothing was recorded (no picture)", "ISO \"{}\": không ghi được gì (không có hình)",
                          recorder.cue->display_name);
  log_message(progress.path ? LogLevel::Info : LogLevel::Warn, log_target, text);
}

// The caller holds starting_or_stopping. Until the list is cleared below, is_iso_recording still
// says true.
void stop() {
  std::vector<std::shared_ptr<Recorder>> ending = recorders().lock()->all;
  if (ending.empty()) return;
  // All flags are set before the first wait, so that the threads wind down side by side and not
  // one after another.
  for (const auto& recorder : ending) *recorder->stop = true;
  const auto is_camera = [](const auto& recorder) { return recorder->camera != nullptr; };
  if (std::ranges::any_of(ending, is_camera)) {
    tell_page(next_state_number(), {});
    // One deadline for all cameras: five seconds in total, not for each. A page that does not
    // answer costs no more than that.
    const auto patience = std::chrono::steady_clock::now() + 5s;
    for (const auto& recorder : ending) {
      if (recorder->camera) recorder->camera->wait_for_last(patience);
    }
  }
  // Not earlier: iso_chunk finds its camera through this list, and the last pieces would be lost
  // without it.
  recorders().lock()->all.clear();
  for (const auto& recorder : ending) {
    // After this, pieces that come late are dropped by the recorder, even from a command that
    // found it before the list was cleared.
    if (recorder->camera) recorder->camera->finish();
    if (recorder->thread.joinable()) recorder->thread.join();
  }
  // A copy that is done by now has put its MP4 path into the progress, and the report below names
  // that file.
  wait_for_camera_copies(1s);  // short ones are there at once; the others come in their time
  for (const auto& recorder : ending) report(*recorder);
}

// Null when this camera is not recorded.
std::shared_ptr<Recorder> find_camera(const Uuid& id) {
  auto running = recorders().lock();
  const auto found = std::ranges::find_if(running->all, [&](const auto& one) { return one->camera && one->cue->id == id; });
  return found == running->all.end() ? nullptr : *found;
}

Result<CommandAnswer> iso_chunk(const CommandArgs& args) {
  const PageBytes piece = TRY(read_page_bytes(args));
  const auto recorder = find_camera(piece.input);
  // The page may still send pieces after the recording has ended; that is no error.
  if (!recorder) return Json();
  // Whatever the page names besides mp4 is stored as webm, so the header cannot put other text
  // into a file name.
  const std::string extension = page_header(args, "x-ext") == "mp4" ? "mp4" : "webm";
  const bool begins_film = page_header(args, "x-begin") == "1";
  // Holds the camera's recorder itself, so that it stays alive if the list is cleared before this
  // runs.
  return Rest{[camera = recorder->camera, extension, begins_film, bytes = piece.bytes]() -> Result<CommandAnswer> {
                TRY(camera->take(bytes, begins_film, extension));
                return Json();
              },
              "iso " + piece.input.text()};
}

// What the page opens: the picture, and the name of its microphone.
Result<CommandAnswer> iso_cam(const CommandArgs& args) {
  const auto recorder = find_camera(TRY(args.get<Uuid>("id")));
  if (!recorder) return fail("not recorded");
  const Cue& cue = *recorder->cue;
  // Goes through text to become a Json object, to which the microphone can be added.
  Json camera = TRY(parse_json(record_to_text(describe_source(cue, {}))));
  camera["audio"] = cue.camera ? cue.camera->audio : "";
  return camera;
}

// A page that has just loaded asks what it is to record.
Result<CommandAnswer> iso_cams(const CommandArgs&) {
  std::vector<Uuid> cameras;
  uint64_t number = 0;
  {
    auto running = recorders().lock();
    number = next_state_number();
    for (const auto& recorder : running->all) {
      // While stop waits for the last pieces its cameras are still in the list; a page that loads
      // then must not begin them again.
      if (recorder->camera && !*recorder->stop) cameras.push_back(recorder->cue->id);
    }
  }
  tell_page(number, cameras);
  return Json();
}

Result<CommandAnswer> cast_iso(App& app, const CommandArgs& args) {
  const bool on = TRY(args.get<bool>("on"));
  return Rest{[&app, on]() -> Result<CommandAnswer> { return TRY(run_cast_iso(app, on)); }, "recording"};
}

// A recording that runs is not changed; the mark counts at the next start.
Result<CommandAnswer> iso_set(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<Uuid>("id"));
  const bool on = TRY(args.get<bool>("on"));
  {
    auto show = app.shared->show.lock();
    const auto cue = std::ranges::find(show->cues, id, [](const CuePtr& one) { return one->id; });
    if (cue == show->cues.end()) return fail("no such input");
    // Only switching on is limited to these kinds; the mark can be taken off whatever the input
    // is.
    if (on && (*cue)->kind != SourceKind::Camera && (*cue)->kind != SourceKind::Stream) {
      return fail(tr("ISO recording is for cameras, network inputs and screen captures",
                     "Ghi ISO dùng cho camera, input mạng và chụp màn hình"));
    }
    // A changed copy takes the place of the cue, so that those who hold the old one, such as a
    // running recorder, keep it unchanged.
    auto marked = std::make_shared<Cue>(**cue);
    marked->iso = on;
    *cue = std::move(marked);
  }
  app.shared->autosave_and_emit_show();
  return Json();
}

// --- Functions for keys, triggers, scripts and remote controls ---

Result<> multi_corder(App& app, std::optional<bool> wanted) {
  // Read before waiting for the mutex. If the key is pressed while a stop is under way, the list
  // is not yet empty, so this means off; once the mutex is free there is nothing left to stop, and
  // no new recording begins.
  const bool on = wanted.value_or(!is_iso_recording());  // as it was when the key was pressed
  std::lock_guard one_at_a_time(starting_or_stopping);  // one that is being stopped does not go on
  if (!on) stop();
  else if (!is_iso_recording() && (app.exiting || start(app, false) == 0)) return fail("no input is marked for ISO recording");
  return {};
}

}  // namespace

// Returns the number of running recorders after a start, and 0 after a stop or when the program is
// exiting.
size_t start_stop_iso(App& app, bool on, bool tied) {
  std::lock_guard one_at_a_time(starting_or_stopping);
  if (on && !app.exiting) return start(app, tied);
  if (!on) stop();
  return 0;
}

bool is_iso_tied() { return recorders().lock()->tied; }
bool is_iso_recording() { return !recorders().lock()->all.empty(); }

Json list_iso_recorders() {
  Json::Array list;
  // Works on a copy of the list, so that no start or stop waits while the entries are built. The
  // recorders are shared, so their progress is still the present one.
  for (const auto& recorder : recorders().copy().all) {
    const InputProgress progress = recorder->progress->copy();
    const auto problem = progress.problem(std::chrono::steady_clock::now());
    Json entry;
    entry["id"] = recorder->cue->id.text();
    entry["name"] = recorder->cue->display_name;
    entry["bytes"] = progress.bytes;
    entry["path"] = progress.path ? Json(*progress.path) : Json();
    entry["error"] = problem ? Json(*problem) : Json();
    list.push_back(std::move(entry));
  }
  return list;
}

Result<Json> run_cast_iso(App& app, bool on) {
  // Nothing runs after a start in two cases, told apart below: inputs are marked but could not be
  // started, or none is marked.
  if (start_stop_iso(app, on, false) > 0 || !on) return build_cast_state(app);
  if (std::ranges::any_of(app.shared->cues(), [](const CuePtr& cue) { return is_marked(*cue); })) {
    return fail(tr("ISO recording could not start: the log says why", "Không bắt đầu ghi ISO được: xem nhật ký"));
  }
  return fail(tr("No input is marked for ISO recording (right-click a camera, network input or screen capture -> ISO record)",
                 "Chưa có input nào đánh dấu ghi ISO (chuột phải vào camera, input mạng hoặc chụp màn hình -> Ghi ISO)"));
}

void add_iso_recording(App& app) {
  const auto add = command_adder(app);
  add("iso_set", iso_set);
  add("cast_iso", cast_iso);
  app.commands.add("iso_chunk", Route::Worker, iso_chunk);
  app.commands.add("iso_cams", Route::Worker, iso_cams);
  app.commands.add("iso_cam", Route::Worker, iso_cam);
  // No value stands for the toggle, which multi_corder settles when it is called.
  for (auto [name, on] : {std::pair("StartMultiCorder", std::optional(true)), {"StopMultiCorder", false},
                          {"StartStopMultiCorder", std::nullopt}}) {
    app.functions.add(name, [&app, on](const FunctionCall&) { return multi_corder(app, on); });
  }

  app.iso_recording_runs = is_iso_recording;
  input_recording() = {
      .begin_with_program = [&app] { if (!is_iso_recording()) start_stop_iso(app, true, true); },
      .end_with_program = [&app] { if (is_iso_recording() && is_iso_tied()) start_stop_iso(app, false, true); },
      .state = list_iso_recorders,
  };
  at_exit(ExitStage::Files, "zuno-stop-iso", 30s, [&app] {
    start_stop_iso(app, false, false);
    // The fixed waits add up to at most 26 s: 5 for the last pieces, 1 within stop and 20 here,
    // which is below the 30 s given to at_exit. Copies that are not done by then are dropped, and
    // their films stay as they are.
    if (!wait_for_camera_copies(20s)) drop_camera_copies();
  });
}

}  // namespace zuno
