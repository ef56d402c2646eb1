/*
 * Turns the short text that names a picture source into a CaptureSource. The text is first
 * normalized, so that blank text means "pgm:0", and then tested for one prefix after the other.
 * Unknown text gives a default CaptureSource instead of an error, and a number that cannot be read
 * leaves its field empty.
 */
#include "cast/source_text.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/strings.h"

namespace zuno {

namespace {

std::optional<uint64_t> read_number(std::string_view text) { return read_unsigned(text, UINT64_MAX); }

// Unreadable text and NaN both give 50. NaN needs its own test, because std::clamp would let it
// through.
double read_position(std::string_view text) {
  const double value = read_decimal(text).value_or(50);
  return std::isnan(value) ? 50 : std::clamp(value, 0.0, 100.0);
}

}  // namespace

std::string normal_source(std::string_view text) {
  std::string_view source = trimmed(text);
  return source.empty() ? "pgm:0" : std::string(source);
}

CaptureSource parse_capture_source(std::string_view text) {
  std::string whole = normal_source(text);
  std::string_view rest = whole;
  // Cuts the word off `rest` only when it matches, so a failed test leaves the text whole for the
  // next one.
  auto begins = [&](std::string_view word) {
    if (!rest.starts_with(word)) return false;
    rest.remove_prefix(word.size());
    return true;
  };
  if (whole == "mv") return {.form = SourceForm::Multiview};
  // A bare "mon:" names no monitor and falls through to the default at the end.
  if (whole.size() > 4 && begins("mon:")) return {.form = SourceForm::Monitor, .id = std::string(rest)};
  if (begins("in:")) return {.form = SourceForm::Input, .id = std::string(rest)};
  if (begins("pvw:")) return {.form = SourceForm::Preview, .screen = read_number(rest)};
  std::optional<uint64_t> window;
  // Split off only here, so that the id of a monitor or an input may itself contain an "@". From
  // "vpgm:2:30@5" this takes window 5 and leaves "vpgm:2:30", which becomes screen 2 at position
  // 30.
  if (const size_t at = rest.rfind('@'); at != std::string_view::npos) {
    window = read_number(rest.substr(at + 1));
    rest = rest.substr(0, at);
  }
  if (begins("clean:")) return {.form = SourceForm::Clean, .screen = read_number(rest), .window = window};
  if (begins("vfit:")) return {.form = SourceForm::UprightFit, .screen = read_number(rest), .window = window};
  if (begins("vpgm:")) {
    size_t colon = rest.find(':');
    double position = colon == std::string_view::npos ? 50 : read_position(rest.substr(colon + 1));
    const auto screen = read_number(rest.substr(0, colon));
    return {.form = SourceForm::UprightSlice, .screen = screen, .window = window, .position = position};
  }
  if (begins("window:")) return {.form = SourceForm::Program, .window = read_number(rest)};
  if (begins("pgm:")) return {.form = SourceForm::Program, .screen = read_number(rest), .window = window};
  return {};
}

}  // namespace zuno
