#pragma once

#include <cstdint>
#include <string>
#include <tuple>
#include <vector>

#include "replay/iso_recording.h"
#include "selftest/step.h"

namespace zuno {

// What the stories about recordings of single inputs (ISO) share.

using RecordedFile = std::tuple<std::string, uint64_t>;  // its name and its size
// The films in the evidence folder.
std::vector<RecordedFile> recorded_files(Step& step);

// The first recorder writes there.
void record_into_evidence(Step& step);

// A new input that shows the console's own window, marked for a recording of its own.
Result<> mark_console_window(Step& step);

// Until there is something in the film of each input that is being recorded.
void wait_for_iso_films();

// Starts and ends the recording of this input without Program's, then with it, and judges the files.
Result<> record_inputs_alone_and_tied(Step& step);

}  // namespace zuno
