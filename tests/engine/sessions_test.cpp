/*
 * Drives a running engine by sending it requests and checks what Preview, Program and the screens
 * show for videos, lists, pictures, documents, layered pictures, web pages and cameras. A test
 * makes cues, loads or takes them and reads the outcome back with query(). The test also speaks
 * for the page that plays a film: report(), store_video_report() and take_video_stats() tell where
 * the film stands, and the engine has to react by itself. What happens on a tick or in the
 * background is awaited with eventually(), whereas a plain EXPECT right after a send counts on the
 * query being answered after that request. The settings, the show list and the world are shared
 * with the engine and are changed in the middle of tests.
 */
#include <sys/stat.h>

#include <cmath>

#include "engine/video_stats.h"
#include "house.h"

namespace zuno {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;
using namespace std::chrono_literals;

class Sessions : public House {
 protected:
  // Network inputs send while the world is online.
  EngineServices services() override {
    // Starts from the services of House and replaces just the two for network inputs, so the rest
    // behaves as in other tests.
    EngineServices services = House::services();
    services.start_live_input = [](const Cue& cue) -> Result<std::string> {
      if (cue.source == "taken") return fail("its port is taken");
      return cue.source;
    };
    // The world is held by reference, so a test can cut off the senders later by setting online to
    // false.
    services.live_input_status = [&world = world](const std::string&) { return LiveInputStatus{"", world.online}; };
    return services;
  }
  // Goes to Program unless the last argument is false, which sends it to Preview.
  void control(VideoOp op, bool program = true) { send(request::VideoControl{op, screen_id(), program}); }
  void command(Action action) {
    // Sent as by an operator who takes his time.
    std::this_thread::sleep_for(160ms);
    send(request::ProgramCommand{screen_id(), action});
  }
  // Program must hold something, since the optional is read without a check. Tests that are not
  // sure of it wait for query().program first.
  SessionInfo program() { return query().program->info; }
  SessionInfo preview() { return query().preview->info; }
  // Reports right after a command are about the time before it.
  void settle() { std::this_thread::sleep_for(160ms); }
  // A name that starts with "no" gets a path in the folder but no file, which is how tests put
  // missing entries into a list. The prefix alone decides, so a name like "north.mp4" would be
  // missing too.
  std::shared_ptr<Cue> list(SourceKind kind, std::vector<std::string> names) {
    auto made = cue(kind, "");
    made->list = ListCfg{};
    for (const std::string& name : names) {
      made->list->files.push_back(name.starts_with("no") ? (folder / name).string() : file(name));
    }
    return made;
  }
};

// Follows one clip from Preview to Program and back. Values out of range are brought into range on
// the way: volume 250 becomes 100, a speed that is not a number becomes 1.
TEST_F(Sessions, video_does_what_the_page_is_told) {
  start(1);
  auto clip = video("a.mp4");
  clip->volume = 250;
  clip->speed = std::numeric_limits<float>::quiet_NaN();
  clip->audio_fx = AudioFx{};
  load(clip);
  ASSERT_TRUE(eventually([&] { return preview().state == SessionState::Ready; }));
  control(VideoSeek{12.5}, false);
  auto in_preview = std::get<RenderVideo>(query().preview->render);
  // Preview stays silent and still and leaves the sound effects out, even though the cue has them.
  // They appear once the clip is on air.
  EXPECT_TRUE(in_preview.muted && !in_preview.playing && !in_preview.fx);

  take();
  EXPECT_TRUE(eventually([&] { return video_on().playing; }));
  RenderVideo first = video_on();
  EXPECT_TRUE(first.playing && !first.muted && first.fx);
  EXPECT_EQ(first.seek_to, 12.5);  // where Preview stood
  EXPECT_EQ(first.volume, 100);
  EXPECT_EQ(first.rate, 1);

  control(VideoSeek{-3});
  EXPECT_EQ(video_on().seek_to, 0);
  // The page is told of a jump by a changed seek counter, as the position alone could be the same
  // as before.
  EXPECT_NE(video_on().seek, first.seek);
  control(VideoSeek{std::nan("")});
  EXPECT_EQ(video_on().seek_to, 0);
  control(VideoVolume{40});
  control(VideoMute{true});
  control(VideoLoop{true});
  // Speed 10 is cut to 4, and the infinite one sent next must not disturb that.
  control(VideoSpeed{10});
  control(VideoSpeed{std::numeric_limits<float>::infinity()});
  RenderVideo changed = video_on();
  EXPECT_EQ(changed.volume, 40);
  EXPECT_TRUE(changed.muted && changed.looped);
  EXPECT_EQ(changed.rate, 4);

  // A step back rewinds and waits: the restart counter goes up by one and the clip stands still
  // until the next step forward starts it.
  command(Action::PrevStep);
  EXPECT_EQ(video_on().restart, first.restart + 1);
  EXPECT_FALSE(video_on().playing);
  command(Action::NextStep);
  EXPECT_TRUE(video_on().playing);
  command(Action::PlayPause);
  EXPECT_FALSE(video_on().playing);

  // What was changed on air goes along when the next TAKE puts the clip back into Preview, with its position.
  app.shared->settings.lock()->swap_on_take = true;
  settle();
  // The page reports 21.5 s of 60, standing still. This is the position that has to come back with
  // the clip, not the 0 of the last seek.
  report(1, clip->source, 21.5, 60, false);
  put_on_air(picture("b.png"));
  EXPECT_EQ(query().preview->cue->id, clip->id);
  ASSERT_TRUE(eventually([&] { return preview().state == SessionState::Ready; }));
  auto back = std::get<RenderVideo>(query().preview->render);
  // The cue itself was never set to loop, so this can only come from the VideoLoop sent while the
  // clip was on air.
  EXPECT_TRUE(back.looped);
  EXPECT_EQ(back.seek_to, 21.5);
}

// Plays a clip between its marks at 2 s and 4 s, first looping, then stopping, and then one that
// has a mark-in only. The page merely reports positions; the engine turns them into seeks and
// pauses.
TEST_F(Sessions, video_obeys_its_marks) {
  start(1);
  auto clip = video("a.mp4");
  clip->mark_in = 2;
  clip->mark_out = 4;
  clip->loop_video = true;
  put_on_air(clip);
  RenderVideo first = video_on();
  EXPECT_EQ(first.seek_to, 2);

  settle();
  // Position 5 lies past the mark-out at 4. It must not count, because the report names another
  // file.
  report(1, file("other.mp4"), 5);  // the page still plays what was there before
  settle();
  EXPECT_EQ(video_on().seek, first.seek);
  // No report follows this one, so the engine has to add the time that has passed to 3.9 to find
  // that 4 is reached. Looping then shows as a new seek to 2.
  report(1, clip->source, 3.9);  // the time until the next report is worked out
  EXPECT_TRUE(eventually([&] { return video_on().seek != first.seek; }));
  EXPECT_TRUE(video_on().playing);
  EXPECT_EQ(video_on().seek_to, 2);

  control(VideoLoop{false});
  std::this_thread::sleep_for(1500ms);  // a mark-out is obeyed once, however long the page takes
  // With the loop off, passing the mark stops the clip and seeks to 4, so that it stands on the
  // picture of the mark although the page had run on to 4.1.
  report(1, clip->source, 4.1);
  EXPECT_TRUE(eventually([&] { return !video_on().playing; }));
  EXPECT_EQ(video_on().seek_to, 4);

  // Moving the mark-in shows its picture while the clip stands still.
  auto edited = std::make_shared<Cue>(*clip);
  edited->mark_in = 3;
  // The clip stands still at 4 at this moment, so the jump to 3 comes from the edit alone.
  send(request::CueUpdated{edited});
  EXPECT_EQ(video_on().seek_to, 3);

  // Without a mark-out it ends with its file, and begins again at the mark-in all the same.
  auto trimmed = video("b.mp4");
  trimmed->mark_in = 2;
  trimmed->loop_video = true;
  put_on_air(trimmed);
  first = video_on();
  // A page that loops by itself starts at 0. The engine therefore keeps the loop to itself when
  // there is a mark-in, and seeks to 2 once the end is reported.
  EXPECT_FALSE(first.looped) << "the page would go back to 0";
  settle();
  report(1, trimmed->source, 60, 60, false);
  EXPECT_TRUE(eventually([&] { return video_on().seek != first.seek; }));
  EXPECT_TRUE(video_on().playing);
  EXPECT_EQ(video_on().seek_to, 2);
}

// Sound and loop travel in optional fields of the request beside the cue. A field that is set
// changes the running session, an empty one leaves it as it is, whatever the cue says.
TEST_F(Sessions, sound_that_is_set_while_an_input_waits_holds_on_air) {
  start(1);
  auto clip = video("a.mp4");
  load(clip);
  auto edited = std::make_shared<Cue>(*clip);
  edited->muted = edited->loop_video = true;
  // Sets mute, loop and a volume of 30 while the clip still waits in Preview; the take has to
  // carry all three along.
  send(request::CueUpdated{edited, true, true, 30});
  take();
  EXPECT_TRUE(eventually([&] { return video_on().playing; }));
  EXPECT_TRUE(video_on().muted && video_on().looped);
  EXPECT_EQ(video_on().volume, 30);

  // Only the mute is given. The clip stays looped on air although this cue does not loop.
  send(request::CueUpdated{clip, false});
  EXPECT_TRUE(!video_on().muted && video_on().looped);
  control(VideoMute{true});
  // The cue says unmuted, but no sound field is set, so the mute made by hand on Program survives.
  send(request::CueUpdated{clip});  // an edit of something else
  EXPECT_TRUE(video_on().muted);
}

// The same film runs on two screens, and the request names the second one. The first must keep its
// sound, its loop and its volume of 100.
TEST_F(Sessions, sound_that_is_set_on_one_screen_stays_on_the_others) {
  start(2);
  const auto film = video("a.mp4");
  for (uint64_t ch : {0, 1}) put_on_air(film, ch);
  load(film);
  auto edited = std::make_shared<Cue>(*film);
  edited->muted = edited->loop_video = true;
  send(request::CueUpdated{edited, true, true, 30, screen_id(1)});
  EXPECT_TRUE(video_on(1).muted && video_on(1).looped);
  EXPECT_EQ(video_on(1).volume, 30);
  EXPECT_FALSE(video_on(0).muted || video_on(0).looped);
  EXPECT_EQ(video_on(0).volume, 100);
  EXPECT_TRUE(query().preview->cue->muted);  // what is taken next begins with the newest
}

// The input stands in Preview and on Program when it is muted. Program is then ended and Preview
// taken, so the mute must have reached the waiting session as well. A film and a web page are
// tried in turn.
TEST_F(Sessions, what_is_muted_on_air_is_silent_when_preview_brings_it_back) {
  start(1);
  const auto film = video("a.mp4"), page = cue(SourceKind::WebPage, "https://example.org/");
  for (const auto& input : {film, page}) {
    put_on_air(input);
    load(input);
    ASSERT_TRUE(eventually([&] { return preview().state == SessionState::Ready; }));
    auto edited = std::make_shared<Cue>(*input);
    edited->muted = true;
    send(request::CueUpdated{edited, true});
    // Empties Program, so that the wait for a value below sees the new take and not the run before
    // it.
    send(request::EndProgram{screen_id()});
    take();
    ASSERT_TRUE(eventually([&] { return query().program.has_value(); }));
    EXPECT_TRUE(query().program->cue->muted);
  }
}

// The list moves on when the page reports the end of the current file. Missing files are left out,
// so the four names make three items, and after the last one the list stops because it does not
// loop.
TEST_F(Sessions, video_list_goes_from_file_to_file) {
  start(1);
  auto clips = list(SourceKind::Video, {"one.mp4", "no.mp4", "two.mp4", "jingle.mp4"});
  put_on_air(clips);
  EXPECT_EQ(program().item_count, 3u);
  auto playing = [&] { return file_of(video_on()); };
  auto path = [&](const std::string& name) { return (folder / name).string(); };

  settle();
  // A report from the middle comes first, so that the engine has seen this file running before its
  // end is reported.
  report(1, path("one.mp4"), 5, 10);
  std::this_thread::sleep_for(300ms);  // a tick sees it well before its end
  report(1, path("one.mp4"), 10, 10, false);
  EXPECT_TRUE(eventually([&] { return playing() == "two.mp4"; }));
  settle();
  report(1, path("two.mp4"), 5, 10);
  std::this_thread::sleep_for(300ms);
  report(1, path("two.mp4"), 10, 10, false);
  EXPECT_TRUE(eventually([&] { return playing() == "jingle.mp4"; }));
  EXPECT_EQ(program().item_index, 3u);
  settle();
  // The film lasts 0.4 s and its first report is already its end. That must count, though no tick
  // saw it playing.
  report(1, path("jingle.mp4"), 0.4, 0.4, false);  // too short to be seen before its end
  EXPECT_TRUE(eventually([&] { return !video_on().playing; }));

  // Starts at the end of the list: one step on leads round to the first file, a step back from
  // there stays on it, and another step on reaches the second. Each step raises the restart
  // counter, even the one that keeps the file.
  for (auto [step, file] : std::vector<std::pair<Action, std::string>>{
           {Action::NextItem, "one.mp4"}, {Action::PrevItem, "one.mp4"}, {Action::NextItem, "two.mp4"}}) {
    uint32_t before = video_on().restart;
    command(step);
    EXPECT_TRUE(eventually([&] { return video_on().restart == before + 1; }));
    EXPECT_EQ(playing(), file);
  }
  // An item past the end leads to the last one.
  send(request::ProgramGoto{screen_id(), 99});
  EXPECT_TRUE(eventually([&] { return playing() == "jingle.mp4"; }));

  // Loading the same cue again looks at the files anew. The file made in between brings the count
  // from 3 to 4.
  load(clips);
  file("no.mp4");  // has come meanwhile
  load(clips);
  EXPECT_TRUE(eventually([&] { return preview().item_count == 4; }));

  load(list(SourceKind::Video, {"no1.mp4", "no2.mp4"}));
  EXPECT_TRUE(eventually([&] { return preview().error == "no file of the list was found"; }));
}

// A file that the page fails to play must not hold up the list. This list loops, so it also needs
// a limit for the case that none of its files can be played.
TEST_F(Sessions, video_list_passes_over_what_the_page_cannot_play) {
  start(1);
  auto clips = list(SourceKind::Video, {"one.mp4", "torn.mp4", "two.mp4"});
  clips->loop_video = true;
  put_on_air(clips);
  auto playing = [&] { return file_of(video_on()); };
  // Reports an error for whatever is on Program at the moment of the call. The source is built
  // from the current path, so the report fits the file even after the list has moved on.
  auto page_fails = [&] {
    VideoStats stats;
    stats.error = 4;
    stats.src = "zuno://files" + std::get<RenderVideo>(query().program->render).path;
    take_video_stats(*app.engine, services(), "program-1", stats);
  };
  command(Action::NextItem);
  ASSERT_TRUE(eventually([&] { return playing() == "torn.mp4"; }));
  page_fails();
  ASSERT_TRUE(eventually([&] { return playing() == "two.mp4"; }));
  EXPECT_TRUE(video_on().playing);
  // When none can be played it does not go round for ever.
  EXPECT_TRUE(eventually([&] { return page_fails(), !video_on().playing; }));
}

// Films without a ready copy are passed over but keep their numbers: with early.mov left out,
// one.mp4 is still item 2. A list with nothing ready reports an error instead.
TEST_F(Sessions, video_list_leaves_out_films_whose_copy_is_still_being_made) {
  start(1);
  load(list(SourceKind::Video, {"only.mov"}));
  EXPECT_TRUE(eventually([&] { return preview().error == "being converted"; }));

  put_on_air(list(SourceKind::Video, {"early.mov", "one.mp4", "late.mov"}));
  EXPECT_EQ(file_of(video_on()), "one.mp4");
  EXPECT_EQ(program().item_index, 2u);
  settle();
  report(1, folder / "one.mp4", 5, 10);
  std::this_thread::sleep_for(300ms);
  // The only file left is still being converted, so the list stops here as if it had ended.
  report(1, folder / "one.mp4", 10, 10, false);
  EXPECT_TRUE(eventually([&] { return !video_on().playing; }));
  EXPECT_EQ(file_of(video_on()), "one.mp4");  // its last picture stays
  EXPECT_EQ(program().item_index, 2u);

  // Once the copy is there, the same session can step to it without being loaded again.
  file("late.mov", "converted");
  command(Action::NextItem);
  EXPECT_TRUE(eventually([&] { return file_of(video_on()) == "late.mov"; }));
}

// A changed file must show in Preview without touching what is on air. Here the new content shows
// as a path that starts with "/new", and Program keeps the old path until the take.
TEST_F(Sessions, picture_chosen_again_is_shown_as_its_file_is_now) {
  start(1);
  auto logo = picture("logo.png");
  put_on_air(logo);
  file("logo.png", "new");
  load(logo);
  auto shown = [&](const RenderSpec& view) { return std::get<RenderImage>(view).path; };
  EXPECT_TRUE(eventually([&] { return shown(query().preview->render) == "/new" + logo->source; }));
  EXPECT_EQ(shown(query().program->render), logo->source);
  take();
  EXPECT_TRUE(eventually([&] { return shown(screens[0]->last()) == "/new" + logo->source; }));
}

// The rule for a single picture holds for a list as well, although the cue is the same one that is
// on air.
TEST_F(Sessions, photo_list_chosen_again_is_shown_as_its_files_are_now) {
  start(1);
  auto photos = list(SourceKind::Image, {"1.png", "2.png"});
  put_on_air(photos);
  file("1.png", "new");
  load(photos);
  auto shown = [&](const RenderSpec& view) { return std::get<RenderImage>(view).path; };
  EXPECT_TRUE(eventually([&] { return shown(query().preview->render).starts_with("/new/"); }));
  take();
  EXPECT_TRUE(eventually([&] { return shown(screens[0]->last()).starts_with("/new/"); }));
}

// Named pipes stand in for photos that are slow to read, because reading one waits until somebody
// writes to it. Their names start with "no" so that list() makes no files there, as mkfifo fails
// on a path that exists.
TEST_F(Sessions, photo_list_opens_with_the_photos_that_are_ready) {
  start(1);
  auto photos = list(SourceKind::Image, {"no_copy1.png", "no_copy2.png"});
  for (const std::string& path : photos->list->files) ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);  // read when it is written
  photos->list->interval_s = 1;
  load(photos);
  {
    // Opening a pipe for writing waits for its reader, so getting past this line proves that the
    // list has begun to read. The end of the block closes the pipe, which gives the reader its end
    // of file.
    std::ofstream first(photos->list->files[0]);  // opens once the list reads it
    std::this_thread::sleep_for(600ms);
    first << "x";
  }
  EXPECT_TRUE(eventually([&] { return preview().state == SessionState::Ready; }));
  // One photo is enough to be ready. The second is still waiting for its writer, but it is counted
  // among the items already.
  EXPECT_THAT(preview().thumbnails, SizeIs(1));
  EXPECT_EQ(preview().item_count, 2u);
  // Writes to the second pipe and so lets its reader finish.
  file("no_copy2.png");
  EXPECT_TRUE(eventually([&] { return preview().thumbnails.size() == 2; }));
}

