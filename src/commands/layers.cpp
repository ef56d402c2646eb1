/*
 * Handles the commands for cues built from other cues or from several files, and answers what is
 * known about a cue's source. A saving command reads its arguments first, then holds the show lock
 * only while a finished cue is put in the list, and does the follow-up once the lock is released.
 * An edit goes to input_changed with the cue as it was, a new multi view or list to announce_new,
 * while a virtual copy is saved and emitted directly. Stored cues are replaced by changed copies,
 * not written to, so whoever still holds the old pointer keeps a consistent cue.
 */
#include <algorithm>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "commands/commands.h"
#include "commands/cue_edit.h"
#include "containers/probe_mp4.h"
#include "live/live_inputs.h"
#include "media/file_lists.h"
#include "media/image_file.h"
#include "media/video_copies.h"
#include "model/layers.h"
#include "model/live_key.h"
#include "output/change_input.h"
#include "state/input_check.h"

// Inputs made of other inputs or of several files: multi views, layers over an input, virtual copies, lists.

namespace zuno {

namespace {

Error no_such_input() { return Error("no such input"); }

// The layers that may be shown in or over the cue `owner`, in their order, ten at the most.
std::vector<LayerCfg> usable_layers(const ShowFile& show, const Uuid& owner, const std::vector<LayerCfg>& layers) {
  // The caller holds the show lock, since the cues are read in place. Layers that are left out do
  // not count towards the limit: of 12 layers with 3 unusable ones, the other 9 are all kept.
  std::vector<LayerCfg> kept;
  for (const LayerCfg& layer : layers) {
    if (kept.size() == max_layers) break;
    const bool usable = std::ranges::any_of(
        show.cues, [&](const CuePtr& cue) { return cue->id == layer.cue && is_eligible_layer_cue(*cue, owner); });
    if (usable) kept.push_back(layer);
  }
  return kept;
}

// Changes the show's cue with that id, or adds `fresh` under it. Answers the cue as it was; null when it is new.
template <class Change>
CuePtr change_or_add(ShowFile& show, const Uuid& id, Cue fresh, Change change) {
  // The caller holds the show lock for the whole call. `fresh` matters only for a new cue; an edit
  // starts from a copy of the stored one, so every field that `change` does not set keeps its
  // value.
  auto stored = std::ranges::find(show.cues, id, &Cue::id);
  const bool is_new = stored == show.cues.end();
  fresh.id = id;
  auto cue = std::make_shared<Cue>(is_new ? std::move(fresh) : **stored);
  // The change is made before the cue is put into the show, so a half-edited cue is never in the
  // list.
  change(*cue);
  if (!is_new) return std::exchange(*stored, std::move(cue));
  show.cues.push_back(std::move(cue));
  return nullptr;
}

// Called after the show lock has been released. The cue is therefore looked up again by its id,
// and the check is skipped if it has gone in the meantime.
void announce_new(App& app, const Uuid& id, const std::string& note) {
  log_message(LogLevel::Info, "zuno::multi", note);
  app.shared->autosave_and_emit_show();
  if (const CuePtr cue = app.shared->find_cue(id)) spawn_input_check(app, {cue});
}

// Without an id a new multi view is made; an id that is not in the show is used for a new one.
// Small copies of videos are wanted unless "proxy" is false.
Result<CommandAnswer> save_multi_view(App& app, const CommandArgs& args) {
  const auto given = TRY(args.get<std::optional<Uuid>>("id"));
  const auto name = TRY(args.get<std::string>("name"));
  const auto layers = TRY(args.get<std::vector<LayerCfg>>("layers"));
  const auto proxy = TRY(args.get<std::optional<bool>>("proxy")).value_or(true);
  return Json(TRY(save_multi_view_cue(app, given, name, layers, proxy)).text());
}

// Sets the layers lying over an existing input. Unlike a multi view, an empty list is accepted
// here and takes the layers off.
Result<CommandAnswer> save_input_layers(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<Uuid>("id"));
  const auto layers = TRY(args.get<std::vector<LayerCfg>>("layers"));
  // Also tells whether the cue was found: it stays null when no cue has this id.
  CuePtr before;
  {
    auto show = app.shared->show.lock();
    auto stored = std::ranges::find(show->cues, id, &Cue::id);
    if (stored != show->cues.end()) {
      auto cue = std::make_shared<Cue>(**stored);
      // Worked out under the same lock as the exchange, so the layers are judged against the very
      // list of cues they are stored with.
      cue->input_layers = usable_layers(*show, id, layers);
      before = std::exchange(*stored, std::move(cue));
    }
  }
  if (!before) return std::unexpected(no_such_input());
  input_changed(app, before);
  return Json();
}

// Puts a copy of an input right behind it, under an id of its own. The outcome is noted under the
// lock in `copy` and `refused`, and the errors are answered after it.
Result<CommandAnswer> make_virtual_input(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<Uuid>("id"));
  const Uuid new_id = TRY(new_uuid());
  std::shared_ptr<Cue> copy;
  bool refused = false;
  {
    auto show = app.shared->show.lock();
    auto original = std::ranges::find(show->cues, id, &Cue::id);
    if (original != show->cues.end()) {
      refused = (*original)->kind == SourceKind::PowerPoint || (*original)->kind == SourceKind::WebPage;
      copy = std::make_shared<Cue>(**original);
      copy->id = new_id;
      copy->display_name += " - Virtual";
      // A copy of a copy refers to the first original: if B is a virtual input of A, then C made
      // from B also carries the id of A.
      if (!copy->opts.virtual_of) copy->opts.virtual_of = id;
      // The copy starts without triggers, otherwise those of the original would be held by two
      // cues.
      copy->triggers.clear();
      // The insertion may move the list's storage, so `original` must not be used after this.
      if (!refused) show->cues.insert(original + 1, copy);
    }
  }
  if (!copy) return std::unexpected(no_such_input());
  if (refused) {
    return fail(tr("PowerPoint and web inputs cannot have virtual inputs",
                   "Input PowerPoint và web không tạo Virtual Input được"));
  }
  log_message(LogLevel::Info, "zuno::multi",
              trf("Virtual input \"{}\"", "Virtual Input \"{}\"", copy->display_name));
  app.shared->autosave_and_emit_show();
  return Json(new_id.text());
}

