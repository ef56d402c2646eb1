// Recordings of single inputs beside Program's, and the virtual camera.

#include <algorithm>
#include <thread>

#include "cast/recording_control.h"
#include "model/atomic_file.h"
#include "model/cue_new.h"
#include "platform/web_window.h"
#include "replay/virtual_camera.h"
#include "selftest/eyes.h"
#include "selftest/notation.h"
#include "selftest/recorded_inputs.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// Records inputs into films of their own beside Program's recording, then inspects what landed in
// the evidence folder. The scenario puts its inputs in place before it starts recording, lists the
// recorders while they run, stops, and only then looks for films by name. The window's film has to
// pass; the camera's is judged only if it was found, since the machine may lack the device. Notes
// on the virtual camera follow.
void add_marked_camera(Step& step) {
  auto cue = new_cue_with_source("fake_device_0", {.width = 1280, .height = 720, .fps = 30, .audio = "__tone__"}, "Cam ao");
  if (!cue) return step.check(false, "camera: {}", cue.error().full());
  cue->iso = true;
  // iso is set beforehand because the list holds pointers to const cues.
  step.app.shared->show.lock()->cues.push_back(std::make_shared<const Cue>(std::move(*cue)));
  step.app.shared->autosave_and_emit_show();
}

// A name matches if "_ISO_" and the input stand anywhere in it, as in "x_ISO_Cam ao.mp4"; the
// first match is returned as a copy.
std::optional<RecordedFile> find_input_file(const std::vector<RecordedFile>& files, std::string_view input) {
  const auto found = std::ranges::find_if(files, [&](const RecordedFile& file) {
    return std::get<0>(file).find(fmt::format("_ISO_{}", input)) != std::string::npos;
  });
  return found == files.end() ? std::nullopt : std::optional(*found);
}

}  // namespace

static Result<> inputs_beside_program(Step& step) {
  step.quoted_log = {"ISO"};
  TRY(mark_console_window(step));
  add_marked_camera(step);
  record_into_evidence(step);
  TRY(run_cast_record(step.app, true));
  wait_for_iso_films();
  // Asked before the stop below, while the recorders still run.
  const Json running = list_iso_recorders();
  std::string inputs;
  for (const Json& input : *running.as_array()) {
    inputs += fmt::format("{}{} {} byte", inputs.empty() ? "" : " | ", input["name"].dump(), input["bytes"].dump());
  }
  step.check(running.as_array()->size() == 2, "dang ghi: {}", inputs);
  TRY(run_cast_record(step.app, false));
  std::this_thread::sleep_for(1s);

  const std::vector<RecordedFile> files = recorded_files(step);
  step.note("tep: {}", shown(files));
  const auto window = find_input_file(files, "Cua so Zuno");
  // Without a file there is nothing to probe, and the check below fails instead of reading an
  // empty optional.
  const auto video = window ? probe_mp4(step.evidence / std::get<0>(*window)) : std::nullopt;
  step.check(window && std::get<1>(*window) > 50'000 && video && video->width > 0, "ISO chup cua so: {} -> {}", shown(window),
             shown(video));
  const auto camera = find_input_file(files, "Cam ao");
  step.note("ISO camera (tuy may co camera \"fake_device_0\" hay khong): {}", shown(camera));
  if (camera) {
    // An unreadable file becomes empty text, so no codec name is found and the check fails.
    const std::string name = std::get<0>(*camera), bytes = read_file(step.evidence / name).value_or("");
    const auto holds = [&](std::string_view word) { return bytes.find(word) != std::string::npos; };
    const bool sound = holds("mp4a") || holds("Opus") || holds("A_OPUS");
    step.check(sound, "ISO camera: MP4 {}, co tieng {}, {}", name.ends_with(".mp4"), sound, shown(probe_mp4(step.evidence / name)));
  }
  // Whatever lacks "_ISO_" in its name counts as Program's.
  const auto programs = std::ranges::count_if(
      files, [](const RecordedFile& file) { return std::get<0>(file).find("_ISO_") == std::string::npos; });
  step.check(programs > 0, "ban ghi Program: {}", programs);

  const Json vcam = get_vcam_info(step.app);
  step.note("camera ao: dang bat {}, co PipeWire {}", vcam["ndiOn"].dump(), !vcam["webcam"].is_null());
  in_console("openSettings(); setTab('outputs')");
  wait_for_console("dlgSettings.open");
  step.note("tab Outputs: {}", photograph_console(step, "outputs.jpg"));
  return {};
}

Scenarios iso_scenarios() {
  static constexpr Scenario all[] = {
      {"iso", "Ghi ISO", inputs_beside_program},
  };
  return all;
}

}  // namespace zuno::scenario