// Two of the four photos cannot be shown. One is skipped on loading, which leaves three items, and
// the screen must see nothing but 1.png and 2.png. The photos turn by themselves on Program only
// and stop at the last.
TEST_F(Sessions, photos_go_on_by_themselves_on_program) {
  start(1);
  auto photos = list(SourceKind::Image, {"1.png", "broken.png", "gone.png", "2.png"});
  photos->list->interval_s = 1;
  std::filesystem::remove(folder / "gone.png");  // after it was looked at
  load(photos);
  EXPECT_TRUE(eventually([&] { return preview().warning == "1 photos skipped (missing / unreadable)"; }));
  EXPECT_FALSE(preview().playing);
  take();
  EXPECT_TRUE(eventually([&] {
    const auto program = query().program;
    return program && !program->info.playing;
  }));
  EXPECT_THAT(screens[0]->files(), ElementsAre("1.png", "2.png"));
  // The list already stands at its end, at item 3 of 3, and a step on keeps it there.
  command(Action::NextItem);
  EXPECT_EQ(program().item_index, 3u);
  command(Action::PrevItem);
  auto view = std::get<RenderImage>(query().program->render);
  // The next photo is named ahead of time so that the page can fetch it before it is needed.
  EXPECT_THAT(view.preload, ElementsAre(HasSubstr("2.png")));
  take();  // it begins anew
  // The step back had left 2.png, so seeing it again means that the list has run by itself once
  // more.
  EXPECT_TRUE(eventually([&] { return file_of(screens[0]->last()) == "2.png"; }));

  load(list(SourceKind::Image, {"broken.png"}));
  EXPECT_TRUE(eventually([&] { return preview().error == "no usable photo in the list"; }));
}

