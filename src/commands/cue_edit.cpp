/*
 * Changes the show's inputs and has them checked again. Edits take one path: `update_cue` calls
 * `replace_cue`, which calls `change_cue`, and `change_input` is handed the change to apply.
 */
#include "commands/cue_edit.h"

#include "model/layers.h"
#include "output/change_input.h"
#include "state/input_check.h"

namespace zuno {

void append_cues(App& app, std::vector<CuePtr> cues) {
  {
    // The block releases the show's lock before the save and the check begin.
    auto show = app.shared->show.lock();
    show->cues.insert(show->cues.end(), cues.begin(), cues.end());
  }
  app.shared->autosave_and_emit_show();
  spawn_input_check(app, std::move(cues));
}

void recheck_cues_with_layer(App& app, const Uuid& id) {
  std::vector<CuePtr> showing = cues_with_layer(app.shared->cues(), id);
  if (!showing.empty()) spawn_input_check(app, std::move(showing));
}

Result<> replace_cue(App& app, const Cue& edit) {
  return change_cue(app, edit.id, [&](Cue& cue) { cue = edit; });
}

Result<> change_cue(App& app, const Uuid& id, const std::function<void(Cue&)>& change, bool mutes) {
  const auto take_over = [&](Cue& cue) -> Result<> {
    // `change` works on a copy; `take_edit` then decides what of it reaches the cue.
    Cue edit = cue;
    change(edit);
    take_edit(cue, edit);
    return {};
  };
  TRY(change_input(app, id, take_over, mutes));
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
