#include "shell/dispatch.h"

#include <fmt/format.h>

#include "base/worker_pool.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

void answer(const PageReply& reply, Result<CommandAnswer> result) {
  if (!result) return reply.error(result.error().full());
  if (const Json* value = std::get_if<Json>(&*result)) return reply.json(value->dump());
  if (JsonText* text = std::get_if<JsonText>(&*result)) return reply.json(std::move(text->text));
  reply.bytes(std::move(std::get<Bytes>(*result)));
}

Result<CommandPayload> payload_of(PageCall& call) {
  CommandPayload payload;
  if (Bytes* bytes = std::get_if<Bytes>(&call.payload)) {
    payload.data = std::move(*bytes);
    payload.headers = std::move(call.headers);
  } else {
    payload.data = TRY(parse_json(std::get<std::string>(call.payload)));
  }
  return payload;
}

void run(const CommandBody& body, PageCall call) {
  auto payload = payload_of(call);
  if (!payload) return call.reply.error(payload.error().full());
  answer(call.reply, body(CommandArgs(call.command, std::move(*payload), call.window)));
}

}  // namespace

void dispatch_command(const App& app, PageCall call) {
  const CommandTable::Entry* entry = app.commands.find(call.command);
  if (!entry) return call.reply.error(fmt::format("Command {} not found", call.command));
  // Entries are never removed, so the task may keep a reference.
  auto task = [&body = entry->body, call = std::move(call)]() mutable { run(body, std::move(call)); };
  switch (entry->route) {
    case Route::UiThread: run_on_ui(std::move(task)); break;
    case Route::Worker: run_task(std::move(task)); break;
    case Route::Blocking: run_blocking(std::move(task)); break;
  }
}

}  // namespace zuno
