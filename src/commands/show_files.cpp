#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <tuple>
#include <utility>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "commands/commands.h"
#include "commands/inputs.h"
#include "control/playlist.h"
#include "control/triggers.h"
#include "engine/requests.h"
#include "media/pdf_planning.h"
#include "model/atomic_file.h"
#include "model/cue_new.h"
#include "model/show_file.h"
#include "output/channel_management.h"
#include "output/status.h"
#include "slides/slides.h"
#include "state/events.h"
#include "state/exit_steps.h"
#include "state/input_check.h"
#include "state/program_state.h"
#include "state/running_flag.h"
#include "state/show_files.h"

// Making, opening and saving the show, and the offer to restore Program after an abnormal end. What is on the
// air stays there: a channel plays its own copy of its cue.

namespace zuno {

namespace {

bool is_show_name(std::string_view path) {
  const std::string extension = lower_ascii(path_extension(path));
  return extension == "zushow" || extension == "vyshow";
}

// The show, or the copy that its previous save kept. When neither reads, the file's own failure counts.
Result<ShowFile> load_show_or_backup(const std::string& path) {
  auto show = load_show_file(path);
  if (show) return show;
  const std::string why = show.error().full();
  auto backup = load_show_file(bak_path(path));
  if (!backup) return fail(why);
  log_message(LogLevel::Warn, "zuno",
              trf("{} is unreadable ({}) - opened the backup copy from the previous save",
                  "{} không đọc được ({}) - đã mở bản sao lưu của lần lưu trước", path, why));
  return backup;
}

// The shows that were asked for are numbered: by the time a slow drive has read or written one, the operator may work
// on another.
std::atomic<uint64_t> last_show{0};
std::atomic<uint64_t> current_show{0};  // changes under the lock of the show

void remember_show_path(App& app, uint64_t show, const std::string& path) {
  {
    auto current = app.shared->show_path.lock();
    if (show != current_show) return;
    *current = std::filesystem::path(path);
  }
  app.shared->settings.lock()->last_show = valid_utf8(path);
  app.shared->save_settings();
}

// The pages of its documents are no longer made ahead: those of the next show must not wait for them.
void leave_documents(const ShowFile& old) {
  for (const CuePtr& cue : old.cues) {
    if (cue->kind == SourceKind::Pdf) withdraw_pdf_prerender(cue->source);
  }
}

// What the old show has set going would act on the inputs of the new one.
void end_what_runs(App& app) {
  stop_playlist();
  drop_waiting_triggers();
  run_blocking([&app] {  // the console stops them; it may be what has asked for the new show
    if (auto stopped = app.functions.run("ScriptStopAll", "", ""); !stopped) log_warn("zuno", "{}", stopped.error().full());
  });
}

Result<CommandAnswer> new_show(App& app, const CommandArgs&) {
  ShowFile old = new_empty_show();
  {
    auto show = app.shared->show.lock();
    current_show = ++last_show;
    old.outputs = show->outputs;
    std::swap(*show, old);
  }
  end_what_runs(app);
  leave_documents(old);
  app.shared->show_path.lock()->reset();
  app.shared->autosave_and_emit_show();
  return Json();
}

// A stranger's show could send Program, with the microphones, to an address of theirs. Streams to addresses that the
// present show doesn't send to stay off until the operator says yes; the console asks about those listed here.
Json::Array hold_new_streams(std::vector<OutputSettings>& loaded, const std::vector<OutputSettings>& present) {
  Json::Array held;
  for (size_t ch = 0; ch < loaded.size(); ++ch) {
    OutputSettings& output = loaded[ch];
    const auto sends_there = [&](const OutputSettings& known) { return known.srt && known.srt_url == output.srt_url; };
    if (!output.srt || is_blank(output.srt_url) || std::ranges::any_of(present, sends_there)) continue;
    output.srt = false;
    const std::string address(trimmed(output.srt_url).substr(0, trimmed(output.srt_url).find('?')));  // no passphrase
    held.push_back(Json::Object{{"ch", ch}, {"name", output.name}, {"address", address}});
  }
  return held;
}

// What the input check and the titles' pages note by themselves is no change of the operator's.
bool is_same_input(const CuePtr& a, const CuePtr& b) {
  if (a == b) return true;
  Cue now = *b;
  now.health = a->health;
  now.issues = a->issues;
  now.page_version = a->page_version;
  return *a == now;
}

// Whether the inputs and all that goes with them are as they were. The screens are kept from show to show.
bool is_same_work(const ShowFile& a, const ShowFile& b) {
  const auto lists = [](const ShowFile& show) {
    return std::tie(show.shortcuts, show.data_sources, show.activators, show.ptz, show.playlist, show.scripts, show.overlay_fx);
  };
  return std::ranges::equal(a.cues, b.cues, is_same_input) && lists(a) == lists(b);
}

// `before`: the present show when the operator chose another. What he has done to it since, while a slow drive was read,
// would be lost without a question.
Result<CommandAnswer> open_show_file(App& app, uint64_t number, const std::string& path, const ShowFile& before) {
  ShowFile loaded = TRY(load_show_or_backup(path));
  const auto present = app.shared->show.lock()->outputs;
  Json::Array held_streams = hold_new_streams(loaded.outputs, present);
  const auto monitors = list_monitors();
  keep_places(loaded.outputs, present, monitors, find_console_monitor(monitors).device);
  const auto cues = loaded.cues;
  const auto outputs = loaded.outputs;
  bool is_wanted = false, is_edited = false;
  {
    auto show = app.shared->show.lock();
    is_wanted = number > current_show;
    is_edited = is_wanted && !is_same_work(before, *show);
    if (is_wanted && !is_edited) {
      current_show = number;
      std::swap(*show, loaded);
    }
  }
  if (!is_wanted) {
    return fail(trf("{} took too long: another show has been opened since",
                    "{} mở quá lâu: đã có show khác được mở", path));
  }
  if (is_edited) return Json("edited");
  end_what_runs(app);
  leave_documents(loaded);
  remember_show_path(app, number, path);
  allow_show_files(app.shared->show.copy());  // a screen's page asks for its stinger once, as soon as it hears of it
  // The new show is announced and saved also when a screen cannot be made: console and disk must not keep the
  // old one while this one plays.
  const auto screens = match_output_channels(app, outputs);
  app.shared->autosave_and_emit_show();
  TRY(screens);
  if (!held_streams.empty()) emit_event("main", "streams-held", Json(std::move(held_streams)).dump());
  spawn_input_check(app, cues);
  plan_pdf_prerender(app, cues);
  prepare_presentations(app, cues);
  log_message(LogLevel::Info, "zuno", trf("Opened show {}", "Mở show {}", path));
  return Json("opened");
}

Result<CommandAnswer> open_show(App& app, const CommandArgs& args) {
  const auto path = TRY(args.get<std::string>("path"));
  if (!is_show_name(path)) {
    if (auto cue = new_cue_from_path(path); cue && *cue && (*cue)->kind != SourceKind::WebPage) {
      add_source_files(app, {path});
      return Json("added");
    }
  }
  return Rest{[&app, path, number = ++last_show, before = app.shared->show.copy()] {
    return open_show_file(app, number, path, before);
  }};
}

// A file that shows are saved to: one write at a time, and an older show never lands after a newer one.
struct SavedFile {
  std::mutex writing;
  uint64_t newest = 0;
};
std::shared_ptr<SavedFile> saved_file(const std::string& path) {
  static auto& files = *new Guarded<std::map<std::string, std::shared_ptr<SavedFile>>>;
  auto held = files.lock();
  auto& file = (*held)[path];
  if (!file) file = std::make_shared<SavedFile>();
  return file;
}

// The program's end waits for the saves under way: a stick may need long for a show with photos.
std::atomic<int> saves{0};
std::shared_ptr<void> begin_save() {
  ++saves;
  return {nullptr, [](void*) {
            --saves;
            saves.notify_all();
          }};
}
void wait_for_saves() {
  while (const int left = saves) saves.wait(left);
}

Result<CommandAnswer> save_show(App& app, const CommandArgs& args) {
  auto path = TRY(args.get<std::optional<std::string>>("path"));
  if (!path) {
    if (auto current = app.shared->show_path.copy()) path = current->string();
  }
  if (!path) return fail(tr("no file path yet", "chưa có đường dẫn"));
  if (path_extension(*path).empty()) path->append(path->ends_with('.') ? "zushow" : ".zushow");

  // What is saved is the show of this moment, however long the drive takes.
  ShowFile copy;
  uint64_t number = 0, shown = 0;
  {
    static uint64_t last_save = 0;
    auto show = app.shared->show.lock();
    show->name = valid_utf8(path_stem(*path));
    copy = *show;
    number = ++last_save;
    shown = current_show;
  }
  return Rest{[&app, path = *path, copy = std::move(copy), number, shown, save = begin_save()]() -> Result<CommandAnswer> {
    {
      const auto file = saved_file(path);
      std::lock_guard in_turn(file->writing);
      if (number > file->newest) {
        if (auto written = write_show_file(copy, path, has_secrets(copy) ? private_file : 0666); !written) return fail(written.error().full());
        file->newest = number;
      }
    }
    remember_show_path(app, shown, path);
    app.shared->autosave_and_emit_show();
    log_message(LogLevel::Info, "zuno", trf("Saved show {}", "Lưu show {}", path));
    return Json(valid_utf8(path));
  }};
}

Result<CommandAnswer> recover(App& app, const CommandArgs& args) {
  const auto accept = TRY(args.get<bool>("accept"));
  const auto offer = std::exchange(*app.shared->recovery.lock(), std::nullopt);
  forget_lost_outgoing();
  if (!accept) forget_lost_program();
  if (accept && offer) {
    for (const RecoveryItem& item : *offer) {
      CuePtr cue = app.shared->find_cue(item.cue_id);
      if (!cue) continue;
      log_message(LogLevel::Info, "zuno",
                  trf("Recovery: loading '{}' #{} into Preview on Screen {}", "Khôi phục: đưa '{}' #{} vào Preview Màn {}",
                      cue->display_name, item.index, item.ch + 1));
      app.engine->send(request::LoadPreview{cue, std::max(1u, item.index), screen_at(app, item.ch)});
    }
  }
  emit_event("main", "recovery", "null");
  return Json();
}

}  // namespace

void add_show_file_commands(App& app) {
  const auto add = command_adder(app);
  add("new_show", new_show);
  add("open_show", open_show);
  add("save_show", save_show);
  add("recover", recover);
  at_exit(ExitStage::Files, "zuno-save-shows", std::chrono::seconds(60), wait_for_saves);
}

}  // namespace zuno
