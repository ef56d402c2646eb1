/*
 * Runs the operator functions, which take a name and two texts, and checks what they send to the
 * engine, tell the console or change in show and settings. The fixture plays both partners. A
 * thread answers engine queries and remembers the cue last loaded into Preview, and the event sink
 * replies at once to events that ask the console something. sent() and event() each empty their
 * list, so a test looks after every call and thereby also proves that nothing else went out.
 */
#include "commands/functions.h"

#include <gtest/gtest.h>

#include <thread>

#include "audio/audio_mixer.h"
#include "cast/cast_engine.h"
#include "commands/show_state.h"
#include "engine/requests.h"
#include "model/settings_file.h"
#include "output/channels.h"
#include "state/ask_console.h"
#include "state/events.h"
#include "state/save_queue.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

// The functions on a screen without windows, with an engine that only writes down what it is asked.
class OperatorFunctions : public testing::Test {
 protected:
  // The sink and the engine thread are in place before the functions are registered and the cues
  // added. The show gets one output to match the one screen, number 0.
  void SetUp() override {
    setenv("ZUNO_DATA_DIR", folder_.path().c_str(), 1);
    app_ = new App;  // threads that a function started may outlive the test
    app_->shared->show.lock()->outputs.resize(1);
    *app_->shared->settings.lock() = default_app_settings();
    auto requests = make_channel<PostedRequest>();
    requests_ = std::move(requests.receiver);
    app_->engine = std::make_shared<EngineHandle>(std::move(requests.sender), std::make_shared<EngineBoard>());
    app_->outputs = std::make_shared<OutputChannels>();
    app_->outputs->append(std::make_shared<OutputChannel>(*app_, ScreenId{0}, 0, false));
    app_->cast = std::make_shared<CastEngine>();
    app_->audio = std::make_shared<AudioMixer>(app_->shared);
    engine_ = std::thread([this] { answer_queries(); });
    // The console answers what it is asked.
    set_event_sink([this](std::string, std::string event, std::string json) {
      Json payload = *parse_json(json);
      if (Json::Object* asked = payload.as_object(); asked && asked->contains("ask")) {
        // The answer is given inside the sink, with the text from refusal_ as the error. As long
        // as no test sets refusal_, the console agrees.
        take_console_answer(Json::Object{{"ask", (*asked)["ask"]}, {"error", refusal_.copy()}});
        // The fields that serve the question itself are taken out, so tests can compare the rest
        // of the event as fixed text.
        asked->erase("ask");
        asked->erase("until");
      }
      events_.lock()->push_back(event + " " + payload.dump());
    });
    add_operator_functions(*app_);
    offer_show_state(*app_);
    ASSERT_TRUE(app_->functions.check());
    for (const char* name : {"one", "two", "Đạo diễn"}) {
      auto cue = std::make_shared<Cue>();
      cue->id = *new_uuid();
      cue->display_name = name;
      cues_.push_back(cue);
    }
    // The show holds the same pointers as cues_, which lets tests compare cues by pointer.
    app_->shared->show.lock()->cues = cues_;
  }
  // The loop in answer_queries() ends when the engine handle is gone, so the join has to come
  // after that. Saves must be finished while folder_ still exists.
  void TearDown() override {
    app_->engine = nullptr;
    engine_.join();
    set_event_sink({});
    wait_until_saved();
  }

  // Unlike a fixed answer, Preview follows the LoadPreview requests, so a function that steps
  // through the inputs starts from where the last one arrived. Program stays on the first cue.
  void answer_queries() {
    while (auto got = requests_.receive()) {
      if (auto* query = std::get_if<request::Query>(&got->request)) {
        ChannelSnapshot snapshot;
        if (preview_) snapshot.preview = BusState{preview_, {}, {}};
        snapshot.program = BusState{cues_[0], {}, {}};
        query->reply.send(snapshot);
        continue;
      }
      if (auto* load = std::get_if<request::LoadPreview>(&got->request)) preview_ = load->cue;
      sent_.lock()->push_back(std::move(got->request));
    }
  }

