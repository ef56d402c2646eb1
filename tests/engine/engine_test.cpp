/*
 * Drives a running engine with requests and checks the snapshots it returns, the views its fake
 * screens record, the published events and the saved program state. The engine works on its own
 * thread, so later results are polled with eventually(), and the checks rely on a query() being
 * answered after the requests sent before it. Places in `screens` count from 0 but window numbers
 * from 1, so place 1 is window 2.
 */
#include "base/record.h"
#include "house.h"
#include "state/program_state.h"

namespace zuno {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using namespace std::chrono_literals;

class Engine : public House {};

TEST_F(Engine, shows_a_picture_and_says_so) {
  start(2);
  CuePtr a = picture("a.png");
  load(a, 1);
  // A healthy file is open when the next request is answered.
  EXPECT_TRUE(eventually([&] { return query(1).preview->info.state == SessionState::Ready; }));
  EXPECT_THAT(screens[1]->files(), IsEmpty());
  take(1);
  ASSERT_TRUE(eventually([&] { return query(1).program.has_value(); }));
  EXPECT_EQ(query(1).program->cue, a);
  EXPECT_THAT(screens[1]->files(), ElementsAre("a.png"));
  EXPECT_THAT(screens[0]->files(), IsEmpty());
  EXPECT_EQ(app.engine->latest()->channels[1].program->cue, a);
  EXPECT_EQ(app.engine->latest()->channels[1].window, screen_id(1));

  // The cue stays in preview after it has gone on air, so channel 1 carries it in both, while
  // channel 0 remains empty.
  std::string json = last_event("engine");
  EXPECT_TRUE(json.starts_with(R"({"channels":[{"ch":0,"preview":null,"program":null,"lastError":null,)"
                               R"("source":"program","aux":null},{"ch":1,"preview":{"cue":{"id":)"))
      << json;
  EXPECT_THAT(json, HasSubstr(R"("info":{"state":"Ready","error":null,"warning":null,"itemIndex":1,"itemCount":1,)"
                              R"("step":0,"steps":0,"supportsSteps":false,"supportsPlay":false,"playing":false,)"
                              R"("livePreview":true,"positionKnown":true,"inTransition":false,"thumbnails":[)"));
  EXPECT_THAT(json, HasSubstr(R"("preparing":false,"standby":[]})"));
  // Saving runs behind the engine, so the record is polled. Channel 0 has an entry too, without a
  // cue.
  EXPECT_TRUE(eventually([&] {
    auto kept = load_program_state();
    return kept.size() == 2 && !kept[0].cue_id && kept[1].cue_id == a->id && kept[1].index == 1;
  }));
}

TEST_F(Engine, tells_the_console_of_every_request_and_of_no_idle_tick) {
  start(1);
  query();
  ASSERT_TRUE(eventually([&] { return count_events("engine") == 1; }));
  std::this_thread::sleep_for(600ms);  // two ticks: silence cannot be waited for otherwise
  EXPECT_EQ(count_events("engine"), 1u);
  // Refresh and the query publish one event each on top of the first: 1 + 2 = 3.
  send(request::Refresh{});
  query();
  EXPECT_TRUE(eventually([&] { return count_events("engine") == 3; }));
  EXPECT_TRUE(eventually([&] { return app.engine->pending() == 0; }));
}

TEST_F(Engine, keeps_program_on_air_when_a_file_is_broken) {
  start(1);
  CuePtr a = picture("a.png");
  put_on_air(a);
  // A folder is reported like a missing file, and broken.png has content but is refused by the
  // fixture's displayable_image(). Messages that end in a temporary path are given only up to it.
  for (const auto& [broken, message] : std::vector<std::pair<CuePtr, std::string>>{
           {cue(SourceKind::Image, "/no/such.png"), "file not found: /no/such.png"},
           {cue(SourceKind::Image, folder.path()), "file not found: "},
           {cue(SourceKind::Image, file("empty.png", "")), "empty file (0 bytes): "},
           {cue(SourceKind::Image, file("broken.png")), "no picture"},
           {cue(SourceKind::Video, "/no/such.mp4"), "file not found: /no/such.mp4"},
           {cue(SourceKind::Pdf, "/no/such.pdf"), "file not found: /no/such.pdf"},
           {cue(SourceKind::WebPage, "/no/such.html"), "file not found: /no/such.html"},
           {cue(SourceKind::WebPage, "ftp://somewhere"), "The web address must start with https:// or http://"},
           {cue(SourceKind::PowerPoint, file("talk.pptx")), "Presentations cannot be shown yet"},
           {cue(SourceKind::Stream, "srt://somewhere:9000"), "Network inputs cannot be shown yet"},
       }) {
    load(broken);
    // From the second case on, the preview already shows the Error of the case before, so this
    // wait depends on the load being handled ahead of the query.
    ASSERT_TRUE(eventually([&] { return query().preview->info.state == SessionState::Error; }));
    ChannelSnapshot state = query();
    EXPECT_THAT(*state.preview->info.error, HasSubstr(message));
    // The channel's error puts the action and the cue's name in front, as in "Load Preview
    // 'such.png': file not found: /no/such.png".
    EXPECT_THAT(*state.last_error, HasSubstr("Load Preview '" + broken->display_name + "': " + message));
    take();
    EXPECT_EQ(query().program->cue, a);
  }
  // One entry after ten takes of a failed preview: the picture was neither replaced nor sent
  // again.
  EXPECT_THAT(screens[0]->files(), ElementsAre("a.png"));
}

TEST_F(Engine, removes_a_screen_while_the_others_play_on) {
  start(3);
  std::vector<std::shared_ptr<Cue>> clips{video("one.mp4"), video("two.mp4"), video("three.mp4")};
  for (size_t ch = 0; ch < 3; ++ch) {
    clips[ch]->mark_out = 10;
    put_on_air(clips[ch], ch);
  }
  auto [slot, removed] = make_channel<Done>();
  send(request::RemoveOutput{std::move(slot), screen_id()});
  ASSERT_TRUE(removed.receive_for(10s));
  // Whoever still holds the removed screen must not reach its neighbour.
  send(request::EndProgram{screen_id()});
  EXPECT_FALSE(app.engine->query(screen_id()));
  EXPECT_EQ(query(1).program->cue, clips[1]);

  // Each goes by the reports of its own window.
  std::this_thread::sleep_for(200ms);  // reports right after a command are about the time before it
  // report() takes window numbers, not places. Window 2 stands at 3, before its mark_out of 10,
  // and window 3 at 11, past it, so only place 2 stops and seeks to 10. The report for window 1
  // must reach nobody.
  report(1, clips[0]->source, 11);
  report(2, clips[1]->source, 3);
  report(3, clips[2]->source, 11);
  EXPECT_TRUE(eventually([&] { return !video_on(2).playing; }));
  EXPECT_EQ(video_on(2).seek_to, 10);
  EXPECT_TRUE(video_on(1).playing);

  // A screen added later gets a number of its own.
  screens.push_back(std::make_shared<FakeScreen>(4));
  send(request::AddOutput{output(screens.back())});
  put_on_air(picture("a.png"), 3);
  // Channel numbers close up after the removal: windows 2, 3 and 4 are now channels 0, 1 and 2,
  // while places in `screens` stay.
  EXPECT_EQ(query(3).ch, 2u);
  EXPECT_EQ(query(2).program->cue, clips[2]);
}

TEST_F(Engine, tells_who_follows_program_of_every_cue_that_comes_and_goes) {
  start(2);
  auto a = picture("a.png"), b = picture("b.png");
  put_on_air(a);
  // The copy keeps the id of a, so neither the edit nor taking the same cue again may count as a
  // change of program.
  auto edited = std::make_shared<Cue>(*a);
  edited->volume = 10;
  send(request::CueUpdated{edited});
  put_on_air(a);
  put_on_air(b, 1);
  put_on_air(b);
  send(request::EndProgram{screen_id()});
  query();
  auto [slot, removed] = make_channel<Done>();
  send(request::RemoveOutput{std::move(slot), screen_id(1)});
  ASSERT_TRUE(removed.receive_for(10s));
  EXPECT_TRUE(eventually([&] { return world.program_changes.lock()->size() == 5; }));
  EXPECT_THAT(world.program_changes.copy(),
              ElementsAre("1: - to a.png", "2: - to b.png", "1: a.png to b.png", "1: b.png to -", "2: b.png to -"));
}

TEST_F(Engine, keeps_the_last_screen) {
  start(1);
  auto [slot, answer] = make_channel<Done>();
  send(request::RemoveOutput{std::move(slot), screen_id()});
  // The request is answered although the screen stays, so the caller does not wait in vain.
  EXPECT_TRUE(answer.receive_for(10s));
  EXPECT_TRUE(app.engine->query(screen_id()));
  auto began = std::chrono::steady_clock::now();
  EXPECT_FALSE(app.engine->query(ScreenId{9}));
  EXPECT_LT(std::chrono::steady_clock::now() - began, 10s);
}

TEST_F(Engine, lets_no_slow_source_hold_up_a_screen) {
  start(2);
  put_on_air(picture("a.png"), 1);
  world.pdf_is_slow = true;
  load(cue(SourceKind::Pdf, file("slow.pdf")));
  EXPECT_EQ(query().preview->info.state, SessionState::Loading);
  put_on_air(picture("b.png"), 1);
  EXPECT_EQ(file_of(screens[1]->last()), "b.png");
  EXPECT_EQ(query().preview->info.state, SessionState::Loading);
  // Releases the thread that waits in open_pdf(); until then the preview cannot leave Loading.
  world.pdf_is_slow = false;
  EXPECT_TRUE(eventually([&] { return query().preview->info.state == SessionState::Ready; }));
}

TEST_F(Engine, mirrors_preview_and_plays_inputs_on_virtual_outputs) {
  start(1);
  auto mirror = std::make_shared<FakeScreen>(1000), input = std::make_shared<FakeScreen>(1001);
  // Attached while the preview is empty, hence the "black" expected as the first view.
  send(request::SetVirtualOutput{VirtualOutputKind::PreviewMirror, screen_id(), "pvw", nullptr, output(mirror)});
  CuePtr a = picture("a.png"), b = picture("b.png");
  for (const CuePtr& each : {a, b}) {
    load(each);
    EXPECT_TRUE(eventually([&] { return file_of(mirror->last()) == each->display_name; }));
  }
  // Nothing has changed since b.png was mirrored, so this must not send it a second time.
  send(request::Refresh{});
  send(request::SetVirtualOutput{VirtualOutputKind::Input, screen_id(), "in", a, output(input)});
  EXPECT_TRUE(eventually([&] { return file_of(input->last()) == "a.png"; }));
  query();
  const auto mirrored = mirror->files();
  EXPECT_EQ(mirrored.front(), "black");
  EXPECT_EQ(std::ranges::adjacent_find(mirrored), mirrored.end()) << "the same picture is sent once";
  auto edited = std::make_shared<Cue>(*a);
  edited->source = b->source;
  send(request::CueUpdated{edited});
  EXPECT_TRUE(eventually([&] { return file_of(input->last()) == "b.png"; }));
  send(request::RemoveVirtualOutput{"in"});
  send(request::RemoveVirtualOutput{"in"});
  query();
  // output() shares ownership with the screen, so a count of 1 means that the engine has let go
  // and just the test's own reference is left.
  EXPECT_TRUE(eventually([&] { return input.use_count() == 1; }));
}

TEST_F(Engine, plays_an_input_by_itself_as_soon_as_it_can_be_opened) {
  start(1);
  auto input = std::make_shared<FakeScreen>(1001);
  // The file holds "x" for now, and playable_video() refuses a .mov until its content is
  // "converted".
  send(request::SetVirtualOutput{VirtualOutputKind::Input, screen_id(), "in", video("phone.mov"), output(input)});
  ASSERT_TRUE(eventually([&] { return recorder().logged("being converted"); }));
  // Only the file changes. No request follows, so the engine has to try again by itself.
  file("phone.mov", "converted");
  EXPECT_TRUE(eventually([&] { return file_of(input->last()) == "phone.mov"; }));
}

TEST_F(Engine, ends_for_good_and_leaves_what_was_on_air_on_record) {
  start(1);
  CuePtr a = picture("a.png");
  put_on_air(a);
  app.engine->stop();
  EXPECT_THAT(screens[0]->files(), ElementsAre("a.png", "black"));
  // The screen went black, yet the record must still name the cue: stopping does not count as
  // ending the program.
  EXPECT_TRUE(eventually([&] {
    auto kept = load_program_state();
    return kept.size() == 1 && kept[0].cue_id == a->id;
  }));
  // After the stop a request is logged and dropped instead of queued, so pending() stays 0 and a
  // query returns nothing.
  send(request::Refresh{});
  EXPECT_TRUE(recorder().logged("Engine thread has stopped"));
  EXPECT_EQ(app.engine->pending(), 0);
  EXPECT_FALSE(app.engine->query(screen_id()));
}

TEST_F(Engine, tells_overlay_pages_the_time_of_the_video) {
  start(2);
  auto clip = video("clip.mp4");
  put_on_air(clip, 0);
  put_on_air(picture("a.png"), 1);
  // The position lies past the end, 70 of 60 seconds, and must come out as 60.0.
  report(1, clip->source, 70, 60, false);
  // Window 2 shows a picture, so this report on the clip does not belong to its program, and the
  // time becomes null once only that window has overlays.
  report(2, clip->source, 3, 60, false);
  *world.with_overlays.lock() = {screen_id(0)};
  EXPECT_TRUE(eventually([&] { return last_event("video-time") == R"({"pos":60.0,"dur":60.0,"playing":false})"; }))
      << last_event("video-time");
  *world.with_overlays.lock() = {screen_id(1)};
  EXPECT_TRUE(eventually([&] { return last_event("video-time") == "null"; }));
}

}  // namespace
}  // namespace zuno
