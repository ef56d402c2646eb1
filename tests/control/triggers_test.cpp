/*
 * Feeds made-up engine snapshots to the triggers of cues and checks which functions they call, in
 * what order, for which screen and after what wait. The fixture's functions only write into
 * guarded lists, and start_triggers hooks itself into services_, whose listeners publish() then
 * calls as an engine would. Calls arrive from another thread, so a test waits for a number of them
 * or uses calls(), which sends a mark behind them. Later tests come in by keys, scripts and
 * commands and check the same list.
 */
#include "control/triggers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "base/channel.h"
#include "control/shortcuts.h"
#include "engine/requests.h"
#include "output/channels.h"
#include "output/overlays.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::chrono_literals;

// The functions write down that they were called; the engine is only what it publishes.
constexpr ScreenId first{10}, second{11};

class Triggers : public testing::Test {
 protected:
  void SetUp() override {
    setenv("ZUNO_DATA_DIR", folder_.path().c_str(), 1);
    app_ = new App;  // the triggers' thread lives as long as the program
    app_->outputs = std::make_shared<OutputChannels>();
    app_->engine = std::make_shared<EngineHandle>(make_channel<PostedRequest>().sender, board_);
    for (const char* name : {"Say", "PTZRecall"}) {
      app_->functions.add(name, [this, name = std::string(name)](const FunctionCall& call) -> Result<> {
        // The window goes in before the call: a test that has seen the call may then read windows_
        // and find the entry that belongs to it.
        windows_.lock()->push_back(call.window);
        calls_.lock()->push_back(name + " " + call.value);
        return {};
      });
    }
    app_->functions.add_family("OverlayInput", [this](const FunctionCall& call) -> Result<> {
      calls_.lock()->push_back(call.name);
      return {};
    });
    start_triggers(*app_, services_);
  }
  // The App outlives the fixture, while its functions keep a pointer to the fixture. A trigger
  // still waiting, in one test for ten minutes, would otherwise write into lists that are gone.
  void TearDown() override {
    drop_waiting_triggers();
    app_->exiting = true;
  }

