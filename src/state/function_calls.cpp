#include "state/function_calls.h"

#include <chrono>
#include <future>
#include <memory>

#include "base/ordered_tasks.h"
#include "base/worker_pool.h"

namespace zuno {

Result<CommandAnswer> call_functions(const CommandArgs& args, std::function<Result<>()> functions) {
  constexpr auto moment = std::chrono::milliseconds(250);
  static auto& callers = *new OrderedTasks(run_blocking);

  auto outcome = std::make_shared<std::promise<Result<>>>();
  const std::shared_future<Result<>> done = outcome->get_future();
  callers.run(args.sender(), [functions = std::move(functions), outcome] { outcome->set_value(functions()); });
  auto answer = [done]() -> Result<CommandAnswer> {
    TRY(done.get());
    return Json();
  };
  if (done.wait_for(moment) == std::future_status::ready) return answer();
  return Rest{std::move(answer)};
}

}  // namespace zuno