// Pages are drawn in the background, and the test decides when each is done. Until then Program
// keeps its last picture, never black, while the page number moves on at once.
TEST_F(Sessions, pdf_keeps_the_old_page_until_the_new_one_is_made) {
  start(1);
  // Puts a page into the given state and wakes the engine, so that it looks at the renderer
  // without waiting for a tick.
  auto make = [&](uint32_t page, PdfPageState state = PdfPageState::Ready) {
    world.renderer.lock()->made[page] = {state, "damaged page"};
    app.engine->poll();
  };
  auto on_air = [&] {
    RenderSpec view = query().program->render;
    // Gives an empty text when Program holds no picture, so that a check fails plainly instead of
    // throwing.
    return std::holds_alternative<RenderImage>(view) ? std::get<RenderImage>(view).path : std::string();
  };
  put_on_air(picture("a.png"));
  auto document = cue(SourceKind::Pdf, file("a.pdf"));
  // The document has 20 pages, so a start at 99 ends up on the last one.
  document->start_index = 99;
  load(document);
  EXPECT_TRUE(eventually([&] { return preview().item_index == 20; }));
  send(request::PreviewGoto{screen_id(), 2});
  // Page 2 is not drawn yet, and Preview makes do with its small picture. Program does not: the
  // take below waits for the full page.
  EXPECT_TRUE(eventually([&] { return file_of(query().preview->render) == "thumb2.png"; }));

  // Program waits for the page, and the engine for nobody.
  take();
  EXPECT_EQ(query().program->cue->display_name, "a.png");
  make(2);
  EXPECT_TRUE(eventually([&] { return on_air() == "zupage:doc-p2-1280x720"; }));
  EXPECT_THAT(screens[0]->files(), Not(Contains("black")));
  EXPECT_EQ(world.renderer.lock()->kept, 2u);

  make(3);
  EXPECT_TRUE(eventually([&] {
    return std::get<RenderImage>(query().program->render).preload == std::vector<std::string>{"zupage:doc-p3-1280x720"};
  }));
  command(Action::NextItem);
  // Page 3 was preloaded, so the step shows it without any waiting.
  EXPECT_EQ(on_air(), "zupage:doc-p3-1280x720");
  send(request::ProgramGoto{screen_id(), 15});
  // The number is 15 at once while the picture is still page 3, because page 15 has not been
  // drawn.
  EXPECT_EQ(program().item_index, 15u);
  EXPECT_EQ(on_air(), "zupage:doc-p3-1280x720");
  world.renderer.lock()->made[15].state = PdfPageState::Missing;  // withdrawn by somebody
  world.renderer.lock()->wishes.clear();
  // The engine has to notice that the page it waits for is gone and ask for it again; otherwise
  // Program would wait for ever.
  EXPECT_TRUE(eventually([&] { return world.renderer.lock()->made[15].state == PdfPageState::Queued; }));
  // A page that cannot be drawn leaves a warning, and the last good picture stays on air.
  make(15, PdfPageState::Failed);
  EXPECT_TRUE(eventually([&] { return program().warning == "damaged page"; }));
  EXPECT_EQ(on_air(), "zupage:doc-p3-1280x720");

  // The page is drawn anew for an output of another size.
  screens[0]->size = {1920, 1080};
  make(15);
  // The size is part of the page's name. After the change from 1280x720 to 1920x1080 the page on
  // air needs a new one.
  send(request::RefreshProgram{screen_id()});
  EXPECT_TRUE(eventually([&] { return on_air() == "zupage:doc-p15-1920x1080"; }));

  // A document that was edited meanwhile is opened again.
  ++world.renderer.lock()->edition;
  world.renderer.lock()->pages = 7;
  load(document);
  EXPECT_TRUE(eventually([&] { return preview().item_count == 7; }));

  put_on_air(picture("b.png"));  // the document goes back into Preview
  load(picture("c.png"));
  // Neither Preview nor Program shows the document any longer, so its last view must have been
  // given back.
  EXPECT_TRUE(eventually([&] { return world.renderer.lock()->views == 0; }));
}

