/*
 * Turns the stored texts that name a picture source into CaptureSource values, and rewrites such
 * texts when a screen leaves the list. Parsing has no failure: what it does not recognize ends as
 * Program without a screen number. Rewriting returns the text unchanged unless it names the
 * removed screen or a later one.
 */
#include "model/source_text.h"

#include <algorithm>
#include <cmath>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/strings.h"
#include "model/call_source.h"

namespace zuno {

namespace {

std::optional<uint64_t> read_number(std::string_view text) { return read_unsigned(text, UINT64_MAX); }
std::optional<ScreenId> read_screen(std::string_view text) {
  const auto number = read_number(text);
  return number ? std::optional(ScreenId{*number}) : std::nullopt;
}

double read_position(std::string_view text) {
  const double value = read_decimal(text).value_or(50);
  // NaN needs its own test, because clamp() would let it through. 130 becomes 100, and text that
  // is no number becomes 50.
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
  // Consumes the prefix when it matches and leaves `rest` untouched otherwise, so the tests below
  // can be tried one after another.
  auto begins = [&](std::string_view word) {
    if (!rest.starts_with(word)) return false;
    rest.remove_prefix(word.size());
    return true;
  };
  if (whole == "mv") return {.form = SourceForm::Multiview};
  // This and "in:" come before the split at "@", so that a name may contain one: "mon:A@2" keeps
  // "A@2" as its id. A bare "mon:" names no monitor and falls through to Program.
  if (whole.size() > 4 && begins("mon:")) return {.form = SourceForm::Monitor, .id = std::string(rest)};
  if (begins("in:")) return {.form = SourceForm::Input, .id = std::string(rest)};
  std::optional<ScreenId> window;
  // "pgm:2@7" gives window 7 and leaves "pgm:2" for the tests below.
  if (const size_t at = rest.rfind('@'); at != std::string_view::npos) {
    window = read_screen(rest.substr(at + 1));
    rest = rest.substr(0, at);
  }
  if (begins("pvw:")) return {.form = SourceForm::Preview, .screen = read_number(rest), .window = window};
  if (begins("clean:")) return {.form = SourceForm::Clean, .screen = read_number(rest), .window = window};
  if (begins("vfit:")) return {.form = SourceForm::UprightFit, .screen = read_number(rest), .window = window};
  if (begins("vpgm:")) {
    size_t colon = rest.find(':');
    // "vpgm:1:25" is screen 1 at position 25. Without a second colon the position is 50, and
    // substr() with npos takes the whole rest as the screen.
    double position = colon == std::string_view::npos ? 50 : read_position(rest.substr(colon + 1));
    const auto screen = read_number(rest.substr(0, colon));
    return {.form = SourceForm::UprightSlice, .screen = screen, .window = window, .position = position};
  }
  if (begins("window:")) return {.form = SourceForm::Program, .window = read_screen(rest)};
  if (begins("pgm:")) return {.form = SourceForm::Program, .screen = read_number(rest), .window = window};
  return {};
}

std::string program_source(ScreenId screen) { return fmt::format("pgm:0@{}", screen); }

std::string source_after_removal(const std::string& source, uint64_t removed, uint64_t left) {
  if (auto call = parse_call_source(source); call && call->screen >= removed && call->screen > 0) {
    // With screen 1 removed, a call on screen 3 moves to 2 and one on screen 1 falls back to 0.
    call->screen = call->screen == removed ? 0 : call->screen - 1;
    return call->text();
  }
  struct Picture {
    std::string_view beginning;
    uint64_t first = 0;  // screen
    bool goes_out = true;
  };
  constexpr Picture pictures[] = {{"mix:", 0, false}, {"desk://output/", 1, false}, {"pgm:"}, {"clean:"},
                                  {"vpgm:"}, {"vfit:"}, {"pvw:"}};
  for (const auto& [beginning, first, goes_out] : pictures) {
    if (!source.starts_with(beginning)) continue;
    const std::string_view rest = std::string_view(source).substr(beginning.size()), place = rest.substr(0, rest.find(':'));
    const auto number = read_unsigned(place, UINT64_MAX);
    if (!number || *number < removed + first) return source;
    // With place 1 removed and 3 left, "pgm:3" becomes "pgm:2" and "pgm:1" becomes "pgm:0".
    // "mix:1" becomes "mix:3", one past the last place 2, and so names no screen until another is
    // added.
    const uint64_t now = *number > removed + first ? *number - 1 : goes_out ? 0 : left + first;
    // Puts back what followed the number, such as the position in "vpgm:3:25".
    return fmt::format("{}{}{}", beginning, now, rest.substr(place.size()));
  }
  return source;
}

}  // namespace zuno
