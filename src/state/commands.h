#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json.h"
#include "base/record.h"
#include "base/result.h"

namespace zuno {

using Bytes = std::vector<uint8_t>;

// What a page passes with a call: named arguments, or bytes with a few headers (lower-case names).
struct CommandPayload {
  std::variant<Json, Bytes> data = Json(Json::Object{});
  std::map<std::string, std::string, std::less<>> headers;
};

// The arguments of one call. A body reads them in their declared order, each with its type; the first that is
// missing or wrong ends the call with the exact text the pages know:
//
//   auto ch = TRY(args.get<uint64_t>("ch"));
//   auto index = TRY(args.get<std::optional<uint32_t>>("index"));   // null and missing both mean absent
class CommandArgs {
 public:
  CommandArgs(std::string command, CommandPayload payload, std::string window = {})
      : command_(std::move(command)), payload_(std::move(payload)), window_(std::move(window)) {}

  template <class T>
  Result<T> get(std::string_view key) const {
    const Json& value = *TRY(member(key, is_optional<T>));
    auto read = record_from_json<T>(value);
    if (!read) return std::unexpected(invalid(key, read.error().text));
    return std::move(*read);
  }

  // The argument as it came; a missing key is null.
  const Json& raw(std::string_view key) const;
  const CommandPayload& payload() const { return payload_; }
  // The label of the calling window; empty when no page called.
  const std::string& window() const { return window_; }

 private:
  template <class T>
  static constexpr bool is_optional = requires(T value) { value.has_value(); value.reset(); };

  Result<const Json*> member(std::string_view key, bool optional) const;
  Error invalid(std::string_view key, std::string_view reason) const;

  std::string command_;
  CommandPayload payload_;
  std::string window_;
};

// JSON text that is already in the order the page wants.
struct JsonText {
  std::string text;
};
using CommandAnswer = std::variant<Json, JsonText, Bytes>;

// A body runs to its end on any thread, without a page: remote controls, scripts and the program's own
// scenarios run the same ones through CommandTable::run.
using CommandBody = std::function<Result<CommandAnswer>(const CommandArgs&)>;

// Where dispatch runs a body. UiThread is for the few that only touch windows and return at once; Worker for
// all others; Blocking for those that wait for devices or the network.
enum class Route { UiThread, Worker, Blocking };

// The commands of all features, each entered by the feature that owns it during set-up; read-only afterwards.
class CommandTable {
 public:
  struct Entry {
    Route route;
    CommandBody body;
  };

  void add(std::string name, Route route, CommandBody body);
  // Exact, whole name; null when there is none.
  const Entry* find(std::string_view name) const;
  // Runs a body here and now, whatever its route.
  Result<CommandAnswer> run(std::string_view name, Json arguments) const;

 private:
  std::map<std::string, Entry, std::less<>> entries_;
};

}  // namespace zuno
