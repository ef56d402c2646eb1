/*
 * Takes a call from its sender to the command's body and the answer back. CommandTable::send finds
 * the entry on the caller's thread and queues carry_out under the sender's name. There the payload
 * is read and the body runs or is wrapped as a Rest; an answer that is still a Rest goes on to the
 * blocking pool or to the queue it names. CommandTable::run passes by all queues. Enter every
 * command before the first call: queued tasks point into the table, and no lock guards it.
 */
#include "state/commands.h"

#include <fmt/format.h>

#include "base/json_io.h"
#include "base/ordered_tasks.h"
#include "base/worker_pool.h"

namespace zuno {

namespace {

// Lasts for the whole run, so raw and member can hand out references to it for absent keys.
const Json null_value;

OrderedTasks& senders() {
  static auto& queues = *new OrderedTasks(run_task);
  return queues;
}
// Apart from senders(), so that a queue whose name equals a sender's label doesn't mix with that
// sender's turn.
OrderedTasks& queues_of_rests() {
  static auto& queues = *new OrderedTasks(run_blocking);
  return queues;
}

// Moves headers and payload out of the call, but leaves command, sender and answer, which
// carry_out still needs.
Result<CommandPayload> payload_of(CommandCall& call) {
  CommandPayload payload;
  payload.headers = std::move(call.headers);
  if (const JsonText* text = std::get_if<JsonText>(&call.payload)) {
    auto read = parse_arguments(text->text);
    if (!read) return fail(fmt::format("invalid args for command `{}`: {}", call.command, read.error().text));
    payload.data = std::move(*read);
  } else if (Json* json = std::get_if<Json>(&call.payload)) {
    payload.data = std::move(*json);
  } else {
    payload.data = std::move(std::get<Bytes>(call.payload));
  }
  return payload;
}

// A rest may answer with another rest, so this goes on until a value or an error comes. The queue
// of such a later rest has no effect: it runs right here.
Result<CommandAnswer> to_the_end(Result<CommandAnswer> answer) {
  while (answer && std::holds_alternative<Rest>(*answer)) answer = std::get<Rest>(*answer).run();
  return answer;
}

// In the sender's turn: does what must keep its order, and hands on what may wait.
void carry_out(const CommandTable::Entry& entry, CommandCall call) {
  auto payload = payload_of(call);
  if (!payload) return call.answer(std::unexpected(std::move(payload.error())));
  CommandArgs args(call.command, std::move(*payload), call.sender);
  Result<CommandAnswer> answer;
  if (entry.route == Route::Blocking) {
    // Without a queue name, so it goes to run_blocking below. The arguments move into the task
    // because this function returns before the body runs.
    answer = Rest{[&entry, args = std::move(args)] { return entry.body(args); }};
  } else {
    answer = entry.body(args);
  }
  if (!answer || !std::holds_alternative<Rest>(*answer)) return call.answer(std::move(answer));
  // Copied first: the next line moves `answer` away, and the name with it.
  const std::string queue = std::get<Rest>(*answer).queue;
  auto rest = [answer = std::move(answer), reply = std::move(call.answer)]() mutable { reply(to_the_end(std::move(answer))); };
  if (queue.empty()) {
    run_blocking(std::move(rest));
  } else {
    queues_of_rests().run(queue, std::move(rest));
  }
}

}  // namespace

void run_for_sender(std::string_view sender, std::function<void()> task) { senders().run(sender, std::move(task)); }

const Json& CommandArgs::raw(std::string_view key) const {
  const Json* object = std::get_if<Json>(&payload_.data);
  return object ? std::as_const(*object)[key] : null_value;
}

// A bytes payload fails even for an optional key. A key that is present with null counts as found.
// The pointer leads into payload_, so it is good only as long as these arguments.
Result<const Json*> CommandArgs::member(std::string_view key, bool optional) const {
  const Json* object = std::get_if<Json>(&payload_.data);
  if (!object) {
    return std::unexpected(invalid(
        key, fmt::format("command {} expected a value for key {} but the IPC call used a bytes payload", command_, key)));
  }
  if (const Json* found = object->find(key)) return found;
  if (optional) return &null_value;
  return std::unexpected(invalid(key, fmt::format("command {} missing required key {}", command_, key)));
}

Error CommandArgs::invalid(std::string_view key, std::string_view reason) const {
  return Error(fmt::format("invalid args `{}` for command `{}`: {}", key, command_, reason));
}

// The first entry of a name stays in force; a later one is only noted for check, which names the
// last such case.
void CommandTable::add(std::string name, Route route, CommandBody body) {
  auto [entry, is_new] = entries_.try_emplace(std::move(name), Entry{route, std::move(body)});
  if (!is_new) entered_twice_ = entry->first;
}

Result<> CommandTable::check() const {
  if (entered_twice_.empty()) return {};
  return fail(fmt::format("the command {} is entered twice", entered_twice_));
}

const CommandTable::Entry* CommandTable::find(std::string_view name) const {
  auto found = entries_.find(name);
  return found == entries_.end() ? nullptr : &found->second;
}

void CommandTable::send(CommandCall call) const {
  // Calling an empty std::function throws, so a caller without interest in the answer gets one
  // that does nothing.
  if (!call.answer) call.answer = [](const Result<CommandAnswer>&) {};
  const Entry* entry = find(call.command);
  if (!entry) return call.answer(fail(fmt::format("Command {} not found", call.command)));
  // Entries are never removed, so the task may keep a reference.
  const std::string sender = call.sender;
  // `sender` is a copy because the capture empties `call`, and a view of its name would go with
  // it.
  run_for_sender(sender, [entry, call = std::move(call)]() mutable { carry_out(*entry, std::move(call)); });
}

Result<CommandAnswer> CommandTable::run(std::string_view name, Json arguments) const {
  const Entry* entry = find(name);
  if (!entry) return fail(fmt::format("Command {} not found", name));
  return to_the_end(entry->body(CommandArgs(std::string(name), CommandPayload{std::move(arguments), {}})));
}

}  // namespace zuno