Result<CommandAnswer> save_list(App& app, const CommandArgs& args) {
  const auto given = TRY(args.get<std::optional<Uuid>>("id"));
  const auto name = TRY(args.get<std::string>("name"));
  // Anything but "photos" makes a media list.
  const bool media_list = TRY(args.get<std::string>("kind")) != "photos";
  ListCfg list;
  list.files = TRY(args.get<std::vector<std::string>>("files"));
  // At most an hour: 7200 becomes 3600. There is no lower limit here, so 0 is kept.
  list.interval_s = std::min(TRY(args.get<uint32_t>("intervalS")), 3600u);
  list.shuffle = TRY(args.get<bool>("shuffle"));
  const auto looped = TRY(args.get<bool>("looped"));

  // Filtered before the check for an empty list, so a list of nothing but unsuitable files is
  // refused, and `front()` below has a file to answer.
  std::erase_if(list.files, [&](const std::string& file) { return !is_list_media(media_list, file); });
  if (list.files.empty()) {
    return fail(tr("Add at least one file to the list", "Hãy thêm ít nhất một tệp vào danh sách"));
  }
  const Uuid id = given ? *given : TRY(new_uuid());
  const std::string shown_name(is_blank(name) ? (media_list ? "List" : "Photos") : trimmed(name));
  Cue fresh;
  fresh.kind = media_list ? SourceKind::Video : SourceKind::Image;
  CuePtr before;
  {
    auto show = app.shared->show.lock();
    before = change_or_add(*show, id, std::move(fresh), [&](Cue& changed) {
      // The first file also stands as the source of the cue, for code that looks only at the
      // source.
      changed.source = list.files.front();
      changed.display_name = shown_name;
      changed.loop_video = looped;
      // Copied, not moved: the note for a new list still counts its files below.
      changed.list = list;
    });
  }
  if (before) {
    input_changed(app, before);
  } else {
    announce_new(app, id, trf("Added list \"{}\" ({} files)", "Đã thêm danh sách \"{}\" ({} tệp)", shown_name, list.files.size()));
  }
  return Json(id.text());
}

