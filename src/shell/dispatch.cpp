/*
 * Carries calls from a page to the command queue and their results back. The reply travels inside
 * the call as a callback, so the page is answered when whoever runs the command calls it.
 */
#include "shell/dispatch.h"

#include "base/json.h"
#include "state/ask_console.h"

namespace zuno {

namespace {

void answer(const PageReply& reply, Result<CommandAnswer> result) {
  if (!result) return reply.error(result.error().full());
  if (const Json* value = std::get_if<Json>(&*result)) return reply.json(value->dump());
  if (JsonText* text = std::get_if<JsonText>(&*result)) return reply.json(std::move(text->text));
  reply.bytes(std::move(std::get<Bytes>(*result)));
}

}  // namespace

void dispatch_command(const App& app, PageCall page) {
  // Answers to the console's questions are taken here and do not pass through the queue. The page
  // gets null even when the text is not valid JSON.
  if (page.command == console_answer_command) {
    const std::string* text = std::get_if<std::string>(&page.payload);
    if (auto given = parse_json(text ? *text : "")) take_console_answer(*given);
    return page.reply.json("null");
  }
  CommandCall call{.sender = std::move(page.window), .command = std::move(page.command), .headers = std::move(page.headers)};
  if (Bytes* bytes = std::get_if<Bytes>(&page.payload)) {
    call.payload = std::move(*bytes);
  } else {
    call.payload = JsonText{std::move(std::get<std::string>(page.payload))};
  }
  // The reply is moved into the callback, so `page` can no longer answer after this.
  call.answer = [reply = std::move(page.reply)](Result<CommandAnswer> result) { answer(reply, std::move(result)); };
  app.commands.send(std::move(call));
}

}  // namespace zuno
