/*
 * Checks how screens are added, removed and renumbered, and what their pages and the console are
 * told. match_output_channels brings the channels in line with a list of settings, and
 * remove_output_channel closes one and moves the later ones up. A place in the list can therefore
 * change, while the number of a window stays with its screen and names its pages. The tests read
 * what was sent with last_event and count_events, and some call forget_events first so that older
 * events don't count. The last two tests need no screen and check plain functions against tables
 * of cases.
 */
#include "output/channels.h"

#include <fstream>

#include "engine/requests.h"
#include "engine/video_reports.h"
#include "output/change_input.h"
#include "output/channel_management.h"
#include "output/followed_screen.h"
#include "output/geometry.h"
#include "output/monitor_watch.h"
#include "output/output_fixture.h"
#include "output/overlays.h"
#include "output/page_commands.h"
#include "output/status.h"
#include "state/startup.h"

namespace zuno {
namespace {

struct Channels : OutputTest {
  // The numbers of the windows, counted from the first screen's.
  std::vector<uint64_t> windows() {
    std::vector<uint64_t> numbers;
    for (const ChannelPtr& channel : list_channels(app)) numbers.push_back(format_as(channel->window_number) - first());
    return numbers;
  }
  // Reads the number of whichever screen stands at place 0 now. The relative numbers can be
  // compared only while that screen stays, which holds here because it is never removed.
  uint64_t first() { return format_as(get_channel(app, 0)->window_number); }
};

TEST_F(Channels, ScreensComeAndGoAndTheirWindowsKeepTheirNumbers) {
  std::vector<OutputSettings> outputs(3);
  for (size_t i = 0; i < outputs.size(); ++i) outputs[i].name = "Screen " + std::to_string(i + 1);
  // The saved show gets the same list as the channels, since removing a screen must take its entry
  // out of both.
  app.shared->show.lock()->outputs = outputs;
  ASSERT_TRUE(match_output_channels(app, outputs));
  EXPECT_THAT(windows(), testing::ElementsAre(0, 1, 2));
  set_active_channel(app, 2);
  EXPECT_TRUE(get_channel(app, 2)->active);
  EXPECT_FALSE(get_channel(app, 0)->active);

  // Place 1 goes and the third screen moves up to it, but keeps window number 2. The page of
  // number 1 is closed and that of number 2 stays open under its old label.
  ASSERT_TRUE(remove_output_channel(app, 1));
  EXPECT_THAT(windows(), testing::ElementsAre(0, 2));
  EXPECT_FALSE(has_web_window(window_label("program", ScreenId{first() + 1})));
  EXPECT_TRUE(has_web_window(window_label("program", ScreenId{first() + 2})));
  EXPECT_EQ(app.active_channel, 1u);  // the same screen as before
  EXPECT_TRUE(get_channel(app, 1)->active);
  EXPECT_EQ(build_output_status(*get_channel(app, 1)).ch, 1u);
  EXPECT_EQ(build_output_status(*get_channel(app, 1)).label, window_label("program", ScreenId{first() + 2}));
  EXPECT_EQ(app.shared->show.lock()->outputs[1].name, "Screen 3");
  // A place past the end gives the first screen, not null.
  EXPECT_EQ(get_channel(app, 9), get_channel(app, 0));

  // Two screens are left, at places 0 and 1, so 2 is refused. The last screen of all can't be
  // removed either.
  EXPECT_EQ(remove_output_channel(app, 2).error().text, "no such screen");
  ASSERT_TRUE(remove_output_channel(app, 1));
  EXPECT_EQ(remove_output_channel(app, 0).error().text, "At least 1 screen is required");
  ASSERT_TRUE(match_output_channels(app, outputs));
  // The new screens get 3 and 4, although 1 and 2 are free again: a number once used is not given
  // to another window, so an old label can't come to mean a new screen.
  EXPECT_THAT(windows(), testing::ElementsAre(0, 3, 4));
  // An empty list still leaves one screen, and that one goes back to the default settings.
  ASSERT_TRUE(match_output_channels(app, {}));
  EXPECT_THAT(windows(), testing::ElementsAre(0));
  EXPECT_EQ(get_output_settings(*get_channel(app, 0)), OutputSettings());
}

TEST_F(Channels, ANewScreenBeginsAsTheOthersStand) {
  ASSERT_TRUE(match_output_channels(app, std::vector<OutputSettings>(1)));
  set_output_released(*get_channel(app, 0), true);
  const Rect tile{800, 100, 640, 360};
  get_channel(app, 0)->state.lock()->program_tile = tile;
  ASSERT_TRUE(match_output_channels(app, std::vector<OutputSettings>(2)));
  // Released state and tile are taken over from the screen that was there before; neither is part
  // of the settings passed in.
  EXPECT_TRUE(get_channel(app, 1)->released);
  set_active_channel(app, 1);
  EXPECT_EQ(get_output_rect(*get_channel(app, 1)), tile);
}

TEST_F(Channels, WhatShowsAScreenKeepsToItWhenOthersAreRemoved) {
  const std::vector<OutputSettings> outputs(4);
  // Adds a cue for each source given and returns the sources of all cues in order. Called without
  // arguments it only reads, so the same lambda fills the show and checks it later.
  auto sources = [&](std::vector<std::string> set = {}) {
    auto show = app.shared->show.lock();
    for (const std::string& source : set) show->cues.push_back(make_cue(SourceKind::Stream, source));
    std::vector<std::string> now;
    for (const CuePtr& cue : show->cues) now.push_back(cue->source);
    return now;
  };
  app.shared->show.lock()->outputs = outputs;
  ASSERT_TRUE(match_output_channels(app, outputs));
  sources({"mix:0", "mix:3", "desk://output/1", "desk://output/4", "desk://monitor/4", "call:a-longer-room:a-longer-key:3",
           "mix:1", "desk://output/2", "call:a-longer-room:a-longer-key:1"});
  {
    auto settings = app.shared->settings.lock();
    settings->cast.recorders = {{.source = "pgm:3"}, {.source = "clean:0"}, {.source = "pgm:1"}};
    settings->cast.streams = {{.source = "vpgm:3:20"}};
    settings->cast.ndi_source = "vfit:2";
    settings->multiview.channel = 3;
  }
  // Each finds its screen before the removal, to show afterwards that it follows the screen and
  // not the place.
  FollowedScreen first(0), second(1), last(3);
  const ChannelPtr kept = last.find(app);
  ASSERT_TRUE(first.find(app) && second.find(app) && kept);

  ASSERT_TRUE(remove_output_channel(app, 1));
  EXPECT_THAT(sources(), testing::ElementsAre("mix:0", "mix:2", "desk://output/1", "desk://output/3", "desk://monitor/4",
                                              "call:a-longer-room:a-longer-key:2",
                                              // Their own is gone, and the one that moved up is for others.
                                              "mix:3", "desk://output/4", "call:a-longer-room:a-longer-key:0"));
  EXPECT_FALSE(second.find(app));
  const AppSettings settings = app.shared->settings.copy();
  const CastConfig& cast = settings.cast;
  // Here, too, numbers above the removed one go down by one: pgm:3 becomes pgm:2 and vfit:2
  // becomes vfit:1. In vpgm:3:20 only the screen changes, not the 20. A recorder of the removed
  // screen, pgm:1, goes on with screen 0, unlike the mix cue above.
  EXPECT_THAT((std::vector{cast.recorders[0].source, cast.recorders[1].source, cast.recorders[2].source, cast.streams[0].source, cast.ndi_source}),
              testing::ElementsAre("pgm:2", "clean:0", "pgm:0", "vpgm:2:20", "vfit:1"));
  EXPECT_EQ(settings.multiview.channel, 2u);
  EXPECT_EQ(last.find(app), kept);
  // number still gives the 3 it was made with, although its screen now stands at place 2.
  EXPECT_EQ(last.number(), 3u);
  EXPECT_EQ(first.find(app), get_channel(app, 0));
  // Place 2 is now the followed screen itself, so find must come back empty instead of turning to
  // another one.
  ASSERT_TRUE(remove_output_channel(app, 2));
  EXPECT_FALSE(last.find(app));
}

TEST_F(Channels, AStatusSaysWhereThePictureIsAndWhatIsWrong) {
  ASSERT_TRUE(match_output_channels(app, std::vector<OutputSettings>(2)));
  OutputStatus active = build_output_status(*get_channel(app, 0)), other = build_output_status(*get_channel(app, 1));
  EXPECT_FALSE(active.hidden);
  // Neither screen has a monitor. Only the active one can stand in the console's tile, so the
  // other is hidden and says so in its warning.
  EXPECT_TRUE(other.hidden);
  EXPECT_THAT(*other.warning, testing::StartsWith("Single-screen test mode: "));

  OutputSettings settings;
  // Takes the monitor that the console is on. The output then covers all of it, 1600 by 900, which
  // the status reports as the same screen.
  settings.monitor = list_monitors().at(0).device;
  apply_output_settings(*get_channel(app, 0), settings);
  OutputStatus same = build_output_status(*get_channel(app, 0));
  EXPECT_TRUE(same.same_screen);
  EXPECT_EQ(same.console_monitor, settings.monitor);
  EXPECT_EQ(same.warning, "The control screen is the same as the output screen!");
  Json sent = last_event("main", "output-status");
  EXPECT_EQ(sent["mode"].text_or(""), "monitor");
  EXPECT_EQ(sent["rect"].dump(), "[0,0,1600,900]");
  EXPECT_EQ(sent["overlays"].as_array()->size(), 8u);
  // The whole text is compared, so the names of the fields have to come in alphabetical order and
  // the numbers without a fraction.
  EXPECT_EQ(sent["monitors"].dump(), R"([{"device":")" + settings.monitor + R"(","h":900,"primary":true,"w":1600,"x":0,"y":0}])");

  // Another name, but the same corner of the desktop: 1024 by 768 at 0, 0 lies over the console's
  // monitor. The two must be taken for the same screen by where they lie, not by their names.
  add_monitor("MIRROR", "1024/300x768/200+0+0");
  settings.monitor = "MIRROR";
  OutputChannel& screen = *get_channel(app, 0);
  apply_output_settings(screen, settings);
  EXPECT_TRUE(build_output_status(screen).same_screen);
  EXPECT_FALSE(build_output_status(screen).in_tile) << "the operator has chosen it";

  // Goes back to no monitor first, so that the next call really is a new choice of MIRROR, this
  // time made by the program and not by the operator.
  apply_output_settings(screen, {});
  apply_output_settings(screen, settings, MonitorChoice::Programs);
  EXPECT_TRUE(build_output_status(screen).in_tile) << "nobody asked the operator whether Program may cover the console";
  EXPECT_EQ(build_output_status(screen).warning, "The projector mirrors this screen: extend the desktop");
  set_output_released(screen, false);  // FULLSCREEN, which asks
  EXPECT_FALSE(build_output_status(screen).in_tile);
}

TEST_F(Channels, APageThatHasLoadedGetsWhatItMissed) {
  add_output_page_commands(app);
  OutputChannel& screen = add_screen({100, 100, 640, 360});
  const std::string page = window_label("program", screen);
  CuePtr cue = make_cue(SourceKind::Image);
  ASSERT_TRUE(set_program_render(screen, RenderImage{"/a.png"}, cue, Transition::Wipe));
  EXPECT_EQ(last_event(page, "render")["settings"]["transition"].text_or(""), "Wipe");
  ASSERT_TRUE(set_program_render(screen, RenderImage{"/b.png"}, cue));
  forget_events();
  const auto* ready = app.commands.find("program_ready");
  ASSERT_TRUE(ready);
  // The command goes by the label of the window that calls it. From the console it succeeds but
  // sends nothing, because main is not the program page of a screen.
  EXPECT_TRUE(ready->body(CommandArgs("program_ready", {}, "main")));
  EXPECT_EQ(count_events(page, "render"), 0u);
  EXPECT_TRUE(ready->body(CommandArgs("program_ready", {}, page)));
  // The page gets only the picture that is on now, /b.png, and not the one before it; the Wipe of
  // that earlier change must not be played again. It is also told whether the output is released.
  EXPECT_EQ(last_event(page, "render")["render"]["path"].text_or(""), "/b.png");
  EXPECT_EQ(last_event(page, "render")["settings"]["transition"].text_or(""), "Cut");
  EXPECT_EQ(count_events(page, "released"), 1u);
}

TEST_F(Channels, AFilmWithALogoOverItGoesOnWhenItsPageWasLoadedAgain) {
  add_output_page_commands(app);
  OutputChannel& screen = add_screen({100, 100, 640, 360});
  const std::string page = window_label("program", screen);
  // The test keeps the receiving end and gives the sender to the engine handle, so it can read
  // whatever is asked of the engine. No engine runs here.
  auto requests = make_channel<PostedRequest>();
  auto board = std::make_shared<EngineBoard>();
  auto state = std::make_shared<EngineSnapshot>();
  // The snapshot names the channel by the number of its window, which is how the page that reports
  // ready is matched with what the engine has on Program.
  state->channels.emplace_back().window = screen.window_number;
  // The film is one layer of two, so it has to be looked for inside the RenderMulti; the render as
  // a whole is not a video.
  const RenderMulti picture{{{RenderVideo{"/a.mp4"}, {}}, {RenderImage{"/logo.png", {}}, {}}}};
  state->channels[0].program = BusState{make_cue(SourceKind::Video, "/a.mp4"), {}, picture};
  *board->latest.lock() = state;
  app.engine = std::make_shared<EngineHandle>(std::move(requests.sender), board);
  // The last report before the reload: 20 seconds into a film of 60. The page would begin again at
  // 0, so a seek to 20 must be sent.
  store_video_report(page, {.source = "/a.mp4", .duration = 60, .position = 20, .run = "0/0"});
  EXPECT_TRUE(app.commands.find("program_ready")->body(CommandArgs("program_ready", {}, page)));
  auto sent = requests.receiver.try_receive();
  ASSERT_TRUE(sent);
  EXPECT_EQ(std::get<VideoSeek>(std::get<request::VideoControl>(sent->request).op).t, 20);
}

TEST_F(Channels, ARecordedPictureMakesNoSound) {
  ChannelPtr channel = new_virtual_channel_state(app, 640, 360);
  // create_output_windows gets nothing but the window number, so the channel is registered before
  // it is called.
  register_virtual_channel(channel);
  ASSERT_TRUE(create_output_windows(channel->window_number));
  // Two layers that could both be heard. Each has to carry its own muted flag, as must a stream
  // that is the whole picture.
  RenderMulti layers{{{RenderVideo{"/a.mp4"}, {}}, {RenderStream{"http://localhost/"}, {}}}};
  ASSERT_TRUE(set_program_render(*channel, layers, nullptr));
  Json items = last_event(window_label("program", *channel), "render")["render"]["items"];
  for (const Json& item : *items.as_array()) EXPECT_TRUE(item["render"]["muted"].bool_or(false));
  ASSERT_TRUE(set_program_render(*channel, RenderStream{"http://localhost/"}, nullptr));
  EXPECT_TRUE(last_event(window_label("program", *channel), "render")["render"]["muted"].bool_or(false));
  ASSERT_TRUE(set_program_render(*channel, RenderBrowser{"https://example.org"}, make_cue(SourceKind::WebPage)));
  // A web page has a window of its own, so the sound is switched off at that window and not
  // through the render event.
  EXPECT_TRUE(fake_web_windows().muted(web_window_label(*channel, false)));
  emit_output_status(*channel);
  // The console has no place for a recorded picture among its screens, so no status may be sent
  // for it.
  EXPECT_EQ(count_events("main", "output-status"), 0u);
}

TEST_F(Channels, WhichCuesCanBeOverlays) {
  // Stands in for the receiver and always fails, so that a stream cue must hand on this very error
  // text.
  set_live_input_starter([](const Cue&) -> Result<std::string> { return fail("no receiver"); });
  // Writes a file of one byte and returns its path. That is enough here, since the kind of an
  // overlay is told from the cue and the ending of the name, not from the contents.
  const auto file = [&](const char* name) {
    std::ofstream(folder.path() / name) << "x";
    return (folder.path() / name).string();
  };
  struct Case {
    SourceKind kind;
    std::string source, answer;
  };
  // The answer is the kind of the item or, when it is refused, the text of the error. a.TIF and
  // CANVA.com are there to show that capital letters make no difference.
  for (const Case& each : {Case{SourceKind::Image, file("a.png"), "image"}, {SourceKind::Image, file("a.TIF"), "TIFF images cannot be overlays - use PNG"},
                           {SourceKind::Video, file("a.mp4"), "video"}, {SourceKind::WebPage, "https://example.org", "web"},
                           {SourceKind::WebPage, "https://www.CANVA.com/x", "Only images, videos and web pages can be overlays (Canva, PDF and PowerPoint cannot)"},
                           {SourceKind::Image, "/none.png", "File not found: /none.png"}, {SourceKind::Stream, "rtmp://x", "no receiver"}, {SourceKind::Camera, "Cam", "camera"}}) {
    auto item = build_overlay_item(app, *make_cue(each.kind, each.source));
    EXPECT_EQ(item ? item->kind : item.error().text, each.answer);
    if (item && each.kind == SourceKind::Video) {
      EXPECT_TRUE(item->loop);
      // The file is removed on purpose: keep_file must still succeed for the item's src, so the
      // film has to be held from the moment the item is built.
      std::filesystem::remove(each.source);
      EXPECT_TRUE(keep_file(item->src)) << "its page asks for it again at every round";
    }
    if (item && each.kind == SourceKind::Camera) {
      EXPECT_EQ(item->src, "|Cam|1920|1080|30");  // found by its name
    }
  }
  // Layers over a picture: the picture is the lowest, with its own layout.
  CuePtr logo = make_cue(SourceKind::Image, file("logo.png"));
  // The layer refers to the logo only by its id, so the cue has to be in the show before the item
  // is built.
  app.shared->show.lock()->cues = {logo};
  Cue cue = *make_cue(SourceKind::Image, file("a.png"));
  cue.layout = InputLayout{.zoom = 3};
  cue.input_layers = {{logo->id, {.zoom = 0.2f}}};
  auto item = build_overlay_item(app, cue);
  ASSERT_TRUE(item);
  // The picture comes first with its own zoom of 3, then the logo with 0.2. The item as a whole
  // has no layout, since the zoom of 3 would otherwise count twice.
  ASSERT_EQ(item->subs.size(), 2u);
  EXPECT_EQ(item->subs[0].layout->zoom, 3);
  EXPECT_EQ(item->subs[1].layout->zoom, 0.2f);
  EXPECT_FALSE(item->layout);

  // An edited layout, and a switched sound, reach the picture, wherever it stands.
  OutputChannel& screen = add_screen({100, 100, 640, 360});
  set_overlay_slot(screen, 2, false, *item);
  cue.layout->zoom = 4;
  cue.muted = true;
  // The slot holds an item built earlier. The change has to be carried into the layer that came
  // from this cue, subs[0], and again must not become a layout of the whole.
  refresh_output_for_cue(screen, cue);
  EXPECT_EQ(get_overlay_slots(screen, false)[2]->subs[0].layout->zoom, 4);
  EXPECT_TRUE(get_overlay_slots(screen, false)[2]->subs[0].muted);
  EXPECT_FALSE(get_overlay_slots(screen, false)[2]->layout);
  Cue silent = *logo;
  silent.muted = true;
  refresh_output_for_cue(screen, silent);
  EXPECT_TRUE(get_overlay_slots(screen, false)[2]->subs[1].muted);

  // This output may hide an overlay that the console still sees.
  OutputSettings settings = get_output_settings(screen);
  // One bit for each slot: 4 is 1 shifted left by 2, so slot 2 is hidden. Its place in the list
  // sent to the page becomes null, so the other slots keep their numbers, while the console's
  // status still has the item.
  settings.hide_overlays = 4;
  apply_output_settings(screen, settings);
  EXPECT_TRUE((*last_event(window_label("overlay", screen), "overlays").as_array())[2].is_null());
  EXPECT_FALSE((*last_event("main", "output-status")["overlays"].as_array())[2].is_null());
  EXPECT_EQ(last_event(window_label("overlay", screen), "overlay-fx").as_array()->size(), 8u);
}

TEST(OpenedShow, LeavesProgramOnItsProjectorAndTheConsoleInSight) {
  // Builds outputs that differ only in their monitor, one for each name, so that a case can be
  // written as three short lists.
  const auto on = [](const std::vector<std::string>& devices) {
    std::vector<OutputSettings> outputs(devices.size());
    for (size_t i = 0; i < devices.size(); ++i) outputs[i].monitor = devices[i];
    return outputs;
  };
  using Devices = std::vector<std::string>;
  struct Case {
    Devices present, opened, result;
  };
  // Each case lists the monitors in use now, those in the opened show, and the outcome. A monitor
  // that is plugged in wins, as in the first case. DP-7 is not there, so the output stays on
  // HDMI-1; if a second output asks for HDMI-1 as well, that one is left without a monitor,
  // because no two may share it.
  for (const Case& one : std::vector<Case>{
           {{"HDMI-1", "HDMI-2"}, {"HDMI-2", "HDMI-1"}, {"HDMI-2", "HDMI-1"}},
           {{"HDMI-1"}, {"DP-7"}, {"HDMI-1"}},
           {{"HDMI-1"}, {""}, {"HDMI-1"}},
           {{"DP-7"}, {""}, {""}},
           {{"HDMI-1"}, {"DP-7", "HDMI-1"}, {"HDMI-1", ""}},
           {{"HDMI-1"}, {"eDP-1"}, {"HDMI-1"}},
           {{""}, {"eDP-1"}, {""}},
           {{"eDP-1"}, {"eDP-1"}, {"eDP-1"}},
           {{""}, {"DP-7"}, {"DP-7"}},  // its projector may still be plugged in
       }) {
    auto outputs = on(one.opened);
    // eDP-1 is the console's monitor. An opened show can't move Program onto it from HDMI-1 or
    // from no monitor, but an output that is already there stays.
    keep_places(outputs, on(one.present), {{.device = "eDP-1"}, {.device = "HDMI-1"}, {.device = "HDMI-2"}}, "eDP-1");
    EXPECT_EQ(outputs, on(one.result)) << one.present[0] << " " << one.opened[0];
  }
}

TEST(BackgroundTasks, AreSwitchedOffByName) {
  // all and 1 switch off every task; otherwise the value is a list of names with commas, and the
  // spaces around them don't count. Capitals do: ALL is taken for a name and leaves zorder
  // running.
  for (auto [value, zorder] : {std::pair{"all", true}, {"1", true}, {" zorder , mixer ", true}, {"status", false}, {"ALL", false}}) {
    setenv("ZUNO_NO_BG", value, 1);
    EXPECT_EQ(is_background_task_disabled("zorder"), zorder) << value;
  }
  // Taken out of the environment again, both to check the plain case and because tests that run
  // later in the same process would see it.
  unsetenv("ZUNO_NO_BG");
  EXPECT_FALSE(is_background_task_disabled("zorder"));
}

}  // namespace
}  // namespace zuno