  // Success gives an empty text and a failure its full message, so one comparison covers both.
  std::string run(std::string_view name, std::string_view input = "", std::string_view value = "") {
    const auto done = app_->functions.run(name, input, value);
    return done ? "" : done.error().full();
  }
  // The only request, or event, since the last look.
  template <class Request>
  Request sent() {
    // The engine thread takes requests in order, so once this query is answered, all that was sent
    // before it is in the list.
    app_->engine->query(ScreenId{0});
    const auto all = std::exchange(*sent_.lock(), {});
    EXPECT_EQ(all.size(), 1u);
    const Request* only = all.size() == 1 ? std::get_if<Request>(&all[0]) : nullptr;
    EXPECT_TRUE(only);
    // An empty request lets the test go on after the failure is noted, without reading from a null
    // pointer.
    return only ? *only : Request{};
  }
  // Gives the number of events instead of a text when there is not exactly one, for example "0
  // events".
  std::string event() {
    const auto all = std::exchange(*events_.lock(), {});
    return all.size() == 1 ? all[0] : std::to_string(all.size()) + " events";
  }

  TemporaryFolder folder_;
  App* app_ = nullptr;
  Receiver<PostedRequest> requests_;
  std::thread engine_;
  // Used by the engine thread alone, hence no lock.
  CuePtr preview_;
  std::vector<CuePtr> cues_;
  Guarded<std::vector<EngineRequest>> sent_;
  Guarded<std::vector<std::string>> events_;
  Guarded<Json> refusal_;
};

// Inputs count from one, so "2" takes the second cue. Numbers may have blanks and a sign: " +0 "
// is raised to item 1, and a position of -3 to 0 seconds.
TEST_F(OperatorFunctions, SwitchAsTheConsoleDoes) {
  EXPECT_EQ(run("transition1"), "");
  EXPECT_EQ(sent<request::ProgramCommand>().transition, Transition::Fade);
  EXPECT_EQ(run("ActiveInput", "2"), "");
  EXPECT_EQ(sent<request::TakeCue>().cue, cues_[1]);
  EXPECT_EQ(run("SelectIndex", "", " +0 "), "");
  EXPECT_EQ(sent<request::ProgramGoto>().index, 1u);
  EXPECT_EQ(run("SetPosition", "", "-3"), "");
  EXPECT_EQ(std::get<VideoSeek>(sent<request::VideoControl>().op), VideoSeek{0});
  EXPECT_EQ(run("Restart"), "");
  EXPECT_EQ(sent<request::ProgramCommand>().action, Action::PrevStep);

  // Twice in a row moves by two, round the list.
  for (size_t place : {0, 1, 2, 0}) {
    // Preview starts empty, so the first step gives the first cue. After the third it goes round
    // to the first again, and one step back from there leads to the last.
    EXPECT_EQ(run("PreviewInputNext"), "");
    EXPECT_EQ(sent<request::LoadPreview>().cue, cues_[place]);
  }
  EXPECT_EQ(run("PreviewInputPrevious"), "");
  EXPECT_EQ(sent<request::LoadPreview>().cue, cues_[2]);
  EXPECT_EQ(run("Play"), "");
  EXPECT_TRUE(sent<request::PlayProgram>().on);
  EXPECT_EQ(run("Pause"), "");
  EXPECT_FALSE(sent<request::PlayProgram>().on);
}

// The window a function is called from decides the screen; the active channel counts when no
// window is given. Four cases cover both channels with and without a window that disagrees.
TEST_F(OperatorFunctions, ActOnTheScreenTheyAreCalledFrom) {
  app_->outputs->append(std::make_shared<OutputChannel>(*app_, ScreenId{7}, 1, false));
  const auto run_on = [&](std::string_view name, std::optional<ScreenId> window) {
    // One pair of arguments serves all functions here: input 2 exists, and 1 is a valid value.
    const auto done = app_->functions.run(name, "2", "1", window);
    return done ? "" : done.error().full();
  };
  struct Case {
    uint64_t active;
    std::optional<ScreenId> window;
    ScreenId screen;
  };
  constexpr ScreenId first{0}, second{7};
  for (const auto& [active, window, screen] :
       {Case{0, {}, first}, Case{1, {}, second}, Case{0, second, second}, Case{1, first, first}}) {
    app_->active_channel = active;
    EXPECT_EQ(run_on("CutDirect", window), "");
    EXPECT_EQ(sent<request::TakeCue>().screen, screen);
    EXPECT_EQ(run_on("Cut", window), "");
    EXPECT_EQ(sent<request::ProgramCommand>().screen, screen);
    EXPECT_EQ(run_on("PreviewInputNext", window), "");
    EXPECT_EQ(sent<request::LoadPreview>().screen, screen);
  }
  // Channel 1 is active since the last case. A call from the removed window must still be refused
  // and not pass to the active screen.
  app_->outputs->take_out(0);
  EXPECT_EQ(run_on("CutDirect", second), "");
  EXPECT_EQ(sent<request::TakeCue>().screen, second);
  EXPECT_EQ(run_on("CutDirect", first), "its screen has been removed");
  EXPECT_EQ(run_on("SetZoom", first), "");  // needs none
}

