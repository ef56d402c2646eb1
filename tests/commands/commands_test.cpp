/*
 * Runs the operator commands by name with JSON arguments and checks three things: the answer, the
 * show held by the App, and what went out to the engine and the pages. SetUp builds an App with
 * two screens and starts a thread that plays the engine. That thread answers each state query with
 * the Preview a test has set and stores other requests in order of arrival. A test puts cues into
 * the show, calls run() or error(), then looks at the show again or collects requests with sent().
 * Events are caught by a sink that the test installs itself. TearDown has to end the engine thread
 * and wait for saves before the folder goes.
 */
#include "commands/commands.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "audio/audio_mixer.h"
#include "base/record.h"
#include "cast/cast_engine.h"
#include "commands/generated_picture.h"
#include "commands/input_view.h"
#include "engine/requests.h"
#include "engine/services.h"
#include "media/media.h"
#include "media/pdf_renderer.h"
#include "model/settings_file.h"
#include "model/show_file.h"
#include "output/channels.h"
#include "platform/file_scope.h"
#include "state/events.h"
#include "state/exit_steps.h"
#include "state/save_queue.h"
#include "support/silent_drive.h"

namespace zuno {

namespace fs = std::filesystem;

// The commands on two screens without windows, with an engine that only writes down what it is asked.
class Commands : public testing::Test {
 protected:
  // Builds the App from the inside out: show and settings first, then the engine handle and the
  // screens, and the commands last. The engine thread must be running before a test calls a
  // command that queries the engine, or nobody would answer.
  void SetUp() override {
    folder_ = fs::temp_directory_path() / ("zuno-commands-" + new_uuid()->text());
    fs::create_directories(folder_ / "data");
    // Each test gets its own data folder, and the variable is set before the App exists so that
    // nothing is read from or saved to the user's real one.
    setenv("ZUNO_DATA_DIR", (folder_ / "data").c_str(), 1);
    // The program keeps its App for life; threads that a command started may still use it.
    app_ = new App;
    *app_->shared->show.lock() = new_empty_show();
    // One output entry for each of the two screens added below; commands address both by the same
    // number, ch.
    app_->shared->show.lock()->outputs.resize(2);
    *app_->shared->settings.lock() = default_app_settings();
    // The sending end goes into the engine handle and the receiving end stays here, so whatever a
    // command posts lands in answer_queries().
    auto requests = make_channel<PostedRequest>();
    requests_ = std::move(requests.receiver);
    app_->engine = std::make_shared<EngineHandle>(std::move(requests.sender), board_);
    app_->outputs = std::make_shared<OutputChannels>();
    // Channel 0 gets screen 10 and channel 1 screen 11. The tests rely on these numbers, for
    // instance in the window name program-11.
    for (uint64_t ch = 0; ch < 2; ++ch) {
      app_->outputs->append(std::make_shared<OutputChannel>(*app_, ScreenId{10 + ch}, ch, false));
    }
    engine_ = std::thread([this] { answer_queries(); });
    EngineServices services;
    add_media_services(*app_, services);
    add_operator_commands(*app_);
  }
  // The order matters. Dropping the engine handle closes the channel, which ends the loop in
  // answer_queries(); joining before that would wait for ever. The sink goes next, as it may hold
  // references to the test's own variables.
  void TearDown() override {
    app_->engine = nullptr;
    engine_.join();
    set_event_sink({});
    // The input check may still save once more.
    std::error_code ignored;
    // Saves run in the background and write into folder_, so they have to be over before it is
    // deleted. The error code keeps a failed deletion from throwing.
    wait_until_saved();
    fs::remove_all(folder_, ignored);
  }

  // Answers what the engine would, with Preview as the test set it; keeps every other request.
  void answer_queries() {
    // receive() gives nothing once the sending end is gone, and that is how this thread ends.
    while (auto got = requests_.receive()) {
      if (auto* query = std::get_if<request::Query>(&got->request)) {
        // Program is left as constructed, so commands see a screen with nothing on air. The same
        // Preview is reported for both screens.
        ChannelSnapshot snapshot;
        snapshot.window = query->screen;
        if (CuePtr cue = preview_.copy()) snapshot.preview = BusState{cue, {}, {}};
        query->reply.send(snapshot);
      } else {
        // Stored in order of arrival, which lets tests check positions as well as counts.
        sent_.lock()->push_back(std::move(got->request));
      }
    }
  }

  // Picks the requests of one type out of all that have come since the test began. The list is not
  // emptied, so a second call returns the earlier ones again and counts add up over a test.
  template <class Request>
  std::vector<Request> sent() {
    app_->engine->query(ScreenId{10});  // everything sent before has arrived then
    std::vector<Request> found;
    for (const EngineRequest& request : *sent_.lock()) {
      if (auto* wanted = std::get_if<Request>(&request)) found.push_back(*wanted);
    }
    return found;
  }