// One cue shows several inputs of the show list. Six layers are given: gone is not in the list and
// broken has no picture, which leaves four items and a warning that names both troubles.
TEST_F(Sessions, layers_make_one_picture) {
  start(1);
  auto logo = picture("logo.png"), clip = video("clip.mp4"), gone = picture("gone.png"), broken = picture("broken.png");
  auto camera = cue(SourceKind::Camera, "Front"), films = list(SourceKind::Video, {"1.mp4", "2.mp4"});
  films->source = films->list->files.front();
  app.shared->show.lock()->cues = {logo, clip, broken, camera, films};
  auto layer = [](const CuePtr& cue, float zoom) {
    LayerCfg made{cue->id, {}};
    made.layout.zoom = zoom;
    return made;
  };
  auto view = cue(SourceKind::Image, "");
  view->layers = {layer(clip, 0.5f), layer(logo, 1), layer(gone, 1), layer(broken, 1), layer(camera, 1), layer(films, 0.5f)};
  put_on_air(view);
  EXPECT_EQ(program().warning, "broken.png: no picture; 1 layers refer to inputs that no longer exist");
  auto items = [&] { return std::get<RenderMulti>(query().program->render).items; };
  ASSERT_EQ(items().size(), 4u);
  // At half size the lighter copy of the film is enough.
  EXPECT_EQ(file_of(items()[0].render), "clip.mp4.small");
  EXPECT_EQ(file_of(items()[1].render), "logo.png");
  EXPECT_EQ(file_of(items()[3].render), "1.mp4");  // a lighter copy of it would play for all films of the list

  // A moved layer moves; the video in it goes on.
  auto moved = std::make_shared<Cue>(*view);
  moved->layers = {layer(clip, 0.5f), layer(logo, 1), layer(broken, 1), layer(camera, 1), layer(films, 0.5f)};
  (*moved->layers)[0].layout.x = 0.25f;
  auto before = std::get<RenderVideo>(items()[0].render);
  // The new cue also drops the layer that referred to nothing. The film's render must stay equal
  // in every field, since a changed restart or seek would make the page jump.
  send(request::CueUpdated{moved});
  EXPECT_EQ(items()[0].layout.x, 0.25f);
  EXPECT_EQ(std::get<RenderVideo>(items()[0].render), before);
  // One press stops and starts the picture as a whole.
  command(Action::PlayPause);
  EXPECT_FALSE(program().playing);
  command(Action::PlayPause);
  EXPECT_TRUE(program().playing);

  // What is set for an input in the list holds in every picture.
  auto edited = std::make_shared<Cue>(*clip);
  edited->mark_out = 5;
  // The request names the clip, not the picture on air. The engine has to find the clip among the
  // layers and change it there.
  send(request::CueUpdated{edited, true, true});
  EXPECT_TRUE(std::get<RenderVideo>(items()[0].render).muted);
  EXPECT_TRUE(std::get<RenderVideo>(items()[0].render).looped);
  // Leaves the mute alone and ends the loop, so that the new mark-out at 5 stops the film instead
  // of sending it back.
  send(request::CueUpdated{edited, {}, false});

  // The marks hold for the lighter copy, too.
  settle();
  // The report names the lighter copy, as that is what the page plays. Position 6 lies past the
  // mark at 5.
  report(1, clip->source + ".small", 6);
  EXPECT_TRUE(eventually([&] { return !std::get<RenderVideo>(items()[0].render).playing; }));

  view = cue(SourceKind::Image, "");
  view->layers = {layer(gone, 1)};
  load(view);
  EXPECT_EQ(preview().error, "no layer can be shown");
}