// Names are trimmed before they go out. The fader runs from 0 to 255, so 127.5 becomes 50 percent;
// infinity ends at 100, and a value that is no number is sent as null.
TEST_F(OperatorFunctions, AskTheConsoleForWhatItDoesItself) {
  struct Case {
    const char *name, *input, *value, *event;
  };
  for (const Case& each : {Case{"ScriptStart", " Intro ", " ", R"(script {"name":"Intro","op":"scriptstart"})"},
                           {"ScriptStopAll", "", "", R"(script {"name":"","op":"scriptstopall"})"},
                           {"SetFader", "", "127.5", R"(tbar-set {"pos":50.0})"},
                           {"SetFader", "osc:10.0.0.5", "0", R"(tbar-set {"fader":"osc:10.0.0.5","pos":0.0})"},
                           {"SetFader", "", "inf", R"(tbar-set {"pos":100.0})"},
                           {"SetFader", "", "nan", R"(tbar-set {"pos":null})"}}) {
    EXPECT_EQ(run(each.name, each.input, each.value), "") << each.name;
    EXPECT_EQ(event(), each.event);
  }
  *refusal_.lock() = "Nothing ready in Preview";
  // The console's refusal has to come back as the error of the function itself.
  EXPECT_EQ(run("SetFader", "", "127"), "Nothing ready in Preview");
  event();

  // A page that is silent is waited for once.
  set_event_sink([](std::string, std::string, std::string) {});
  EXPECT_EQ(run("SetFader", "", "1"), "The console does not answer");
  const auto began = std::chrono::steady_clock::now();
  // The first call has used up the waiting time. The second must fail within a second, or each
  // movement of a fader would hang on a dead page.
  EXPECT_EQ(run("SetFader", "", "2"), "The console does not answer");
  EXPECT_LT(std::chrono::steady_clock::now() - began, 1s);
  take_console_answer(Json::Object{{"ask", 0}});
}

// Each of these calls has to fail before it sends or changes anything. The view added here is
// input 4 and has an empty list of layers.
TEST_F(OperatorFunctions, SayWhatIsWrongAndChangeNothing) {
  auto view = std::make_shared<Cue>();
  view->id = *new_uuid();
  view->layers.emplace();
  app_->shared->show.lock()->cues.push_back(view);
  struct Case {
    const char *name, *input, *value, *error;
  };
  for (const Case& each : {Case{"CutDirect", "99", "", "input not found: 99"},
                           {"CutDirect", "", "", "input not found: "},
                           {"SelectIndex", "", "4294967296", "Value must be an item number"},
                           {"SetPosition", "", "x", "Value must be seconds"},
                           {"SetPosition", "", "inf", "Value must be seconds"},
                           {"SetZoom", "99", "nan", "Value must be a number"},
                           {"SetZoom", "4", "2", "a Multi View has no place of its own, only its layers have"},
                           {"SetVolume", "nobody", "loud", "Value must be 0-100"},
                           {"SetVolume", " nobody ", "5", "audio input not found: nobody"},
                           {"ScriptStop", "", "", "Value must be a script name"},
                           {"SoloOn", "", "", "audio input not found: "},
                           {"OverlayInput0", "", "", "overlay 0 out of range"},
                           {"OverlayInput9Off", "", "", "overlay 9 out of range"},
                           {"OverlayInputX", "", "", "unknown function: OverlayInputX"},
                           {"OverlayInput01", "", "", "input not found: "}}) {
    EXPECT_EQ(run(each.name, each.input, each.value), each.error) << each.name;
  }
  // The list is read directly below, so this query first makes sure that the engine thread has
  // caught up.
  app_->engine->query(ScreenId{0});
  EXPECT_TRUE(sent_.lock()->empty());
  EXPECT_EQ(event(), "0 events");
}