  // The arguments must be valid JSON: the parsed result is used without a check, so a typing error
  // in a test does not come back as a command error.
  Result<CommandAnswer> run(std::string_view name, std::string_view arguments) {
    return app_->commands.run(name, *parse_json(arguments));
  }
  // A command that succeeds gives "no error", so a test that expects a refusal fails with a
  // readable text.
  std::string error(std::string_view name, std::string_view arguments) {
    auto answer = run(name, arguments);
    return answer ? "no error" : answer.error().text;
  }
  // Puts a cue straight into the show, without a command, and gives it a new id whatever the
  // caller set. The cue is const and edits put another one in its place, so the returned pointer
  // keeps the old values; tests look the cue up by id to see an edit.
  CuePtr add_cue(Cue cue) {
    cue.id = *new_uuid();
    auto held = std::make_shared<const Cue>(std::move(cue));
    app_->shared->show.lock()->cues.push_back(held);
    return held;
  }
  std::vector<std::string> names() {
    std::vector<std::string> found;
    for (const CuePtr& cue : app_->shared->cues()) found.push_back(cue->display_name);
    return found;
  }
  // Makes the parent folders as well. The single byte is no real picture or document, so the name
  // alone has to tell the kind.
  fs::path touch(const std::string& name) {
    const fs::path path = folder_ / name;
    fs::create_directories(path.parent_path());
    std::ofstream(path) << "x";
    return path;
  }

