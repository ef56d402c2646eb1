/*
 * An event sink that writes each delivery down as "window event json" shows which calls of
 * emit_state get through. The tests draw numbers from next_state_number, hand them in out of order
 * and compare both the returned bool and the list of deliveries.
 */
#include "state/events.h"

#include <gmock/gmock.h>

#include <string>
#include <vector>

namespace zuno {
namespace {

using testing::ElementsAre;

struct Events : testing::Test {
  Events() {
    set_event_sink([this](std::string window, std::string event, std::string json) {
      sent.push_back(window + ' ' + event + ' ' + json);
    });
  }
  // The sink holds this, so it has to go before sent does.
  ~Events() override { set_event_sink({}); }
  std::vector<std::string> sent;
};

TEST_F(Events, AnOlderStateNeverFollowsANewer) {
  const uint64_t older = next_state_number(), newer = next_state_number();
  EXPECT_TRUE(emit_state("curtain-1", "curtain", newer, "2"));
  EXPECT_FALSE(emit_state("curtain-1", "curtain", older, "1"));
  // Another window's state, another event, and the same state again for a page that has just loaded.
  EXPECT_TRUE(emit_state("curtain-2", "curtain", older, "1"));
  // Order is kept for each window and event apart: "curtain" having seen newer does not hold back
  // "render".
  EXPECT_TRUE(emit_state("curtain-1", "render", older, "1"));
  EXPECT_TRUE(emit_state("curtain-1", "curtain", newer, "2"));
  EXPECT_TRUE(emit_state_to_all("lang", newer, "2"));
  EXPECT_FALSE(emit_state_to_all("lang", older, "1"));
  EXPECT_THAT(sent, ElementsAre("curtain-1 curtain 2", "curtain-2 curtain 1", "curtain-1 render 1", "curtain-1 curtain 2",
                                " lang 2"));
}

TEST_F(Events, PartsOfOneStateKeepTheirCommonOrder) {
  const uint64_t whole = next_state_number(), part = next_state_number();
  EXPECT_TRUE(emit_state("main", "output-status", part, "1", "outputs"));
  // The shared last argument puts both events in one order, so the whole, numbered before the
  // part, comes too late.
  EXPECT_FALSE(emit_state("main", "outputs", whole, "[0,0]", "outputs"));
  EXPECT_TRUE(emit_state("main", "outputs", next_state_number(), "[0,1]", "outputs"));
  EXPECT_THAT(sent, ElementsAre("main output-status 1", "main outputs [0,1]"));
}

}  // namespace
}  // namespace zuno
