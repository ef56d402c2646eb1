/*
 * Checks when a slide show counts as hanging, recovered or lost, and what the operator is told.
 * Each look takes a Sight, the state of the show at one moment, and gives back Orders: notices, a
 * restart, a hold to lift. The health object remembers earlier looks, so the looks of a test form
 * one story and their order matters. Time is only a number in the sight, so nothing has to wait.
 */
#include "shell/slide_show_health.h"

#include <gtest/gtest.h>

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Health = SlideShowHealth;

constexpr uint64_t window = 7;
constexpr int office = 100;

// Begins with a show that is well, so that a test changes only what goes wrong. begin is read from
// sight and must stay declared after it.
class Watched {
 public:
  Health::Sight sight{.now = Health::Clock::now(), .window = window, .process = office, .answers = true, .embedded = true, .hang_secs = 10};
  Health health;
  const Health::Clock::time_point begin = sight.now;

  Health::Orders at(std::chrono::milliseconds time) {
    sight.now = begin + time;
    return health.look(sight);
  }
  // Empty text means that nothing was told at this look.
  std::string first_notice(std::chrono::milliseconds time) {
    const auto orders = at(time);
    return orders.notices.empty() ? "" : orders.notices[0].state + ": " + orders.notices[0].message;
  }
};

TEST(SlideShowHealth, counts_a_hang_up_to_the_restart) {
  Watched show;
  EXPECT_EQ(show.first_notice(0ms), "");
  show.sight.answers = false;
  // A hang is counted from the first look without an answer, and nothing is told before it has
  // lasted two seconds.
  EXPECT_EQ(show.first_notice(0ms), "");
  EXPECT_EQ(show.first_notice(1900ms), "");
  EXPECT_EQ(show.first_notice(2000ms), "unresponsive: PowerPoint is not responding (2 s). Auto-restart in 8 s.");
  EXPECT_EQ(show.first_notice(2900ms), "");  // once a second
  // Of the 4.5 s gone 4 are told, and of the 5.5 s left 5: both are cut, not rounded.
  EXPECT_EQ(show.first_notice(4500ms), "unresponsive: PowerPoint is not responding (4 s). Auto-restart in 5 s.");
  EXPECT_FALSE(show.at(9900ms).restart);
  EXPECT_EQ(show.at(10000ms).restart, "not responding for 10 s");
}

TEST(SlideShowHealth, a_slide_with_a_film_that_takes_long_is_not_taken_for_a_hang) {
  Watched show;
  show.sight.answers = false;
  show.sight.works = true;
  show.at(0ms);
  // Ten seconds of silence are enough for a restart elsewhere, but a program at work gets longer.
  // Refusing calls at 20 s does not shorten that; at 30 s the patience is over.
  EXPECT_FALSE(show.at(10000ms).restart);
  show.sight.rejected = true;
  EXPECT_FALSE(show.at(20000ms).restart);
  show.sight.rejected = false;
  EXPECT_TRUE(show.at(30000ms).restart);  // it may run in circles
  show.sight.works = false;
  EXPECT_TRUE(show.at(30000ms).restart);
}

TEST(SlideShowHealth, asks_before_a_file_of_the_operator_is_lost) {
  Watched show;
  show.sight.answers = show.sight.may_restart = false;
  show.sight.asks_first = true;
  show.at(0ms);
  // No restart is promised here, since none may come without the operator's word.
  EXPECT_EQ(show.first_notice(4000ms), "unresponsive: PowerPoint is not responding (4 s).");
  const auto asked = show.at(10000ms);
  EXPECT_FALSE(asked.restart);
  EXPECT_EQ(asked.notices.back().state, "needsConfirm");
  // The question is not put again at the next look, though the hang itself is still told. Only
  // force, the operator's answer, brings the restart.
  EXPECT_NE(show.at(12000ms).notices.back().state, "needsConfirm");
  show.sight.force = true;
  EXPECT_TRUE(show.at(12100ms).restart);
}

TEST(SlideShowHealth, lifts_its_hold_when_the_new_show_answers_steadily) {
  Watched show;
  show.health.restarted(window, office, true, show.begin);
  EXPECT_FALSE(show.at(1000ms).lift_hold);  // still the old window
  show.sight.window = 8;
  show.at(2000ms);
  show.sight.answers = false;
  show.at(2500ms);
  show.sight.answers = true;
  // The failure at 2.5 s starts the count again, so steadiness runs from here: 0.6 s are too few,
  // 0.7 s are enough. The time in the notice runs from the restart at 0, hence 3.7 s.
  show.at(3000ms);
  EXPECT_FALSE(show.at(3600ms).lift_hold);
  const auto back = show.at(3700ms);
  EXPECT_TRUE(back.lift_hold);
  EXPECT_EQ(back.notices[0].message, "Slide show recovered after 3.7 s");
}

