#pragma once

#include <string>
#include <string_view>

#include "base/channel.h"
#include "base/json.h"
#include "base/result.h"

namespace zuno {

// Runs a script of our own without a page, on a thread of its own, one call after the other. The script knows the
// language alone: no window, no document, no timers.
class ScriptEngine {
 public:
  explicit ScriptEngine(std::string script);

  // Calls a function of the script with one argument; what it returns must have a JSON form. Texts of strangers are data
  // here, never script. What the function throws becomes the error, in its own words. Waits, so never the UI thread.
  Result<Json> call(std::string_view function, const Json& argument) const;

 private:
  struct Call {
    std::string function, argument;
    ReplySlot<Result<std::string>> answer;
  };
  static void run(const std::string& script, const Receiver<Call>& calls);

  Sender<Call> calls_;
};

}  // namespace zuno
