/*
 * Runs functions in their caller's order on blocking threads, and turns their outcome into a
 * command's answer, at once or as a Rest.
 */
#include "state/function_calls.h"

#include <chrono>
#include <memory>
#include <thread>

#include "base/ordered_tasks.h"
#include "base/worker_pool.h"
#include "state/ask_console.h"

namespace zuno {

std::shared_future<Result<>> call_in_turn(std::string_view caller, std::function<Result<>()> functions) {
  static auto& callers = *new OrderedTasks(run_blocking);
  auto outcome = std::make_shared<std::promise<Result<>>>();
  callers.run(caller, [functions = std::move(functions), outcome] { outcome->set_value(functions()); });
  return outcome->get_future();
}

Result<> call_for_fader(const FunctionTable& functions, std::string_view function, std::string_view input,
                        std::string_view position) {
  constexpr int most_tries = 12;
  // Only the silent console's error is tried again; others return at once. Twelve tries have
  // eleven pauses between them, 2.75 s in all besides the calls themselves.
  for (int tries = 1;; ++tries) {
    auto done = functions.run(function, input, position);
    if (done || tries == most_tries || done.error().text != console_is_silent()) return done;
    std::this_thread::sleep_for(std::chrono::milliseconds(250));
  }
}

Result<CommandAnswer> call_functions(const CommandArgs& args, std::function<Result<>()> functions) {
  constexpr auto moment = std::chrono::milliseconds(250);
  const auto done = call_in_turn(args.sender(), std::move(functions));
  auto answer = [done]() -> Result<CommandAnswer> {
    TRY(done.get());
    return Json();
  };
  // Waiting here keeps the sender's turn, so quick functions are done before its next command.
  // After 250 ms the wait moves into a Rest and the turn is free.
  if (done.wait_for(moment) == std::future_status::ready) return answer();
  return Rest{std::move(answer)};
}

}  // namespace zuno
