#include "titles/ink.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "output/channels.h"

namespace zuno {

TEST(Ink, EveryPressOfThePenCounts) {
  App app;
  app.outputs = std::make_shared<OutputChannels>();
  add_ink_commands(app);
  const auto press = [&] {
    for (int i = 0; i < 2001; ++i) EXPECT_TRUE(app.functions.run("Pen", "", ""));
  };
  std::vector<std::thread> senders;
  for (int i = 0; i < 4; ++i) senders.emplace_back(press);
  for (std::thread& each : senders) each.join();
  EXPECT_FALSE(get_ink_state().on);
  press();
  EXPECT_TRUE(get_ink_state().on);
}

}  // namespace zuno
