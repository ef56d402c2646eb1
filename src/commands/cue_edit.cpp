#include "commands/cue_edit.h"

#include <algorithm>

#include "base/text.h"
#include "calls/call_commands.h"
#include "commands/commands.h"
#include "engine/requests.h"
#include "model/layers.h"
#include "output/channels.h"
#include "output/overlays.h"
#include "output/status.h"
#include "state/input_check.h"
#include "state/show_files.h"

namespace zuno {

// Not the cue itself.
static std::vector<CuePtr> cues_with_layer(App& app, const Uuid& id) {
  std::vector<CuePtr> found = app.shared->cues();
  std::erase_if(found, [&](const CuePtr& cue) {
    const std::vector<Uuid> shown = cues_in_picture(*cue);
    return cue->id == id || std::ranges::find(shown, id) == shown.end();
  });
  return found;
}

Error cue_not_found() { return Error(tr("cue not found", "không tìm thấy cue")); }

void append_cues(App& app, std::vector<CuePtr> cues) {
  {
    auto show = app.shared->show.lock();
    show->cues.insert(show->cues.end(), cues.begin(), cues.end());
  }
  app.shared->autosave_and_emit_show();
  spawn_input_check(app, std::move(cues));
}

void reload_cue_in_previews(App& app, const CuePtr& cue) {
  const uint64_t channels = list_channels(app).size();
  for (uint64_t ch = 0; ch < channels; ++ch) app.engine->send(request::LoadPreview{cue, {}, ch, true});
}

void reload_source(App& app, const CuePtr& cue) {
  std::vector<CuePtr> showing = cues_with_layer(app, cue->id);
  showing.insert(showing.begin(), cue);
  for (const CuePtr& each : showing) {
    reload_cue_in_previews(app, each);
    renew_overlays(app, *each);
  }
}

void recheck_cues_with_layer(App& app, const Uuid& id) {
  std::vector<CuePtr> showing = cues_with_layer(app, id);
  if (!showing.empty()) spawn_input_check(app, std::move(showing));
}

// Those virtual copies that still show the camera of `before` show that of `now`; one that was given its own keeps it.
static std::vector<Uuid> pass_camera_to_copies(ShowFile& show, const Cue& before, const Cue& now) {
  std::vector<Uuid> changed;
  for (CuePtr& cue : show.cues) {
    if (cue->opts.virtual_of != now.id || !same_source(*cue, before)) continue;
    auto copy = std::make_shared<Cue>(*cue);
    copy->source = now.source;
    copy->camera = now.camera;
    cue = std::move(copy);
    changed.push_back(cue->id);
  }
  return changed;
}

Result<> replace_cue(App& app, const Cue& edit) {
  allow_cue_files(edit);  // a page that is refused a lookup table does not ask again
  return change_cue(app, edit.id, [&](Cue& cue) { cue = edit; });
}

Result<> change_cue(App& app, const Uuid& id, const std::function<void(Cue&)>& change, bool mutes) {
  bool reload = false;
  std::optional<bool> muted, looped;
  CuePtr before, after;
  std::vector<Uuid> copies;
  {
    auto show = app.shared->show.lock();
    auto stored = std::ranges::find(show->cues, id, &Cue::id);
    if (stored == show->cues.end()) {
      show.release();
      return std::unexpected(cue_not_found());
    }
    Cue edit = **stored;
    change(edit);
    if (mutes || edit.muted != (*stored)->muted) muted = edit.muted;
    if (edit.loop_video != (*stored)->loop_video) looped = edit.loop_video;
    auto changed = std::make_shared<Cue>(**stored);
    reload = take_edit(*changed, edit);
    before = std::exchange(*stored, std::move(changed));
    after = *stored;
    if (reload) copies = pass_camera_to_copies(*show, *before, *after);
  }
  rename_call_voice(app, *before, *after);
  // Another command may change or remove the cue meanwhile: each step works on what it finds then.
  if (CuePtr cue = reload ? app.shared->find_cue(id) : nullptr) reload_source(app, cue);
  for (const Uuid& each : copies) {
    const CuePtr copy = app.shared->find_cue(each);
    if (!copy) continue;
    reload_source(app, copy);
    app.engine->send(request::CueUpdated{copy});
  }
  if (CuePtr cue = app.shared->find_cue(id)) {
    app.engine->send(request::CueUpdated{cue, muted, looped});
    // Also where it is recorded or streamed by itself.
    for (const ChannelPtr& channel : list_all_channels(app)) refresh_output_for_cue(*channel, *cue, muted.has_value());
  }
  app.shared->autosave_and_emit_show();
  if (CuePtr current = app.shared->find_cue(id)) spawn_input_check(app, {current});
  return {};
}

void add_cue_edit_commands(App& app) {
  app.commands.add("update_cue", Route::Worker, [&app](const CommandArgs& args) -> Result<CommandAnswer> {
    Cue edit = TRY(args.get<Cue>("cue"));
    TRY(replace_cue(app, edit));
    return Json();
  });
}

}  // namespace zuno
