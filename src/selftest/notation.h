/*
 * One overloaded function turns values into the text of report lines. Containers call it again for
 * each value they hold, so a list of optionals or a group of texts needs no code of its own. Text
 * goes through the JSON writer, which quotes it.
 */
#pragma once

#include <fmt/format.h>

#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/record.h"
#include "containers/probe_mp4.h"

namespace zuno {

// How report lines write values: None and Some(1.5), (1, 2), [1, 2], "text", true, Wipe.
inline std::string shown(std::string_view text) {
  std::string out;
  append_json_string(out, text);
  return out;
}
inline std::string shown(const std::string& text) { return shown(std::string_view(text)); }
// Without this a literal would convert equally well to a string and to a view, and the call would
// be ambiguous.
inline std::string shown(const char* text) { return shown(std::string_view(text)); }

template <class T>
requires std::is_arithmetic_v<T> std::string shown(T value) {
  // The test for bool must come before the last branch, where true would become "1".
  if constexpr (std::same_as<T, bool>) {
    return value ? "true" : "false";
  } else if constexpr (std::floating_point<T>) {
    std::string out;
    append_json_float(out, value);
    return out;
  } else {
    return std::to_string(value);
  }
}

template <class T>
requires std::is_enum_v<T> std::string shown(T value) { return std::string(enum_name(value)); }

// Declared ahead of their bodies so that the templates below find them: for standard types,
// argument lookup searches std and not this namespace.
template <class... T>
std::string shown(const std::tuple<T...>& group);
template <class T>
std::string shown(const std::vector<T>& list);

template <class T>
std::string shown(const std::optional<T>& value) {
  return value ? "Some(" + shown(*value) + ")" : "None";
}

template <class... T>
std::string shown(const std::tuple<T...>& group) {
  std::string out;
  // Only the first member finds the text empty and gets the bracket: true and false give "(true,
  // false)".
  std::apply([&](const T&... member) { ((out += (out.empty() ? "(" : ", ") + shown(member)), ...); }, group);
  return out + ")";
}

template <class T>
std::string shown(const std::vector<T>& list) {
  std::string out;
  for (const T& item : list) out += (out.empty() ? "" : ", ") + shown(item);
  return "[" + out + "]";
}

inline std::string shown(const VideoInfo& video) {
  return fmt::format("VideoInfo {{ codec: {}, width: {}, height: {}, duration_secs: {} }}", shown(video.codec),
                     video.width, video.height, shown(video.duration_secs));
}

}  // namespace zuno