// What is known about a cue's source, for one line of the console. Nothing known is an empty object.
Json source_info(const Cue& cue) {
  // A file that cannot be read, or a camera cue without camera settings, leaves its case by
  // `break` and ends at the empty object.
  switch (cue.kind) {
    case SourceKind::Image:
      if (auto size = read_image_size(cue.source)) return Json::Object{{"width", size->width}, {"height", size->height}};
      break;
    case SourceKind::Video:
      if (auto info = probe_mp4(cue.source)) {
        return Json::Object{{"width", info->width},
                            {"height", info->height},
                            {"codec", info->codec ? Json(*info->codec) : Json()},
                            {"duration", info->duration_secs}};
      }
      break;
    case SourceKind::Camera:
      if (cue.camera) {
        return Json::Object{{"width", cue.camera->width}, {"height", cue.camera->height}, {"fps", cue.camera->fps}};
      }
      break;
    case SourceKind::Stream:
      return Json::Object{{"status", get_live_input_status(live_key(cue)).text}};
    default:
      break;
  }
  return Json::Object{};
}

}  // namespace

// Saves a multi view and answers its id. What needs the list of cues is gathered under one lock;
// the error, the queueing of videos and the notices wait until it is released.
Result<Uuid> save_multi_view_cue(App& app, std::optional<Uuid> given, std::string_view name,
                                 const std::vector<LayerCfg>& layers, bool proxy) {
  const Uuid id = given ? *given : TRY(new_uuid());
  const std::string shown_name(is_blank(name) ? "Multi View" : trimmed(name));
  std::vector<LayerCfg> kept;
  std::vector<std::string> small_videos;
  CuePtr before;
  {
    auto show = app.shared->show.lock();
    kept = usable_layers(*show, id, layers);
    for (const LayerCfg& layer : kept) {
      // Always found: usable_layers has just kept only layers whose cue is in the show, and the
      // lock has been held since.
      auto source = std::ranges::find(show->cues, layer.cue, &Cue::id);
      const bool is_film = (*source)->kind == SourceKind::Video && !(*source)->list;
      // Only films shown at half size or less are collected: a zoom of 0.5 counts, 0.6 and 0 do
      // not. A list is left out, although it may be of the kind Video.
      if (is_film && layer.layout.zoom > 0 && layer.layout.zoom <= 0.5f) {
        small_videos.push_back((*source)->source);
      }
    }
    // With no usable layer the show stays as it was, so a failed save does not empty an existing
    // multi view.
    if (!kept.empty()) {
      before = change_or_add(*show, id, Cue{}, [&](Cue& changed) {
        changed.display_name = shown_name;
        changed.layers = kept;
        changed.opts.no_proxy = !proxy;
      });
    }
  }
  if (kept.empty()) {
    return fail(tr("Add at least one layer (image, PDF, video, camera or network input)",
                   "Hãy thêm ít nhất một lớp (ảnh, PDF, video, camera hoặc input mạng)"));
  }
  if (proxy && !small_videos.empty()) {
    // The job captures its own copy of the paths and does not depend on this function's variables.
    run_blocking([small_videos] { std::ranges::for_each(small_videos, queue_video_conversion); });  // looks at the files
  }
  if (before) {
    input_changed(app, before);
  } else {
    announce_new(app, id, trf("Added multi-layer input \"{}\"", "Đã thêm input nhiều lớp \"{}\"", shown_name));
  }
  return id;
}

void add_layer_commands(App& app) {
  const auto add = command_adder(app);
  add("multi_save", save_multi_view);
  add("cue_layers_save", save_input_layers);
  add("cue_virtual", make_virtual_input);
  add("list_save", save_list);
  const auto info = [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    CuePtr cue = app.shared->find_cue(TRY(args.get<Uuid>("id")));
    if (!cue) return std::unexpected(no_such_input());
    return source_info(*cue);
  };
  // Reading picture sizes and probing videos opens files, hence the blocking route.
  add("cue_source_info", info, Route::Blocking);
}

}  // namespace zuno
