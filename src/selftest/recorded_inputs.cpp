/*
 * Runs the recording of single inputs through the program's own commands and judges it by the
 * films that appear in the evidence folder. The recorder must be pointed at that folder first,
 * because only there are films counted. The waits simply end when their time is up, and the checks
 * after them then report what is missing.
 */
#include "selftest/recorded_inputs.h"

#include <algorithm>
#include <thread>

#include "cast/cast_engine.h"
#include "cast/recording_control.h"
#include "model/cue_new.h"
#include "selftest/notation.h"

namespace zuno {

using namespace std::chrono_literals;

std::vector<RecordedFile> recorded_files(Step& step) {
  std::vector<RecordedFile> films;
  std::error_code problem;
  // A folder that can't be opened gives an empty list, not an exception.
  for (const auto& entry : std::filesystem::directory_iterator(step.evidence, problem)) {
    const std::string name = entry.path().filename().string();
    if (name.ends_with(".mp4") || name.ends_with(".webm")) films.emplace_back(name, entry.file_size(problem));
  }
  return films;
}

void record_into_evidence(Step& step) {
  auto settings = step.app.shared->settings.lock();
  auto& recorders = settings->cast.recorders;
  // Entry 0 is written below, so there has to be one.
  if (recorders.empty()) recorders.emplace_back();
  recorders[0].folder = step.evidence.string();
  recorders[0].enabled = true;
}

Result<> mark_console_window(Step& step) {
  Cue cue = TRY(new_stream_cue("desk://window/Presentation Control", "Cua so Zuno"));
  // Set before the cue goes into the show, where it is shared as const.
  cue.iso = true;
  step.app.shared->show.lock()->cues.push_back(std::make_shared<const Cue>(std::move(cue)));
  step.app.shared->autosave_and_emit_show();
  return {};
}

// A window's first picture can take a while on a busy machine.
void wait_for_iso_films() {
  const auto has_pictures = [](const Json& input) { return input["bytes"].number_or(0) > 60'000; };
  wait_until([&] {
    const Json all = list_iso_recorders();
    // The test for an empty list is needed: all_of is true for no recorders at all, and the wait
    // would end at once.
    return !all.as_array()->empty() && std::ranges::all_of(*all.as_array(), has_pictures);
  }, 60s);
}

Result<> record_inputs_alone_and_tied(Step& step) {
  record_into_evidence(step);
  // This has to come before the input is marked: with nothing to record, the start is expected to
  // be refused.
  const bool refused = !run_cast_iso(step.app, true);
  TRY(mark_console_window(step));
  const Json state = TRY(run_cast_iso(step.app, true));
  wait_for_iso_films();
  // Read while the input is still being recorded, to show that Program's recording did not start
  // with it.
  const bool program = step.app.cast->is_pipeline_running("record:1");
  TRY(run_cast_iso(step.app, false));
  std::this_thread::sleep_for(1s);
  const std::vector<RecordedFile> alone = recorded_files(step);
  const size_t inputs = state["iso"].as_array() ? state["iso"].as_array()->size() : 0;
  const bool one_film = alone.size() == 1 && std::get<0>(alone[0]).find("_ISO_") != std::string::npos && std::get<1>(alone[0]) > 50'000;
  step.check(refused && inputs == 1 && !program && one_film && !is_iso_recording(),
             "nut ISO khi chua co input danh dau bi tu choi: {}; bat ISO rieng: {} input, REC dang chay {}; tep: {}", refused,
             inputs, program, shown(alone));

  TRY(run_cast_record(step.app, true));
  wait_for_iso_films();
  const bool along = is_iso_recording(), tied = along && is_iso_tied();
  TRY(run_cast_record(step.app, false));
  std::this_thread::sleep_for(1s);
  const size_t films = recorded_files(step).size();
  // Three films are the one from the first part and two from this one, Program's and the input's.
  step.check(tied && !is_iso_recording() && films == 3, "REC: ISO chay kem {}; dung REC -> ISO con chay {}; so tep {}",
             shown(std::tuple(along, tied)), is_iso_recording(), films);
  return {};
}

}  // namespace zuno