TEST(SlideShowHealth, a_new_program_has_recovered_although_its_window_has_the_old_number) {
  Watched show;
  show.health.restarted(window, office, true, show.begin);
  show.sight.process = 0;  // ended, and its last picture stands
  show.at(1000ms);
  // The window answers, but with no process behind it that does not count as a recovery.
  EXPECT_FALSE(show.at(2000ms).lift_hold);
  // Another process tells the new show from the old one, even under the same window number.
  show.sight.process = office + 1;
  show.at(3000ms);
  EXPECT_TRUE(show.at(3700ms).lift_hold);
}

// Killed or closed, it is no hang: nothing is held, and nothing ended a second time.
TEST(SlideShowHealth, a_show_that_ended_is_waited_for) {
  Watched show;
  show.sight.answers = false;
  show.sight.ended = true;
  EXPECT_EQ(show.first_notice(0ms).substr(0, 10), "recovering");
  EXPECT_TRUE(show.at(11000ms).notices.empty());
  // A fresh sight, in which ended is no longer set. The health still counts from the end at 0,
  // which gives the 12.7 s below.
  show.sight = {.now = show.begin, .window = 8, .process = office + 1, .answers = true, .embedded = true};
  show.at(12000ms);
  EXPECT_EQ(show.first_notice(12700ms), "recovered: Slide show recovered after 12.7 s");
  show.sight.ended = true;
  show.sight.may_restart = false;
  EXPECT_EQ(show.first_notice(13000ms), "");
}

TEST(SlideShowHealth, promises_no_restart_that_will_not_come) {
  const std::string taken_by_hand = "failed: Auto-recovered 3 times in 3 minutes - auto-recovery stopped. Select the cue and TAKE again manually.";
  // If the sight says from the start that the tries are spent, the failure is told at once;
  // otherwise it is told when given_up comes. It is not repeated at the next look, but force
  // brings it back.
  for (bool knows_before : {true, false}) {
    Watched show;
    show.sight.ended = true;
    show.sight.spent = knows_before;
    EXPECT_EQ(show.first_notice(0ms) == taken_by_hand, knows_before);
    show.sight.given_up = true;
    EXPECT_EQ(show.first_notice(250ms), knows_before ? "" : taken_by_hand);
    EXPECT_EQ(show.first_notice(500ms), "");
    show.sight.force = true;
    EXPECT_EQ(show.first_notice(750ms), taken_by_hand);
  }

  Watched hanging;
  hanging.sight.answers = false;
  hanging.sight.spent = true;
  hanging.at(0ms);
  EXPECT_EQ(hanging.first_notice(4000ms), "unresponsive: PowerPoint is not responding (4 s).");
  EXPECT_TRUE(hanging.at(10000ms).restart);  // the next TAKE would hang, too
  // After this restart no further one by force is offered, as the tries are spent.
  EXPECT_FALSE(hanging.health.restarted(window, office, true, hanging.sight.now).can_force);
}

TEST(SlideShowHealth, a_failed_recovery_can_be_forced_or_left_by_another_take) {
  for (bool forced : {true, false}) {
    Watched show;
    show.sight.answers = false;
    show.health.restarted(window, office, true, show.begin);
    // A restarted show gets 45 s to answer before it counts as failed; the look at 45.1 s is past
    // that.
    EXPECT_TRUE(show.at(45000ms).notices.empty());
    EXPECT_EQ(show.at(45100ms).notices[0].state, "failed");
    if (forced) {
      show.sight.force = true;
      EXPECT_TRUE(show.at(46000ms).restart);
    } else {
      // With no window left there is no show to wait for, so the hold is lifted instead of a new
      // restart.
      show.sight.window.reset();
      EXPECT_TRUE(show.at(46000ms).lift_hold);
    }
  }
}

TEST(SlideShowHealth, a_show_that_refuses_every_command_is_restarted_or_the_operator_asked) {
  Watched show;
  show.sight.rejected = true;
  // The show still answers, but a refusal needs no ten seconds: the first look restarts it, or
  // asks if it may not.
  EXPECT_TRUE(show.at(0ms).restart);
  show.sight.may_restart = false;
  EXPECT_EQ(show.first_notice(100ms).substr(0, 12), "needsConfirm");
}

}  // namespace
}  // namespace zuno
