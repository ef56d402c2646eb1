/*
 * Checks in which order the commands of one sender run and what may overtake what. A command on
 * the Worker route runs in its turn, one on the Blocking route may wait without holding up the
 * next, and a Worker command can return a Rest that is carried out afterwards. Every answer comes
 * back as text through one channel, so next_answer gives them in the order they were finished, not
 * sent.
 */
#include "state/commands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>
#include <set>
#include <thread>

#include "base/channel.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

class Commands : public testing::Test {
 protected:
  void send(std::string command, std::string text = "") {
    // The text goes into the JSON as it is, without escaping, which lets a test add further
    // fields. Answers arrive in JSON form, so strings have quotes around them, while errors are
    // bare text.
    table_.send({.sender = "console",
                 .command = std::move(command),
                 .payload = JsonText{R"({"text":")" + text + R"("})"},
                 .answer = [answers = answers_.sender](Result<CommandAnswer> answer) {
                   answers.send(answer ? std::get<Json>(*answer).dump() : answer.error().text);
                 }});
  }
  std::string next_answer() {
    // The limit turns an answer that never comes into a failed comparison instead of a test that
    // hangs.
    auto answer = answers_.receiver.receive_for(20s);
    return answer ? *answer : "none";
  }

  CommandTable table_;
  Channel<std::string> answers_ = make_channel<std::string>();
};

TEST_F(Commands, OfOneSenderKeepTheirOrderAndWaitForNoDrive) {
  std::latch drive(1);
  std::string value;
  table_.add("set", Route::Worker, [&](const CommandArgs& args) -> Result<CommandAnswer> {
    value = TRY(args.get<std::string>("text"));
    return Json(args.sender() + " sets " + value);
  });
  table_.add("read", Route::Blocking, [&](const CommandArgs&) -> Result<CommandAnswer> {
    drive.wait();
    return Json("read");
  });
  table_.add("save", Route::Worker, [&](const CommandArgs&) -> Result<CommandAnswer> {
    // The value is copied while the command has its turn. The rest runs after "set two", yet it
    // must still save "one".
    return Rest{[&drive, saved = value]() -> Result<CommandAnswer> {
      drive.wait();
      return Json("saved " + saved);
    }};
  });
  send("set", "one");
  send("read");
  send("save");
  send("set", "two");
  send("missing");
  // These three have to arrive while the latch is closed, although "read" and "save" were sent
  // before two of them. Sets are compared because the order among the answers is not what is
  // tested.
  std::set<std::string> answers{next_answer(), next_answer(), next_answer()};
  EXPECT_EQ(answers, (std::set<std::string>{R"("console sets one")", R"("console sets two")", "Command missing not found"}));
  drive.count_down();
  answers = {next_answer(), next_answer()};
  EXPECT_EQ(answers, (std::set<std::string>{R"("read")", R"("saved one")"}));
}

TEST_F(Commands, ThatMayWaitBeginInTheirTurnAndThoseOfOneRecorderKeepTheirOrder) {
  std::string value;
  std::vector<std::string> told;  // only the tasks of one queue touch it
  table_.add("set", Route::Worker, [&](const CommandArgs& args) -> Result<CommandAnswer> {
    // The pause gives a "read" that does not wait for its turn the time to see the old value.
    std::this_thread::sleep_for(1ms);
    value = TRY(args.get<std::string>("text"));
    return Json();
  });
  table_.add("read", Route::Blocking, [&](const CommandArgs&) -> Result<CommandAnswer> { return Json(value); });
  table_.add("record", Route::Worker, [&](const CommandArgs& args) -> Result<CommandAnswer> {
    return Rest{[&told, text = TRY(args.get<std::string>("text"))]() -> Result<CommandAnswer> {
                  // "start" takes longer than "stop", so the two would swap places if they ran
                  // side by side. The shared name "recorder" puts them into one queue.
                  std::this_thread::sleep_for(text == "start" ? 5ms : 0ms);
                  told.push_back(text);
                  return Json();
                },
                "recorder"};
  });
  for (int round = 0; round < 20; ++round) {
    const std::string text = std::to_string(round);
    send("set", text);
    send("read");
    EXPECT_EQ(next_answer(), "null");
    EXPECT_EQ(next_answer(), '"' + text + '"');
    send("record", "start");
    send("record", "stop");
    // Both answers have to be in before told is read, as the tasks write to it on another thread.
    next_answer(), next_answer();
    EXPECT_EQ(std::exchange(told, {}), (std::vector<std::string>{"start", "stop"}));
  }
}

TEST_F(Commands, RefuseAKeyGivenTwice) {
  table_.add("duck", Route::Worker, [](const CommandArgs& args) -> Result<CommandAnswer> { return args.raw("duck"); });
  // The text closes its own string, so the payload becomes
  // {"text":"","duck":{"amountDb":-20},"rest":""}. In the second call the repeated key sits inside
  // the nested object and must be found there, too.
  send("duck", R"(","duck":{"amountDb":-20},"rest":")");
  EXPECT_EQ(next_answer(), R"({"amountDb":-20})");
  send("duck", R"(","duck":{"amountDb":-20,"amountDb":-3},"rest":")");
  EXPECT_THAT(next_answer(), testing::StartsWith("invalid args for command `duck`: duplicate field `amountDb`"));
}

TEST_F(Commands, OfOneNameAreRefused) {
  const auto nothing = [](const CommandArgs&) -> Result<CommandAnswer> { return Json(); };
  table_.add("take", Route::Worker, nothing);
  EXPECT_TRUE(table_.check());
  // Adding the name again is not refused on the spot; check reports it.
  table_.add("take", Route::Worker, nothing);
  EXPECT_EQ(table_.check().error().text, "the command take is entered twice");
}

}  // namespace
}  // namespace zuno