  App* app_ = nullptr;
  fs::path folder_;
  // Shared with the engine handle, so a test can publish a snapshot here that commands read
  // without a query.
  std::shared_ptr<EngineBoard> board_ = std::make_shared<EngineBoard>();
  Receiver<PostedRequest> requests_;
  // Filled by the engine thread and read by the test thread, hence the lock.
  Guarded<std::vector<EngineRequest>> sent_;
  // Set by the test and read by the engine thread for each query; empty means that Preview shows
  // nothing.
  Guarded<CuePtr> preview_;
  std::thread engine_;
};

// Of five files two are taken. The text file, the "._" companion and the file one folder further
// down are left out. The inputs are named without their extension and sorted, although b.jpg was
// made first.
TEST_F(Commands, AFolderIsAddedFileByFileOneLevelDeep) {
  touch("media/b.jpg");
  touch("media/a.pdf");
  touch("media/notes.txt");
  touch("media/._b.jpg");  // macOS has been here
  touch("media/deeper/c.jpg");
  auto added = run("add_sources", R"({"paths":[")" + (folder_ / "media").string() + R"("]})");
  EXPECT_EQ(std::get<Json>(*added), Json(2));
  EXPECT_EQ(names(), (std::vector<std::string>{"a", "b"}));
}

// The first save holds One, the second One and Two, and the second moves the first to
// gala.zushow.bak. Once the main file is torn, opening falls back to the backup, so One comes back
// and Two does not.
TEST_F(Commands, WhatIsSavedOpensAgainAndADamagedFileOpensFromItsBackup) {
  add_cue({.kind = SourceKind::Image, .source = "/x/one.png", .display_name = "One"});
  const std::string path = (folder_ / "gala").string();
  const std::string call = R"({"path":")" + path + R"("})";
  // Null means the path of the last save or opening, and a new show has none yet.
  EXPECT_EQ(error("save_show", R"({"path":null})"), "no file path yet");
  EXPECT_EQ(std::get<Json>(*run("save_show", call)), Json(path + ".zushow"));
  add_cue({.kind = SourceKind::Image, .source = "/x/two.png", .display_name = "Two"});
  // Goes to the path remembered from the save before, and so creates the backup.
  run("save_show", R"({"path":null})");
  run("new_show", "{}");
  EXPECT_TRUE(names().empty());
  // The screens belong to the place and not to the show, so a new show keeps both outputs.
  EXPECT_EQ(app_->shared->show.lock()->outputs.size(), 2u);

  // The temporary stream is closed at the end of this statement, so the torn text is on the disk
  // before the show is opened.
  std::ofstream(path + ".zushow") << "{ torn";
  EXPECT_EQ(std::get<Json>(*run("open_show", R"({"path":")" + path + R"(.zushow"})")), Json("opened"));
  EXPECT_EQ(names(), std::vector<std::string>{"One"});
  EXPECT_EQ(app_->shared->show.lock()->name, "gala");
  // The next save must not put the damaged file over the good copy.
  run("save_show", R"({"path":null})");
  // Had the save moved the torn file to the backup, the second of these checks would fail.
  EXPECT_TRUE(load_show_file(path + ".zushow"));
  EXPECT_TRUE(load_show_file(path + ".zushow.bak"));
}

// A page may ask for a stinger as soon as a render event names it, so the file has to be allowed
// before the event goes out. The sink notes the permission at that very moment, once for opening a
// show and once for a changed output.
TEST_F(Commands, AScreenMayLoadItsStingerWhenItHearsOfIt) {
  const std::string chosen = (folder_ / "chosen.webm").string(), opened = (folder_ / "opened.webm").string();
  static Guarded<std::map<std::string, bool>> allowed;  // when the page was told
  set_event_sink([chosen, opened](const std::string&, const std::string& event, const std::string& json) {
    for (const std::string& stinger : {chosen, opened}) {
      // emplace keeps the first answer for a file, so a permission that comes too late cannot
      // cover up an early refusal.
      if (event == "render" && json.contains(stinger)) allowed.lock()->emplace(stinger, is_file_allowed(stinger));
    }
  });
  ShowFile show = new_empty_show();
  show.outputs.resize(2);
  show.outputs[0].stinger = opened;
  ASSERT_TRUE(write_show_file(show, folder_ / "gala.zushow"));
  run("open_show", R"({"path":")" + (folder_ / "gala.zushow").string() + R"("})");
  show.outputs[0].stinger = chosen;
  run("set_output", R"({"ch":0,"settings":)" + record_to_text(show.outputs[0]) + "}");
  EXPECT_EQ(allowed.copy(), (std::map<std::string, bool>{{chosen, true}, {opened, true}}));
}

TEST_F(Commands, AnotherShowsPagesDoNotWaitForThoseOfTheOneBefore) {
  touch("a.pdf");
  touch("b.pdf");
  const auto add = [&](std::string_view name) {
    run("add_sources", R"({"paths":[")" + (folder_ / name).string() + R"("]})");
  };
  // The queue reports progress just for files it has plans for, so a missing value means that the
  // file was dropped.
  const auto planned = [&](std::string_view name) {
    return pdf_renderer().queue.progress_of((folder_ / name).string()).has_value();
  };
  const std::string path = R"({"path":")" + (folder_ / "b.zushow").string() + R"("})";
  add("b.pdf");
  run("save_show", path);
  run("new_show", "{}");
  EXPECT_FALSE(planned("b.pdf"));
  add("a.pdf");
  run("open_show", path);
  EXPECT_FALSE(planned("a.pdf"));
  EXPECT_TRUE(planned("b.pdf"));
}

// Six threads each add a cue and save to the same path. A save that took its copy of the show
// early but wrote last would lose cues, so after each round the file must hold them all: 6, then
// 12, and 120 after the twentieth.
TEST_F(Commands, SavesAtTheSameTimeLeaveTheNewestShowOnTheDisk) {
  const std::string path = (folder_ / "gala.zushow").string();
  for (size_t round = 1; round <= 20; ++round) {
    std::vector<std::thread> operators;
    for (int i = 0; i < 6; ++i) {
      operators.emplace_back([&] {
        add_cue({.display_name = "Cue"});
        run("save_show", R"({"path":")" + path + R"("})");
      });
    }
    for (std::thread& one : operators) one.join();
    ASSERT_EQ(load_show_file(path)->cues.size(), round * 6);
  }
}

// A save that has begun but not yet written must hold up the exit steps. The command is split in
// two: the body runs now and hands back the rest, which another thread carries out 300 ms later.
TEST_F(Commands, TheProgramsEndWaitsForASaveOnASlowDrive) {
  const fs::path path = folder_ / "gala.zushow";
  // Calls the body directly instead of through run(), so that the test gets the unfinished rest
  // into its own hands.
  auto begun = app_->commands.find("save_show")->body(
      CommandArgs("save_show", {.data = Json(Json::Object{{"path", path.string()}})}));
  std::thread drive([save = std::get<Rest>(std::move(*begun))] {
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_TRUE(save.run());
  });
  // The file is looked for before drive.join(). After the join it would exist in any case, and the
  // check would prove nothing about the waiting.
  run_exit_steps();
  EXPECT_TRUE(fs::exists(path));
  drive.join();
}

// The byte 0xff cannot occur in UTF-8, so this name could not be put into the JSON that pages
// receive. One of the two files is added.
TEST_F(Commands, AFileThatNoPageCanNameIsLeftOut) {
  touch("media/good.png");
  touch("media/bad-\xff.png");
  EXPECT_EQ(std::get<Json>(*run("add_sources", R"({"paths":[")" + (folder_ / "media").string() + R"("]})")), Json(1));
  EXPECT_EQ(names(), std::vector<std::string>{"good"});
}

// The name, the mute and the triggers are taken from the edit, while source and volume keep their
// stored values. Values out of range are repaired: start_index 0 becomes 1, speed 10 becomes 4,
// and mark_out 3 lies before mark_in 4 and so becomes 0. The trigger with a blank function is
// dropped, which leaves two of three.
TEST_F(Commands, AnEditTakesOverWhatAnEditorMayChangeAndRepairsTheRest) {
  CuePtr cue = add_cue({.kind = SourceKind::Video, .source = "/x/film.mp4", .display_name = "Film", .volume = 40});
  Cue edit = *cue;
  edit.display_name = "Opening";
  edit.source = "/etc/passwd";
  edit.volume = 99;
  edit.muted = true;
  edit.start_index = 0;
  edit.speed = 10;
  edit.mark_in = 4;
  edit.mark_out = 3;
  edit.triggers = {{.function = "Cut"}, {.function = " "}, {.function = "Fade"}};
  run("update_cue", R"({"cue":)" + record_to_text(edit) + "}");
  CuePtr stored = app_->shared->find_cue(cue->id);
  EXPECT_EQ(stored->display_name, "Opening");
  EXPECT_EQ(stored->source, "/x/film.mp4");
  EXPECT_EQ(stored->volume, 40);
  EXPECT_EQ(stored->start_index, 1u);
  EXPECT_EQ(stored->speed, 4.0f);
  EXPECT_EQ(stored->mark_out, 0);
  EXPECT_EQ(stored->triggers.size(), 2u);
  // The engine gets one message for the whole edit. The loop was not changed, so the message does
  // not ask for one.
  auto told = sent<request::CueUpdated>();
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(told[0].muted, true);
  EXPECT_FALSE(told[0].looped);
}

// The camera is used three ways: as itself, as a virtual copy and as a layer in a view of that
// copy. A change of its picture settings has to reach all three.
TEST_F(Commands, AnotherCameraIsLoadedAgainIntoThePreviewsThatShowIt) {
  CuePtr cue = add_cue({.kind = SourceKind::Camera, .source = "Cam", .camera = CameraCfg{.device_id = "a"}});
  const CuePtr copy = add_cue({.kind = SourceKind::Camera, .source = "Cam", .camera = cue->camera, .opts = {.virtual_of = cue->id}});
  add_cue({.display_name = "View", .layers = std::vector<LayerCfg>{{copy->id, {}}}});
  *preview_.lock() = cue;
  Cue edit = *cue;
  // Sound alone does not touch the picture, so nothing may be loaded again, which would interrupt
  // what Preview shows.
  edit.camera->audio = "Mic";
  run("update_cue", R"({"cue":)" + record_to_text(edit) + "}");
  EXPECT_TRUE(sent<request::LoadPreview>().empty());
  edit.camera->fps = 50;
  run("update_cue", R"({"cue":)" + record_to_text(edit) + "}");
  auto loads = sent<request::LoadPreview>();
  ASSERT_EQ(loads.size(), 6u);  // the input, its virtual copy and the view of that, for each screen
  // The checks step by two because each input is loaded for both screens. The copy must carry the
  // new fps as well, although the edit named just the original.
  EXPECT_EQ(loads[0].cue->camera->fps, 50u);
  EXPECT_EQ(loads[2].cue->camera->fps, 50u);
  EXPECT_EQ(loads[4].cue->display_name, "View");
}

// Without a cueId a Take is a plain program command. With one, cue, transition, item and position
// travel in a single TakeCue, so nothing can get between choosing the cue and taking it. NextStep
// has no use for a transition and drops it.
TEST_F(Commands, ATakeIsOneRequestWithAllThatBelongsToIt) {
  CuePtr cue = add_cue({.display_name = "Logo"});
  const std::string id = cue->id.text();
  run("command", R"({"ch":1,"cmd":"Take","transition":"Wipe"})");
  run("command", R"({"ch":0,"cmd":"NextStep","transition":"Fade"})");
  auto commands = sent<request::ProgramCommand>();
  ASSERT_EQ(commands.size(), 2u);
  EXPECT_EQ(commands[0].transition, Transition::Wipe);
  EXPECT_FALSE(commands[1].transition);

  run("command", R"({"ch":1,"cmd":"Take","transition":"Fade","cueId":")" + id + R"(","index":3,"position":1.5})");
  auto takes = sent<request::TakeCue>();
  ASSERT_EQ(takes.size(), 1u);
  // Channel 1 is screen 11, and the "index" of the arguments arrives as the item.
  EXPECT_EQ(takes[0].screen, ScreenId{11});
  EXPECT_EQ(takes[0].cue, cue);
  EXPECT_EQ(takes[0].transition, Transition::Fade);
  EXPECT_EQ(takes[0].item, 3u);
  EXPECT_EQ(takes[0].position, 1.5);
  EXPECT_EQ(error("command", R"({"ch":0,"cmd":"Take","cueId":"00000000-0000-0000-0000-000000000001"})"), "cue not found");
}

// Channel 1 is addressed as window program-11. The begin message carries a layout and a render,
// both null here, and leaves the position out; a position is passed on as it came, so 1.7 is not
// cut to 1.
TEST_F(Commands, TheTBarGoesToTheProgramPageOfItsScreen) {
  std::vector<std::string> events;
  set_event_sink([&](std::string window, std::string event, std::string json) {
    if (event == "tbar") events.push_back(window + " " + json);
  });
  run("tbar", R"({"ch":1,"phase":"begin","pos":0})");
  run("tbar", R"({"ch":1,"phase":"pos","pos":1.7})");
  EXPECT_EQ(events, (std::vector<std::string>{R"(program-11 {"layout":null,"phase":"begin","render":null})",
                                              R"(program-11 {"phase":"pos","pos":1.7})"}));
}

// Volume and loop are written into the cue as well as sent to the engine, with 150 limited to 100.
// The seek names no cue and is just passed on, so three controls arrive in all.
TEST_F(Commands, LoopMuteAndVolumeStayWithTheCue) {
  CuePtr cue = add_cue({.kind = SourceKind::Video});
  const std::string id = cue->id.text();
  run("video_ctl", R"({"ch":0,"program":true,"op":{"op":"volume","v":150},"cue":")" + id + "\"}");
  run("video_ctl", R"({"ch":0,"program":true,"op":{"op":"loop","on":true},"cue":")" + id + "\"}");
  run("video_ctl", R"({"ch":0,"program":true,"op":{"op":"seek","t":9},"cue":null})");
  CuePtr stored = app_->shared->find_cue(cue->id);
  EXPECT_EQ(stored->volume, 100);
  EXPECT_TRUE(stored->loop_video);
  EXPECT_EQ(sent<request::VideoControl>().size(), 3u);
  EXPECT_EQ(sent<request::CueUpdated>().at(0).screen, ScreenId{10});
}

