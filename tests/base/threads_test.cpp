/*
 * Exercises what threads use to work together: channels that report when the other side is gone, a
 * worker pool that goes on through failures and hanging tasks, reads with a time limit, and thread
 * names. Latches hold tasks at a known point, so the tests do not depend on how fast the machine
 * is. Some faults would therefore show as a test that never ends.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <set>

#include "base/channel.h"
#include "base/log.h"
#include "base/thread.h"
#include "base/worker_pool.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

TEST(Channels, DeliverWhatIsQueuedBeforeTheyClose) {
  auto [sender, receiver] = make_channel<int>(2);
  EXPECT_EQ(receiver.try_receive().state, ReceiveState::TimedOut);
  EXPECT_EQ(sender.send(1), SendResult::Sent);
  auto second = sender;
  EXPECT_EQ(second.send(2), SendResult::Sent);
  EXPECT_EQ(sender.send(3), SendResult::Full);
  // The channel stays open as long as the second sender does; what is queued is still delivered
  // after both have closed.
  sender.close();
  EXPECT_EQ(*receiver.receive(), 1);
  second.close();
  EXPECT_EQ(*receiver.receive(), 2);
  EXPECT_EQ(receiver.receive().state, ReceiveState::Closed);
}

TEST(Channels, WakeTheWaitingSideWhenTheOtherGoes) {
  // A reply slot that is dropped in the queue of a receiver that is gone answers its asker at once.
  auto [requests, engine] = make_channel<ReplySlot<int>>();
  auto [slot, answer] = make_channel<int>();
  requests.send(std::move(slot));
  std::thread end([engine = std::move(engine)]() mutable { engine.close(); });
  EXPECT_EQ(answer.receive_for(10s).state, ReceiveState::Closed);
  end.join();
  EXPECT_EQ(requests.send({}), SendResult::Closed);
}

TEST(Channels, ManySendersAndReceiversLoseNothing) {
  auto [sender, receiver] = make_channel<int>();
  std::atomic<long> sum = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([sender = sender] {
      for (int i = 1; i <= 10000; ++i) sender.send(i);
    });
    threads.emplace_back([receiver = receiver, &sum] {
      while (auto item = receiver.receive()) sum += *item;
    });
  }
  // The threads hold their own copies of the sender and drop them when they end. Without closing
  // this one too, the receivers would wait forever.
  sender.close();
  for (std::thread& thread : threads) thread.join();
  // Each of the four senders adds up 1 to 10000, which is 50005000.
  EXPECT_EQ(sum, 4 * 50005000L);
}

TEST(WorkerPool, RunsOnThroughFailuresAndBlockedTasks) {
  std::atomic<int> logged = 0;
  set_log_sink([&](LogLevel, std::string_view, std::string_view) { ++logged; });
  constexpr int blocked = 40;  // more than there are cores
  std::latch all_there(blocked), done(blocked + 100);
  for (int i = 0; i < blocked; ++i) {
    run_blocking([&] {
      // Each task waits here until all 40 run at once; with fewer threads than that none would get
      // on.
      all_there.arrive_and_wait();
      done.count_down();
    });
  }
  for (int i = 0; i < 100; ++i) {
    run_task([&, i] {
      done.count_down();
      if (i % 10 == 0) throw std::runtime_error("a task failed");
    });
  }
  // The failing tasks count down before they throw, so their log lines may come later than this
  // wait ends. Of 100 tasks, every tenth fails: 10 lines.
  done.wait();
  while (logged < 10) std::this_thread::yield();
  // The sink refers to a local counter and must be gone before that is.
  set_log_sink({});
  EXPECT_EQ(logged, 10);
}

TEST(WorkerPool, GetsTheNextTaskThroughThoughManyHang) {
  std::latch released(1), ended(30);
  for (int i = 0; i < 30; ++i) {
    run_task([&] {
      released.wait();
      ended.count_down();
    });
  }
  auto [answer, waiting] = make_channel<int>();
  run_task([answer = std::move(answer)] { answer.send(1); });
  EXPECT_TRUE(waiting.receive_for(10s));
  released.count_down();
  ended.wait();
}

TEST(WorkerPool, BeginsNoMoreWhereADriveHasGoneAway) {
  std::latch back(1);
  // The first read hangs past its limit, and from then on others under /away are refused without
  // being started, while /here still works. Once the hanging read returns, /away opens again,
  // which the loop waits for.
  EXPECT_FALSE(read_in_time("/away/a", 10ms, [&] { back.wait(); }));
  EXPECT_FALSE(read_in_time("/away/b", 10ms, [] { ADD_FAILURE() << "one more thread hangs"; }));
  EXPECT_TRUE(read_in_time("/here/b", 60s, [] {}));
  back.count_down();
  while (!read_in_time("/away/b", 10ms, [] {})) std::this_thread::yield();
}

TEST(Threads, KeepTheirFullName) {
  std::string name;
  // The name has 23 characters, more than the 15 that Linux keeps for a thread.
  start_thread("zuno-a-rather-long-role", [&] { name = current_thread_name(); })->join();
  EXPECT_EQ(name, "zuno-a-rather-long-role");
  EXPECT_EQ(current_thread_name(), "main");
}

}  // namespace
}  // namespace zuno
