/*
 * Checks that tasks of one named queue run in order and that a hanging task delays only its own
 * queue, and that one only until the time limit given to OrderedTasks has passed.
 */
#include "base/ordered_tasks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <latch>
#include <thread>
#include <vector>

#include "base/channel.h"
#include "base/worker_pool.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

TEST(OrderedTasks, KeepTheirOrderInEachOfManyQueues) {
  constexpr int queues = 20, tasks = 2000;
  // The limit of a minute is far longer than these tasks take. Were it reached, the next task of a
  // queue could start beside the running one and both would write to the same vector.
  auto& ordered = *new OrderedTasks(run_task, 1min);
  std::vector<std::vector<int>> done(queues);  // only the tasks of one queue touch an entry: no lock is needed
  std::latch all(queues * tasks);
  std::vector<std::thread> senders;
  for (int queue = 0; queue < queues; ++queue) {
    senders.emplace_back([&, queue] {
      for (int i = 0; i < tasks; ++i) {
        ordered.run(std::to_string(queue), [&, queue, i] {
          done[queue].push_back(i);
          all.count_down();
        });
      }
    });
  }
  for (std::thread& sender : senders) sender.join();
  all.wait();
  for (const auto& order : done) {
    ASSERT_EQ(order.size(), size_t{tasks});
    EXPECT_TRUE(std::ranges::is_sorted(order));
  }
}

TEST(OrderedTasks, AHangingTaskHoldsUpItsOwnQueueForAMomentAndTheOthersNotAtAll) {
  auto& ordered = *new OrderedTasks(run_task, 300ms);
  std::latch released(1), ended(1);
  auto [sender, order] = make_channel<std::string>();
  const auto start = std::chrono::steady_clock::now();
  ordered.run("console", [&] {
    released.wait();
    ended.count_down();
  });
  ordered.run("console", [sender = sender] { sender.send("first behind it"); });
  ordered.run("console", [sender = sender] { sender.send("second behind it"); });
  ordered.run("panel", [sender = sender] { sender.send("panel"); });
  // The panel's task was queued last but arrives first, as its queue has nothing to wait for.
  EXPECT_EQ(*order.receive_for(10s), "panel");
  EXPECT_EQ(*order.receive_for(10s), "first behind it");
  // The limit is 300 ms; 10 ms are left as leeway.
  EXPECT_GE(std::chrono::steady_clock::now() - start, 290ms);
  EXPECT_EQ(*order.receive_for(10s), "second behind it");
  released.count_down();
  // The hanging task uses the two latches on this stack, so it must end before they go. Its late
  // end must also leave the queue usable, which the next task shows.
  ended.wait();
  ordered.run("console", [sender = sender] { sender.send("afterwards"); });
  EXPECT_EQ(*order.receive_for(10s), "afterwards");
}

}  // namespace
}  // namespace zuno
