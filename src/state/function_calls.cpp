#include "state/function_calls.h"

#include <chrono>
#include <memory>

#include "base/ordered_tasks.h"
#include "base/worker_pool.h"

namespace zuno {

std::shared_future<Result<>> call_in_turn(std::string_view caller, std::function<Result<>()> functions) {
  static auto& callers = *new OrderedTasks(run_blocking);
  auto outcome = std::make_shared<std::promise<Result<>>>();
  callers.run(caller, [functions = std::move(functions), outcome] { outcome->set_value(functions()); });
  return outcome->get_future();
}

Result<CommandAnswer> call_functions(const CommandArgs& args, std::function<Result<>()> functions) {
  constexpr auto moment = std::chrono::milliseconds(250);
  const auto done = call_in_turn(args.sender(), std::move(functions));
  auto answer = [done]() -> Result<CommandAnswer> {
    TRY(done.get());
    return Json();
  };
  if (done.wait_for(moment) == std::future_status::ready) return answer();
  return Rest{std::move(answer)};
}

}  // namespace zuno
