#include "output/change_input.h"

#include <algorithm>
#include <iterator>

#include "base/text.h"
#include "engine/requests.h"
#include "model/layers.h"
#include "output/channels.h"
#include "output/overlays.h"
#include "output/program.h"
#include "output/status.h"
#include "output/web_pages.h"
#include "state/input_check.h"
#include "state/show_files.h"

namespace zuno {
namespace {

std::vector<InputChange>& listeners() {
  static auto& all = *new std::vector<InputChange>;
  return all;
}

// Virtual copies that still show the camera of `before` show that of `now`; one that was given its own keeps it. Answers
// how they were.
std::vector<CuePtr> pass_camera_to_copies(ShowFile& show, const Cue& before, const Cue& now) {
  std::vector<CuePtr> changed;
  for (CuePtr& cue : show.cues) {
    if (cue->opts.virtual_of != now.id || !same_source(*cue, before)) continue;
    auto copy = std::make_shared<Cue>(*cue);
    take_source(*copy, now);
    changed.push_back(std::exchange(cue, std::move(copy)));
  }
  return changed;
}

}  // namespace

Error cue_not_found() { return Error(tr("cue not found", "không tìm thấy cue")); }

void on_input_change(InputChange listener) { listeners().push_back(std::move(listener)); }

Result<CuePtr> change_input(App& app, const Uuid& id, const std::function<Result<>(Cue&)>& change, bool mutes) {
  CuePtr before;
  std::vector<CuePtr> copies;
  {
    auto show = app.shared->show.lock();
    const auto stored = std::ranges::find(show->cues, id, &Cue::id);
    if (stored == show->cues.end()) {
      show.release();
      return std::unexpected(cue_not_found());
    }
    auto changed = std::make_shared<Cue>(**stored);
    TRY(change(*changed));
    const CuePtr now = changed;
    before = std::exchange(*stored, now);
    if (now->kind == SourceKind::Camera && !same_source(*before, *now)) copies = pass_camera_to_copies(*show, *before, *now);
  }
  input_changed(app, before, mutes);
  for (const CuePtr& copy : copies) input_changed(app, copy);
  return before;
}

// Another command may change or remove the input meanwhile: what follows a wait works on what it finds then.
void input_changed(App& app, const CuePtr& before, bool mutes) {
  const Uuid id = before->id;
  CuePtr now = app.shared->find_cue(id);
  if (!now) return;
  const bool has_other_source = !same_source(*before, *now);
  const bool has_other_layers = cues_in_picture(*before) != cues_in_picture(*now);
  const bool has_moved_layers = before->layers != now->layers || before->input_layers != now->input_layers;
  std::vector<CuePtr> showing;  // what has to be opened anew
  if (has_other_source || has_other_layers) showing.push_back(now);
  if (has_other_source) std::ranges::copy(cues_with_layer(app.shared->cues(), id), std::back_inserter(showing));

  allow_cue_files(*now);  // a page that is refused a lookup table does not ask again
  request::CueUpdated update{now};
  if (mutes || before->muted != now->muted) update.muted = now->muted;
  if (before->loop_video != now->loop_video) update.looped = now->loop_video;
  app.engine->send(update);
  for (const CuePtr& each : showing) {
    for (const ChannelPtr& screen : list_channels(app)) {
      app.engine->send(request::LoadPreview{each, {}, screen->window_number, true});
    }
  }
  // Also where it is recorded or streamed by itself.
  for (const ChannelPtr& channel : list_all_channels(app)) refresh_output_for_cue(*channel, *now, update.muted.has_value());
  for (const InputChange& listener : listeners()) listener(*before, *now);
  app.shared->autosave_and_emit_show();

  if (has_moved_layers && showing.empty()) showing.push_back(now);
  for (const CuePtr& each : showing) {
    if (const CuePtr current = app.shared->find_cue(each->id)) renew_overlays(app, *current);
  }
  // Whether it can be a layer may have changed: those that have it as one say so in the list.
  std::vector<CuePtr> unchecked = has_other_layers ? cues_with_layer(app.shared->cues(), id) : std::vector<CuePtr>();
  if ((now = app.shared->find_cue(id))) unchecked.push_back(now);
  if (!unchecked.empty()) spawn_input_check(app, std::move(unchecked));
}

void refresh_output_for_cue(OutputChannel& channel, const Cue& cue, bool mutes) {
  bool picture_changed = false, sound_changed = false, overlays_changed = false;
  {
    auto state = channel.state.lock();
    if (state->program_cue && state->program_cue->id == cue.id) {
      auto edited = std::make_shared<Cue>(*state->program_cue);
      picture_changed = std::exchange(edited->layout, cue.layout) != cue.layout;
      sound_changed = mutes && std::exchange(edited->muted, cue.muted) != cue.muted;
      state->program_cue = std::move(edited);
    }
    for (OverlaySlots* slots : {&state->program_overlays, &state->preview_overlays}) {
      for (auto& item : *slots) {
        if (!item) continue;
        for (OverlayItem& layer : item->subs) {
          if (layer.cue_id != cue.id) continue;
          overlays_changed |= std::exchange(layer.muted, cue.muted) != cue.muted;
          overlays_changed |= std::exchange(layer.volume, cue.volume) != cue.volume;
        }
        if (item->cue_id != cue.id) continue;
        // With layers over it, the cue's own picture is the lowest of them and carries the layout.
        OverlayItem* picture = item->kind != "multi" ? &*item : item->subs.empty() ? nullptr : &item->subs.front();
        if (!picture || picture->cue_id != cue.id) continue;
        overlays_changed |= std::exchange(picture->layout, cue.layout) != cue.layout;
        overlays_changed |= std::exchange(picture->muted, cue.muted) != cue.muted;
      }
    }
  }
  if (picture_changed) resend_program_render(channel);
  if (sound_changed) set_web_page_volume(channel);  // the Program page hears of it from the engine
  if (overlays_changed) {
    push_overlays(channel);
    emit_output_status(channel);
  }
}

}  // namespace zuno
