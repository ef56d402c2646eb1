/*
 * Serves the line protocol on one connection. serve_tcp_api_connection decides whether the peer
 * may use it; a Client then loops until the peer leaves, a write fails or still_serving says no.
 * Each turn takes at most one line and answers it, then sends the results of slow functions, then
 * the changes subscribed to. The Client writes from this loop alone, so lines don't mix; the
 * functions themselves go through call_in_turn and report back by a future.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/numbers.h"
#include "base/strings.h"
#include "network/http_request.h"
#include "network/line_reader.h"
#include "remote/http_text.h"
#include "remote/remote_servers.h"
#include "remote/state_documents.h"
#include "state/function_calls.h"

// The TCP API of control surfaces: one command a line, one answer a line, and pushed lines for who subscribes. Its
// words are fixed: clients made for other switchers know them.

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto poll_time = 200ms;   // how late a pushed line can be
constexpr auto write_limit = 5s;    // without progress
constexpr auto function_time = 1s;  // after which the client's next command is heard

std::string activity_line(const Activity& activity) {
  const auto& [name, input, on] = activity;
  // Input 0 stands for none and is left out: "Input" with 2 and true gives "ACTS OK Input 2 1".
  return input ? fmt::format("ACTS OK {} {} {:d}\r\n", name, input, on) : fmt::format("ACTS OK {} {:d}\r\n", name, on);
}

// First what went out, then what is new or changed.
std::string changes_between(const std::vector<Activity>& before, const std::vector<Activity>& now) {
  std::string lines;
  for (const Activity& old : before) {
    // Only these are reported as off when they are missing from the new list. If Input 2 gives way
    // to Input 3, the lines are "ACTS OK Input 2 0" and "ACTS OK Input 3 1".
    const bool comes_and_goes = old.name == "Input" || old.name == "InputPreview" || old.name.starts_with("Overlay");
    const bool still = std::ranges::any_of(
        now, [&](const Activity& each) { return each.name == old.name && each.input == old.input; });
    if (comes_and_goes && old.on && !still) lines += activity_line({old.name, old.input, false});
  }
  for (const Activity& each : now) {
    if (std::ranges::find(before, each) == before.end()) lines += activity_line(each);
  }
  return lines;
}

// Both parts are views into the text, which must outlive them. Only the first blank splits;
// without one the second part is empty.
std::pair<std::string_view, std::string_view> split_at_blank(std::string_view text) {
  const size_t blank = text.find(' ');
  return blank == text.npos ? std::pair(text, std::string_view())
                            : std::pair(text.substr(0, blank), text.substr(blank + 1));
}

std::string upper_ascii(std::string_view text) {
  std::string upper(text);
  for (char& each : upper) {
    if (each >= 'a' && each <= 'z') each = static_cast<char>(each - 'a' + 'A');
  }
  return upper;
}

// A web page can't speak this protocol, but it can send a request whose body holds our commands.
bool is_http_request(std::string_view line) {
  // A request line ends with its version, as in "POST / HTTP/1.1". It comes before the headers and
  // the body, so the connection ends before a command in the body is read.
  return line.ends_with(" HTTP/1.1") || line.ends_with(" HTTP/1.0") || line.ends_with(" HTTP/2.0");
}

class Client {
 public:
  Client(App& app, ConnectionPtr connection) : app_(app), connection_(std::move(connection)) {}

  void serve(const StillServing& still_serving) {
    LineReader lines(connection_);
    std::string line;
    while (still_serving()) {
      const auto state = lines.next(line, poll_time);
      if (state == LineReader::State::Failed) return;
      // A timeout brings no line, but the rest of the turn still runs. At the end of the input the
      // line is still taken before the loop leaves.
      const bool leaves = (state != LineReader::State::TimedOut && !take_line(line)) || state == LineReader::State::Ended;
      // The late calls come before the test for leaving, so a client that sends FUNCTION and then
      // QUIT still gets the result.
      if (!answer_late_calls(leaves) || leaves || !push_changes()) return;
    }
  }

 private:
  struct Call {
    std::string function;
    std::shared_future<Result<>> done;
  };

  bool write(std::string_view text) { return connection_->write_all(text, write_limit).has_value(); }

  // False ends the connection.
  bool take_line(std::string_view line) {
    if (!is_valid_utf8(line)) return false;
    line = trimmed(line);
    if (line.empty()) return true;
    if (is_http_request(line)) return false;
    const auto [word, argument] = split_at_blank(line);
    const std::string command = upper_ascii(word);
    if (command == "QUIT") return false;
    // The answer is empty for a function that is still running; its line follows from
    // answer_late_calls.
    return write(answer_to(command, argument));
  }

  std::string answer_to(const std::string& command, std::string_view argument) {
    if (command == "XML") {
      const std::string xml = build_state_xml(state());
      // The size counts the bytes of the XML alone. The client needs it to find the end, as no
      // line end follows the document.
      return fmt::format("XML {}\r\n{}", xml.size(), xml);
    }
    if (command == "XMLTEXT") {
      const auto value = evaluate_xmltext_path(state(), argument);
      return value ? fmt::format("XMLTEXT OK {}\r\n", *value) : "XMLTEXT ER Not found\r\n";
    }
    if (command == "TALLY") return fmt::format("TALLY OK {}\r\n", build_tally_text(state()));
    if (command == "ACTS") return activity(trimmed(argument));
    if (command == "FUNCTION") return function(argument);
    if (command == "SUBSCRIBE") return subscribe(upper_ascii(trimmed(argument)));
    if (command == "UNSUBSCRIBE") {
      // Both subscriptions end, whatever topic the argument names.
      wants_tally_ = wants_activities_ = false;
      return fmt::format("UNSUBSCRIBE OK {}\r\n", trimmed(argument));
    }
    if (command == "VERSION") return "VERSION OK 27.0.0.1\r\n";
    return fmt::format("{} ER Unknown command\r\n", command);
  }

  // Waits for the engine, so a TALLY after a FUNCTION that has ended shows its effect. The pushes
  // use the published state instead, since they run on every turn.
  ShowState state() { return app_.show_state(Freshness::Answered); }

  std::string activity(std::string_view argument) {
    const auto [name, number] = split_at_blank(argument);
    if (name.empty()) return "ACTS ER Missing activator name\r\n";
    // Without a readable number this is 0, and the first activity of that name counts, whatever
    // its input.
    const uint64_t input = read_unsigned(number, UINT64_MAX).value_or(0);
    const std::string wanted = lower_ascii(name);
    const std::vector<Activity> all = collect_activator_states(state());
    auto found = std::ranges::find_if(all, [&, input](const Activity& each) {
      return lower_ascii(each.name) == wanted && (input == 0 || each.input == input);
    });
    // The name goes back as the client wrote it. An activator that isn't in the list is answered
    // as off, not as an error.
    return activity_line({std::string(name), input, found != all.end() && found->on});
  }

  std::string function(std::string_view argument) {
    const auto [name, text] = split_at_blank(argument);
    const QueryPairs query = parse_query(text);
    const std::string value =
        compose_function_value(name, query_value(query, "selectedname"), query_value(query, "value"));
    Call call{std::string(name), {}};
    call.done = call_in_turn("tcp " + connection_->peer().text(),
                             [&app = app_, name = call.function, input = query_value(query, "input"), value] {
                               return app.functions.run(name, input, value);
                             });
    if (call.done.wait_for(function_time) == std::future_status::ready) return function_line(call);
    // From here on the next command is heard, so this function's answer can come after those to
    // later commands.
    late_calls_.push_back(std::move(call));
    return {};
  }

  static std::string function_line(const Call& call) {
    const Result<>& done = call.done.get();
    if (done) return fmt::format("FUNCTION OK {}\r\n", call.function);
    std::string reason = done.error().full();
    // A line end inside the reason would look to the client like the end of the answer.
    std::ranges::replace_if(reason, [](char each) { return each == '\n' || each == '\r'; }, ' ');
    return fmt::format("FUNCTION ER {}\r\n", reason);
  }

  // Those that have come to their end; who leaves waits for the others, too.
  bool answer_late_calls(bool leaves) {
    std::string answers;
    // The predicate writes the answer and drops the call in one go. For a client that leaves, the
    // waiting is done by get in function_line.
    std::erase_if(late_calls_, [&](const Call& call) {
      if (!leaves && call.done.wait_for(0s) != std::future_status::ready) return false;
      answers += function_line(call);
      return true;
    });
    return write(answers);
  }

  std::string subscribe(const std::string& topic) {
    if (topic != "TALLY" && topic != "ACTS") return fmt::format("SUBSCRIBE ER {}\r\n", topic);
    (topic == "TALLY" ? wants_tally_ : wants_activities_) = true;
    return fmt::format("SUBSCRIBE OK {}\r\n", topic);
  }

  bool push_changes() {
    if (!wants_tally_ && !wants_activities_) return true;
    const ShowState now = app_.show_state(Freshness::Published);
    if (wants_tally_) {
      std::string tally = build_tally_text(now);
      // The last tally starts out empty, so the first subscription brings the current one in the
      // same turn.
      if (tally != last_tally_ && !write(fmt::format("TALLY OK {}\r\n", tally))) return false;
      last_tally_ = std::move(tally);
    }
    if (wants_activities_) {
      std::vector<Activity> activities = collect_activator_states(now);
      const std::string lines = changes_between(last_activities_, activities);
      if (!lines.empty() && !write(lines)) return false;
      last_activities_ = std::move(activities);
    }
    return true;
  }

  App& app_;
  ConnectionPtr connection_;
  std::vector<Call> late_calls_;
  bool wants_tally_ = false, wants_activities_ = false;
  std::string last_tally_;
  std::vector<Activity> last_activities_;
};

}  // namespace

void serve_tcp_api_connection(App& app, const ConnectionPtr& connection, const StillServing& still_serving) {
  // The protocol has no way to give a password, so with one it serves this computer only.
  if (check_remote_password(app, {}) != PasswordAnswer::NotNeeded && !comes_from_this_computer(*connection)) {
    connection->write_all(
        "ERROR Zuno: a password is set - the TCP API only accepts connections from this computer\r\n", write_limit);
  } else {
    Client(app, connection).serve(still_serving);
  }
  connection->finish();
}

}  // namespace zuno