// The first input cannot be started, but its layer stays as an empty item, so the second keeps its
// place. An input that stops sending later is named in the error.
TEST_F(Sessions, network_inputs_keep_their_place_in_a_picture) {
  start(1);
  const auto guest = cue(SourceKind::Stream, "guest"), late = cue(SourceKind::Stream, "taken");
  app.shared->show.lock()->cues = {guest, late};
  auto view = cue(SourceKind::Image, "");
  view->layers = {LayerCfg{late->id, {}}, LayerCfg{guest->id, {}}};
  put_on_air(view);
  const auto items = std::get<RenderMulti>(query().program->render).items;
  ASSERT_EQ(items.size(), 2u);
  EXPECT_EQ(items[0].render, RenderSpec{});
  EXPECT_EQ(program().warning, "taken: its port is taken");
  world.online = false;
  EXPECT_TRUE(eventually([&] { return program().error == "guest has stopped sending, the picture stands still"; }));
}

TEST_F(Sessions, two_parts_of_one_film_side_by_side_end_at_their_own_marks) {
  start(1);
  auto film = video("film.mp4"), part = std::make_shared<Cue>(*film);
  // The copy still carries the film's id. Layers refer to inputs by id, so without a new one both
  // would show the same input.
  part->id = new_uuid().value();
  part->mark_in = 30;
  part->mark_out = 40;
  app.shared->show.lock()->cues = {film, part};
  auto view = cue(SourceKind::Image, "");
  view->layers = {LayerCfg{film->id, {}}, LayerCfg{part->id, {}}};
  put_on_air(view);
  auto on_air = [&](size_t i) { return std::get<RenderVideo>(std::get<RenderMulti>(query().program->render).items[i].render); };
  settle();
  // Both parts play the same file, so the path cannot tell their reports apart. The run text, made
  // of the restart and seek counters, does.
  const auto tell = [&](const RenderVideo& one, double position, bool lowest) {
    const std::string run = fmt::format("{}/{}", one.restart, one.seek);
    store_video_report("program-1", {.source = one.path, .duration = 60, .position = position, .playing = true, .run = run}, lowest);
  };
  tell(on_air(0), 10, true);
  // 40.5 is past the mark-out of the part at 40. The whole film has no mark and must go on.
  tell(on_air(1), 40.5, false);
  EXPECT_TRUE(eventually([&] { return !on_air(1).playing; }));
  EXPECT_TRUE(on_air(0).playing);
}

