/*
 * Checks which waiting tasks are replaced, dropped or kept while an earlier one blocks the queue.
 * A waiting value gives way to a newer one of the same key, a stop clears the waiting values, and
 * plain tasks stay in their order.
 */
#include "base/newest_tasks.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>

#include "base/guarded.h"
#include "base/worker_pool.h"

namespace zuno {
namespace {

using testing::ElementsAre;

TEST(NewestTasks, TheNewestValueWinsAndAStopIsNeverLeftOut) {
  Guarded<std::vector<std::string>> done;
  const auto task = [&](std::string name) {
    return [&done, name]() -> Result<> {
      done.lock()->push_back(name);
      return {};
    };
  };
  std::latch released(1);
  NewestTasks tasks(run_task);
  tasks.run([&]() -> Result<> {
    released.wait();
    return {};
  });
  // All of these come while the first one, a camera that connects, still runs.
  const auto replaced = tasks.set("move", task("move 1"));
  tasks.set("zoom", task("zoom 1"));
  tasks.run(task("preset"));
  tasks.set("move", task("move 2"));
  // The latch is still closed here, so a replaced task must answer with success at once, without
  // having run.
  EXPECT_TRUE(replaced.get());
  const auto dropped = tasks.set("zoom", task("zoom 2"));
  tasks.run_instead_of_values(task("stop"));
  EXPECT_TRUE(dropped.get());
  tasks.set("move", task("move 3"));
  const auto last = tasks.run([]() -> Result<> { return fail("no answer"); });
  released.count_down();
  // This task was queued last, so its answer means that the others are through.
  EXPECT_EQ(last.get().error().text, "no answer");
  EXPECT_THAT(done.copy(), ElementsAre("preset", "stop", "move 3"));
}

}  // namespace
}  // namespace zuno
