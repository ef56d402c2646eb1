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
  CommandArgs(std::string command, CommandPayload payload, std::string sender = {})
      : command_(std::move(command)), payload_(std::move(payload)), sender_(std::move(sender)) {}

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
  // Who called: for a page the label of its window.
  const std::string& sender() const { return sender_; }

 private:
  template <class T>
  static constexpr bool is_optional = requires(T value) { value.has_value(); value.reset(); };

  Result<const Json*> member(std::string_view key, bool optional) const;
  Error invalid(std::string_view key, std::string_view reason) const;

  std::string command_;
  CommandPayload payload_;
  std::string sender_;
};

// JSON text that is already in the order the page wants.
struct JsonText {
  std::string text;
};
struct Rest;
using CommandAnswer = std::variant<Json, JsonText, Bytes, Rest>;

// What a command still has to do once its place among the sender's others is taken: what may wait for a disk or a
// device. It holds up none of the commands that follow, and its answer is the command's. With a `queue`, it keeps its
// order with all others of that name (what one recorder or one camera is told).
struct Rest {
  std::function<Result<CommandAnswer>()> run;
  std::string queue = {};
};

// A body runs to its end on any thread, without a page: remote controls, scripts and the program's own
// scenarios run the same ones through CommandTable::run.
using CommandBody = std::function<Result<CommandAnswer>(const CommandArgs&)>;

// Worker: in the order in which the sender called, next to the commands of other senders. So the body must not wait
// long; when a drive hangs below it all the same, the commands behind it go on after a second.
// Blocking: begins after all that the sender called before, and holds up nothing that follows. For bodies that wait for
// disks, devices, networks or other programs.
enum class Route { Worker, Blocking };

// One call by a sender: a page, a client of the remote control, a panel, a key, a script.
struct CommandCall {
  std::string sender;  // any name that no other sender has; a page goes by its window's label
  std::string command;
  std::variant<Json, JsonText, Bytes> payload = Json(Json::Object{});  // a text is read in the sender's turn
  std::map<std::string, std::string, std::less<>> headers = {};        // of a call with bytes; lower-case names
  std::function<void(Result<CommandAnswer>)> answer = {};              // called once, on any thread
};

// Runs a task in the sender's turn, like a command of Route::Worker.
void run_for_sender(std::string_view sender, std::function<void()> task);

// The commands of all features, each entered by the feature that owns it during set-up; read-only afterwards.
class CommandTable {
 public:
  struct Entry {
    Route route;
    CommandBody body;
  };

  void add(std::string name, Route route, CommandBody body);
  // Fails when two features have entered a command of the same name.
  Result<> check() const;
  // Exact, whole name; null when there is none.
  const Entry* find(std::string_view name) const;
  // Runs a command in the sender's turn. Any thread; never waits.
  void send(CommandCall call) const;
  // Runs a body here and now, whatever its route.
  Result<CommandAnswer> run(std::string_view name, Json arguments) const;

 private:
  std::map<std::string, Entry, std::less<>> entries_;
  std::string entered_twice_;
};

}  // namespace zuno