// Steps on a layered picture go to the document, and the film beside it stays untouched.
TEST_F(Sessions, pages_beside_a_film_turn_without_it) {
  start(1);
  auto clip = video("clip.mp4"), document = cue(SourceKind::Pdf, file("a.pdf"));
  app.shared->show.lock()->cues = {clip, document};
  for (uint32_t page = 1; page <= 20; ++page) world.renderer.lock()->made[page].state = PdfPageState::Ready;
  auto view = cue(SourceKind::Image, "");
  view->layers = {LayerCfg{clip->id, {}}, LayerCfg{document->id, {}}};
  load(view);
  EXPECT_TRUE(eventually([&] { return preview().state == SessionState::Ready; }));
  // Three steps from page 1 lead to page 4, where Program has to begin.
  for (int i = 0; i < 3; ++i) send(request::PreviewStep{screen_id(), true});
  take();
  EXPECT_TRUE(eventually([&] { return query().program.has_value(); }));
  auto part = [&](size_t i) { return std::get<RenderMulti>(query().program->render).items[i].render; };
  EXPECT_EQ(std::get<RenderImage>(part(1)).path, "zupage:doc-p4-1280x720");  // as Preview showed it

  const RenderSpec film = part(0);
  command(Action::PrevItem);
  EXPECT_EQ(std::get<RenderImage>(part(1)).path, "zupage:doc-p3-1280x720");
  // The whole render is compared, so a restart, a seek or a pause of the film would show.
  EXPECT_EQ(part(0), film);
}

// The end of a film is told once, whether it comes from the file, the mark-out, a loop or a
// failure. Old reports that still come in from the page must not tell it again.
TEST_F(Sessions, films_tell_once_that_they_have_played_through) {
  start(1);
  // Waits for the first end, gives a wrong second one 600 ms to turn up, then takes the list away
  // so that the next case starts empty.
  const auto ends = [&] {  // with time for a second one
    EXPECT_TRUE(eventually([&] { return !world.ended.lock()->empty(); }));
    std::this_thread::sleep_for(600ms);
    return std::exchange(*world.ended.lock(), {});
  };
  auto film = video("film.mp4"), marked = video("marked.mp4"), looped = video("looped.mp4"), broken = video("broken.mp4");
  marked->mark_out = 4;
  looped->loop_video = true;

  put_on_air(film);
  settle();
  report(1, film->source, 60, 60, false);
  EXPECT_THAT(ends(), ElementsAre("film.mp4 on 1"));

  // Taken again, while the page still tells of the end of the first run.
  send(request::TakeCue{.screen = screen_id(), .cue = film, .from_start = true});
  ASSERT_TRUE(eventually([&] { return video_on().playing; }));
  const auto tell = [&](double position, bool playing, const std::string& run) {
    store_video_report("program-1", {.source = film->source, .duration = 60, .position = position, .playing = playing, .run = run});
  };
  settle();
  // This run text belongs to the run before the new take, so the film has to play on. The same
  // position with the current counters ends it.
  tell(60, false, "0/0");
  std::this_thread::sleep_for(600ms);
  EXPECT_TRUE(video_on().playing);
  tell(60, false, fmt::format("{}/{}", video_on().restart, video_on().seek));
  EXPECT_THAT(ends(), ElementsAre("film.mp4 on 1"));

  put_on_air(marked);
  settle();
  report(1, marked->source, 3.9);
  EXPECT_THAT(ends(), ElementsAre("marked.mp4 on 1"));

  put_on_air(looped);
  settle();
  report(1, looped->source, 59.7);
  EXPECT_THAT(ends(), ElementsAre("looped.mp4 on 1, begins again"));

  put_on_air(broken);
  settle();
  store_video_report("program-1", {.source = broken->source, .failed = true});
  EXPECT_THAT(ends(), ElementsAre("broken.mp4 on 1, failed"));

  auto films = list(SourceKind::Video, {"short.mp4", "long.mp4"});
  put_on_air(films);
  settle();
  report(1, folder / "short.mp4", 3, 3, false);
  ASSERT_TRUE(eventually([&] { return file_of(video_on()) == "long.mp4"; }));
  settle();
  // Repeats the end of the file that was just left. It must neither end the list nor move it on,
  // as only the end of the last file counts.
  report(1, folder / "short.mp4", 3, 3, false);  // it has not gone on yet
  std::this_thread::sleep_for(600ms);
  EXPECT_THAT(world.ended.copy(), testing::IsEmpty());
  report(1, folder / "long.mp4", 12, 12, false);
  EXPECT_THAT(ends(), ElementsAre(HasSubstr(" on 1")));
}

