#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "capture/frame_reader.h"

namespace zuno {

struct App;

// What a recording, a stream or a send takes its picture from, as the settings store it:
//
//   pgm:N          Program of screen N (from 0) as the audience sees it; also what an empty text means
//   clean:N        the same without its overlays
//   vpgm:N:P       an upright 9:16 slice of it; P = 0 (left) to 100 (right), 50 when missing
//   vfit:N         all of it, for an upright picture
//   pvw:N          Preview of screen N, played on a hidden screen
//   in:ID          the input with that id, played on a hidden screen
//   mon:NAME       a whole monitor
//   mv             the multiview
enum class SourceForm { Program, Clean, UprightSlice, UprightFit, Preview, Input, Monitor, Multiview };

struct CaptureSource {
  SourceForm form = SourceForm::Program;
  std::optional<uint64_t> screen;  // none when the text names none
  double position = 50;
  std::string id;  // of the input or the monitor
  bool operator==(const CaptureSource&) const = default;
};

// Without blanks around it; "pgm:0" when nothing is left.
std::string normal_source(std::string_view text);
// Anything unknown is Program of screen 0.
CaptureSource parse_capture_source(std::string_view text);

// Keeps a source alive for a pipeline. Hidden screens are shared by all who use the same source, and go with the last.
using SourceHold = std::shared_ptr<void>;

// Makes the picture of a source exist before a pipeline takes it; may wait for windows. A hidden screen is made in the
// size asked for by the first who needs it. Fails with a text for the operator.
Result<SourceHold> prepare_capture_source(App& app, std::string_view text, uint32_t width, uint32_t height);

// What shows the source now. Any thread, never waits.
CaptureTarget resolve_capture_target(App& app, std::string_view text);

// The inputs that play on hidden screens at present, as "in:ID".
std::vector<std::string> hidden_inputs();

// The slice of an upright picture; `position` in percent.
Rect upright_slice(Rect program, double position);

}  // namespace zuno
