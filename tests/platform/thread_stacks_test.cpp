/*
 * Samples the stacks of threads that wait in known places and looks for the names of those places
 * in the text. The first test samples a thread from within the process and then forks a child that
 * looks at its parent and reports through a pipe. The second holds a thread in an uninterruptible
 * wait and expects a refusal instead of a hang.
 */
#include "platform/thread_stacks.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "base/thread.h"

namespace zuno {

using namespace std::chrono_literals;

namespace {
// Inlined, it would have no frame of its own and its name could not show up. Storing the id tells
// the test that the thread has arrived.
[[gnu::noinline]] void wait_here(std::atomic<int>& id, const std::atomic<bool>& done) {
  id = gettid();
  while (!done) std::this_thread::sleep_for(5ms);
}
}  // namespace

TEST(ThreadStacks, NameTheFunctionInWhichAThreadWaits) {
  std::atomic<int> id = 0;
  std::atomic<bool> done = false;
  std::thread waiting = *start_thread("zuno-waiting", [&] { wait_here(id, done); });
  while (id == 0) std::this_thread::sleep_for(1ms);

  std::string text;
  for (const CodePlace& place : symbolise(sample_thread(id).value())) text += describe(place) + "\n";
  EXPECT_THAT(text, testing::ContainsRegex("test_platform!.*wait_here.*\\+0x[0-9a-f]+"));

  // Another process looks at this one.
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  if (fork() == 0) {
    std::string seen;
    if (auto stacks = dump_process_stacks(getppid())) {
      for (const ThreadStack& thread : stacks->threads) {
        seen += std::to_string(thread.id) + " " + thread.name + "\n";
        for (const CodePlace& place : thread.frames) seen += describe(place) + "\n";
      }
    } else {
      seen = stacks.error().full();
    }
    (void)!write(ends[1], seen.data(), seen.size());
    // Leaves without running the exit handlers and destructors copied from the parent.
    _exit(0);
  }
  // As long as this end stays open here, the loop below never reads the end of the pipe.
  close(ends[1]);
  std::string seen(64 << 10, 0);
  size_t size = 0;
  for (ssize_t count; (count = read(ends[0], seen.data() + size, seen.size() - size)) > 0;) size += size_t(count);
  close(ends[0]);
  seen.resize(size);
  // On Linux the first thread's id is the process id.
  EXPECT_THAT(seen, testing::StartsWith(std::to_string(getpid()) + " "));
  EXPECT_THAT(seen, testing::HasSubstr(std::to_string(id) + " zuno-waiting\n"));
  EXPECT_THAT(seen, testing::HasSubstr("wait_here"));
  done = true;
  waiting.join();
}

// A parent waits so for the child that borrows its memory: no signal reaches it, as with a dead network drive.
TEST(ThreadStacks, SayWhenAThreadWaitsInTheKernel) {
  int end[2];
  ASSERT_EQ(pipe(end), 0);
  std::atomic<int> id = 0;
  std::thread waiting = *start_thread("zuno-waiting", [&] {
    const int own = gettid();
    // vfork holds the calling thread in the kernel until the child exits. The child shares its
    // memory, so the test sees the id it stores; gettid in the child would give the child's own.
    if (vfork() == 0) {
      id = own;
      char word;
      (void)!read(end[0], &word, 1);
      _exit(0);
    }
  });
  // In stat the state follows the name in parentheses, and D is an uninterruptible wait.
  const auto is_in_kernel = [&] {
    std::string facts;
    std::getline(std::ifstream("/proc/self/task/" + std::to_string(id) + "/stat"), facts);
    return facts.contains(") D ");
  };
  while (id == 0 || !is_in_kernel()) std::this_thread::sleep_for(1ms);
  // Checked only after the join: a failed assertion before it would destroy a running std::thread,
  // which ends the program.
  const auto refused = sample_thread(id);
  (void)!write(end[1], "", 1);
  waiting.join();  // and takes its signal late
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().full(), testing::StartsWith("waits in the kernel: "));
  EXPECT_TRUE(sample_thread(gettid()));
}

}  // namespace zuno
