/*
 * Checks what the program tells the operator about the health of an input, and which files it
 * offers for lists. The tests build cues with the helper below, hand them to check_input and
 * compare health and messages. Two go further: one lets the check start conversions of films, and
 * one runs the check of a whole show while a folder does not answer, where results arrive later
 * through the event sink.
 */
#include "media/input_check.h"

#include "media/file_lists.h"
#include "media/video_copies.h"
#include "media_fixture.h"
#include "platform/picture_files.h"
#include "state/app.h"
#include "state/events.h"
#include "state/save_queue.h"
#include "support/silent_drive.h"

namespace zuno {
namespace {

using InputCheckTest = MediaTest;

// Gives every cue another last byte in its id, so that layers can refer to each other's inputs.
// The number is one byte and shared by all tests of the process, so ids repeat after 256 cues. The
// change runs last and can override what was set before.
CuePtr cue(SourceKind kind, std::string source, const std::function<void(Cue&)>& change = {}) {
  static uint8_t number = 0;
  auto made = std::make_shared<Cue>();
  made->id.bytes[15] = ++number;
  made->kind = kind;
  made->source = std::move(source);
  if (change) change(*made);
  return made;
}

TEST_F(InputCheckTest, SaysWhatIsWrongWithAnInput) {
  const std::string photo = (folder / "a.png").string();
  ASSERT_TRUE(write_png(photo, {std::vector<uint8_t>(16), 2, 2}));
  const std::string none = (folder / "none.png").string();
  const std::string film = make_clip("film.mp4", "-c:v libx264 -pix_fmt yuv420p");
  // The source of a list is a missing file on purpose. The expected findings do not mention it, so
  // with a list only the list counts.
  const auto list = [&](SourceKind kind, std::vector<std::string> files) {
    return cue(kind, none, [&](Cue& made) { made.list = ListCfg{std::move(files)}; });
  };
  // The capital letters in the address show that its beginning is compared without regard to case.
  const auto design = [&](std::optional<std::string> video) {
    return cue(SourceKind::WebPage, "HTTPS://www.canva.com/x", [&](Cue& made) { made.fallback_video = std::move(video); });
  };
  // These two are also passed to each check as the inputs of the show, where layers look up their
  // ids.
  const CuePtr layer = cue(SourceKind::Image, photo), slides = cue(SourceKind::PowerPoint, photo);
  const auto view = [&](std::vector<LayerCfg> layers) {
    return cue(SourceKind::Image, "", [&](Cue& made) { made.layers = std::move(layers); });
  };
  const auto text = [](CueHealth health, std::vector<std::string> issues) { return InputFinding{health, std::move(issues)}; };
  constexpr auto Ok = CueHealth::Ok, Warning = CueHealth::Warning, Bad = CueHealth::Error;

  // Missing files in a list give a warning as long as another can play, and an error when none is
  // left. In the view of two layers slides is counted as removed although it is in the show, so a
  // PowerPoint input does not pass as a layer. A web page may also be a file: an absolute path is
  // looked up on disk, anything else needs http or https.
  const std::pair<CuePtr, InputFinding> cases[] = {
      {layer, text(Ok, {})},
      {cue(SourceKind::Image, none), text(Bad, {"File not found: " + none})},
      {cue(SourceKind::Image, folder.string()), text(Bad, {"File not found: " + folder.string()})},
      {cue(SourceKind::Video, write("empty.mp4", "")), text(Bad, {"Empty file (0 bytes)"})},
      {cue(SourceKind::Video, write("torn.mp4", "no film")),
       text(Bad, {"video is corrupt or unsupported: Invalid data found when processing input"})},
      {cue(SourceKind::Pdf, make_pdf("a.pdf", 12)), text(Ok, {"12 pages"})},
      {slides, text(CueHealth::Unknown, {"Analyzing with PowerPoint..."})},
      {list(SourceKind::Image, {photo, none, photo}), text(Warning, {"3 photos", "1 files not found (skipped)"})},
      {list(SourceKind::Video, {}), text(Bad, {"0 items", "No file of the list was found"})},
      {view({{layer->id, {}}, {slides->id, {}}}), text(Warning, {"2 layers", "1 layers refer to removed inputs"})},
      {view({}), text(Bad, {"0 layers", "No layer input exists any more"})},
      {cue(SourceKind::WebPage, "example.org"), text(Bad, {"The web address must start with https:// or http://"})},
      {cue(SourceKind::WebPage, none), text(Bad, {"File not found: " + none})},
      {cue(SourceKind::WebPage, photo), text(Ok, {})},
      {design({}), text(Warning, {"No fallback MP4 in case the network drops"})},
      {design(none), text(Warning, {"Fallback MP4 not found: " + none})},
      {design(film), text(Ok, {})},
  };
  for (const auto& [input, expected] : cases) {
    const InputFinding found = check_input(*input, {layer, slides});
    EXPECT_EQ(found.health, expected.health) << input->source;
    EXPECT_EQ(found.issues, expected.issues) << input->source;
  }
}

TEST_F(InputCheckTest, EveryFilmThatAnInputCanPlayIsConverted) {
  const std::string film = make_clip("film.mp4", "-c:v libx264 -pix_fmt yuv420p");
  const std::string old = make_clip("old.mp4", "-c:v mpeg4");
  // The film that needs no conversion comes first, so a check that stopped at the first file would
  // miss the second.
  const CuePtr list = cue(SourceKind::Video, film, [&](Cue& made) { made.list = ListCfg{{film, old}}; });
  const CuePtr page = cue(SourceKind::WebPage, "https://example.org", [&](Cue& made) { made.fallback_video = old; });
  for (const CuePtr& input : {list, page}) {
    const InputFinding found = check_input(*input, {});
    EXPECT_EQ(found.health, CueHealth::Warning);
    // The end of the message is a progress that changes while the conversion runs, so only its
    // beginning and its last character are compared.
    EXPECT_TRUE(found.issues.back().starts_with("old.mp4: ")) << found.issues.back();
    EXPECT_TRUE(found.issues.back().ends_with("%")) << found.issues.back();
  }
}

// Two films that differ only in how opaque they are: 255 is fully opaque, 99 lets the background
// through. Both have a finished copy, so the warning can only come from the transparency that the
// copy loses.
TEST_F(InputCheckTest, AFilmThatTheCopyMakesOpaqueIsNotCalledFine) {
  for (const auto& [opacity, health] : {std::pair("255", CueHealth::Ok), std::pair("99", CueHealth::Warning)}) {
    const std::string how = fmt::format("-c:v prores_ks -an -vf format=argb,lutrgb=a={} -pix_fmt yuva444p10le", opacity);
    const std::string film = make_clip(fmt::format("{}.mov", opacity), how);
    const auto copy = *get_converted_video_path(film);
    std::filesystem::create_directories(copy.parent_path());
    // Any content will do, for the file stands in the place where the converted film is looked
    // for. Its folder has to exist first, as a stream does not make one.
    std::ofstream(copy) << "copy";
    EXPECT_EQ(check_input(*cue(SourceKind::Video, film), {}).health, health) << opacity;
  }
}

TEST_F(InputCheckTest, ADriveThatHasGoneAwayHoldsUpItsOwnInputsOnly) {
  std::filesystem::create_directory(folder / "away");
  App& app = *new App;  // the program keeps it for life, too
  app.shared->show.lock()->cues = {cue(SourceKind::Image, write("away/empty.png", "")), cue(SourceKind::Image, folder / "here/none.png")};
  // Asks the show anew each time, so that a finding that arrived in between is seen.
  const auto health = [&](size_t input) { return app.shared->cues()[input]->health; };
  std::atomic<int> published = 0;
  set_event_sink([&](const auto&...) { ++published; });
  {
    // The folder is silent only in this block. run_input_check has to return while it is, with the
    // first input still unknown and the second already judged.
    const SilentDrive away(folder / "away");
    run_input_check(app, app.shared->cues());
    EXPECT_EQ(health(0), CueHealth::Unknown);
    EXPECT_EQ(health(1), CueHealth::Error);
  }
  // The check held up by the drive goes on after the block and reports on its own: one event per
  // input makes two.
  EXPECT_TRUE(wait_until([&] { return published == 2; }));
  EXPECT_EQ(health(0), CueHealth::Error);
  // The sink refers to a local variable and must be gone before the test ends. The saves have to
  // be finished, too, before the fixture removes the folder.
  set_event_sink({});
  wait_until_saved();
}

TEST_F(InputCheckTest, FoldersGiveTheFilesThatSuit) {
  write("B.JPG", "");
  write("a.png", "");
  write("._a.png", "");  // as macOS leaves it on a stick
  write("c.txt", "");
  write(".mp4", "");
  std::filesystem::create_directory(folder / "d.jpg");
  // Sorted without regard to case, or B.JPG would come first. The folder d.jpg is left out despite
  // its name, and so is .mp4, which is a name without an ending.
  EXPECT_EQ(*list_folder(folder.string(), false),
            (std::vector<std::string>{(folder / "a.png").string(), (folder / "B.JPG").string()}));
  EXPECT_TRUE(list_folder(folder.string(), true)->empty());
  // A folder that cannot be read gives an error, so it is not mistaken for an empty one.
  EXPECT_EQ(list_folder((folder / "none").string(), true).error().text, "No such file or directory");
  EXPECT_TRUE(is_list_media(true, "Song.OGA") && !is_list_media(true, "movie.mkv") && !is_list_media(false, "photo.jfif"));
}

// The order depends on nothing but the id and the number of files, so it can be worked out again
// at any time without being stored. The letters are fixed here: another way of shuffling would
// change the order of lists already in use. Two files may well stay as they were.
TEST(FileList, ShufflesTheSameWayEachTime) {
  Cue cue;
  cue.id = *parse_uuid("00000000-0000-4000-8000-000000000001");
  EXPECT_TRUE(build_list_play_order(cue).empty());
  const auto order = [&](std::vector<std::string> files) {
    cue.list = ListCfg{std::move(files), 0, true};
    std::string joined;
    for (const std::string& file : build_list_play_order(cue)) joined += file;
    return joined;
  };
  EXPECT_EQ(order({"a", "b"}), "ab");
  EXPECT_EQ(order({"a", "b", "c"}), "cba");
  EXPECT_EQ(order({"a", "b", "c", "d", "e"}), "ecdba");
}

}  // namespace
}  // namespace zuno
