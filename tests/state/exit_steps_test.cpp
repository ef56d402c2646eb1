/*
 * Registers steps for three exit stages in reverse, runs them all, and checks the order by the
 * letters they leave behind. A step that outlasts its limit must not hold up the later stages.
 */
#include "state/exit_steps.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/channel.h"
#include "base/guarded.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

TEST(ExitSteps, StagesFollowEachOtherAndNobodyWaitsForAHangingStep) {
  static auto& order = *new Guarded<std::string>;
  const auto note = [](char letter) { return [letter] { order.lock()->push_back(letter); }; };
  static auto& meeting = *new Channel<int>(make_channel<int>());
  at_exit(ExitStage::Rest, "zuno-rest", 10s, note('r'));
  at_exit(ExitStage::Engine, "zuno-engine", 10s, note('e'));
  at_exit(ExitStage::Engine, "zuno-hangs", 50ms, [] { std::this_thread::sleep_for(60s); });
  // Side by side: the first ends only when the second has run.
  at_exit(ExitStage::Files, "zuno-waits", 30s, [note] {
    meeting.receiver.receive();
    note('f')();
  });
  at_exit(ExitStage::Files, "zuno-sends", 30s, [] { meeting.sender.send(1); });
  const auto start = std::chrono::steady_clock::now();
  run_exit_steps();
  EXPECT_EQ(order.copy(), "fer");
  // Were the Files steps run one by one, the first would use up its 30 s and miss this bound.
  EXPECT_LT(std::chrono::steady_clock::now() - start, 25s);
}

}  // namespace
}  // namespace zuno
