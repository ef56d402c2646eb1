/*
 * Adds, removes, moves and rechecks the show's inputs at the console's commands. New inputs go the
 * same way: a `Cue` is made from a path, an address or a camera, and `append_cues` puts it into
 * the show. Files and generated pictures do this in one queue, returned as `Rest`, so that they
 * are added in the order of the commands. Methods that change the list themselves do it under the
 * show's lock, then release it and call `autosave_and_emit_show`.
 */
#include "commands/inputs.h"

#include <algorithm>
#include <filesystem>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "commands/commands.h"
#include "commands/cue_edit.h"
#include "commands/generated_picture.h"
#include "live/desktop_capture.h"
#include "media/file_lists.h"
#include "media/pdf_planning.h"
#include "media/video_copies.h"
#include "model/atomic_file.h"
#include "model/cue_new.h"
#include "platform/file_scope.h"
#include "platform/picture_files.h"
#include "slides/slides.h"
#include "state/data_dir.h"
#include "state/input_check.h"

namespace zuno {

namespace fs = std::filesystem;

namespace {

// Replaces each folder by its direct entries, sorted by path; folders inside are passed on as
// entries and not opened. Other paths stay as they are, even if they don't exist.
std::vector<std::string> expand_folders(const std::vector<std::string>& paths) {
  std::vector<std::string> files;
  for (const std::string& path : paths) {
    std::error_code problem;
    // `symlink_status` doesn't follow links, so a link to a folder isn't expanded.
    if (!fs::is_directory(fs::symlink_status(path, problem))) {
      files.push_back(path);
      continue;
    }
    std::vector<fs::path> entries;
    // An error ends the reading without an exception; the entries read so far are kept.
    for (fs::directory_iterator entry(path, problem), end; !problem && entry != end; entry.increment(problem)) {
      entries.push_back(entry->path());
    }
    std::ranges::sort(entries);
    for (const fs::path& entry : entries) {
      if (!is_companion_file(entry.native())) files.push_back(entry.string());
    }
  }
  return files;
}

Result<CommandAnswer> add_web_page(App& app, const CommandArgs& args) {
  const auto url = TRY(args.get<std::string>("url"));
  const auto name = TRY(args.get<std::string>("name"));
  const auto fallback = TRY(args.get<std::optional<std::string>>("fallback"));
  auto cue = TRY(new_cue_from_path(trimmed(url)));
  // An address that makes no cue, or one of another kind, such as the path of a picture, is
  // refused here.
  if (!cue || cue->kind != SourceKind::WebPage) {
    return fail(tr("URL must start with https://", "URL phải bắt đầu bằng https://"));
  }
  if (!is_blank(name)) cue->display_name = trimmed(name);
  if (fallback && !is_blank(*fallback)) cue->fallback_video = fallback;
  append_cues(app, {std::make_shared<const Cue>(std::move(*cue))});
  return Json();
}

Result<CommandAnswer> add_camera(App& app, const CommandArgs& args) {
  // Trimmed first, so that a label of blanks is refused below like an empty one.
  const std::string label(trimmed(TRY(args.get<std::string>("label"))));
  CameraCfg camera;
  camera.device_id = TRY(args.get<std::string>("deviceId"));
  camera.width = TRY(args.get<std::optional<uint32_t>>("width")).value_or(0);
  camera.height = TRY(args.get<std::optional<uint32_t>>("height")).value_or(0);
  camera.fps = TRY(args.get<std::optional<uint32_t>>("fps")).value_or(0);
  const auto name = TRY(args.get<std::string>("name"));
  camera.audio = TRY(args.get<std::optional<std::string>>("audio")).value_or("");
  if (label.empty()) return fail(tr("Choose a camera", "Chọn camera"));
  append_cues(app, {std::make_shared<const Cue>(TRY(new_cue_with_source(label, camera, name)))});
  return Json();
}

Result<CommandAnswer> allow_lut(App&, const CommandArgs& args) {
  const auto path = TRY(args.get<std::string>("path"));
  std::error_code problem;
  const auto facts = fs::status(path, problem);
  // The ending is compared in lower case, so "Look.CUBE" passes; a folder of that name doesn't.
  if (!lower_ascii(path).ends_with(".cube") || !fs::exists(facts) || fs::is_directory(facts)) {
    return fail(tr("Choose a .cube LUT file", "Hãy chọn tệp LUT .cube"));
  }
  allow_file(path);
  return Json();
}

Result<CommandAnswer> remove_cue(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<Uuid>("id"));
  // Fetched before the removal, since its kind and source are needed after it has left the list.
  // An unknown identifier removes nothing and still answers without an error.
  CuePtr removed = app.shared->find_cue(id);
  bool still_used = false;
  {
    auto show = app.shared->show.lock();
    std::erase_if(show->cues, [&](const CuePtr& cue) { return cue->id == id; });
    // Looked up after the erasure and under the same lock, so the removed cue doesn't count
    // itself.
    still_used = removed && std::ranges::any_of(show->cues, [&](const CuePtr& cue) { return cue->source == removed->source; });
  }
  // Another input of the same file (a virtual copy) still needs its pages.
  if (removed && removed->kind == SourceKind::Pdf && !still_used) withdraw_pdf_prerender(removed->source);
  app.shared->autosave_and_emit_show();
  // Inputs that had this one as a layer are checked once it is gone from the list.
  recheck_cues_with_layer(app, id);
  return Json();
}

Result<CommandAnswer> move_cue(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<Uuid>("id"));
  const auto to = TRY(args.get<uint64_t>("to"));
  bool found = false;
  {
    auto show = app.shared->show.lock();
    auto& cues = show->cues;
    auto at = std::ranges::find(cues, id, &Cue::id);
    if (at != cues.end()) {
      found = true;
      CuePtr cue = std::move(*at);
      cues.erase(at);
      // `to` is a place in the list without the cue: moving A to 2 in A, B, C, D gives B, C, A, D.
      // A number past the end puts it last.
      cues.insert(cues.begin() + static_cast<ptrdiff_t>(std::min<uint64_t>(to, cues.size())), std::move(cue));
    }
  }
  if (!found) return std::unexpected(cue_not_found());
  app.shared->autosave_and_emit_show();
  return Json();
}

