/*
 * Plays short scenes against CueEngine and compares what it did with a written journal. Each row
 * of the table prepares a Stage, forgets what that caused, acts, and then names the journal lines
 * and the complaint that must follow. A plain name in the journal is a cue's session for Preview,
 * and one with "!" its session for Program or the screen. Slow, broken and ended sources are made
 * by setting stage.sources, and changes that come later reach the engine through poll_sessions().
 * The tests after the table check what the journal can't tell, such as arrivals in Preview, edits
 * and what a swap brings back.
 */
#include "stage.h"

#include <thread>

namespace zuno {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using namespace std::chrono_literals;

// The journal has to match as a whole and in order, so a step too many fails like a missing one.
// An empty error means that there may be no complaint; a given one need only be part of one of
// them.
struct Case {
  const char* name;
  std::function<void(Stage&)> before;  // what happened earlier is not looked at
  std::function<void(Stage&)> act;
  Journal journal;
  std::string error = {};  // in the last error, or in the warnings
};

void nothing(Stage&) {}
void load_a(Stage& s) { s.load("A"); }
// A stays in Preview as well. Rows that start here and load another cue therefore begin with "A:
// gone".
void program_a(Stage& s) { s.on_program("A"); }
void program_a_preview_b(Stage& s) { s.on_program("A"), s.load("B"); }
void take(Stage& s) { s.command(Action::Take); }
void wipe(Stage& s) { s.command(Action::Take, Transition::Wipe); }
// Goes through Preview, unlike take_cue(): B is opened there first and then a second time for
// Program.
void fade_to_b(Stage& s) { s.engine.load_and_take({no_screen, s.cue("B"), Transition::Fade}); }

const std::vector<Case> cases{
    // Loading Preview
    {"load", nothing, load_a, {"A: open at 1", "tile: A#1"}},
    {"load_item_0", nothing, [](Stage& s) { s.engine.load_preview(s.cue("A"), 0); }, {"A: open at 1", "tile: A#1"}},
    {"load_again_only_moves", load_a, [](Stage& s) { s.engine.load_preview(s.cue("A"), 4); }, {"A: item 4", "tile: A#4"}},
    {"load_changed_source_opens_it", load_a, [](Stage& s) { s.engine.load_preview(s.cue("A", "other file"), {}); },
     {"A: gone", "A: open at 1"}},
    {"load_other", load_a, [](Stage& s) { s.load("B"); }, {"A: gone", "B: open at 1", "tile: B#1"}},
    {"load_broken_file_stays_in_preview", load_a,
     [](Stage& s) {
       // A is let go before B is tried, so there is no way back to it: Preview keeps the broken
       // cue and its tile turns black.
       s.sources["B"].prepare_error = "no such file";
       s.load("B");
       EXPECT_EQ(s.engine.snapshot().preview->cue->display_name, "B");
     },
     {"A: gone", "B: open at 1", "tile: black"}, "Load Preview 'B': no such file"},

    // Taking
    {"take", load_a, take, {"A!: open at 1", "screen: A#1", "A!: on air"}},
    {"take_over_another_lets_it_go_last", program_a_preview_b, take,
     {"B!: open at 1", "screen: B#1", "B!: on air", "A!: gone"}},
    {"take_without_preview", nothing, take, {}, "TAKE ignored: no Preview"},
    {"take_while_loading_waits_for_preview", [](Stage& s) { s.sources["A"].state = SessionState::Loading, s.load("A"); },
     [](Stage& s) {
       // The take is remembered together with its wipe. The first poll finds A still loading and
       // does nothing.
       wipe(s);
       s.engine.poll_sessions();
       // Replaces the whole entry, so the state goes back from Loading to its default, which is
       // ready, and the next poll brings A on air.
       s.sources["A"] = {.changed = true};
       EXPECT_TRUE(s.engine.poll_sessions());
     },
     {"tile: A#1", "A!: open at 1", "screen: A#1 by Wipe", "A!: on air"}},
    {"take_at_previews_item", [](Stage& s) { s.load("A"), s.engine.preview_goto(7); }, take,
     {"A!: open at 7", "screen: A#7", "A!: on air"}},
    {"take_at_start_item_when_the_position_is_unknown",
     [](Stage& s) { s.sources["A"].position_known = false, s.load("A"), s.engine.preview_goto(7); }, take,
     {"A!: open at 1", "screen: A#1", "A!: on air"}},
    {"take_same_cue_jumps_in_place", [](Stage& s) { s.on_program("A"), s.engine.preview_goto(5); }, take,
     {"A!: item 5", "screen: A#5"}},
    {"take_same_cue_as_it_stands_in_the_show_opened_since", program_a,
     [](Stage& s) {
       // A copy with the same id and source but other settings. Both sessions are kept and told of
       // the change, so nothing is opened again.
       auto cue = std::make_shared<Cue>(*s.cue("A"));
       cue->layout = InputLayout{.zoom = 2};
       cue->muted = true;
       s.engine.load_preview(cue, {});
       take(s);
       // The whole cue is compared, because the layout and the muting must reach Program and not
       // only Preview.
       EXPECT_EQ(*s.engine.program()->cue(), *cue);
     },
     {"A: was A", "A: video", "A: video", "A: item 1", "tile: A#1", "A!: was A", "A!: video", "A!: video", "A!: item 1",
      "screen: A#1"}},
    {"take_same_video_starts_anew_at_previews_position",
     [](Stage& s) { s.sources["A"].position = 2.5, s.on_program("A"); }, take,
     {"A!: open at 1", "A!: from 2.5 s", "screen: A#1", "A!: on air", "A!: gone"}},
    {"take_same_video_from_its_start",
     [](Stage& s) { s.sources["A"].position = 2.5, s.on_program("A"); },
     [](Stage& s) { s.engine.load_and_take({.screen = no_screen, .cue = s.cue("A"), .from_start = true}); },
     {"A: item 1", "tile: A#1", "A!: open at 1", "A!: anew", "screen: A#1", "A!: on air", "A!: gone"}},
    {"take_of_a_film_that_has_ended_begins_it_anew",  // Preview stands at its start, from where no jump is needed
     [](Stage& s) { s.sources["A"].position = 0, s.on_program("A"), s.sources["A"].ended = true; }, take,
     {"A!: open at 1", "A!: anew", "A!: from 0 s", "screen: A#1", "A!: on air", "A!: gone"}},
    {"take_same_cue_of_another_source_opens_it",
     [](Stage& s) { s.on_program("A"), s.engine.load_preview(s.cue("A", "other file"), {}); }, take,
     {"A!: open at 1", "screen: A#1", "A!: on air", "A!: gone"}},
    {"take_swaps",
     [](Stage& s) {
       // Program's item and position are what the swap has to carry over: A comes back to Preview
       // opened at 3 and set to 8 s. This happens after B is on air, so they must be noted before
       // A's session for Program is gone.
       program_a_preview_b(s);
       s.engine.goto_program_item(3);
       s.sources["A"].position = 8;
       s.engine.swap_on_take = true;
     },
     take,
     {"B!: open at 1", "screen: B#1", "B!: on air", "A!: gone", "B: gone", "A: open at 3", "tile: A#3", "A: from 8 s"}},
    {"take_of_the_same_cue_swaps_nothing",
     [](Stage& s) { s.sources["A"].position = 1, s.on_program("A"), s.engine.swap_on_take = true; }, take,
     {"A!: open at 1", "A!: from 1 s", "screen: A#1", "A!: on air", "A!: gone"}},

    // A failed take keeps Program on air
    {"take_broken_file", program_a_preview_b, [](Stage& s) { s.sources["B"].prepare_error = "gone", take(s); }, {},
     "TAKE ignored: Preview not ready (Error)"},
    {"take_cue_that_does_not_open", program_a,
     [](Stage& s) {
       s.sources["C"].prepare_error = "gone";
       // take_cue() leaves Preview out, so C has only a session for Program. It is released again,
       // and A gets no journal line at all.
       EXPECT_FALSE(s.engine.take_cue(s.cue("C"), {1}));
       EXPECT_EQ(s.engine.program()->cue()->display_name, "A");
     },
     {"C!: open at 1", "C!: gone"}, "TAKE failed, keeping Program. Load 'C': gone"},
    {"take_cue_that_is_not_ready", program_a,
     [](Stage& s) {
       // Opened without an error but neither ready nor loading: that counts as a failure at once,
       // whereas Loading would make the take wait.
       s.sources["C"].state = SessionState::Idle;
       EXPECT_FALSE(s.engine.take_cue(s.cue("C"), {1}));
     },
     {"C!: open at 1", "C!: gone"}, "TAKE failed, keeping Program. 'C': not ready"},
    {"take_refused_by_the_screen", program_a_preview_b,
     [](Stage& s) {
       // The screen refuses after B! has been opened. B! is told that it is on air only once the
       // screen has accepted it, so here it is released without that line.
       s.refuse = true;
       take(s);
       EXPECT_EQ(s.engine.program()->cue()->display_name, "A");
     },
     {"B!: open at 1", "screen: B#1 refused", "B!: gone"}, "TAKE: output error: no window"},
    {"take_behind_another_screen_source",
     [](Stage& s) { program_a_preview_b(s), s.engine.set_screen_source(ScreenSource::Preview, nullptr, 1); }, take,
     {"B!: open at 1", "A!: gone"}},

    // A source that opens slowly
    {"slow_take_arrives_by_itself", program_a_preview_b,
     [](Stage& s) {
       s.sources["C"].state = SessionState::Loading;
       // False means not on air yet, and no complaint is expected. The item and the second are
       // kept with the waiting take, so C comes in at item 2 and 1.5 s.
       EXPECT_FALSE(s.engine.take_cue(s.cue("C"), {2, 1.5}));
       EXPECT_FALSE(s.engine.poll_sessions());
       EXPECT_EQ(s.engine.program()->cue()->display_name, "A");
       // While a take waits, coming names its cue; it is empty again as soon as the take is done.
       EXPECT_EQ(s.engine.snapshot().coming, s.cue("C")->id);
       s.sources["C"].state = SessionState::Ready;
       EXPECT_TRUE(s.engine.poll_sessions());
       EXPECT_FALSE(s.engine.snapshot().coming);
     },
     {"C!: open at 2", "C!: from 1.5 s", "screen: C#2", "C!: on air", "A!: gone"}},
    {"steps_after_a_slow_take_are_for_what_it_brings", program_a_preview_b,
     [](Stage& s) {
       // Set under "B!" the delay concerns only the session for Program. Preview's B is ready, so
       // the take is accepted and then waits. A setting under the plain name reaches both, as the
       // rows with "C" show.
       s.sources["B!"].state = SessionState::Loading;
       take(s);
       // Both steps are held back until B! is on air and then carried out in the order in which
       // they were given. None of them reaches A!.
       s.command(Action::NextStep);
       s.engine.goto_program_item(3);
       EXPECT_FALSE(s.engine.poll_sessions());
       s.sources["B!"].state = SessionState::Ready;
       EXPECT_TRUE(s.engine.poll_sessions());
     },
     {"B!: open at 1", "screen: B#1", "B!: on air", "A!: gone", "B!: next step", "B!: item 3", "screen: B#3"}},
    {"play_right_after_a_slow_take_leaves_its_film_playing", program_a_preview_b,
     [](Stage& s) {
       s.sources["B!"].state = SessionState::Loading;
       take(s);
       s.engine.play_program(true);
       // The film already plays when it arrives, so the wish to play needs no action; a "play"
       // would have paused it. The only "play" in the journal comes from the call with false.
       s.sources["B!"] = {.playing = true};
       EXPECT_TRUE(s.engine.poll_sessions());
       s.engine.play_program(false);
     },
     {"B!: open at 1", "screen: B#1", "B!: on air", "A!: gone", "B!: play"}},
    {"a_volume_meant_for_program_leaves_alone_what_a_slow_take_brings", program_a_preview_b,
     [](Stage& s) {
       s.sources["B!"].state = SessionState::Loading;
       take(s);
       // The id says whose volume is meant, so A! gets it at once although a take is waiting.
       s.engine.program_video_op(VideoVolume{5}, s.cue("A")->id);
       s.sources["B!"].state = SessionState::Ready;
       EXPECT_TRUE(s.engine.poll_sessions());
       // By now B is on air and the id no longer fits Program, so the call does nothing.
       s.engine.program_video_op(VideoVolume{0}, s.cue("A")->id);
     },
     {"B!: open at 1", "A!: video", "screen: B#1", "B!: on air", "A!: gone"}},
    {"steps_wait_for_a_very_slow_take_and_leave_program_alone", program_a_preview_b,
     [](Stage& s) {
       s.sources["B!"].state = SessionState::Loading;
       take(s);
       s.command(Action::NextStep);
       std::this_thread::sleep_for(1050ms);  // a step from now on would be for what the audience sees
       // The step pressed within the first second still belongs to B!, however long that takes: A!
       // has no line for it.
       EXPECT_FALSE(s.engine.poll_sessions());
       s.sources["B!"].state = SessionState::Ready;
       EXPECT_TRUE(s.engine.poll_sessions());
     },
     {"B!: open at 1", "screen: B#1", "B!: on air", "A!: gone", "B!: next step"}},
    {"a_film_that_has_ended_does_not_begin_anew_while_a_slow_take_comes", program_a_preview_b,
     [](Stage& s) {
       s.sources["A!"].ended = true;
       s.sources["B!"].state = SessionState::Loading;
       take(s);
       std::this_thread::sleep_for(1050ms);
       // More than a second has passed, but A has ended and a step would begin it anew in front of
       // the audience. It is kept for B! instead.
       s.command(Action::NextStep);
       s.sources["B!"].state = SessionState::Ready;
       EXPECT_TRUE(s.engine.poll_sessions());
     },
     {"B!: open at 1", "screen: B#1", "B!: on air", "A!: gone", "B!: next step"}},
    {"steps_go_with_the_take_that_fails", program_a,
     [](Stage& s) {
       s.sources["C"].state = SessionState::Loading;
       s.engine.take_cue(s.cue("C"), {2});
       // Held for C and dropped with it; it doesn't fall back on A!, which would show as a line in
       // the journal.
       s.command(Action::NextStep);
       s.sources["C"].state = SessionState::Error;
       s.sources["C"].error = "damaged";
       EXPECT_TRUE(s.engine.poll_sessions());
     },
     {"C!: open at 2", "C!: gone"}, "TAKE failed, keeping Program. Load 'C': damaged"},
    {"slow_take_that_fails_keeps_program", program_a,
     [](Stage& s) {
       s.sources["C"].state = SessionState::Loading;
       s.engine.take_cue(s.cue("C"), {2});
       s.sources["C"].state = SessionState::Error;
       s.sources["C"].error = "damaged";
       // The failure is found by polling and not by take_cue(). C! is released and Program has no
       // line, just as when a cue fails to open at once.
       EXPECT_TRUE(s.engine.poll_sessions());
     },
     {"C!: open at 2", "C!: gone"}, "TAKE failed, keeping Program. Load 'C': damaged"},
    {"slow_take_is_overtaken_by_the_next", program_a_preview_b,
     [](Stage& s) {
       s.sources["C"].state = SessionState::Loading;
       s.engine.take_cue(s.cue("C"), {1});
       take(s);
       s.sources["C"].state = SessionState::Ready;
       // C's session went when B came on air, so its being ready now moves nothing. It goes before
       // A!, after the screen has changed.
       EXPECT_FALSE(s.engine.poll_sessions());
     },
     {"C!: open at 1", "B!: open at 1", "screen: B#1", "B!: on air", "C!: gone", "A!: gone"}},
    {"slow_take_pressed_again_goes_on_opening", program_a_preview_b,
     [](Stage& s) {
       s.sources["B!"].state = SessionState::Loading;
       // Pressing again for the cue that is already coming keeps the session it has: one "open"
       // for three takes.
       for (int i = 0; i < 3; ++i) take(s);
       s.sources["B!"].state = SessionState::Ready;
       EXPECT_TRUE(s.engine.poll_sessions());
     },
     {"B!: open at 1", "screen: B#1", "B!: on air", "A!: gone"}},
    {"slow_take_leaves_the_next_choice_in_preview", program_a_preview_b,
     [](Stage& s) {
       s.engine.swap_on_take = true;
       s.sources["B!"].state = SessionState::Loading;
       take(s);
       // D was chosen while B was on its way, so the swap gives way to it. A! is let go without
       // coming back to Preview.
       s.load("D");
       s.sources["B!"].state = SessionState::Ready;
       EXPECT_TRUE(s.engine.poll_sessions());
       EXPECT_EQ(s.engine.snapshot().preview->cue->display_name, "D");
     },
     {"B!: open at 1", "B: gone", "D: open at 1", "tile: D#1", "screen: B#1", "B!: on air", "A!: gone"}},
    {"failed_take_calls_off_a_slow_one", program_a,
     [](Stage& s) {
       s.sources["C"].state = SessionState::Loading;
       s.engine.take_cue(s.cue("C"), {1});
       s.sources["D"].prepare_error = "gone";
       // The newest take counts even if it fails: C is called off too, and A stays although C gets
       // ready afterwards.
       s.engine.take_cue(s.cue("D"), {1});
       s.sources["C"].state = SessionState::Ready;
       EXPECT_FALSE(s.engine.poll_sessions());
     },
     {"C!: open at 1", "D!: open at 1", "C!: gone", "D!: gone"}, "TAKE failed, keeping Program. Load 'D': gone"},
    {"ending_program_calls_off_a_slow_take", program_a,
     [](Stage& s) {
       s.sources["C"].state = SessionState::Loading;
       s.engine.take_cue(s.cue("C"), {1});
       // C is called off first and the screen turns black after that, so a source that opens late
       // can't come on air once the show has ended.
       s.engine.end_program();
     },
     {"C!: open at 1", "C!: gone", "screen: black", "A!: gone"}},
    {"preview_that_fails_later_says_so", [](Stage& s) { s.sources["A"].state = SessionState::Loading, s.load("A"); },
     [](Stage& s) {
       s.sources["A"].poll_error = "damaged";
       // The first poll reports the failure and the second finds nothing new, so the operator
       // isn't told of it at every poll.
       EXPECT_TRUE(s.engine.poll_sessions());
       EXPECT_FALSE(s.engine.poll_sessions());
     },
     {}, "Load Preview 'A': damaged"},

    // A transition belongs to its take
    {"take_brings_its_transition", program_a_preview_b, wipe,
     {"B!: open at 1", "screen: B#1 by Wipe", "B!: on air", "A!: gone"}},
    {"take_uses_the_cues_own_transition",
     [](Stage& s) {
       auto cue = std::make_shared<Cue>(*s.cue("A"));
       // Used because the take names no transition; one that it names goes first, as in the rows
       // that wipe.
       cue->transition = Transition::Zoom;
       s.engine.load_preview(cue, {});
     },
     take, {"A!: open at 1", "screen: A#1 by Zoom", "A!: on air"}},
    {"double_take_leaves_no_transition_for_the_next_page", load_a,
     [](Stage& s) { wipe(s), wipe(s), s.command(Action::NextItem); },
     {"A!: open at 1", "screen: A#1 by Wipe", "A!: on air", "A!: item 1", "A!: next item", "screen: A#2"}},
    {"slow_take_keeps_its_transition", program_a_preview_b,
     [](Stage& s) {
       s.sources["B!"].state = SessionState::Loading;
       wipe(s);
       // A! is still on air, and its change makes the engine look at the screen again. That must
       // not use up the wipe that waits for B!.
       s.sources["A!"].changed = true;
       s.engine.poll_sessions();
       s.sources["B!"].state = SessionState::Ready;
       s.engine.poll_sessions();
     },
     {"B!: open at 1", "screen: B#1 by Wipe", "B!: on air", "A!: gone"}},
    {"slow_page_keeps_the_transition_of_its_take", [](Stage& s) { s.on_program("A"), s.engine.preview_goto(5); },
     [](Stage& s) {
       // The session has been told to go to item 5 but isn't there yet. The wipe waits for that
       // page and is spent on it, so the next item comes without one.
       s.sources["A!"].lags = true;
       wipe(s);
       s.sources["A!"].lags = false;
       s.sources["A!"].changed = true;
       s.engine.poll_sessions();
       s.command(Action::NextItem);
     },
     {"A!: item 5", "screen: A#5 by Wipe", "A!: next item", "screen: A#6"}},

    // A cue taken directly
    {"direct_take", program_a, fade_to_b,
     {"A: gone", "B: open at 1", "tile: B#1", "B!: open at 1", "screen: B#1 by Fade", "B!: on air", "A!: gone"}},
    {"direct_take_at_an_item_and_a_second", load_a, [](Stage& s) { s.engine.load_and_take({no_screen, s.cue("A"), {}, 4, 2.5}); },
     {"A: item 4", "tile: A#4", "A!: open at 4", "A!: from 2.5 s", "screen: A#4", "A!: on air"}},
    {"direct_take_waits_for_its_source", program_a,
     [](Stage& s) {
       s.sources["B"].state = SessionState::Loading;
       // Repeated presses open B once. Its session for Program is made only when Preview's has
       // become ready, so "tile: B#1" stands before "B!: open at 1".
       for (int i = 0; i < 3; ++i) fade_to_b(s);
       EXPECT_FALSE(s.engine.poll_sessions());
       s.sources["B"] = {.changed = true};
       EXPECT_TRUE(s.engine.poll_sessions());
     },
     {"A: gone", "B: open at 1", "tile: black", "tile: B#1", "B!: open at 1", "screen: B#1 by Fade", "B!: on air", "A!: gone"}},
    {"steps_after_a_direct_take_are_for_what_it_brings", program_a,
     [](Stage& s) {
       s.sources["B"].state = SessionState::Loading;
       fade_to_b(s);
       // B isn't even opened for Program at this point, yet the step is kept for it and moves it
       // to item 2 once it is on air.
       s.command(Action::NextItem);
       s.sources["B"] = {.changed = true};
       EXPECT_TRUE(s.engine.poll_sessions());
     },
     {"A: gone", "B: open at 1", "tile: black", "tile: B#1", "B!: open at 1", "screen: B#1 by Fade", "B!: on air",
      "A!: gone", "B!: next item", "screen: B#2"}},
    {"direct_take_that_fails_stays_in_preview", program_a,
     [](Stage& s) {
       s.sources["B"].state = SessionState::Loading;
       fade_to_b(s);
       // B! was never opened, so this is a failure of Preview: A stays on air, and the complaint
       // names Preview and not the take.
       s.sources["B"].poll_error = "damaged";
       s.engine.poll_sessions();
       EXPECT_EQ(s.engine.snapshot().preview->cue->display_name, "B");
     },
     {"A: gone", "B: open at 1", "tile: black"}, "Load Preview 'B': damaged"},
    {"direct_take_is_called_off_by_the_next_choice", program_a,
     [](Stage& s) {
       s.sources["B"].state = SessionState::Loading;
       fade_to_b(s);
       EXPECT_EQ(s.engine.snapshot().coming, s.cue("B")->id);
       // Loading another cue takes B out of Preview, and with it the take that waited for it
       // there.
       s.load("C");
       EXPECT_FALSE(s.engine.snapshot().coming);
       s.engine.poll_sessions();
     },
     {"A: gone", "B: open at 1", "tile: black", "B: gone", "C: open at 1", "tile: C#1"}},
    {"direct_take_is_called_off_by_the_end", program_a,
     [](Stage& s) {
       s.sources["B"].state = SessionState::Loading;
       fade_to_b(s);
       s.engine.end_program();
       // Only the take was called off. B is still in Preview, so its being ready shows on the tile
       // and the screen stays black.
       s.sources["B"] = {.changed = true};
       s.engine.poll_sessions();
     },
     {"A: gone", "B: open at 1", "tile: black", "screen: black", "A!: gone", "tile: B#1"}},

    // Steps
    {"next_step", program_a, [](Stage& s) { s.command(Action::NextStep); }, {"A!: next step"}},
    {"next_item", program_a, [](Stage& s) { s.command(Action::NextItem); }, {"A!: next item", "screen: A#2"}},
    {"play_fails", program_a, [](Stage& s) { s.sources["A"].step_error = "stuck", s.command(Action::PlayPause); },
     {"A!: play"}, "Play/Pause: stuck"},
    {"step_without_program", load_a, [](Stage& s) { s.command(Action::NextStep); }, {}},
    {"step_on_a_failed_program", program_a,
     [](Stage& s) {
       // The session isn't asked to step at all, hence the empty journal. The complaint carries
       // the error of the source.
       s.sources["A"].state = SessionState::Error;
       s.sources["A"].error = "lost";
       s.command(Action::PrevStep);
     },
     {}, "Previous Step ignored: Program Error Some(\"lost\")"},
    {"preview_next", program_a, [](Stage& s) { s.command(Action::PreviewNext); }, {"A: next item", "tile: A#2"}},
    {"jump", program_a, [](Stage& s) { s.engine.goto_program_item(6); }, {"A!: item 6", "screen: A#6"}},

    // The guard against bouncing buttons
    {"bounce", load_a,
     [](Stage& s) {
       // The guard works for each action by itself. The take after 149 ms is dropped, but the
       // first step at that same moment passes. The second step comes 150 ms after the first, just
       // late enough to count.
       s.engine.program_command(Action::Take, s.now);
       s.engine.program_command(Action::Take, s.now + 149ms);
       s.engine.program_command(Action::NextStep, s.now + 149ms);
       s.engine.program_command(Action::NextStep, s.now + 299ms);
     },
     {"A!: open at 1", "screen: A#1", "A!: on air", "A!: next step", "A!: next step"}},
    {"take_now_does_not_bounce", [](Stage& s) { s.sources["A"].position = 0, s.load("A"); },
     [](Stage& s) {
       s.engine.program_command(Action::TakeNow, s.now);
       // Given at the same moment and still carried out: the film is opened anew from 0 s and the
       // earlier session is let go last.
       s.engine.program_command(Action::TakeNow, s.now);
     },
     {"A!: open at 1", "A!: from 0 s", "screen: A#1", "A!: on air", "A!: open at 1", "A!: from 0 s", "screen: A#1",
      "A!: on air", "A!: gone"}},

    // The end
    {"end", program_a, [](Stage& s) { s.engine.end_program(); }, {"screen: black", "A!: gone"}},
    {"end_of_nothing", load_a, [](Stage& s) { s.engine.end_program(); }, {}},
    {"clear", program_a, [](Stage& s) { s.engine.clear(); }, {"screen: black", "A!: gone", "A: gone", "tile: black"}},
    {"program_fails_while_on_air", [](Stage& s) { s.load("B"), s.engine.take_cue(s.cue("A"), {1}); },
     [](Stage& s) {
       s.sources["A"].poll_error = "unplugged";
       EXPECT_TRUE(s.engine.poll_sessions());
       EXPECT_FALSE(s.engine.poll_sessions());
       // Two polls, one complaint. The screen turns black, but there is no "A!: gone": the failed
       // cue stays in Program.
       EXPECT_EQ(recorder().complaints().size(), 1u);
       EXPECT_EQ(s.engine.snapshot().last_error, "Program source error: unplugged");
     },
     {"screen: black"}, "Program source error: unplugged"},

    // What the screen shows
    {"show_preview", program_a_preview_b, [](Stage& s) { s.engine.set_screen_source(ScreenSource::Preview, nullptr, 1); },
     {"screen: B#1"}},
    {"shown_preview_stays_while_the_next_opens",
     [](Stage& s) { s.load("A"), s.engine.set_screen_source(ScreenSource::Preview, nullptr, 1); },
     [](Stage& s) {
       s.sources["B"].state = SessionState::Loading;
       // The tile turns black while B loads, but the screen has no such line: the audience goes on
       // seeing A until B can be shown.
       s.load("B");
       s.sources["B"].state = SessionState::Ready;
       s.sources["B"].changed = true;
       s.engine.poll_sessions();
     },
     {"A: gone", "B: open at 1", "tile: black", "screen: B#1", "tile: B#1"}},
    {"show_input", program_a, [](Stage& s) { s.engine.set_screen_source(ScreenSource::Input, s.cue("C"), 0); },
     {"C!: open at 1", "screen: C#1", "tile: A#1"}},
    {"show_input_of_the_same_file", program_a,  // which may have a layout of its own
     [](Stage& s) {
       auto copy = std::make_shared<Cue>(*s.cue("A"));
       // Another id makes it another input. It gets a session of its own instead of sharing
       // Program's, although the source is the same.
       copy->id.bytes[1] = 1;
       s.engine.set_screen_source(ScreenSource::Input, copy, 1);
     },
     {"A!: open at 1", "screen: A#1"}},
    {"show_input_that_fails", program_a,
     [](Stage& s) {
       s.sources["C"].prepare_error = "gone";
       s.engine.set_screen_source(ScreenSource::Input, s.cue("C"), 1);
       // The choice falls back to Program, which was never taken off the screen, so the journal
       // has no "screen" line.
       EXPECT_EQ(s.engine.snapshot().source, ScreenSource::Program);
     },
     {"C!: open at 1", "C!: gone"}, "Show input 'C' on the screen: gone"},
    {"show_slow_input", program_a,
     [](Stage& s) {
       s.sources["C"].state = SessionState::Loading;
       s.engine.set_screen_source(ScreenSource::Input, s.cue("C"), 2);
       // The source changes only when C can be shown; until then the snapshot names what the
       // audience really sees. As Program then leaves the screen, its picture moves to the tile.
       EXPECT_EQ(s.engine.snapshot().source, ScreenSource::Program);
       s.sources["C"].state = SessionState::Ready;
       EXPECT_TRUE(s.engine.poll_sessions());
       EXPECT_EQ(s.engine.snapshot().source, ScreenSource::Input);
     },
     {"C!: open at 2", "screen: C#2", "tile: A#1"}},
    {"back_to_program",
     [](Stage& s) { program_a(s), s.engine.set_screen_source(ScreenSource::Input, s.cue("C"), 1); },
     [](Stage& s) { s.engine.set_screen_source(ScreenSource::Program, nullptr, 1); }, {"C!: gone", "screen: A#1"}},
    {"film_goes_on_when_it_is_shown_again",  // and Preview has its page back
     [](Stage& s) {
       program_a_preview_b(s), s.engine.set_screen_source(ScreenSource::Preview, nullptr, 1);
       // A! keeps its session while Preview is on the screen, so it is shown again without being
       // opened.
       s.sources["A!"].position = 12;
     },
     [](Stage& s) { s.engine.set_screen_source(ScreenSource::Program, nullptr, 1); },
     {"A!: video", "screen: A#1", "tile: B#1"}},
    {"input_without_a_cue_changes_nothing", program_a,
     [](Stage& s) { s.engine.set_screen_source(ScreenSource::Input, nullptr, 1); }, {}},

    // The spare video
    {"fallback_without_one", program_a, [](Stage& s) { s.command(Action::Fallback); }, {},
     "Cue 'A' has no fallback MP4"},
    {"fallback",
     [](Stage& s) {
       auto cue = std::make_shared<Cue>(*s.cue("A"));
       cue->fallback_video = "spare.mp4";
       s.engine.load_preview(cue, {});
       take(s);
     },
     [](Stage& s) {
       s.command(Action::Fallback);
       const Cue& spare = *s.engine.program()->cue();
       EXPECT_EQ(spare.source, "spare.mp4");
       EXPECT_EQ(spare.kind, SourceKind::Video);
       // The spare's id is made from the cue's by changing its first byte. It is thus another cue
       // for the engine, but the same one each time the button is pressed.
       EXPECT_EQ(spare.id.bytes[0], 'A' ^ 0x5A);
     },
     {"A (fallback MP4)!: open at 1", "screen: A (fallback MP4)#1", "A (fallback MP4)!: on air", "A!: gone"}},
};

TEST(CueEngine, does_what_the_operator_expects) {
  for (const Case& one : cases) {
    // Names the row in the message of a failure, since all rows share the lines below.
    SCOPED_TRACE(one.name);
    Stage stage;
    one.before(stage);
    // Reading also empties the journal. The complaints are kept apart from the Stage, so without
    // clearing them those of "before", or of the previous row, would be counted here.
    stage.read();
    recorder().clear();
    one.act(stage);
    EXPECT_EQ(stage.read(), one.journal);
    if (one.error.empty()) {
      EXPECT_THAT(recorder().complaints(), IsEmpty());
    } else {
      EXPECT_THAT(recorder().complaints(), Contains(HasSubstr(one.error)));
    }
  }
}

TEST(CueEngine, knows_what_came_into_preview) {
  Stage stage;
  stage.engine.swap_on_take = true;
  // Takes the arrivals out of the engine and writes the first letter of each cue, so every check
  // below sees only what has come since the last one.
  const auto arrivals = [&] {
    std::string text;
    for (const PreviewArrival& each : stage.engine.take_preview_arrivals()) {
      text += fmt::format("{}{}{} ", static_cast<char>(each.cue.bytes[0]), each.from_program ? " from Program" : "",
                          each.taken ? " to Program" : "");
    }
    return text;
  };
  // Loading the same cue again is no second arrival.
  stage.load("A"), stage.load("A");
  EXPECT_EQ(arrivals(), "A ");
  // Program was empty, so the swap has nothing to bring to Preview. The next take does bring A
  // back, and that counts as an arrival from Program.
  stage.command(Action::TakeNow);
  stage.load("B");
  EXPECT_EQ(arrivals(), "B ");
  stage.command(Action::TakeNow);
  EXPECT_EQ(arrivals(), "A from Program ");
  stage.load("B");
  EXPECT_EQ(arrivals(), "B from Program ") << "it is on air";
  // C goes through at once, and B has only made room for it.
  stage.engine.lend_preview(stage.cue("C"), true);
  stage.engine.load_and_take({no_screen, stage.cue("C")});
  // Preview was only lent, so B is back in it after the take. Its return isn't reported; C is,
  // marked as having gone on to Program.
  EXPECT_TRUE(stage.engine.previews(*stage.cue("B")));
  EXPECT_EQ(arrivals(), "C to Program ");
  stage.engine.lend_preview(stage.cue("A"), true);
  stage.engine.load_and_take({.screen = no_screen, .cue = stage.cue("A"), .returns = true});
  EXPECT_EQ(arrivals(), "") << "its camera stays where the operator has moved it since";
}

TEST(CueEngine, sends_a_refused_view_again) {
  Stage stage;
  stage.on_program("A");
  stage.read();
  stage.refuse = true;
  // The session moves to item 2 but the screen refuses the picture. A refused view doesn't count
  // as shown, so the next poll sends it again, and the second poll has nothing more to send.
  stage.engine.goto_program_item(2);
  stage.refuse = false;
  stage.sources["A"].changed = true;
  stage.engine.poll_sessions();
  stage.engine.poll_sessions();
  EXPECT_THAT(stage.read(), ElementsAre("A!: item 2", "screen: A#2 refused", "screen: A#2", "tile: A#1"));
}

TEST(CueEngine, takes_an_edit_into_what_plays_but_not_what_was_changed_there) {
  Stage stage;
  stage.on_program("A");
  stage.read();
  auto edited = std::make_shared<Cue>(*stage.cue("A", "other file"));
  edited->display_name = "New";
  edited->volume = 5;
  edited->mark_in = 3;
  // Both sessions are told of the edit and neither is opened again. The name and the start mark
  // are taken over. The volume may have been changed during play and stays at 100, and the other
  // file isn't opened for a cue that is running.
  stage.engine.update_cue({edited});
  EXPECT_THAT(stage.read(), ElementsAre("A: was A", "A!: was A", "screen: New#1", "tile: New#1"));
  const Cue& playing = *stage.engine.program()->cue();
  EXPECT_EQ(playing.mark_in, 3);
  EXPECT_EQ(playing.volume, 100);
  EXPECT_EQ(playing.source, "file");

  // B is neither in Preview nor in Program, so an edit of it concerns nobody.
  stage.engine.update_cue({stage.cue("B")});
  EXPECT_THAT(stage.read(), IsEmpty());
}

TEST(CueEngine, brings_back_nothing_that_was_replaced) {
  Stage stage;
  // An empty Preview is replaced by a cue named "-", so the check fails with a readable source
  // instead of reading a missing value.
  const auto preview = [&] { return stage.engine.snapshot().preview.value_or(BusState{stage.cue("-"), {}, {}}).cue->source; };
  stage.engine.swap_on_take = true;
  stage.on_program("A");
  stage.engine.goto_program_item(5);
  EXPECT_FALSE(stage.engine.snapshot().program->replaced);
  // From here on the show holds another version of A than the one on air. The snapshot marks this
  // as replaced without a poll or an update in between.
  stage.edited = stage.cue("A", "new file");
  EXPECT_TRUE(stage.engine.snapshot().program->replaced);
  stage.on_program("B");
  EXPECT_EQ(preview(), "new file");
  // Item 5 was a place in the old file, so the new one starts at its first item.
  EXPECT_EQ(stage.engine.snapshot().preview->info.item_index, 1);

  stage.engine.lend_preview(stage.cue("C"), true);  // to a playlist
  // A is changed while Preview is lent out. What comes back after the take is the show's newest
  // version and not the one that was put aside.
  stage.edited = stage.cue("A", "newest file");
  stage.engine.load_and_take({no_screen, stage.cue("C")});
  EXPECT_EQ(preview(), "newest file");
}

TEST(CueEngine, tells_of_other_layers_when_they_are_seen) {
  Stage stage;
  stage.engine.swap_on_take = true;
  // Builds the same view with other layers below and above; the layers are named by the ids of
  // their cues.
  const auto with = [&](const char* layer, const char* over) {
    auto view = std::make_shared<Cue>(*stage.cue("View"));
    view->layers = {{stage.cue(layer)->id, {}}};
    view->input_layers = {{stage.cue(over)->id, {}}};
    return view;
  };
  const CuePtr taken = with("A", "B"), edited = with("C", "D");
  stage.engine.load_preview(taken, {});
  stage.command(Action::TakeNow);
  // Other layers would change the picture on air, so Program keeps the cue as it was taken. The
  // edit is held until the next take swaps the view back into Preview.
  stage.engine.update_cue({edited});
  EXPECT_EQ(*stage.engine.snapshot().program->cue, *taken);
  stage.on_program("E");
  EXPECT_EQ(*stage.engine.snapshot().preview->cue, *edited);  // the next take shows them
}

}  // namespace
}  // namespace zuno
