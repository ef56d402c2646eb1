/*
 * Turns a page's wish into one JSON argument for a helper process, and what that process says into
 * the page's answer. The remembered folder and the running dialog are shared by all calls, each
 * behind its own lock.
 */
#include "base/guarded.h"
#include "base/json.h"
#include "base/text.h"
#include "platform/linux/web_internal.h"
#include "platform/page_bridge.h"
#include "platform/process.h"
#include "platform/web_window.h"

namespace zuno::web {

void ask_for_files(const std::string& kind, const std::string& options, const PageReply& reply) {
  static auto& last_folder = *new Guarded<std::string>;  // a show's files lie together
  static auto& dialog = *new Guarded<std::unique_ptr<Companion>>;

  Json wish = parse_json(options).value_or(Json());
  wish["kind"] = kind;
  wish["lastFolder"] = last_folder.copy();
  wish["language"] = language_code(ui_language());
  wish["console"] = native_window("main");
  const auto hear = [reply, kind](const std::optional<std::string>& line) {
    if (!line) return reply.json(kind == "files" ? "[]" : "null");  // cancelled
    const Json answer = parse_json(*line).value_or(Json());
    // A press is passed on as an event and leaves the reply open for a later line.
    if (const Json& press = answer["clicker"]; !press.is_null()) return send_page_event("main", "clicker", press.dump());
    *last_folder.lock() = answer["folder"].text_or("");
    reply.json(answer["chosen"].dump());
  };
  auto started = Companion::start(helper_path("zuno-files"), {wish.dump()}, hear);
  if (!started) return reply.error(started.error().full());
  // A start that fails has returned by now, so the earlier dialog stays. The lock lasts only for
  // the exchange, not for kill().
  const auto before = std::exchange(*dialog.lock(), std::move(*started));
  if (before) before->kill();
}

}  // namespace zuno::web