Result<CommandAnswer> recheck(App& app, const CommandArgs&) {
  forget_failed_conversions();
  const auto cues = app.shared->cues();
  spawn_input_check(app, cues);
  for (const CuePtr& cue : cues) {
    if (cue->source.starts_with("desk://")) ask_for_desktop_source(cue->source, Choice::Checked);
  }
  plan_pdf_prerender(app, cues);
  prepare_presentations(app, cues);
  return Json();
}

}  // namespace

size_t add_source_files(App& app, const std::vector<std::string>& paths) {
  std::vector<CuePtr> cues;
  size_t unsupported = 0;
  std::vector<std::string> refused;  // chosen by themselves, not found in a folder
  // A path ends in one of three ways: it becomes a cue, it is named as refused because it was
  // chosen directly, or it is only counted, as are unusable files from a folder and names that
  // aren't UTF-8.
  for (const std::string& path : expand_folders(paths)) {
    if (!is_valid_utf8(path)) {  // neither the pages nor the show's file can name it
      log_message(LogLevel::Warn, "zuno", trf("Rename {}: its name holds characters that are not valid UTF-8",
                                              "Hãy đổi tên {}: tên tệp có ký tự không phải UTF-8", valid_utf8(path)));
      ++unsupported;
    } else if (auto cue = new_cue_from_path(path); cue && *cue) {
      cues.push_back(std::make_shared<const Cue>(std::move(**cue)));
    } else if (std::ranges::find(paths, path) != paths.end()) {
      refused.emplace_back(path_file_name(path));
    } else {
      ++unsupported;
    }
  }
  if (!refused.empty()) {
    // At most three names are shown: of five refused, the last two become " (+2)".
    const size_t more = refused.size() > 3 ? refused.size() - 3 : 0;
    refused.resize(refused.size() - more);
    log_message(LogLevel::Error, "zuno",
                trf("Not added: {}{}. Zuno shows pictures, PDF, PowerPoint, web pages, music, and films as MP4, MOV or WebM",
                    "Không thêm: {}{}. Zuno hiện ảnh, PDF, PowerPoint, trang web, nhạc, và phim dạng MP4, MOV hoặc WebM",
                    fmt::join(refused, ", "), more ? fmt::format(" (+{})", more) : ""));
  }
  if (unsupported > 0) {
    log_message(LogLevel::Warn, "zuno", trf("Skipped {} unsupported files", "Bỏ qua {} tệp không hỗ trợ", unsupported));
  }
  log_message(LogLevel::Info, "zuno", trf("Added {} cues", "Thêm {} cue", cues.size()));
  // The cues join the show before their pages and presentations are prepared; the list is passed
  // as a copy, as it is still needed below.
  append_cues(app, cues);
  plan_pdf_prerender(app, cues);
  prepare_presentations(app, cues);
  return cues.size();
}

