/*
 * Works out which inputs show a camera, from the camera's own input and from triggers that recall
 * a position. inputs_of_camera relies on find_ptz_camera to read the camera out of a trigger, and
 * with_own_inputs_of_cameras runs it for each camera of the show.
 */
#include "model/ptz_inputs.h"

#include <algorithm>

#include "base/strings.h"
#include "model/live_key.h"

namespace zuno {

const PtzCam* find_ptz_camera(const std::vector<PtzCam>& cameras, std::string_view key) {
  const std::string_view wanted = trimmed(key);
  const auto found = std::ranges::find_if(cameras, [&](const PtzCam& each) {
    // An id must match exactly, a name in any case. Both are tried in one pass, so an earlier
    // camera with that name wins over a later one with that id.
    return each.id == wanted || lower_ascii(each.name) == lower_ascii(wanted);
  });
  if (found != cameras.end()) return &*found;
  return wanted.empty() && !cameras.empty() ? &cameras.front() : nullptr;
}

bool is_ptz_function(std::string_view function) { return lower_ascii(trimmed(function)).starts_with("ptz"); }

bool recalls_ptz_position(const Trigger& trigger) {
  const std::string function = lower_ascii(trimmed(trigger.function));
  return function == "ptzrecall" || function == "ptzpreset" || function == "ptzhome";
}

std::set<Uuid> inputs_of_camera(const ShowFile& show, const PtzCam& camera) {
  // When the camera's input names no cue of the show, the triggers alone decide below.
  const auto own = std::ranges::find_if(show.cues, [&](const CuePtr& cue) { return cue->id.text() == camera.input; });
  const auto shows = [&](const Cue& cue) {
    if (own != show.cues.end()) {
      if (&cue == own->get()) return true;
      // Slides can send a camera somewhere, too, and do not show it.
      if (cue.kind != (*own)->kind || cue.source != (*own)->source) return false;
    }
    return std::ranges::any_of(cue.triggers, [&](const Trigger& each) {
      // Compares addresses, so `camera` must be an element of show.ptz itself; with a copy no
      // trigger would match. A trigger with a blank input usually means the first camera.
      return each.event == "pvw" && recalls_ptz_position(each) && find_ptz_camera(show.ptz, each.input) == &camera;
    });
  };
  std::set<std::string> pictures;  // virtual copies share them
  // Two passes, because a virtual copy may stand before the cue that qualifies: the live keys are
  // gathered first, then every cue with one of them is taken.
  for (const CuePtr& cue : show.cues) {
    if (shows(*cue)) pictures.insert(live_key(*cue));
  }
  std::set<Uuid> inputs;
  for (const CuePtr& cue : show.cues) {
    if (pictures.contains(live_key(*cue))) inputs.insert(cue->id);
  }
  return inputs;
}

std::vector<Uuid> with_own_inputs_of_cameras(const ShowFile& show, std::vector<Uuid> cues) {
  // `cues` grows below, while the tests go by this copy, so an input that was added does not bring
  // in others.
  const std::vector<Uuid> given = cues;
  const auto add = [&cues](const Uuid& id) {
    if (std::ranges::find(cues, id) == cues.end()) cues.push_back(id);
  };
  for (const CuePtr& cue : show.cues) {
    if (cue->opts.virtual_of && std::ranges::find(given, cue->id) != given.end()) add(*cue->opts.virtual_of);
  }
  for (const PtzCam& camera : show.ptz) {
    const std::set<Uuid> inputs = inputs_of_camera(show, camera);
    // A camera none of whose inputs were given adds nothing.
    if (std::ranges::none_of(given, [&](const Uuid& id) { return inputs.contains(id); })) continue;
    // camera.input is text that may name no cue; searching among the found inputs means that only
    // an existing cue is added.
    const auto own = std::ranges::find_if(inputs, [&](const Uuid& id) { return id.text() == camera.input; });
    if (own != inputs.end()) add(*own);
  }
  return cues;
}

}  // namespace zuno