// Sound set on one screen is reported with that screen, here 10. The volume of an input belongs to
// no single screen, so its message names none.
TEST_F(Commands, TheCopyInPreviewHearsOfTheSoundThatIsSetOnAir) {
  const CuePtr page = add_cue({.kind = SourceKind::WebPage});
  run("web_audio", R"({"ch":0,"volume":100,"muted":true,"cue":")" + page->id.text() + "\"}");
  run("input_volume", R"({"volume":30,"id":")" + page->id.text() + "\"}");
  const auto told = sent<request::CueUpdated>();
  ASSERT_EQ(told.size(), 2u);
  EXPECT_EQ(told[0].muted, true);
  EXPECT_EQ(told[0].screen, ScreenId{10});
  EXPECT_EQ(told[1].volume, 30);
  EXPECT_FALSE(told[1].screen);
}

// Two edits in a row can free a cue and build the next one at the same address. A version made
// from the address could then look unchanged, so it has to come from something else; twenty looks
// give such a repeat enough chances.
TEST_F(Commands, AWallNoticesTwoEditsBetweenTwoLooks) {
  app_->cast = std::make_shared<CastEngine>();
  app_->audio = std::make_shared<AudioMixer>(app_->shared);
  add_cue({.display_name = "Speaker"});
  const auto version = [&] { return (*std::get<Json>(*run("multiview_state", "{}"))["cues"].as_array())[0]["version"].dump(); };
  for (int look = 0; look < 20; ++look) {
    const std::string before = version();
    for (int edit = 0; edit < 2; ++edit) {
      // The lock is let go at the end of each round, before version() runs a command that reads
      // the show.
      auto show = app_->shared->show.lock();
      show->cues[0] = std::make_shared<const Cue>(*show->cues[0]);
    }
    EXPECT_NE(version(), before);
  }
}