Result<> add_generated_cue(App& app, const std::string& kind, const std::string& colour, const std::string& colour2,
                           const std::string& name) {
  // An unreadable colour becomes black for the first and white for the second.
  const BgraImage picture = draw_generated_picture(kind, parse_hex_colour(colour, {0, 0, 0}),
                                                    parse_hex_colour(colour2, {255, 255, 255}));
  const fs::path folder = data_subdir("cache") / "generated";
  std::error_code problem;
  fs::create_directories(folder, problem);
  if (problem) return fail(problem.message());
  // A fresh identifier as the name keeps pictures made earlier from being overwritten.
  const std::string path = (folder / (TRY(new_uuid()).text() + ".png")).string();
  TRY(write_png(path, picture));
  // Written and synced before a cue names it: a failure in either returns while the show is still
  // unchanged.
  TRY(sync_file(path));

  auto cue = TRY(new_cue_from_path(path));
  if (!cue) return fail("image");
  if (!is_blank(name)) {
    cue->display_name = trimmed(name);
  } else if (kind == "bars") {
    cue->display_name = tr("Colour bars", "Thanh màu");
  } else if (kind == "gradient") {
    cue->display_name = tr("Gradient", "Chuyển màu");
  } else {
    cue->display_name = trf("Colour {}", "Màu {}", trimmed(colour));
  }
  append_cues(app, {std::make_shared<const Cue>(std::move(*cue))});
  return {};
}

void add_input_commands(App& app) {
  const auto add = command_adder(app);
  add("add_canva", add_web_page);
  add("add_camera", add_camera);
  add("allow_lut", allow_lut, Route::Blocking);
  add("remove_cue", remove_cue);
  add("move_cue", move_cue);
  add("recheck", recheck, Route::Blocking);
  // One after the other, as they shall stand in the list; nobody waits for a slow drive or a picture being drawn.
  const std::string queue = "new inputs";
  add("add_sources", [queue](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    // The arguments are read here and not in the queued work, so a bad one fails at once; the work
    // holds its own copy.
    const auto paths = TRY(args.get<std::vector<std::string>>("paths"));
    return Rest{[&app, paths]() -> Result<CommandAnswer> { return Json(add_source_files(app, paths)); }, queue};
  });
  add("add_generated", [queue](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const auto kind = TRY(args.get<std::string>("kind"));
    const auto colour = TRY(args.get<std::string>("color"));
    const auto colour2 = TRY(args.get<std::string>("color2"));
    const auto name = TRY(args.get<std::string>("name"));
    const auto add_it = [=, &app]() -> Result<CommandAnswer> {
      TRY(add_generated_cue(app, kind, colour, colour2, name));
      return Json();
    };
    return Rest{add_it, queue};
  });
}

}  // namespace zuno