  CuePtr add_cue(std::vector<Trigger> triggers) {
    auto cue = std::make_shared<Cue>();
    cue->id = *new_uuid();
    cue->triggers = std::move(triggers);
    app_->shared->show.lock()->cues.push_back(cue);
    return cue;
  }
  // What the engine tells after a change: Program and Preview of each screen, and what came into Preview.
  void publish(std::vector<std::pair<CuePtr, CuePtr>> screens, std::vector<PreviewArrival> previewed = {},
               ScreenSource source = ScreenSource::Program) {
    auto state = std::make_shared<EngineSnapshot>();
    for (const auto& [program, preview] : screens) {
      // The place in the list makes the screen: entry 0 gets window 10, which is first, and entry
      // 1 gets window 11, which is second. A list shorter than the last one means that the later
      // screens are gone.
      ChannelSnapshot channel{.ch = state->channels.size(), .source = source, .window = ScreenId{format_as(first) + state->channels.size()}};
      if (program) channel.program = BusState{program, {}, {}};
      if (preview) channel.preview = BusState{preview, {}, {}};
      state->channels.push_back(std::move(channel));
    }
    state->previewed = std::move(previewed);
    // The board shows the new state before a listener hears of it, and the state it replaces goes
    // along for comparison. The lock ends with this statement, so a function called by a trigger
    // may publish again, as CutDirect does below.
    const EngineSnapshotPtr before = std::exchange(*board_->latest.lock(), state);
    for (const auto& listener : services_.published) listener(before, state);
  }
  // All calls until the mark, which a trigger of its own makes; those of a camera have their own order.
  std::vector<std::string> calls(const std::string& function = "Say", const std::string& camera = "") {
    // The mark is due at once and goes the same way as other calls of this function, so what was
    // due earlier stands before it. It overtakes triggers that still wait; those need
    // wait_for_calls() first. It has no screen and leaves an empty entry in windows_.
    const CuePtr mark = add_cue({{"end", function, camera, "mark", 0}});
    run_triggers(*app_, {{mark->id, "end"}});
    const auto end = std::chrono::steady_clock::now() + 20s;
    while (std::chrono::steady_clock::now() < end) {
      if (auto all = calls_.lock(); !all->empty() && all->back() == function + " mark") {
        all->pop_back();
        return std::exchange(*all, {});
      }
      std::this_thread::sleep_for(2ms);
    }
    return {"no mark"};
  }
  void wait_for_calls(size_t count) {
    const auto end = std::chrono::steady_clock::now() + 20s;
    while (calls_.lock()->size() < count && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(2ms);
  }

  TemporaryFolder folder_;
  std::shared_ptr<EngineBoard> board_ = std::make_shared<EngineBoard>();
  App* app_ = nullptr;
  EngineServices services_;
  Guarded<std::vector<std::string>> calls_;
  Guarded<std::vector<std::optional<ScreenId>>> windows_;  // where each call came from
};

TEST_F(Triggers, FollowProgramOfEveryScreenInOrder) {
  // Function names match without regard to case and outer blanks, so the one written as say runs.
  // Event names are exact: In with a capital is not in.
  const CuePtr a =
      add_cue({{"in", "Say", "", "a in", 0}, {"out", " say ", "", "a out", 0}, {"In", "Say", "", "never", 0}});
  const CuePtr b = add_cue({{"in", "Say", "", "b in", 0}, {"out", "Say", "", "b out", 0}});
  for (int round = 0; round < 20; ++round) {  // cuts within a moment
    publish({{a, nullptr}});
    publish({{b, nullptr}});
    publish({{nullptr, nullptr}});
    EXPECT_THAT(calls(), ElementsAre("Say a in", "Say a out", "Say b in", "Say b out"));
  }

  publish({{a, nullptr}, {b, nullptr}});
  EXPECT_THAT(calls(), ElementsAre("Say a in", "Say b in"));
  // A screen that shows something else than its Program, and the same cue again, are no news.
  publish({{a, nullptr}, {b, nullptr}}, {}, ScreenSource::Preview);
  EXPECT_THAT(calls(), IsEmpty());
}

TEST_F(Triggers, ActOnTheScreenOfTheirEvent) {
  const CuePtr film = add_cue({{"in", "Say", "", "in", 0}, {"end", "Say", "", "end", 0}, {"out", "Say", "", "out", 0}});
  publish({{nullptr, nullptr}, {film, nullptr}});
  for (const auto& tell : services_.video_ended) tell({film, second, FilmEnd::Over, {}});
  publish({{nullptr, nullptr}});  // the screen is removed
  EXPECT_THAT(calls(), ElementsAre("Say in", "Say end", "Say out"));
  // The cue leaves together with its screen, yet the call still names that screen. The fourth
  // entry, without a screen, is the mark of calls().
  EXPECT_THAT(windows_.copy(), ElementsAre(second, second, second, std::nullopt));
}

TEST_F(Triggers, WaitFromTheMomentOfTheirEvent) {
  const CuePtr cue = add_cue({{"in", "Say", "", "late", 60}, {"in", "Say", "", "now", 0}, {"in", "Say", "", "soon", 30},
                              {"in", "Say", "", "soon, too", 30}});
  publish({{cue, nullptr}});
  wait_for_calls(4);
  EXPECT_THAT(calls_.copy(), ElementsAre("Say now", "Say soon", "Say soon, too", "Say late"));
}

TEST_F(Triggers, OfPreviewBelongToTheChosenScreen) {
  const CuePtr a = add_cue({{"pvw", "Say", "", "a", 0}}), b = add_cue({{"pvw", "Say", "", "b", 0}});
  // Both screens report an arrival, but only the one on the chosen screen, the first, counts. In
  // the next step the arrival has its last field set, and then the other screen counts as well.
  publish({{nullptr, a}, {nullptr, b}}, {{a->id, false, first}, {b->id, false, second}});
  EXPECT_THAT(calls(), ElementsAre("Say a"));
  publish({{nullptr, a}, {b, nullptr}}, {{b->id, false, second, true}});  // a playlist runs there
  EXPECT_THAT(calls(), ElementsAre("Say b"));
  app_->active_channel = 1;  // choosing another screen loads nothing
  publish({{nullptr, a}, {nullptr, b}});
  EXPECT_THAT(calls(), IsEmpty());
}

TEST_F(Triggers, OfOverlaysCountOnEveryScreen) {
  const CuePtr name = add_cue({{"ovlOut", "Say", "", "gone", 0}});
  const auto other = std::make_shared<OutputChannel>(*app_, second, 1, false);
  other->state.lock()->program_overlays[0].emplace().cue_id = name->id;
  set_overlay_slot(*other, 0, false, {});
  EXPECT_THAT(calls(), ElementsAre("Say gone"));
  EXPECT_EQ(windows_.lock()->front(), second);
}

TEST_F(Triggers, OfPreviewComeBeforeThoseOfATakeThatFollowsAtOnce) {
  const CuePtr cue = add_cue({{"in", "Say", "", "in", 0}, {"pvw", "Say", "", "pvw", 0}});
  publish({{cue, nullptr}}, {{cue->id, false, first}});
  EXPECT_THAT(calls(), ElementsAre("Say pvw", "Say in"));
}

TEST_F(Triggers, MoveNoCameraThatIsOnAir) {
  // Cam A belongs to input. preset moves it and counts as showing it, copy is a virtual input with
  // the same picture, and slides is a Pdf that moves the camera without showing it.
  const CuePtr input = add_cue({}), preset = add_cue({{"pvw", "PTZPreset", "cam a", "2", 0}});
  const CuePtr copy = add_cue({}), slides = add_cue({{"pvw", "PTZRecall", "Cam A", "3", 0}});
  const auto change = [&](const CuePtr& cue, auto edit) {
    auto show = app_->shared->show.lock();
    auto edited = std::make_shared<Cue>(*cue);
    edit(*edited);
    *std::ranges::find(show->cues, cue->id, &Cue::id) = edited;
  };
  change(copy, [&](Cue& cue) { cue.opts.virtual_of = input->id; });
  change(slides, [&](Cue& cue) { cue.kind = SourceKind::Pdf; });
  app_->shared->show.lock()->ptz = {{"a", "Cam A", "host", 0, "", 1, input->id.text()},
                                    {"b", "Cam B", "host", 0, "", 1, ""}};
  std::set<Uuid> seen;
  ScreenId screen = first;
  // Answers what the audience sees when one screen is left out. The picture is on one screen only,
  // so leaving that one out gives an empty set.
  app_->seen_by_audience = [&](std::optional<ScreenId> except) { return except == screen ? std::set<Uuid>() : seen; };
  app_->functions.add("PTZPreset", [this](const FunctionCall& call) -> Result<> {
    calls_.lock()->push_back("PTZPreset " + call.value);
    return {};
  });

  // While the camera is seen, an arrival brought by a cut moves nothing. The move follows when the
  // cue itself comes to Program, so the preset is not lost.
  for (const auto& on_air : {input, preset, copy}) {  // alone or in a box of another picture
    seen = {on_air->id};
    publish({{nullptr, preset}}, {{preset->id, true, first}});
    EXPECT_THAT(calls("PTZPreset", "Cam A"), IsEmpty()) << "the cut brought it there";
    publish({{preset, nullptr}});
    EXPECT_THAT(calls("PTZPreset", "Cam A"), ElementsAre("PTZPreset 2")) << "cut back to it";
  }
  publish({{nullptr, preset}}, {{preset->id, false, first}});
  EXPECT_THAT(calls("PTZPreset", "Cam A"), ElementsAre("PTZPreset 2")) << "the operator sees what he does";
  seen = {slides->id};  // they send the camera somewhere, and do not show it
  publish({{nullptr, preset}}, {{preset->id, true, first}});
  EXPECT_THAT(calls("PTZPreset", "Cam A"), ElementsAre("PTZPreset 2"));
  seen = {input->id};
  publish({{input, nullptr}, {nullptr, preset}}, {{preset->id, false, second, true}});
  EXPECT_THAT(calls("PTZPreset", "Cam A"), IsEmpty()) << "a playlist runs on another screen";
  screen = second;
  publish({{nullptr, nullptr}, {input, preset}}, {{preset->id, false, second, true}});
  EXPECT_THAT(calls("PTZPreset", "Cam A"), ElementsAre("PTZPreset 2")) << "its entry before showed the camera, too";
}

TEST_F(Triggers, ThatWaitAreLimited) {
  const CuePtr cue = add_cue({{"in", "Say", "", "much later", 600'000}, {"in", "Say", "", "now", 0}});
  // Each round leaves one trigger waiting for ten minutes. With eight of them waiting, the next
  // round brings nothing, not even the call that is due at once: twelve rounds, eight calls.
  for (int round = 0; round < 12; ++round) {
    publish({{cue, nullptr}});
    publish({{nullptr, nullptr}});
  }
  wait_for_calls(8);
  std::this_thread::sleep_for(50ms);  // a ninth would come now
  EXPECT_EQ(calls_.lock()->size(), 8u);
}

TEST_F(Triggers, ThatPutATitleOnGoWhenTheInputHasTakenItOff) {
  // The Off for slot 1 removes the In of that slot which waits from the earlier event. The In for
  // slot 2 stays, and so does the second In for slot 1, as it belongs to the same event as the
  // Off. The Off for slot 3 is dropped. Five triggers, three calls.
  const CuePtr cue = add_cue({{"in", "OverlayInput1In", "", "", 600}, {"in", "OverlayInput2In", "", "", 600},
                              {"out", "OverlayInput1Off", "", "", 0},
                              {"out", "OverlayInput1In", "", "", 600},  // of the same moment: meant to follow
                              {"ovlIn", "OverlayInput3Off", "", "", 0}});
  publish({{cue, nullptr}});
  publish({{nullptr, nullptr}});
  run_triggers(*app_, {{cue->id, "ovlIn", first}});  // another stands in that slot by now
  wait_for_calls(3);
  EXPECT_THAT(calls(), ElementsAre("OverlayInput1Off", "OverlayInput2In", "OverlayInput1In"));
}

TEST_F(Triggers, ThatPutATitleOnGoWhenTheInputHasTakenAllOff) {
  // AllOff removes the waiting In but leaves other functions alone. The late Say is due 100 ms
  // after that In, so a surviving In would stand before it in the list.
  const CuePtr cue = add_cue({{"in", "OverlayInput1In", "", "", 400}, {"in", "Say", "", "late", 500},
                              {"out", "OverlayInputAllOff", "", "", 0}});
  publish({{cue, nullptr}});
  publish({{nullptr, nullptr}});
  wait_for_calls(2);
  EXPECT_THAT(calls(), ElementsAre("OverlayInputAllOff", "Say late"));
}

TEST_F(Triggers, ThatTakeATitleOffLeaveItItsTimeWhenItIsShownAgain) {
  // A new showing replaces the Off that still waits from the showing before, so three rounds give
  // one call for each slot. The sleep outlasts the longer wait of 450 ms.
  const CuePtr cue = add_cue({{"in", "OverlayInput1Off", "", "", 400}, {"in", "OverlayInput2Off", "", "", 450}});
  for (int round = 0; round < 3; ++round) {
    publish({{cue, nullptr}});
    publish({{nullptr, nullptr}});
  }
  std::this_thread::sleep_for(600ms);
  EXPECT_THAT(calls(), ElementsAre("OverlayInput1Off", "OverlayInput2Off"));
}

TEST_F(Triggers, GoWithTheirShow) {
  const CuePtr cue = add_cue({{"in", "Say", "", "late", 1000}, {"in", "Say", "", "now", 0}});
  publish({{cue, nullptr}});
  ASSERT_THAT(calls(), ElementsAre("Say now"));
  drop_waiting_triggers();
  std::this_thread::sleep_for(1200ms);
  EXPECT_THAT(calls(), IsEmpty());
}

TEST_F(Triggers, NeverFlash) {
  std::atomic<int> takes = 0;
  // Each cue cuts to the other as soon as it comes in, which would go on for ever. The takes stop
  // at ten until a quiet second has passed.
  const CuePtr a = add_cue({{"in", "CutDirect", "b", "", 0}}), b = add_cue({{"in", "CutDirect", "a", "", 0}});
  app_->functions.add("CutDirect", [&](const FunctionCall& call) -> Result<> {
    ++takes;
    publish({{call.input == "a" ? a : b, nullptr}});
    return {};
  });
  const auto takes_come_to = [&](int count) {
    const auto end = std::chrono::steady_clock::now() + 20s;
    while (takes < count && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(2ms);
    std::this_thread::sleep_for(1200ms);  // one more would come now
    EXPECT_EQ(takes, count);
  };
  publish({{a, nullptr}});
  takes_come_to(10);
  publish({{nullptr, nullptr}});
  publish({{a, nullptr}});  // after a quiet second they take again
  takes_come_to(20);
}

TEST_F(Triggers, KeysRunAllTheirFunctions) {
  // Four entries go in and three stay, as the one with a blank key is dropped. The unknown
  // function does not keep the next one of its key from running, and Sd:1 is another key than
  // sd:1.
  set_shortcuts(*app_, {{"sd:1", "Nonsense", "", ""},
                        {
                            "sd:1",
                            " Say ",
                            "",
                            "one",
                        },
                        {"Sd:1", "Say", "", "other"},
                        {" ", "Say", "", ""}});
  EXPECT_EQ(app_->shared->show.lock()->shortcuts.size(), 3u);
  run_shortcuts_for_key(*app_, "sd:1");
  EXPECT_THAT(calls_.copy(), ElementsAre("Say one"));
  set_scripts(*app_, std::vector<Script>(250, {"name", ""}));
  EXPECT_EQ(app_->shared->show.lock()->scripts.size(), 200u);
}

TEST_F(Triggers, AndKeysFindAScriptByItsNewName) {
  add_cue({{"in", "ScriptStart", "", "Intro", 0}, {"in", "SetText", "", "Intro", 0}});
  set_shortcuts(*app_, {{"F1", " scriptstop ", "", " Intro "}, {"F2", "ScriptStart", "", "Outro"}});
  const auto values = [&] {
    const auto show = app_->shared->show.lock();
    const auto& triggers = show->cues[0]->triggers;
    return std::vector{show->shortcuts[0].value, show->shortcuts[1].value, triggers[0].value, triggers[1].value};
  };
  set_scripts(*app_, {{"Intro", ""}, {"Outro", ""}});
  // A new name at the same place, with the old name gone, is a rename: Welcome replaces Intro for
  // ScriptStop and ScriptStart, whatever the case and blanks. SetText holds the same word as plain
  // text and keeps it.
  set_scripts(*app_, {{"Welcome", ""}, {"Outro", ""}});
  EXPECT_THAT(values(), ElementsAre("Welcome", "Outro", "Welcome", "Intro"));
  // Outro moves up to the place of Welcome, but the list had that name before, so this is no
  // rename.
  set_scripts(*app_, {{"Outro", ""}});  // the other one is gone, and nobody takes its place
  EXPECT_THAT(values(), ElementsAre("Welcome", "Outro", "Welcome", "Intro"));
}

TEST_F(Triggers, WhatFollowsAKeyComesAfterItsFunctions) {
  std::latch recorder(1);
  app_->functions.add("Record", [&](const FunctionCall&) -> Result<> {
    recorder.wait();
    return {};
  });
  add_shortcut_commands(*app_);
  app_->commands.add("take", Route::Worker, [&](const CommandArgs&) -> Result<CommandAnswer> {
    calls_.lock()->push_back("take");
    return Json();
  });
  set_shortcuts(*app_, {{"J", "Say", "", "one"}, {"R", "Record", "", ""}});
  auto [sender, answers] = make_channel<std::string>();
  const auto send = [&, sender = sender](std::string command, std::string key) {
    app_->commands.send({.sender = "console", .command = command, .payload = Json(Json::Object{{"key", key}}),
                         .answer = [sender, name = command + key](const Result<CommandAnswer>&) { sender.send(name); }});
  };
  for (int round = 0; round < 200; ++round) {
    send("shortcut_run", "J");
    send("take", "");
    EXPECT_EQ(*answers.receive_for(20s), "shortcut_runJ");
    EXPECT_EQ(*answers.receive_for(20s), "take");
    EXPECT_THAT(std::exchange(*calls_.lock(), {}), ElementsAre("Say one", "take"));
  }
  // A recorder that hangs keeps nobody from taking.
  send("shortcut_run", "R");
  send("take", "");
  EXPECT_EQ(*answers.receive_for(20s), "take");
  // The key is answered only when its function has returned, so its answer can come no sooner than
  // this.
  recorder.count_down();
  EXPECT_EQ(*answers.receive_for(20s), "shortcut_runR");
}

TEST_F(Triggers, WaitForNoDeadCamera) {
  // Shared with the function, since a call that hangs may still hold the latch when the test body
  // has ended.
  const auto camera = std::make_shared<std::latch>(1);
  app_->functions.add("PTZHome", [camera](const FunctionCall&) -> Result<> {
    camera->wait();
    return {};
  });
  // In a queue with the title, each would hold it up for a second: longer than calls() waits.
  std::vector<Trigger> triggers(60, {"in", "PTZHome", "a", "", 0});
  triggers.push_back({"in", "Say", "", "title", 0});
  const CuePtr cue = add_cue(std::move(triggers));
  publish({{cue, nullptr}});
  EXPECT_THAT(calls(), ElementsAre("Say title"));
  set_shortcuts(*app_, {{"C", "PTZHome", "a", ""}, {"C", "Say", "", "key"}});
  run_shortcuts_for_key(*app_, "C");
  EXPECT_THAT(calls(), ElementsAre("Say key"));
  camera->count_down();
}

}  // namespace
}  // namespace zuno
