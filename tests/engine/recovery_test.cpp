/*
 * Checks when a failed slide show may be opened again, first the bare budget with made-up times,
 * then a running engine loop. For the loop a factory hands out sessions whose state the test
 * switches through the shared Shows, while the engine runs on a thread of its own. The slides
 * recorded in taken_at show whether the live show was prepared again and where.
 */
#include "engine/recovery.h"

#include <gtest/gtest.h>

#include "engine/engine_loop.h"
#include "house.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Answer = RecoveryBudget::Answer;

// The answers fit a window of 180 s and a pause of up to 5 s between recoveries. At 181 s the
// recovery of 0 s has left the window. At 183 s the three of 5, 100 and 181 s fill it, yet the
// answer is NotYet, so the pause counts before the budget. Spent comes once, then SpentAlready
// until a recovery succeeds.
TEST(Recovery, has_a_budget) {
  RecoveryBudget budget(3);
  auto begin = RecoveryBudget::Clock::now();
  const std::vector<std::pair<std::chrono::seconds, Answer>> asked{
      {0s, Answer::Recover},  {3s, Answer::NotYet},       {5s, Answer::Recover},   {100s, Answer::Recover},
      {110s, Answer::Spent},  {111s, Answer::SpentAlready}, {180s, Answer::SpentAlready},
      {181s, Answer::Recover}, {183s, Answer::NotYet},     {184s, Answer::NotYet}, {186s, Answer::Recover},
      {192s, Answer::Spent},
  };
  for (auto [at, answer] : asked) EXPECT_EQ(budget.ask(begin + at), answer) << at.count();
  EXPECT_EQ(RecoveryBudget(0).ask(begin), Answer::Spent);

  // Only plain digits with at most one plus sign count; anything else, a number too large for
  // unsigned included, falls back to 3. Zero is a valid budget.
  const std::vector<std::pair<const char*, unsigned>> texts{
      {nullptr, 3}, {"5", 5}, {"+5", 5}, {"0", 0}, {"-1", 3}, {" 5", 3}, {"5 ", 3}, {"", 3}, {"+", 3}, {"++5", 3},
      {"five", 3}, {"99999999999", 3}};
  for (auto [text, limit] : texts) EXPECT_EQ(parse_recover_budget(text), limit) << (text ? text : "null");
}

// A slide show that fails once it is on air, and holds when it is taken again; and another one that opens slowly.
struct Shows {
  Guarded<std::vector<uint32_t>> taken_at;
  std::atomic<bool> broken{false};
  std::atomic<SessionState> slow{SessionState::Loading};
};

class Show : public SourceSession {
 public:
  Show(CuePtr cue, bool live, Shows& shows) : SourceSession(std::move(cue), live), shows_(shows) {}
  Result<> prepare(uint32_t item) override {
    item_ = item;
    // Only a live session of the failing show is recorded, and preparing it heals the failure, so
    // a second entry in taken_at means a new session.
    if (is_live() && !is_slow()) {
      shows_.taken_at.lock()->push_back(item);
      shows_.broken = false;
    }
    return {};
  }
  SessionInfo status() override {
    SessionInfo info;
    info.state = !is_live() ? SessionState::Ready : is_slow() ? shows_.slow.load() : shows_.broken ? SessionState::Error : SessionState::Ready;
    info.item_index = item_;
    return info;
  }
  // Moves without a record in taken_at, so the 7 expected there can only come from a fresh
  // prepare.
  Result<> goto_item(uint32_t item) override { return item_ = item, Result<>(); }
  RenderSpec output_view() override { return RenderNative{1}; }

 private:
  bool is_slow() const { return cue()->source == "slow.pptx"; }

  Shows& shows_;
  uint32_t item_ = 1;
};

class RecoveryLoop : public House {};

TEST_F(RecoveryLoop, takes_a_failed_slide_show_again_where_it_was) {
  Shows shows;
  class Factory : public SessionFactory {
   public:
    explicit Factory(Shows& shows) : shows_(shows) {}
    SessionPtr create(CuePtr cue, bool live) override { return std::make_unique<Show>(std::move(cue), live, shows_); }
    SessionPtr create_for_input(CuePtr cue) override { return create(std::move(cue), true); }

   private:
    Shows& shows_;
  };
  auto screen = std::make_shared<FakeScreen>(1);
  auto board = std::make_shared<EngineBoard>();
  auto [requests, inbox] = make_channel<PostedRequest>();
  EngineHandle engine(std::move(requests), board);
  std::thread thread([&, inbox = std::move(inbox)]() mutable {
    EngineLoop loop({app.shared, std::make_shared<const EngineServices>(services()), board, [] {},
                     [&](ContextPtr) { return std::make_unique<Factory>(shows); }},
                    std::move(inbox));
    loop.add_channel(output(screen));
    loop.run();
  });
  auto taken = [&] { return shows.taken_at.copy(); };

  app.shared->settings.lock()->ppt_auto_recover = false;
  engine.send(request::LoadPreview{cue(SourceKind::PowerPoint, "talk.pptx"), 1, ScreenId{1}});
  engine.send(request::ProgramCommand{ScreenId{1}, Action::TakeNow});
  engine.send(request::ProgramGoto{ScreenId{1}, 7});
  // The answer is awaited so that the show is on air at slide 7 before it breaks.
  engine.query(ScreenId{1});
  shows.broken = true;
  std::this_thread::sleep_for(600ms);  // two ticks leave it alone
  EXPECT_EQ(taken().size(), 1u);
  engine.send(request::TakeCue{ScreenId{1}, cue(SourceKind::PowerPoint, "slow.pptx")});
  engine.query(ScreenId{1});
  engine.watch().recover_requested = true;
  std::this_thread::sleep_for(600ms);  // what the operator has taken instead comes first
  EXPECT_EQ(taken().size(), 1u);
  // The operator's take fails here, which clears the way for the recovery asked for above.
  shows.slow = SessionState::Error;
  EXPECT_TRUE(eventually([&] { return taken() == std::vector<uint32_t>{1, 7}; }));
  EXPECT_TRUE(eventually([&] { return recorder().logged("Slide show 'talk.pptx' is running again at slide 7"); }));
  // The thread uses locals of this test by reference and must be joined before they go. The checks
  // above are EXPECTs, since an ASSERT would return past the join.
  engine.stop();
  thread.join();
}

}  // namespace
}  // namespace zuno
