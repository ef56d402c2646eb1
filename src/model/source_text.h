#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "model/screen_id.h"

namespace zuno {

// What a recording, a stream or a send takes its picture from, as the settings store it:
//
//   pgm:N          Program of screen N (from 0) as the audience sees it; also what an empty text means
//   window:W       the same of the screen with that lasting number (model/screen_id.h)
//   clean:N        the same without its overlays
//   vpgm:N:P       an upright 9:16 slice of it; P = 0 (left) to 100 (right), 50 when missing
//   vfit:N         all of it, for an upright picture
//   pvw:N          Preview of screen N, played on a hidden screen
//   in:ID          the input with that id, played on a hidden screen
//   mon:NAME       a whole monitor
//   mv             the multiview
//
// Behind a text that names a screen may stand "@" and its lasting number: that screen as long as it is there, whatever its
// place in the list. Settings store the place alone, as a screen has another number at the next start.
enum class SourceForm { Program, Clean, UprightSlice, UprightFit, Preview, Input, Monitor, Multiview };

struct CaptureSource {
  SourceForm form = SourceForm::Program;
  std::optional<uint64_t> screen;  // none when the text names none
  std::optional<ScreenId> window;
  double position = 50;
  std::string id;  // of the input or the monitor
  bool operator==(const CaptureSource&) const = default;
};

// Without blanks around it; "pgm:0" when nothing is left.
std::string normal_source(std::string_view text);
// Anything unknown is Program of screen 0.
CaptureSource parse_capture_source(std::string_view text);

// Program of a screen for as long as it is there, and of the first one after that. Whoever takes the same picture names it
// by the same text, and shares one encoder.
std::string program_source(ScreenId screen);

// The source of an input or an output that names a screen by its place in the list, once the one at `removed` has left it
// and `left` are there. Nobody gets the screen that moves up instead: it may be for the speaker's eyes only. What goes out,
// and guests, see the first one from then on; an input has none until another screen is added.
std::string source_after_removal(const std::string& source, uint64_t removed, uint64_t left);

}  // namespace zuno