// A take that is lent uses Preview only for a moment: afterwards Preview holds what it held
// before, here even though swap_on_take is set. A choice the operator makes in the meantime wins
// over it.
TEST_F(Sessions, preview_that_was_lent_comes_back_as_it_was) {
  start(1);
  app.shared->settings.lock()->swap_on_take = true;
  auto a = picture("a.png"), b = picture("b.png"), chosen = picture("chosen.png"), film = video("film.mp4");
  const auto lend = [&](const CuePtr& cue) {
    send(request::TakeCue{.screen = screen_id(), .cue = cue, .lent = true});
    EXPECT_TRUE(eventually([&] { return query().program && query().program->cue->id == cue->id; }));
  };
  const auto in_preview = [&] {
    const auto preview = query().preview;
    return preview ? preview->cue->display_name : "nothing";
  };
  lend(a);
  // Preview was empty before, so it has to be empty again.
  EXPECT_EQ(in_preview(), "nothing");
  load(film);
  ASSERT_TRUE(eventually([&] { return preview().state == SessionState::Ready; }));
  control(VideoSeek{12.5}, false);
  lend(b);
  // An ordinary swap would have put a.png here. The film comes back instead, together with its
  // position of 12.5.
  EXPECT_EQ(in_preview(), "film.mp4");
  ASSERT_TRUE(eventually([&] { return preview().state == SessionState::Ready; }));
  EXPECT_EQ(std::get<RenderVideo>(query().preview->render).seek_to, 12.5);
  lend(b);  // it is there already
  EXPECT_TRUE(eventually([&] { return in_preview() == "film.mp4"; }));

  // Chosen while the next entry is on its way.
  send(request::LoadPreview{.cue = a, .index = {}, .screen = screen_id(), .lent = true});
  load(chosen);
  take();
  EXPECT_TRUE(eventually([&] { return query().program->cue->id == chosen->id; }));
  // The operator's own choice ends the loan, so this take swaps as usual and b.png comes down from
  // Program.
  EXPECT_EQ(in_preview(), "b.png");

  load(film);
  send(request::TakeCue{.screen = screen_id(), .cue = cue(SourceKind::Video, "/missing.mp4"), .lent = true});
  // The lent entry cannot be opened, and the film gets its place back all the same.
  EXPECT_TRUE(eventually([&] { return in_preview() == "film.mp4"; }));

  // CUT while an entry that goes on air by itself still stands in Preview.
  load(a);
  send(request::TakeCue{.screen = screen_id(), .cue = cue(SourceKind::Video, "/missing.mp4"), .lent = true});
  // What is taken is the operator's a.png, not the entry that stands in for it.
  take();
  EXPECT_TRUE(eventually([&] { return query().program->cue->id == a->id; }));

  // Asked for again, it comes after another choice in Preview, and never into another take.
  world.pdf_is_slow = true;
  auto deck = cue(SourceKind::Pdf, file("deck.pdf"));
  send(request::TakeCue{.screen = screen_id(), .cue = deck});
  send(request::TakeCue{.screen = screen_id(), .cue = b, .lent = true, .again = true});
  // The slow document is still waiting to go on air. The repeated request has to give way and
  // leave it in Preview.
  EXPECT_EQ(in_preview(), "deck.pdf");
  load(film);
  send(request::TakeCue{.screen = screen_id(), .cue = b, .lent = true, .again = true});
  EXPECT_TRUE(eventually([&] { return query().program->cue->id == b->id; }));
  EXPECT_EQ(in_preview(), "film.mp4");
  world.pdf_is_slow = false;
}

// The film has ended and is no longer playing. A press that merely resumed it would leave it at
// its last picture, so the engine has to restart it.
TEST_F(Sessions, an_ended_film_starts_again_with_one_press) {
  start(1);
  auto clip = video("clip.mp4");
  put_on_air(clip);
  settle();
  report(1, clip->source, 60, 60, false);
  EXPECT_TRUE(eventually([&] { return program().video->ended; }));
  const uint32_t before = video_on().restart;
  command(Action::PlayPause);
  EXPECT_TRUE(video_on().playing);
  EXPECT_EQ(video_on().restart, before + 1);
  EXPECT_FALSE(program().video->ended);
}

// Taking from the start means from the mark-in, here 2, even when the film is on air already. It
// is not a lasting setting: the film later returns to Preview at 21.5, where it was last reported.
TEST_F(Sessions, a_film_on_air_can_be_taken_from_its_start_and_keeps_its_place_later) {
  start(1);
  app.shared->settings.lock()->swap_on_take = true;
  auto clip = video("clip.mp4");
  clip->mark_in = 2;
  const auto from_start = [&] { send(request::TakeCue{.screen = screen_id(), .cue = clip, .from_start = true}); };
  from_start();
  ASSERT_TRUE(eventually([&] { return query().program && video_on().playing; }));
  settle();
  report(1, clip->source, 30);
  const uint32_t before = video_on().seek;
  from_start();
  EXPECT_TRUE(eventually([&] { return video_on().seek != before; }));
  EXPECT_EQ(video_on().seek_to, 2);
  settle();
  report(1, clip->source, 21.5, 60, false);
  put_on_air(picture("b.png"));
  ASSERT_TRUE(eventually([&] { return preview().state == SessionState::Ready; }));
  EXPECT_EQ(std::get<RenderVideo>(query().preview->render).seek_to, 21.5);
}

// The page acts on changed counters only. Setting the film to playing again is not enough, so
// restart or seek has to change too, whether or not the start is asked for.
TEST_F(Sessions, a_multi_view_taken_again_plays_its_ended_film) {
  start(1);
  auto clip = video("clip.mp4");
  app.shared->show.lock()->cues = {clip};
  auto view = cue(SourceKind::Image, "");
  view->layers = {LayerCfg{clip->id, {}}};
  put_on_air(view);
  const auto film = [&] { return std::get<RenderVideo>(std::get<RenderMulti>(query().program->render).items[0].render); };
  for (const bool from_start : {false, true}) {
    settle();
    const RenderVideo before = film();
    const std::string run = fmt::format("{}/{}", before.restart, before.seek);
    // Position and length are both 60 and playing is left unset, so the film counts as ended.
    store_video_report("program-1", {.source = clip->source, .duration = 60, .position = 60, .run = run});
    ASSERT_TRUE(eventually([&] { return !film().playing; }));
    send(request::TakeCue{.screen = screen_id(), .cue = view, .from_start = from_start});
    EXPECT_TRUE(eventually([&] { return film().playing; }));
    EXPECT_TRUE(film().restart != before.restart || film().seek != before.seek) << "the page would stand at the end";
  }
}

