#include <filesystem>
#include <mutex>
#include <utility>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "commands/commands.h"
#include "commands/inputs.h"
#include "engine/requests.h"
#include "media/pdf_planning.h"
#include "model/atomic_file.h"
#include "model/cue_new.h"
#include "model/show_file.h"
#include "output/channel_management.h"
#include "state/events.h"
#include "state/input_check.h"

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

void remember_show_path(App& app, const std::string& path) {
  *app.shared->show_path.lock() = std::filesystem::path(path);
  app.shared->settings.lock()->last_show = valid_utf8(path);
  app.shared->save_settings();
}

// The pages of its documents are no longer made ahead: those of the next show must not wait for them.
void leave_documents(const ShowFile& old) {
  for (const CuePtr& cue : old.cues) {
    if (cue->kind == SourceKind::Pdf) withdraw_pdf_prerender(cue->source);
  }
}

Result<CommandAnswer> new_show(App& app, const CommandArgs&) {
  ShowFile old = new_empty_show();
  {
    auto show = app.shared->show.lock();
    old.outputs = show->outputs;
    std::swap(*show, old);
  }
  leave_documents(old);
  app.shared->show_path.lock()->reset();
  app.shared->autosave_and_emit_show();
  return Json();
}

Result<CommandAnswer> open_show(App& app, const CommandArgs& args) {
  const auto path = TRY(args.get<std::string>("path"));
  if (!is_show_name(path)) {
    if (auto cue = new_cue_from_path(path); cue && *cue && (*cue)->kind != SourceKind::Canva) {
      add_source_files(app, {path});
      return Json("added");
    }
  }
  ShowFile loaded = TRY(load_show_or_backup(path));
  const auto cues = loaded.cues;
  const auto outputs = loaded.outputs;
  const ShowFile old = std::exchange(*app.shared->show.lock(), std::move(loaded));
  leave_documents(old);
  remember_show_path(app, path);
  // The new show is announced and saved also when a screen cannot be made: console and disk must not keep the
  // old one while this one plays.
  const auto screens = match_output_channels(app, outputs);
  app.shared->autosave_and_emit_show();
  TRY(screens);
  spawn_input_check(app, cues);
  plan_pdf_prerender(app, cues);
  log_message(LogLevel::Info, "zuno", trf("Opened show {}", "Mở show {}", path));
  return Json("opened");
}

Result<CommandAnswer> save_show(App& app, const CommandArgs& args) {
  auto path = TRY(args.get<std::optional<std::string>>("path"));
  if (!path) {
    if (auto current = app.shared->show_path.copy()) path = current->string();
  }
  if (!path) return fail(tr("no file path yet", "chưa có đường dẫn"));
  if (path_extension(*path).empty()) path->append(path->ends_with('.') ? "zushow" : ".zushow");

  {
    // One save at a time, so that an older show never lands after a newer one; written from a copy, so that an edit
    // or a TAKE never waits for the disk.
    static std::mutex saving;
    std::lock_guard in_turn(saving);
    ShowFile copy;
    {
      auto show = app.shared->show.lock();
      show->name = valid_utf8(path_stem(*path));
      copy = *show;
    }
    if (auto written = write_show_file(copy, *path); !written) return fail(written.error().full());
  }
  remember_show_path(app, *path);
  app.shared->autosave_and_emit_show();
  log_message(LogLevel::Info, "zuno", trf("Saved show {}", "Lưu show {}", *path));
  return Json(valid_utf8(*path));
}

Result<CommandAnswer> recover(App& app, const CommandArgs& args) {
  const auto accept = TRY(args.get<bool>("accept"));
  const auto offer = std::exchange(*app.shared->recovery.lock(), std::nullopt);
  if (accept && offer) {
    for (const RecoveryItem& item : *offer) {
      CuePtr cue = app.shared->find_cue(item.cue_id);
      if (!cue) continue;
      log_message(LogLevel::Info, "zuno",
                  trf("Recovery: loading '{}' #{} into Preview on Screen {}", "Khôi phục: đưa '{}' #{} vào Preview Màn {}",
                      cue->display_name, item.index, item.ch + 1));
      app.engine->send(request::LoadPreview{cue, std::max(1u, item.index), item.ch});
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
}

}  // namespace zuno
