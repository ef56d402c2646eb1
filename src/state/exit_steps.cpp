/*
 * Gathers the steps that features enter with at_exit and runs them stage by stage at the end. Each
 * step gets a detached thread and a channel, whose closing tells run_stage that the step is over.
 */
#include "state/exit_steps.h"

#include <utility>
#include <vector>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/thread.h"

namespace zuno {

namespace {

struct ExitStep {
  ExitStage stage;
  std::string name;
  std::chrono::milliseconds limit;
  std::function<void()> run;
};

Guarded<std::vector<ExitStep>>& all_steps() {
  static auto* steps = new Guarded<std::vector<ExitStep>>;
  return *steps;
}

void run_stage(ExitStage stage, const std::vector<ExitStep>& steps) {
  const auto start = std::chrono::steady_clock::now();
  std::vector<std::pair<const ExitStep*, Receiver<int>>> begun;
  for (const ExitStep& step : steps) {
    if (step.stage != stage) continue;
    auto [running, ended] = make_channel<int>();
    // Nothing is ever sent: `running` is destroyed together with the thread's function, and that
    // ends the wait below.
    start_detached(step.name, [run = step.run, running = std::move(running)] { run(); });
    begun.emplace_back(&step, std::move(ended));
  }
  for (const auto& [step, ended] : begun) {
    // Limits count from the common start, so they don't add up: steps with 2000 and 3000 ms hold
    // the stage for about 3 s, not 5. A late step isn't stopped.
    if (ended.receive_until(start + step->limit).state != ReceiveState::TimedOut) continue;
    log_warn("zuno", "{} did not end within {} ms", step->name, step->limit.count());
  }
}

}  // namespace

void at_exit(ExitStage stage, std::string name, std::chrono::milliseconds limit, std::function<void()> step) {
  all_steps().lock()->push_back({stage, std::move(name), limit, std::move(step)});
}

void run_exit_steps() {
  const std::vector<ExitStep> steps = all_steps().copy();
  for (ExitStage stage : {ExitStage::Files, ExitStage::Engine, ExitStage::Rest}) run_stage(stage, steps);
}

}  // namespace zuno