// The spare is a copy of the camera and keeps its id. The layer refers to that id, so taking the
// view again has to look it up in the show list and not reuse the camera found the first time.
TEST_F(Sessions, a_multi_view_taken_again_shows_the_spare_camera) {
  start(1);
  const auto camera = cue(SourceKind::Camera, "Broken"), spare = std::make_shared<Cue>(*camera);
  spare->source = "Spare";
  app.shared->show.lock()->cues = {camera};
  auto view = cue(SourceKind::Image, "");
  view->layers = {LayerCfg{camera->id, {}}};
  put_on_air(view);
  app.shared->show.lock()->cues = {spare};
  const auto on_air = [&] { return std::get<RenderCamera>(std::get<RenderMulti>(query().program->render).items[0].render).label; };
  send(request::TakeCue{.screen = screen_id(), .cue = view});
  EXPECT_TRUE(eventually([&] { return on_air() == "Spare"; }));
}

// Layers over a clip turn its render into several items with the clip first. Seeks, loop, volume
// and page numbers still have to reach the cue itself, as if it stood alone.
TEST_F(Sessions, a_cue_with_layers_over_it_stays_that_cue) {
  start(1);
  auto logo = picture("logo.png");
  app.shared->show.lock()->cues = {logo};
  auto clip = video("clip.mp4");
  clip->input_layers = {LayerCfg{logo->id, {}}};
  load(clip);
  // Set in Preview, the position has to survive the take inside the layered picture.
  control(VideoSeek{7}, false);
  take();
  EXPECT_TRUE(eventually([&] { return query().program.has_value(); }));
  auto video = [&] { return std::get<RenderVideo>(std::get<RenderMulti>(query().program->render).items[0].render); };
  EXPECT_EQ(video().seek_to, 7);
  control(VideoSeek{9});
  EXPECT_EQ(video().seek_to, 9);
  control(VideoLoop{true});
  EXPECT_TRUE(query().program->cue->loop_video);  // so the loop goes with it to another bus
  control(VideoVolume{40});
  EXPECT_EQ(program().video, (VideoFlags{.looped = true, .volume = 40}));  // what its fader in the mixer shows

  // A document goes on air at the page that Preview shows.
  auto document = cue(SourceKind::Pdf, file("a.pdf"));
  for (uint32_t page = 1; page <= 20; ++page) world.renderer.lock()->made[page].state = PdfPageState::Ready;
  load(document);
  send(request::PreviewGoto{screen_id(), 5});
  EXPECT_TRUE(eventually([&] { return preview().item_index == 5; }));
  document = std::make_shared<Cue>(*document);
  document->input_layers = clip->input_layers;
  // The same document is loaded again with a layer added and no page given. Page 5 has to be
  // carried over from Preview.
  send(request::LoadPreview{document, {}, screen_id(), true});
  take();
  EXPECT_TRUE(eventually([&] { return query().program->cue->id == document->id; }));
  EXPECT_EQ(program().item_index, 5u);
}

// The warning in Preview depends on the address: an ordinary page, a Canva design, a lost network,
// an address in the local network or a file each get their own treatment.
TEST_F(Sessions, web_pages_say_what_to_expect) {
  start(1);
  auto page = cue(SourceKind::WebPage, "  HTTPS://example.org/a b  ");
  load(page);
  // Blanks around the address are cut off, those inside and the capital letters stay.
  EXPECT_EQ(query().preview->render, RenderSpec(RenderBrowser{"HTTPS://example.org/a b"}));
  EXPECT_THAT(*preview().warning, HasSubstr("CUT puts it on air instantly"));
  take();
  EXPECT_TRUE(eventually([&] { return query().program.has_value(); }));
  command(Action::NextStep);
  send(request::PreviewStep{screen_id(), false});
  // The answer comes after both steps, so they have reached the screen when it is read.
  query();
  EXPECT_THAT(*screens[0]->steps.lock(), ElementsAre("program forward", "preview back"));

  load(cue(SourceKind::WebPage, "https://www.canva.com/design/DAF/x/edit"));
  EXPECT_THAT(*preview().warning, HasSubstr("Canva is opening"));
  screens[0]->canva_ready = true;
  EXPECT_TRUE(eventually([&] { return preview().warning->starts_with("Canva ready in Preview"); }));
  load(cue(SourceKind::WebPage, "https://canva.link/abc"));
  EXPECT_THAT(*preview().warning, HasSubstr("Web page: live preview"));
  world.online = false;
  EXPECT_TRUE(eventually([&] { return preview().warning->starts_with("NETWORK LOST"); }));
  EXPECT_TRUE(eventually([&] { return recorder().logged("Network connection lost while Canva is on air"); }));

  // The world is still offline here. An address from a private range needs no internet, so the
  // usual warning appears; the user name and the port must not hide the host.
  load(cue(SourceKind::WebPage, "http://user@172.16.0.5:8080/scores"));  // in the hall's own network
  EXPECT_THAT(*preview().warning, HasSubstr("CUT puts it on air instantly"));

  load(cue(SourceKind::WebPage, file("menu #1?.html")));
  EXPECT_TRUE(eventually([&] { return preview().state == SessionState::Ready; }));
  auto url = std::get<RenderBrowser>(query().preview->render).url;
  // Blanks, # and ? in a file name are escaped. Left as they are, # and ? would start the fragment
  // and the query of the URL and cut the path short.
  EXPECT_TRUE(url.starts_with("file:///") && url.ends_with("/menu%20%231%3F.html")) << url;
}

// What the settings leave out is filled in one by one: without any it is 1920 by 1080 at 30, and
// with only a width of 1280 the height stays 1080.
TEST_F(Sessions, cameras_get_usual_sizes) {
  start(1);
  auto camera = cue(SourceKind::Camera, "Front");
  load(camera);
  EXPECT_EQ(query().preview->render, RenderSpec(RenderCamera{"Front", "", 1920, 1080, 30}));
  auto smaller = std::make_shared<Cue>(*camera);
  smaller->camera = CameraCfg{.device_id = "cam1", .width = 1280};
  load(smaller);  // another camera setting needs another session
  EXPECT_EQ(query().preview->render, RenderSpec(RenderCamera{"Front", "cam1", 1280, 1080, 30}));
}

}  // namespace
}  // namespace zuno
