/*
 * Turns the number stored in a workbook cell into the text the cell shows. A CellFormat comes from
 * a format's id or is read out of its code, and format_cell applies it: the whole part of the
 * number gives the day, the fraction the time of that day. Text and plain numbers go through
 * format_number_text instead. Nothing is kept between calls.
 */
#include "data/cell_format.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <optional>

#include "base/numbers.h"
#include "base/strings.h"

namespace zuno {

namespace {

constexpr CellFormat date{.date = true};
constexpr CellFormat hours_minutes{.hours = true, .minutes = true};
constexpr CellFormat whole_time{.hours = true, .minutes = true, .seconds = true};

std::optional<double> number_in(std::string_view text) {
  const auto value = read_decimal(text);
  return value && std::isfinite(*value) ? value : std::nullopt;
}

// What of a format code says how numbers look: without texts, colours and fillers. Brackets that let a unit count on
// stay as that unit's capital letter.
std::string essence(std::string_view code) {
  // For example [h]:mm;@ leaves H:mm, and [Red]0.0 leaves 0.0. All other letters become small
  // ones, so a capital can only mean a unit that counts on.
  std::string kept;
  for (size_t i = 0; i < code.size(); ++i) {
    const char c = code[i];
    if (c == '"') {
      i = std::min(code.find('"', i + 1), code.size());
    } else if (c == '[') {
      const size_t end = std::min(code.find(']', i), code.size());
      const std::string unit = lower_ascii(code.substr(i + 1, end - i - 1));
      if (!unit.empty() && std::string_view("hms").contains(unit[0]) && unit.find_first_not_of(unit[0]) == std::string::npos) {
        kept += static_cast<char>(unit[0] - 'a' + 'A');
      }
      i = end;
    } else if (c == '\\' || c == '_' || c == '*') {
      // The character after these is skipped too, so that the d in \d is not taken for a day.
      ++i;
    } else if (c == ';') {
      break;  // the formats of negative numbers and texts follow
    } else {
      kept += c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    }
  }
  return kept;
}

std::string date_text(int64_t serial, bool from_1904) {
  using namespace std::chrono;
  // Workbooks know a 29 February 1900, which never was.
  const int64_t day = serial - (from_1904 ? 24107 : serial < 60 ? 25568 : 25569);
  // Serial 59 gives 28 February 1900 and 61 gives 1 March; 60, the day that never was, falls on 28
  // February as well.
  const year_month_day when{sys_days(days(day))};
  return fmt::format("{:02}/{:02}/{}", static_cast<unsigned>(when.day()), static_cast<unsigned>(when.month()),
                     static_cast<int>(when.year()));
}

// The whole days are part of `units`, which lets one unit pass its limit: 95400 seconds are 26:30
// when hours count on, and 02:30 when they don't.
std::string time_text(int64_t units, int64_t per_second, const CellFormat& format) {
  const int64_t seconds = units / per_second;
  const auto part = [&](char unit, int64_t length, int64_t limit) {
    return format.counts_on == unit ? seconds / length : seconds / length % limit;
  };
  std::string text;
  const auto add = [&text](int64_t value) { text += fmt::format("{}{:02}", text.empty() ? "" : ":", value); };
  if (format.hours) add(part('h', 3600, 24));
  if (format.minutes) add(part('m', 60, 60));
  if (format.seconds) add(part('s', 1, 60));
  // Padded to the number of decimals: 5 hundredths are .05, not .5.
  if (format.decimals) text += fmt::format(".{:0{}}", units % per_second, format.decimals);
  return text;
}

}  // namespace

bool is_builtin_cell_format(uint32_t id) {
  return (id >= 14 && id <= 22) || (id >= 27 && id <= 36) || (id >= 45 && id <= 47) || (id >= 50 && id <= 58);
}

CellFormat builtin_cell_format(uint32_t id) {
  switch (id) {
    case 18:
    case 20:
    case 32: return hours_minutes;
    case 19:
    case 21:
    case 33: return whole_time;
    case 22: return {.date = true, .hours = true, .minutes = true};
    case 45: return {.minutes = true, .seconds = true};
    case 46: return {.hours = true, .minutes = true, .seconds = true, .counts_on = 'h'};
    case 47: return {.minutes = true, .seconds = true, .decimals = 1};
    default: return is_builtin_cell_format(id) ? date : CellFormat{};
  }
}

CellFormat cell_format_of_code(std::string_view code) {
  const std::string kept = essence(code);
  const auto has = [&kept](char letter) { return kept.contains(letter); };
  const bool hours = has('h') || has('H'), seconds = has('s') || has('S');
  // Beside a year or a day an m may be the month, so minutes follow from hours or seconds alone.
  if (has('y') || has('d')) return {.date = true, .hours = hours || seconds, .minutes = hours || seconds, .seconds = seconds};
  const char counts_on = has('H') ? 'h' : has('M') ? 'm' : has('S') ? 's' : '\0';
  // An m with no other unit is a month, as in mmm, and makes a date.
  if (!hours && !seconds && !counts_on) return has('m') ? date : CellFormat{};
  CellFormat format{.hours = hours, .minutes = has('m') || has('M') || hours, .seconds = seconds, .counts_on = counts_on};
  // Decimals are the zeros behind the last s: in mm:ss.00 the point is at 5 and the end at 8, so 8
  // - 5 - 1 = 2. More than 3 count as 3.
  if (const size_t point = seconds ? kept.find(".0", kept.find_last_of("sS")) : std::string::npos; point != std::string::npos) {
    const size_t end = std::min(kept.find_first_not_of('0', point + 1), kept.size());
    format.decimals = static_cast<int>(std::min<size_t>(end - point - 1, 3));
  }
  return format;
}

std::string format_number_text(std::string_view text) {
  text = trimmed(text);
  const auto value = number_in(text);
  // Digits alone stay as written, so leading zeros and long numbers lose nothing.
  if (!value || text.find_first_of(".Ee") == std::string_view::npos) return std::string(text);
  std::string written = fmt::format("{:.10f}", *value);
  written.erase(written.find_last_not_of('0') + 1);
  if (written.ends_with('.')) written.pop_back();
  return written;
}

std::string format_cell(std::string_view value, const CellFormat& format, bool from_1904) {
  const auto number = format == CellFormat{} ? std::nullopt : number_in(value);
  constexpr double end_of_9999 = 2958466;
  if (!number) return format_number_text(value);
  // Negative numbers and those from 2958466 on are written as numbers even when the format is a
  // date.
  if (*number < 0 || *number >= end_of_9999) return format_number_text(fmt::format("{}", *number));

  int64_t per_second = 1;
  for (int i = 0; i < format.decimals; ++i) per_second *= 10;
  const int64_t per_day = 86400 * per_second;
  const double whole_days = std::floor(*number);
  int64_t days = static_cast<int64_t>(whole_days);
  int64_t units = std::llround((*number - whole_days) * static_cast<double>(per_day));
  // Rounding can fill up the day: 1.999999 gives 86400 units of one second, which must become day
  // 2 at 00:00:00.
  days += units / per_day;
  units %= per_day;
  std::string text = format.date ? date_text(days, from_1904) : "";
  if (!format.hours && !format.minutes && !format.seconds) return text;
  if (!text.empty()) text += ' ';
  return text + time_text(days * per_day + units, per_second, format);
}

}  // namespace zuno