// The input that cannot be read stands first and the good photo second, so a search that waits for
// the first would never reach the second. Both the wall and the console must still show the photo.
TEST_F(Commands, WallAndConsoleGoOnWhenADriveHasGoneAway) {
  add_media_commands(*app_);
  app_->cast = std::make_shared<CastEngine>();
  app_->audio = std::make_shared<AudioMixer>(app_->shared);
  const fs::path photo = touch("here/photo.jpg"), lost = touch("away/photo.jpg");
  fs::remove(lost);
  // Opening a fifo for reading blocks until someone opens it for writing, which nobody does here.
  // It acts like a file on a drive that no longer answers.
  ASSERT_EQ(mkfifo(lost.c_str(), 0600), 0);  // whoever opens it waits for ever
  add_cue({.source = lost});
  add_cue({.source = photo});
  const auto shown = [](const Json& inputs) { return (*inputs.as_array())[1]["thumb"].text_or(""); };
  const auto wall = [&] { return shown(std::get<Json>(*run("multiview_state", "{}"))["cues"]); };
  const auto console = [&] { return shown(std::get<Json>(*run("cue_thumbs", "{}"))); };
  const auto both = [&] { return wall() == photo && console() == photo; };
  // Pictures are found in the background, so this asks again for about ten seconds before the
  // checks below decide.
  for (int i = 0; i < 100 && !both(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(100));  // when busy
  EXPECT_EQ(wall(), photo);
  const SilentDrive away(folder_ / "here");  // after its picture was found
  EXPECT_EQ(console(), photo);
}

// D moves to the front, giving D A B C. Then A, now second, is sent to place 10, which is past the
// end and puts it last: D B C A. Removing the second leaves D C A.
TEST_F(Commands, InputsMoveAndGoAndTheConsoleHearsTheReason) {
  for (const char* name : {"A", "B", "C", "D"}) add_cue({.display_name = name});
  // Looks the id up at the moment of the call, so a position refers to the order after the moves
  // before it.
  const auto id = [&](size_t at) { return app_->shared->cues()[at]->id.text(); };
  run("move_cue", R"({"id":")" + id(3) + R"(","to":0})");
  run("move_cue", R"({"id":")" + id(1) + R"(","to":10})");
  EXPECT_EQ(names(), (std::vector<std::string>{"D", "B", "C", "A"}));
  run("remove_cue", R"({"id":")" + id(1) + R"("})");
  EXPECT_EQ(names(), (std::vector<std::string>{"D", "C", "A"}));
  const std::string unknown = R"({"id":"00000000-0000-4000-8000-000000000001","to":0})";
  EXPECT_EQ(error("move_cue", unknown), "cue not found");
  EXPECT_EQ(error("select_preview", R"({"id":")" + id(0) + R"("})"),
            "invalid args `ch` for command `select_preview`: command select_preview missing required key ch");
}

// A deck cannot be a layer: alone it leads to a refusal, next to a photo it is left out and the
// view is saved with one layer. A blank name becomes "Multi View", and a virtual copy is put right
// behind its original.
TEST_F(Commands, OnlyWhatALayerCanShowIsKept) {
  CuePtr photo = add_cue({.kind = SourceKind::Image, .display_name = "Photo"});
  CuePtr deck = add_cue({.kind = SourceKind::PowerPoint, .display_name = "Deck"});
  auto layer = [](const CuePtr& cue) { return R"({"cue":")" + cue->id.text() + R"("})"; };
  EXPECT_EQ(error("multi_save", R"({"id":null,"name":"","layers":[)" + layer(deck) + "]}"),
            "Add at least one layer (image, PDF, video, camera or network input)");
  auto saved = run("multi_save", R"({"id":null,"name":" ","layers":[)" + layer(deck) + "," + layer(photo) + "]}");
  CuePtr view = app_->shared->find_cue(*parse_uuid(*std::get<Json>(*saved).as_text()));
  EXPECT_EQ(view->display_name, "Multi View");
  ASSERT_EQ(view->layers->size(), 1u);

  auto copy = run("cue_virtual", R"({"id":")" + photo->id.text() + R"("})");
  EXPECT_EQ(names()[1], "Photo - Virtual");
  EXPECT_EQ(app_->shared->cues()[1]->opts.virtual_of, photo->id);

  // A view tells when an input can be no layer any more.
  const auto health = [&](CueHealth wanted) {
    // Health is worked out in the background, so this waits up to ten seconds for the wanted value
    // and then returns what is there.
    for (int i = 0; i < 1000 && app_->shared->find_cue(view->id)->health != wanted; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return app_->shared->find_cue(view->id)->health;
  };
  EXPECT_EQ(health(CueHealth::Ok), CueHealth::Ok);
  // The photo gets a layer of its own and so becomes a picture made of layers. The view that holds
  // it must now report an error.
  run("cue_layers_save", R"({"id":")" + photo->id.text() + R"(","layers":[)" + layer(app_->shared->cues()[1]) + "]}");
  EXPECT_EQ(health(CueHealth::Error), CueHealth::Error);
}

// The overlay is switched on while the view shows Stage, and the view is then saved again with
// Guest. The item in the slot must follow without being switched again.
TEST_F(Commands, AnOverlayFollowsTheEditsOfItsLayers) {
  const CuePtr stage = add_cue({.kind = SourceKind::Camera, .source = "Stage"});
  const CuePtr guest = add_cue({.kind = SourceKind::Camera, .source = "Guest"});
  // The id goes in as raw JSON: either null for a new view or the dumped answer, which brings its
  // own quotes.
  const auto save = [&](const std::string& id, const CuePtr& layer) {
    return run("multi_save", R"({"id":)" + id + R"(,"name":"","layers":[{"cue":")" + layer->id.text() + R"("}]})");
  };
  const std::string view = std::get<Json>(*save("null", stage)).dump();
  run("overlay_toggle", R"({"ch":0,"slot":0,"preview":false,"cueId":)" + view + "}");
  save(view, guest);
  const auto item = get_overlay_slots(*get_channel(*app_, 0), false)[0];
  ASSERT_TRUE(item && item->subs.size() == 1);
  EXPECT_EQ(item->subs[0].cue_id, guest->id);
}

// Without a screen input there are two shots, with one there are three. The studio lies at the
// back of each and the keyed camera in front.
TEST_F(Commands, AVirtualSetKeysTheCameraInEveryShot) {
  const CuePtr camera = add_cue({.kind = SourceKind::Camera, .source = "Cam", .display_name = "Cam"});
  const CuePtr slides = add_cue({.kind = SourceKind::Pdf, .source = "/a.pdf", .display_name = "Slides"});
  const auto create = [&](const std::string& more) {
    return run("vset_create", R"({"camera":")" + camera->id.text() + "\"," + more + "}");
  };
  struct Case {
    std::string arguments, key;
    std::vector<std::string> shots;
  };
  const std::string screen = "\"screen\":\"" + slides->id.text() + "\",";
  for (const Case& expected : {
           // Blank name and background count as not given. The key lacks its "#" and gives way to
           // green, while "#0000ff" in the second case is kept.
           Case{R"("background":" ","name":" ","key":"0000ff")", "#00ff00", {"Virtual set · Wide", "Virtual set · Close"}},
           Case{screen + R"("name":" News ","key":"#0000ff")", "#0000ff", {"News · Wide", "News · Close", "News · Screen"}}}) {
    const auto made = create(expected.arguments);
    ASSERT_TRUE(made) << made.error().full();
    const auto& ids = *std::get<Json>(*made).as_array();
    ASSERT_EQ(ids.size(), expected.shots.size());
    for (size_t i = 0; i < ids.size(); ++i) {
      const CuePtr shot = app_->shared->find_cue(*parse_uuid(*ids[i].as_text()));
      EXPECT_EQ(shot->display_name, expected.shots[i]);
      // The number of layers happens to equal the number of shots: studio and camera make two, and
      // the slides add a third to both.
      ASSERT_EQ(shot->layers->size(), ids.size());
      EXPECT_EQ(app_->shared->find_cue(shot->layers->front().cue)->display_name, "Studio");
      EXPECT_EQ(shot->layers->back().cue, camera->id);
      EXPECT_TRUE(shot->layers->back().layout.chroma);
      EXPECT_EQ(shot->layers->back().layout.key, expected.key);
    }
  }
  // A folder would bring in all its files.
  std::ofstream(folder_ / "photo.png") << "x";
  const size_t before = app_->shared->cues().size();
  const auto folder = create("\"name\":\"\",\"background\":\"" + folder_.string() + "\"");
  // The refusal must come before anything is added, so the number of inputs is compared as well.
  ASSERT_FALSE(folder);
  EXPECT_EQ(folder.error().text, "background");
  EXPECT_EQ(app_->shared->cues().size(), before);
}

// A single camera is described by its label, a view by a list of items that each say how to draw
// them. An unknown id is refused with the name of what is missing.
TEST_F(Commands, TheInputViewTellsWhatToDraw) {
  const CuePtr camera = add_cue({.kind = SourceKind::Camera, .source = "Cam", .display_name = "Cam"});
  const CuePtr view = add_cue({.display_name = "Both", .layers = std::vector<LayerCfg>{{camera->id, {}}}});
  const auto picture = [&](const CuePtr& cue) {
    return std::get<Json>(*run("input_view_data", R"({"id":")" + cue->id.text() + R"("})"))["picture"];
  };
  EXPECT_EQ(picture(camera)["label"], Json("Cam"));
  EXPECT_EQ((*picture(view)["items"].as_array())[0]["render"]["type"], Json("camera"));
  EXPECT_EQ(error("input_view_data", R"({"id":"00000000-0000-4000-8000-000000000001"})"), "cue");
}

// The deck is at slide 3 in Preview and at slide 2 on Program. Slides count from one, so slide 2
// is the second thumbnail. Without a bus Program decides; "pvw" asks for Preview.
TEST_F(Commands, ADeckOnBothBusesIsShownAtThePageOfTheBusThatIsAskedFor) {
  const CuePtr deck = add_cue({.kind = SourceKind::PowerPoint, .source = "/a.pptx", .display_name = "Deck"});
  const auto at = [&](uint32_t slide) {
    SessionInfo info;
    info.item_index = slide;
    info.thumbnails = {"/1.png", "/2.png", "/3.png"};
    return BusState{deck, info, RenderNone{}};
  };
  // Published on the board instead of answered by the engine thread, whose snapshots carry no
  // session information.
  auto state = std::make_shared<EngineSnapshot>();
  state->channels.push_back({.ch = 0, .preview = at(3), .program = at(2)});
  *board_->latest.lock() = state;
  const auto picture = [&](const std::string& bus) {
    return std::get<Json>(*run("input_view_data", R"({"id":")" + deck->id.text() + R"(","ch":0)" + bus + "}"))["picture"]["path"];
  };
  EXPECT_EQ(picture(""), Json("/2.png"));
  EXPECT_EQ(picture(R"(,"bus":"pvw")"), Json("/3.png"));
}

// The view is the largest 16:9 area within 88 percent of the monitor, centred. For 2560 by 1440
// that is 2253 by 1267, with 153 left over at the side. On a tall monitor the width sets the limit
// (950 of 1080), on a very wide one the height.
TEST(InputView, FillsMostOfTheConsolesMonitor) {
  EXPECT_EQ(input_view_rect({0, 0, 2560, 1440}), (Rect{153, 86, 2253, 1267}));
  EXPECT_EQ(input_view_rect({0, 0, 1080, 1920}), (Rect{65, 693, 950, 534}));
  EXPECT_EQ(input_view_rect({0, 0, 3840, 1080}), (Rect{1075, 65, 1689, 950}));
}

// The extension decides, in capitals or not, so b.txt goes and c.PNG stays. An interval of 5000 is
// limited to 3600, and an empty name turns into "Photos". A list with no fitting file left is
// refused.
TEST_F(Commands, AListKeepsTheFilesOfItsKind) {
  auto saved = run("list_save", R"({"id":null,"name":"","kind":"photos","files":["/a.jpg","/b.txt","/c.PNG"],)"
                                R"("intervalS":5000,"shuffle":false,"looped":true})");
  CuePtr list = app_->shared->find_cue(*parse_uuid(*std::get<Json>(*saved).as_text()));
  EXPECT_EQ(list->list->files, (std::vector<std::string>{"/a.jpg", "/c.PNG"}));
  EXPECT_EQ(list->list->interval_s, 3600u);
  EXPECT_EQ(list->display_name, "Photos");
  EXPECT_EQ(error("list_save", R"({"id":null,"name":"","kind":"photos","files":["/x.mp4"],)"
                               R"("intervalS":0,"shuffle":false,"looped":false})"),
            "Add at least one file to the list");
}

// One message has to carry both the renamed cue and the loop, so that a list already playing needs
// no new start.
TEST_F(Commands, AListOnAirHearsOfItsNewNameAndLoop) {
  CuePtr cue = add_cue({.kind = SourceKind::Video, .display_name = "Break", .list = ListCfg{.files = {"/a.mp4"}}});
  run("list_save", R"({"id":")" + cue->id.text() + R"(","name":"Pause","kind":"videos","files":["/a.mp4"],)" +
                       R"("intervalS":0,"shuffle":false,"looped":true})");
  auto told = sent<request::CueUpdated>();
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(told[0].cue->display_name, "Pause");
  EXPECT_EQ(told[0].looped, true);
}

// Both commands send settings to a page, and none of the stored texts may be in them, whether they
// carry the "dpapi:" mark or are plain. The page still learns that a password is set.
TEST_F(Commands, NoStoredSecretReachesAPage) {
  {
    // The inner block releases the settings before the commands below read them.
    auto settings = app_->shared->settings.lock();
    settings->remote.password = "dpapi:aa11";
    settings->cast.streams.at(0).key = "dpapi:bb22";
    settings->cast.streams.at(0).passphrase = "plain-secret";
    settings->call_turn_pass = "dpapi:cc33";
    settings->social.youtube_key = "dpapi:dd44";
  }
  for (const char* command : {"get_state", "reset_hotkeys"}) {
    const auto answer = run(command, "{}");
    // A command may answer with a JSON value or with finished JSON text, and the search has to
    // cover either form.
    const Json* json = std::get_if<Json>(&*answer);
    const std::string text = json ? json->dump() : std::get<JsonText>(*answer).text;
    EXPECT_TRUE(text.contains("\"passwordSet\":true")) << command;
    for (const char* secret : {"aa11", "bb22", "cc33", "dd44", "plain-secret"}) EXPECT_FALSE(text.contains(secret));
  }
}

// Blanks and any number of leading "#" are skipped, then exactly six hex digits must follow;
// otherwise the second argument is returned. "-12345" has six characters, but the sign is no
// digit.
TEST(GeneratedPicture, DrawsColoursGradientsAndBars) {
  const auto at = [](const BgraImage& picture, size_t x, size_t y) {
    // Pixels lie row by row with four bytes each, blue first, so red is read from the third byte.
    const uint8_t* pixel = &picture.bytes[(y * picture.width + x) * 4];
    return Colour{pixel[2], pixel[1], pixel[0]};
  };
  const Colour blue{29, 78, 216};
  for (const char* text : {"#1d4ed8", "1d4ed8", "##1D4ED8", "  #1d4ed8 "}) EXPECT_EQ(parse_hex_colour(text, {}), blue);
  for (const char* text : {"#fff", "xyzxyz", "", "-12345", "1d4ed8f"}) EXPECT_EQ(parse_hex_colour(text, blue), blue);

  const BgraImage gradient = draw_generated_picture("gradient", {0, 0, 0}, {255, 255, 255});
  EXPECT_EQ(at(gradient, 0, 0), (Colour{0, 0, 0}));
  // The gradient runs from top to bottom: row 540 of 1079 is just over half, and 255 times that
  // rounds to 128.
  EXPECT_EQ(at(gradient, 5, 540), (Colour{128, 128, 128}));
  EXPECT_EQ(at(gradient, 1919, 1079), (Colour{255, 255, 255}));

  const BgraImage bars = draw_generated_picture("bars", {}, {});
  // Seven bars share 1920 columns, about 274.3 each, so column 274 still belongs to the first and
  // 275 to the second. Row 722 is the last of the tall bars, and row 810 already lies in the
  // bottom strip.
  EXPECT_EQ(at(bars, 274, 0), (Colour{191, 191, 191}));
  EXPECT_EQ(at(bars, 275, 722), (Colour{191, 191, 0}));
  EXPECT_EQ(at(bars, 0, 723), (Colour{0, 0, 191}));
  EXPECT_EQ(at(bars, 0, 810), (Colour{0, 33, 76}));
}

}  // namespace zuno
