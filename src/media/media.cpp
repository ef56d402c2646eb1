/*
 * Ties the reading, converting and rendering of media files to the program through callbacks, page
 * commands and threads. add_media_services has to run first, because it makes the PDF renderer
 * that start_media starts and that the engine's sessions use. The conversion thread reports back
 * by having inputs checked again and failed or waiting previews loaded anew. For the console,
 * cue_thumbs collects paths through find_for_pages, which remembers earlier answers.
 * cache_folders_in_use goes the other way, from cues to the cache folders that belong to their
 * files.
 */
#include "media/media.h"

#include <algorithm>
#include <chrono>
#include <map>

#include "base/guarded.h"
#include "base/strings.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "cast/cast_engine.h"
#include "engine/requests.h"
#include "engine/services.h"
#include "media/file_lists.h"
#include "media/image_file.h"
#include "media/input_check.h"
#include "media/media_cache.h"
#include "media/pdf_planning.h"
#include "media/pdf_renderer.h"
#include "media/thumbnails.h"
#include "media/video_converter.h"
#include "media/video_copies.h"
#include "platform/file_scope.h"
#include "platform/web_window.h"
#include "state/app.h"
#include "state/data_dir.h"
#include "state/exit_steps.h"
#include "state/input_check.h"

namespace zuno {
namespace {

// Paths are compared letter by letter, so two spellings of one file do not match. An unset
// fallback_video equals no path.
bool can_play(const Cue& cue, const std::string& path) {
  return cue.source == path || cue.fallback_video == path || (cue.list && std::ranges::find(cue.list->files, path) != cue.list->files.end());
}

// The checks of the inputs that show this video carry its conversion's progress to the console.
void recheck_video_inputs(App& app, const std::string& path) {
  // The list is a copy of its own, so erasing from it leaves the show alone.
  std::vector<CuePtr> cues = app.shared->cues();
  std::erase_if(cues, [&](const CuePtr& cue) { return !can_play(*cue, path); });
  // An empty batch would still save and publish the show, so none is started.
  if (!cues.empty()) spawn_input_check(app, std::move(cues));
}

// Looks one level deep: a layer's own source, list and fallback count, but not the layers below
// it. A layer whose cue is gone is passed over.
bool has_layer_with(App& app, const Cue& cue, const std::string& path) {
  const auto plays_it = [&](const LayerCfg& layer) {
    const CuePtr shown = app.shared->find_cue(layer.cue);
    return shown && can_play(*shown, path);
  };
  return std::ranges::any_of(cue.input_layers, plays_it) || (cue.layers && std::ranges::any_of(*cue.layers, plays_it));
}

// The next take then plays the copy, or the operator reads why there is none. What is on Program stays as it is, and so does
// a list that plays something else.
void reload_previews(App& app, const std::string& path, bool can_play_now) {
  const EngineSnapshotPtr state = app.engine->latest();  // outlives the loop
  for (const ChannelSnapshot& channel : state->channels) {
    if (!channel.preview || !channel.preview->cue) continue;
    const Cue& cue = *channel.preview->cue;
    // A preview that stands in error is loaded again even when the conversion failed, so that its
    // message is up to date. Here a list or a fallback counts as well.
    const bool failed = channel.preview->info.state == SessionState::Error && can_play(cue, path);
    // A preview without an error is loaded again only when a copy is ready and the film is its own
    // source or in a layer. A list that merely contains the film goes on undisturbed.
    if (!failed && !(can_play_now && (cue.source == path || has_layer_with(app, cue, path)))) continue;
    app.engine->send(request::LoadPreview{channel.preview->cue, {}, channel.window, true});
  }
}

// What `find` says of this file. While its drive does not answer that is what it said last.
Json find_for_pages(const std::string& file, std::string (*find)(const std::string& file)) {
  // Never deleted, so a search that ends late, even while the program exits, still finds the map.
  static auto& found = *new Guarded<std::map<std::string, std::string>>;
  // The file and the function are captured by value, because the search can outlast this call when
  // the drive is slow.
  read_in_time(file, std::chrono::milliseconds(250), [file, find] {
    // The search runs before the lock is taken; otherwise one silent drive would hold up the
    // answers for all other files.
    const std::string path = find(file);
    (*found.lock())[file] = path;
  });
  const auto known = found.lock();
  const auto path = known->find(file);
  // Null means that no search for this file has finished yet.
  return path == known->end() ? Json() : Json(valid_utf8(path->second));
}

// The film, or its copy that the pages can play.
std::string playable_for_pages(const std::string& film) { return path_for_pages(resolve_playable_video(film)); }

// The console asks after every change of the show, and never waits long for a drive that has gone away.
Result<CommandAnswer> cue_thumbs(App& app) {
  Json::Array all;
  for (const CuePtr& cue : app.shared->cues()) {
    // Both fields start as null, so a page finds them in every entry, also for a cue without a
    // picture or film.
    Json entry(Json::Object{{"id", cue->id.text()}, {"thumb", nullptr}, {"video", nullptr}});
    if (const auto picture = list_cue_thumbnails(*cue)) entry["thumb"] = find_for_pages(*picture, path_for_pages);
    if (cue->kind == SourceKind::Video) entry["video"] = find_for_pages(cue->source, playable_for_pages);
    all.push_back(std::move(entry));
  }
  return Json(std::move(all));
}

}  // namespace

void add_media_services(App& app, EngineServices& services) {
  // The renderer is made before the engine, so the callback asks each time whether there is one to
  // wake.
  make_pdf_renderer([&app] {
    if (app.engine) app.engine->poll();
  });
  app.input_check = [&app](const std::vector<CuePtr>& cues) { run_input_check(app, cues); };
  app.playable_file = find_playable_video;
  // A failure becomes an empty string here, whereas the engine's service of the same name passes
  // the error on.
  app.displayable_image = [](const std::string& path) { return get_displayable_image(path).value_or("").string(); };
  services.open_pdf = [](const std::string& path) { return pdf_renderer().open_view(path); };
  services.displayable_image = [](const std::string& path) -> Result<std::string> {
    // Only the error matters: a file whose header cannot be read fails with that reason before a
    // copy is tried.
    TRY(read_image_size(path));
    return path_for_pages(TRY(get_displayable_image(path)).string());
  };
  services.playable_video = [](const std::string& path) -> Result<std::string> {
    // Sessions get the path in the form that pages load, while app.playable_file hands out the
    // plain one.
    return path_for_pages(TRY(find_playable_video(path)));
  };
  services.small_video_copy = small_video_copy;
  services.list_play_order = build_list_play_order;
}

void add_media_commands(App& app) {
  app.commands.add("cue_thumbs", Route::Blocking, [&app](const CommandArgs&) { return cue_thumbs(app); });
  // A missing argument ends the command with its error. Each kind other than "photos" gives
  // list_folder a true.
  app.commands.add("list_folder", Route::Blocking, [](const CommandArgs& args) -> Result<CommandAnswer> {
    const auto folder = TRY(args.get<std::string>("dir"));
    const auto kind = TRY(args.get<std::string>("kind"));
    return Json(TRY(list_folder(folder, kind != "photos")));
  });
}

// Needs the renderer from add_media_services. The threads keep a reference to app, which has to
// outlive them.
void start_media(App& app) {
  allow_folder(data_subdir("cache").string(), true);
  // Pages are served only from the renderer's memory; a key that is not there gives no content and
  // starts no rendering here.
  set_page_content_source([](std::string_view key) -> std::optional<PageContent> {
    auto page = pdf_renderer().cache.read(std::string(key));
    if (!page) return {};
    return PageContent{"image/jpeg", std::move(page)};
  });
  pdf_renderer().start();
  start_detached("zuno-prerender", [&app] { prerender_progress_pump(app); });
  start_detached("zuno-video-convert", [&app] {
    // The callbacks run for a conversion and not for a cue: a path is all they get, and they look
    // up the inputs concerned themselves.
    convert_videos(conversion_queue(), {[&app] { return app.cast->is_recording_or_streaming(); },
                                        [&app](const std::string& path) { recheck_video_inputs(app, path); },
                                        [&app](const std::string& path, bool can_play_now) { reload_previews(app, path, can_play_now); }});
  });
  // Gives up the conversion that runs, so that nothing half-done stays behind.
  using std::chrono::seconds;
  // The queue gets two seconds, fewer than the three of the exit step, so it can finish closing
  // within the step's time.
  at_exit(ExitStage::Rest, "zuno-stop-media", seconds(3), [] { conversion_queue().close(seconds(2)); });
}

// Layers are not followed: the cues they name have to be among `cues` themselves.
std::set<std::filesystem::path> cache_folders_in_use(const std::vector<CuePtr>& cues) {
  std::set<std::filesystem::path> folders;
  const std::filesystem::path cache = data_subdir("cache");
  const auto add = [&](const std::string& file) {
    // A web address has no file facts and ends here too.
    const auto key = hash_media_file(file);
    if (!key) return;  // no file
    // The folders are named without looking whether they exist, so the set may hold some that were
    // never made.
    for (const char* kind : {"pdf", "ppt", "img"}) folders.insert(cache / kind / *key);
    if (const auto copy = get_converted_video_path(file)) folders.insert(copy->parent_path());
    // A copy made under an earlier key lies outside the folders above and has to be named
    // separately to count as in use.
    if (const auto copy = find_earlier_copy(file)) folders.insert(copy->parent_path());
  };
  for (const CuePtr& cue : cues) {
    add(cue->source);
    if (cue->fallback_video) add(*cue->fallback_video);
    if (cue->list) std::ranges::for_each(cue->list->files, add);
  }
  return folders;
}

}  // namespace zuno
