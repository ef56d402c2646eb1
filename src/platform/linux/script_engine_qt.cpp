/*
 * Runs JavaScript functions in a QJSEngine that lives on a thread of its own. The constructor
 * starts the thread, and call() sends it a function name and a JSON text, then blocks on a channel
 * made for that one answer. Calls are thus worked off one after another, and script errors come
 * back as failed results.
 */
#include "platform/script_engine.h"

#include <QCoreApplication>
#include <QJSEngine>
#include <optional>

#include "base/thread.h"
#include "platform/linux/web_internal.h"

namespace zuno {

namespace {

// What browsers know and this engine doesn't. It can't read `{...object}` either: our scripts write Object.assign.
constexpr const char* missing_functions = R"(
Object.hasOwn = (object, key) => Object.prototype.hasOwnProperty.call(object, key);
Object.fromEntries = entries => { const made = {}; for (const [key, value] of entries) made[key] = value; return made; };
Array.prototype.flat = function () { return [].concat(...this); };
)";

std::unexpected<Error> failure_of(const QJSValue& thrown) {
  const QJSValue message = thrown.property("message");
  return fail((message.isString() ? message : thrown).toString().toStdString());
}

}  // namespace

ScriptEngine::ScriptEngine(std::string script) {
  auto [sender, receiver] = make_channel<Call>();
  calls_ = std::move(sender);
  // The thread owns the script and the receiver and doesn't capture `this`, so it doesn't depend
  // on the object's lifetime.
  start_detached("zuno-script", [script = std::move(script), calls = std::move(receiver)] { run(script, calls); });
}

Result<Json> ScriptEngine::call(std::string_view function, const Json& argument) const {
  auto [slot, answer] = make_channel<Result<std::string>>();
  calls_.send({std::string(function), argument.dump(), std::move(slot)});
  auto made = answer.receive();
  if (!made) return fail("the script engine has ended");
  return parse_json(TRY(std::move(*made)));
}

void ScriptEngine::run(const std::string& script, const Receiver<Call>& calls) {
  std::optional<QCoreApplication> application;  // the engine wants one; a program without windows has none
  // QCoreApplication keeps references to both, so they must outlive it.
  static int count = 1;
  static char name[] = "zuno", *names[] = {name, nullptr};
  if (!QCoreApplication::instance()) application.emplace(count, names);
  QJSEngine engine;
  engine.evaluate(missing_functions);
  // Its constants are seen from within alone.
  const QJSValue find = engine.evaluate(web::to_qt(script) + "\n;name => eval(name)");
  // JSON.stringify(undefined) gives no text, so a function without a return value answers 'null'.
  const QJSValue run = engine.evaluate(
      "(work, given) => { const made = JSON.stringify(work(JSON.parse(given))); return made === undefined ? 'null' : made }");
  while (auto call = calls.receive()) {
    const QJSValue work = find.isError() ? find : find.call({web::to_qt(call->function)});
    const QJSValue made = work.isError() ? work : run.call({work, web::to_qt(call->argument)});
    call->answer.send(made.isError() ? failure_of(made) : Result<std::string>(made.toString().toStdString()));
  }
}

}  // namespace zuno