// The second audio input and the second cue are both called "two". The mixer's own input wins by
// name, without regard to capitals, while the number 2 means the cue. No name at all means the
// master.
TEST_F(OperatorFunctions, FindTheMixerByName) {
  app_->shared->settings.lock()->audio_inputs = {{.id = "a", .name = "Mic 1"}, {.id = "b", .name = "two"}};
  auto settings = [&] { return app_->shared->settings.copy(); };
  EXPECT_EQ(run("AudioOff", " MASTER "), "");
  EXPECT_TRUE(settings().audio_master_mute);
  EXPECT_EQ(run("Audio"), "");
  EXPECT_FALSE(settings().audio_master_mute);
  EXPECT_EQ(run("AudioOff", "TWO"), "");  // before the cue of that name
  EXPECT_TRUE(settings().audio_inputs[1].muted);
  EXPECT_FALSE(app_->shared->cues()[1]->muted);
  EXPECT_EQ(run("AudioOff", "2"), "");
  EXPECT_TRUE(app_->shared->cues()[1]->muted);
  app_->engine->query(ScreenId{0});
  // Empties the list so that the message found below can just be from the second AudioOff, which
  // must be sent although the cue is already muted.
  sent_.lock()->clear();
  EXPECT_EQ(run("AudioOff", "2"), "");  // a screen may have let it be heard since
  app_->engine->query(ScreenId{0});
  EXPECT_EQ(std::get<request::CueUpdated>(sent_.lock()->at(0)).muted, true);
  EXPECT_EQ(run("SoloOn", "a"), "");
  EXPECT_TRUE(settings().audio_inputs[0].solo);
  // 55.5 is rounded to 56. SetMasterVolume ignores the input it is given and limits 150 to 100.
  EXPECT_EQ(run("SetVolume", "PowerPoint", "55.5"), "");
  EXPECT_EQ(settings().audio_ppt, 56);
  EXPECT_EQ(run("SetMasterVolume", "mic 1", "150"), "");
  EXPECT_EQ(settings().audio_master, 100);
}

// Program shows a view whose layer is a virtual copy of the camera. The text has one digit for
// each input: 2 for the first, which is in Preview, and 1 for both the camera and its copy, which
// are on air inside the view.
TEST_F(OperatorFunctions, TallyKnowsCamerasInAPictureAlsoWhileTheEngineIsBusy) {
  auto camera = std::make_shared<Cue>(*cues_[1]), copy = std::make_shared<Cue>(*cues_[2]);
  camera->kind = copy->kind = SourceKind::Camera;
  copy->opts.virtual_of = camera->id;
  app_->shared->show.lock()->cues = {cues_[0], camera, copy};
  auto view = std::make_shared<Cue>();
  view->layers = {{copy->id, {}}};
  auto published = std::make_shared<EngineSnapshot>();
  published->channels.push_back(ChannelSnapshot{.preview = BusState{cues_[0], {}, {}}, .program = BusState{view, {}, {}}, .window = ScreenId{0}});
  auto board = std::make_shared<EngineBoard>();
  *board->latest.lock() = published;
  const auto engine = app_->engine;
  // Nobody reads this channel, so a query gets no answer and even Freshness::Answered has to make
  // do with the published snapshot.
  auto unread = make_channel<PostedRequest>();
  app_->engine = std::make_shared<EngineHandle>(unread.sender, board);
  for (Freshness freshness : {Freshness::Published, Freshness::Answered}) {
    EXPECT_EQ(build_tally_text(app_->show_state(freshness)), "211");
  }
  app_->engine = engine;
}

// Both functions change the layout of the same cue, one its place and the other its zoom. If each
// read the layout and wrote it back without holding the lock throughout, one could undo the other.
// The results also show the limits: 9 becomes 5 and -3 becomes -2.
TEST_F(OperatorFunctions, KeepBothOfTwoChangesAtOnce) {
  auto repeat = [&](const char* name, const char* value) {
    for (int i = 0; i < 50; ++i) EXPECT_EQ(run(name, "1", value), "");
  };
  std::jthread other(repeat, "SetPanX", "-3");
  repeat("SetZoom", "9");
  // The layout is read next, so the other thread must be done by now; the jthread itself would
  // join just at the end of the test.
  other.join();
  const InputLayout layout = app_->shared->cues()[0]->layout.value_or(InputLayout());
  EXPECT_EQ(layout.zoom, 5);
  EXPECT_EQ(layout.x, -2);
}

}  // namespace
}  // namespace zuno
