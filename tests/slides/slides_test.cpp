/*
 * Follows a deck from its file to the screen: steps, fonts and links are read out of the archive,
 * the analysis is kept in the cache, a Preparation draws pictures on its thread, and slide shows
 * run against a small shell script in place of the presenter. Tests that need the cache point
 * ZUNO_DATA_DIR at a temporary folder before they touch a deck. Where run() goes on in a detached
 * thread, its object is made with new and not deleted, since the thread may still use it after the
 * test has returned. Tests learn of progress on those threads through channels or by polling with
 * comes_true.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "media/media_cache.h"
#include "platform/process.h"
#include "slides/com_value.h"
#include "slides/deck_file.h"
#include "platform/picture_files.h"
#include "slides/installed_fonts.h"
#include "slides/plain_colours.h"
#include "slides/ppt_meta.h"
#include "slides/slide_shows.h"
#include "support/silent_drive.h"
#include "support/zip_maker.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

TEST(Presenter, values_become_what_the_caller_needs) {
  struct Case {
    ComValue value;
    std::optional<int32_t> number;
    std::string text;  // or the reason why it is none
  };
  // Fractions are cut towards zero, so -3.9 becomes -3, and 1e12 is held at the largest int32_t.
  // True is -1, as COM has it. Only strings, whole numbers and the empty value turn into text; the
  // others give an error that describes them.
  const std::vector<Case> cases{
      {{}, {}, ""},
      {7, 7, "7"},
      {-3, -3, "-3"},
      {true, -1, "not a string: Bool(true)"},
      {3.9, 3, "not a string: F64(3.9)"},
      {-3.9, -3, "not a string: F64(-3.9)"},
      {1e12, 2147483647, "not a string: F64(1000000000000.0)"},
      {std::string("a\"b"), {}, "a\"b"},
      {Dispatch{"presentation/1"}, {}, "not a string: Disp(Dispatch)"},
  };
  for (const Case& each : cases) {
    const auto number = com_value_to_int(each.value);
    // A conversion that failed becomes an empty optional here, so it can be compared with a row
    // that expects no number.
    EXPECT_EQ(number ? std::optional(*number) : std::nullopt, each.number) << describe(each.value);
    const auto text = com_value_to_string(each.value);
    EXPECT_EQ(text ? *text : text.error().text, each.text);
  }
  // The code always follows in eight hexadecimal digits after a space; a message that ends in a
  // space therefore shows two.
  EXPECT_EQ((ComError{5, "Next: no"}).text(), "Next: no (0x00000005)");
  EXPECT_EQ((ComError{ComError::rejected, "Next: "}).text(), "Next:  (0x80010001)");
}

TEST(Presenter, calls_and_answers_survive_the_way) {
  // The string holds a line break and a quote on purpose: calls travel as one line each, so a raw
  // line break would cut this one in two.
  const PresenterCall call{9, "presentation/1/view", "Run",
                           {1, -2, 1.0, true, std::string("ä\n\"x"), Dispatch{"a/1"}, ComValue()}};
  const auto back = read_call(call_line(call));
  ASSERT_TRUE(back);
  EXPECT_EQ(back->object, call.object);
  EXPECT_EQ(back->args, call.args);
  EXPECT_EQ(call_line(call).find('\n'), std::string::npos);
  // Reading the line succeeds although the call failed: the failure is carried inside the result,
  // with its code.
  const auto refused = read_answer(answer_line({3, std::unexpected(ComError{ComError::disconnected, "gone"})}));
  ASSERT_TRUE(refused);
  EXPECT_EQ(refused->result.error().hr, ComError::disconnected);
}

TEST(Fonts, a_style_is_found_by_its_family) {
  // Style words are taken off the end one after the other: "Arial Bold Italic" also enters "arial
  // bold" and "arial", all in lower case. "UI" is no style, so "segoe" alone stays unknown.
  const auto names = font_names_of({"Arial Bold Italic", "Segoe UI Semibold", "Cambria"});
  for (const char* name : {"arial", "arial bold", "arial bold italic", "segoe ui", "segoe ui semibold", "cambria"}) {
    EXPECT_TRUE(names.contains(name)) << name;
  }
  EXPECT_FALSE(names.contains("segoe"));
}

TEST(Fonts, one_with_a_stand_in_of_the_same_widths_is_not_missing) {
  // Liberation Sans has the widths of Arial, and Carlito those of Calibri. Nothing in this list
  // does the same for Cambria or Courier New, so these two count as missing.
  const auto installed = font_names_of({"Liberation Sans", "Carlito", "Inter"});
  for (const char* name : {"Arial", "calibri", "Inter"}) EXPECT_TRUE(can_show_font(name, installed)) << name;
  for (const char* name : {"Cambria", "Courier New", "Corporate S"}) EXPECT_FALSE(can_show_font(name, installed)) << name;
}

TEST(SlidePictures, tell_whether_there_is_anything_to_wait_for) {
  const TemporaryFolder folder;
  // A ground, with a box in the middle of it.
  const auto slide = [&](uint8_t ground, uint8_t box) {
    BgraImage image{std::vector<uint8_t>(320 * 180 * 4, ground), 320, 180};
    // The box covers columns 120 to 199 and rows 70 to 109, which leaves 120 columns on either
    // side and 70 rows above and below. Each pixel has four bytes, all set to the same value.
    for (size_t y = 70; y < 110; ++y) std::fill_n(&image.bytes[(y * 320 + 120) * 4], 80 * 4, box);
    const std::string file = folder / "slide.png";
    EXPECT_TRUE(write_png(file, image));
    return file;
  };
  // The answer is 2 for a white slide, 1 for a black one and 0 for neither. With true the box has
  // to match as well; with false a white ground is enough, while a grey one still gives 0.
  EXPECT_EQ(plain_colours(slide(255, 255), true), 2);
  EXPECT_EQ(plain_colours(slide(0, 0), true), 1);
  EXPECT_EQ(plain_colours(slide(255, 0), true), 0);
  EXPECT_EQ(plain_colours(slide(255, 0), false), 2);  // the box may come with a click
  EXPECT_EQ(plain_colours(slide(90, 0), false), 0);
  EXPECT_EQ(plain_colours("", true), 3);
}

TEST(SlidePictures, are_as_large_as_the_screen_needs) {
  // The picture is the largest of its shape within 1920 x 1080. A 4:3 slide is bound by the
  // height, 1080 * 4 / 3 = 1440, and one of 2.4 by the width, 1920 / 2.4 = 800.
  EXPECT_EQ(slide_picture_size(16. / 9), (Size{1920, 1080}));
  EXPECT_EQ(slide_picture_size(4. / 3), (Size{1440, 1080}));
  EXPECT_EQ(slide_picture_size(2.4), (Size{1920, 800}));
}

TEST(SlideShows, the_one_on_air_keeps_its_place_when_the_next_does_not_come) {
  Preparation preparation({}, {});
  SlideShows shows(preparation, {}, {});  // without their thread, none ever comes
  const auto on_air = shows.start({.screen = ScreenId{2}});
  auto next = shows.start({.screen = ScreenId{2}});
  // Both shows name screen 2. Giving up the second by destroying its handle must not free the
  // screen that the first, still alive, holds.
  next.reset();
  EXPECT_EQ(shows.screen(), ScreenId{2});
}

// A deck that needs no office to be prepared.
std::string make_ready_deck(const std::filesystem::path& path, std::string_view content = "deck") {
  std::filesystem::create_directories(path.parent_path());
  std::ofstream(path) << content;
  const std::filesystem::path made = *get_media_cache_dir("ppt", path);
  // One slide without clicks, and one picture done. The width has to be that of a full-sized
  // picture, 1920 for 16:9, because the pictures of an analysis with too small a width count as
  // not drawn when it is read.
  EXPECT_TRUE(write_ppt_meta(made, {1, {0}, {}, {}, 1, 16. / 9, 1920, {}}));
  std::ofstream(made / "1.png") << "slide";
  return path;
}

TEST(Preparation, goes_on_when_the_drive_of_another_deck_has_gone_away) {
  const TemporaryFolder folder;
  setenv("ZUNO_DATA_DIR", (folder / "data").c_str(), 1);
  const std::string lost = make_ready_deck(folder / "away/lost.pptx"), here = make_ready_deck(folder / "here.pptx");
  auto analysed = make_channel<std::string>();
  auto& preparation = *new Preparation([] {}, [told = std::move(analysed.sender)](const std::string& path, const auto&) { told.send(path); });
  // The deck is opened while its folder still answers; only afterwards does the drive fall silent,
  // so that the thread and not the test runs into it.
  ASSERT_TRUE(preparation.open(lost, 1));
  const SilentDrive away(folder / "away");
  std::thread([&] { preparation.run(); }).detach();
  // The second deck is queued only once the thread has gone to the silent drive. Queued earlier,
  // it might be analysed first and the test would prove nothing.
  away.wait_for_visitor();
  preparation.queue(here);
  const auto path = analysed.receiver.receive_for(std::chrono::seconds(60));
  ASSERT_TRUE(path);
  EXPECT_EQ(*path.item, here);
}

TEST(Preparation, does_not_answer_with_a_reason_that_is_settled) {
  const TemporaryFolder folder;
  setenv("ZUNO_DATA_DIR", (folder / "data").c_str(), 1);
  const std::string old = folder / "old.ppt";
  std::ofstream(old, std::ios::binary) << "\xD0\xCF\x11\xE0";
  auto tried = make_channel<std::string>();
  auto& preparation = *new Preparation([] {}, [told = std::move(tried.sender)](const std::string& path, const auto&) { told.send(path); });
  // The variable is set before the thread starts and removed only after the callback has reported
  // the deck, so the first try surely ends with the simulated reason.
  setenv("ZUNO_SIMULATE_NO_PPT", "1", 1);
  preparation.queue(old);
  std::thread([&] { preparation.run(); }).detach();
  ASSERT_TRUE(tried.receiver.receive_for(std::chrono::seconds(60)));
  unsetenv("ZUNO_SIMULATE_NO_PPT");
  // Opening still fails, but for a reason found now. The earlier one, that something is not
  // installed, no longer holds and must not be repeated from memory.
  const auto opened = preparation.open(old, 1);  // no presenter beside the test can convert it
  ASSERT_FALSE(opened);
  EXPECT_EQ(opened.error().full().find("not installed"), std::string::npos) << opened.error().full();
}

// Stands in for the presenter. Its office dies when the test says so, and one deck opens only once. The picture of every
// slide is what the file was when it was opened.
constexpr std::string_view presenter = R"(#!/bin/sh
while read -r call; do
  value='{"object":"deck"}' file=${call#*file://} file=${file%%'"'*}
  case $call in
    *lost.pptx*) mkdir "$ZUNO_DATA_DIR/opened" 2>/dev/null || { touch "$ZUNO_DATA_DIR/hangs"; exec cat >/dev/null; } ;;
    *'"Open"'*) deck=$(cat "$file") ;;
    *'"Export"'*) echo "$deck" >"$file" ;;
    *'"Version"'* | *'"Build"'*) value='"1"' ;;
    *'"HWND"'*) value=0 ;;
    *'"Position"'*) value='"1,0,0,1,0"'; rm "$ZUNO_DATA_DIR/dies" 2>/dev/null && exit ;;
  esac
  id=${call#*'"id":'}
  echo "{\"id\":${id%%[!0-9]*},\"value\":$value}" >&0
done
)";

// Tests that run beside this one start it, too.
void install_presenter() {
  // The script is written under a name with the process id, made executable and only then renamed.
  // A rename within one folder replaces the old file in one step, so another test that starts the
  // program finds a whole script, and two processes do not write into the same file.
  const std::string program = helper_path("zuno-presenter"), made = fmt::format("{}.{}", program, getpid());
  std::ofstream(made) << presenter;
  std::filesystem::permissions(made, std::filesystem::perms::owner_all);
  std::filesystem::rename(made, program);
}

bool comes_true(const std::function<bool()>& reached) {
  // Waits for at least 6000 * 10 ms, one minute, before it gives up. The condition is asked once
  // more at the end, so it has to bear repeated calls and stay true once it is reached.
  for (int look = 0; look < 6000 && !reached(); ++look) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  return reached();
}

// A deck whose slides are still to be drawn.
std::string make_new_deck(const std::filesystem::path& path, std::string_view content) {
  std::ofstream(path) << content;
  // Three slides and no picture done, which leaves all three to the Preparation. Unlike
  // make_ready_deck, this does not create the parent folder.
  EXPECT_TRUE(write_ppt_meta(*get_media_cache_dir("ppt", path), {3, {0, 0, 0}, {}, {}, 0, 16. / 9, 1920, {}}));
  return path;
}

// Draws the slides of decks on a thread that lives on.
struct Drawing {
  // Must be set before run(), as the drawing thread reads it without a lock.
  std::function<bool()> look;  // called there after each slide, until it answers that the test is over
  Channel<bool> over = make_channel<bool>();
  // Once the test is over, look is cleared before the message is sent. The test may return as soon
  // as it has the message, and look refers to its local variables, so no later slide may call it.
  Preparation preparation{[this] {
                            if (!look || !look()) return;
                            look = nullptr;
                            over.sender.send(true);
                          },
                          [](const auto&...) {}};

  void run() {
    install_presenter();
    std::thread([this] { preparation.run(); }).detach();
    EXPECT_TRUE(over.receiver.receive_for(std::chrono::seconds(60)));
  }
};

TEST(Preparation, draws_a_deck_that_is_replaced_meanwhile_as_it_is_now) {
  const TemporaryFolder folder;
  setenv("ZUNO_DATA_DIR", (folder / "data").c_str(), 1);
  const std::string path = make_new_deck(folder / "deck.pptx", "old");
  auto& drawing = *new Drawing;
  ASSERT_TRUE(drawing.preparation.open(path, 1));
  PreparedDeckPtr corrected;
  // The first call comes after a slide of the old file and replaces the deck; corrected, still
  // empty, marks that call. The second comes after the next slide, which must already show the new
  // text, so the presenter has to have opened the file again.
  drawing.look = [&] {
    if (!corrected) {
      make_new_deck(path, "corrected");
      corrected = *drawing.preparation.open(path, 1);
      return false;
    }
    std::string picture;
    // The script ends each picture with a line break, which >> leaves out.
    std::ifstream(corrected->picture_file(1)) >> picture;
    EXPECT_EQ(picture, "corrected");
    return true;
  };
  drawing.run();
}

TEST(Preparation, draws_the_slide_on_air_before_the_rest_of_the_deck_in_preview) {
  const TemporaryFolder folder;
  setenv("ZUNO_DATA_DIR", (folder / "data").c_str(), 1);
  auto& drawing = *new Drawing;
  const PreparedDeckPtr on_air = *drawing.preparation.open(make_new_deck(folder / "on_air.pptx", "a"), 1);
  const PreparedDeckPtr in_preview = *drawing.preparation.open(make_new_deck(folder / "in_preview.pptx", "b"), 1);
  // The flag lives inside the function object, so it lasts from one call to the next; exchange
  // yields false the first time only.
  drawing.look = [&, wanted = false]() mutable {
    if (!std::exchange(wanted, true)) {
      EXPECT_TRUE(std::filesystem::exists(in_preview->picture_file(1)));
      // The deck opened last is drawn first, so slides 2 and 3 of the preview would be next. The
      // wish has to put slide 3 of the deck on air before them, and the following call checks just
      // that.
      drawing.preparation.want_picture(on_air, 3);
      return false;
    }
    EXPECT_TRUE(std::filesystem::exists(on_air->picture_file(3)));
    return true;
  };
  drawing.run();
}

// The slide shows of a program with this presenter, whose threads live on.
class Shows : public testing::Test {
 protected:
  Shows() {
    setenv("ZUNO_DATA_DIR", (folder / "data").c_str(), 1);
    install_presenter();
    // The thread is given the SlideShows itself and not the fixture, which is destroyed at the end
    // of each test while the thread runs on.
    std::thread([&shows = shows] { shows.run(); }).detach();
  }
  std::unique_ptr<SlideShow> start(const std::string& deck) { return shows.start({.path = deck, .name = "deck", .wake = [] {}}); }

  const TemporaryFolder folder;
  // These three outlive the fixture for the sake of the thread. Their order matters: shows is
  // built from the other two, so they have to be declared before it.
  EngineWatch& watch = *new EngineWatch;
  Preparation& preparation = *new Preparation([] {}, {});
  SlideShows& shows = *new SlideShows(preparation, [] {}, [&watch = watch]() -> EngineWatch& { return watch; });
};

TEST_F(Shows, a_deck_that_hangs_when_it_is_to_come_back_makes_room_for_the_one_taken_instead) {
  const std::string lost = make_ready_deck(folder / "lost.pptx"), next = make_ready_deck(folder / "next.pptx");
  const auto on_air = start(lost);
  ASSERT_TRUE(comes_true([&] { return on_air->status().state == SessionState::Ready; })) << on_air->status().error.value_or("");
  // At its next question for the position, the script finds this file, removes it and exits
  // without an answer, which the show on air sees as an error. As the file is gone, the script
  // started afterwards lives on.
  std::ofstream(folder / "data/dies") << "now";
  ASSERT_TRUE(comes_true([&] { return on_air->status().state == SessionState::Error; }));
  // On its first opening the script created the folder "opened". Now it cannot create it again, so
  // it leaves the file "hangs" and goes on reading without ever answering. The next deck gets
  // ready only if nobody waits for that answer.
  auto given_up = start(lost);
  ASSERT_TRUE(comes_true([&] { return std::filesystem::exists(folder / "data/hangs"); }));
  given_up.reset();
  const auto taken = start(next);
  EXPECT_TRUE(comes_true([&] { return taken->status().state == SessionState::Ready; })) << taken->status().error.value_or("");
}

TEST_F(Shows, a_deck_that_was_replaced_does_not_wait_any_more) {
  const std::string deck = make_ready_deck(folder / "deck.pptx");
  shows.open_ahead({deck});
  ASSERT_TRUE(comes_true([&] { return shows.waiting() == std::vector{deck}; }));
  make_ready_deck(deck, "corrected");
  // The deck waiting was opened from the old file. Opening the path again makes the Preparation
  // take up the new one, whereupon the old must leave the list.
  ASSERT_TRUE(preparation.open(deck, 1));
  EXPECT_TRUE(comes_true([&] { return shows.waiting().empty(); }));
}

TEST(Analysis, is_read_as_it_was_written_and_small_pictures_count_as_none) {
  const TemporaryFolder folder;
  PptMeta meta{2, {3, 0}, {{"Calibri", false}, {"Own \"font\"", true}}, {"/films/a b.mp4"}, 2, 4. / 3, 1440, {2}};
  ASSERT_TRUE(write_ppt_meta(folder.path(), meta));
  EXPECT_EQ(read_ppt_meta(folder.path()), meta);
  EXPECT_TRUE(is_complete(meta));
  // Pictures of this width are too small for a 4:3 slide, which needs 1440, so reading the
  // analysis sets the number of finished ones to 0 and keeps the rest usable.
  meta.width = 640;
  ASSERT_TRUE(write_ppt_meta(folder.path(), meta));
  EXPECT_EQ(read_ppt_meta(folder.path())->thumbs_done, 0u);
  std::ofstream(folder / "meta.json")
      << R"({"slides":1,"clicks":[6],"fonts":[],"links":[],"thumbs_done":1,"aspect":1.5,"width":1620,"hidden":[]})";
  // The width is not the reason for the refusal, as 1080 * 1.5 is 1620; besides, a small width
  // costs only the pictures and not the whole analysis.
  EXPECT_EQ(read_ppt_meta(folder.path()), std::nullopt);
}

// "+mn-lt" refers to a font of the theme and is no font name, so only Carlito may be reported.
std::string slide(std::string_view timing) {
  return fmt::format(R"(<p:sld xmlns:p="p" xmlns:a="a"><a:latin typeface="Carlito"/><a:latin typeface="+mn-lt"/>{}</p:sld>)", timing);
}
std::string relations(std::string_view entries) { return fmt::format("<Relationships>{}</Relationships>", entries); }

TEST(DeckFile, tells_steps_fonts_and_missing_films) {
  // One click starts two effects, and a group around another is marked as a click, too; an effect outside of the main
  // sequence belongs to a click on its shape. Older programs are given the steps once more.
  const std::string timing = R"(<p:cTn nodeType="tmRoot"><p:seq><p:cTn nodeType="mainSeq"><p:par>
      <p:cTn nodeType="clickEffect"/><p:cTn nodeType="withEffect"/></p:par><p:par>
      <p:cTn nodeType="clickPar"><p:par><p:cTn nodeType="clickEffect"><p:x/></p:cTn></p:par></p:cTn></p:par>
      <p:par><p:cTn nodeType="afterEffect"/></p:par></p:cTn></p:seq>
      <p:seq><p:cTn nodeType="interactiveSeq"><p:cTn nodeType="clickEffect"/></p:cTn></p:seq></p:cTn>)";
  const std::string steps = fmt::format(
      "<mc:AlternateContent><mc:Choice Requires=\"p14\">{0}</mc:Choice><mc:Fallback>{0}</mc:Fallback></mc:AlternateContent>", timing);
  // The order of the slides is that of p:sldIdLst and not of the file names: r2 comes first, so
  // slide2.xml is slide 1 and the hidden slide1.xml is slide 2. The list within the section names
  // the same slides again and must not add any.
  const std::string bytes = make_zip({
      {"ppt/presentation.xml", R"(<p:presentation xmlns:r="r"><p:sldIdLst><p:sldId id="256" r:id="r2"/><p:sldId id="257" r:id="r1"/>
        </p:sldIdLst><p14:section><p14:sldIdLst><p14:sldId id="256"/><p14:sldId id="257"/></p14:sldIdLst></p14:section><p:sldSz cx="9144000" cy="6858000"/><p:embeddedFontLst><p:embeddedFont><p:font typeface="Own"/>
        </p:embeddedFont></p:embeddedFontLst></p:presentation>)"},
      {"ppt/_rels/presentation.xml.rels",
       relations(R"(<Relationship Id="r1" Type="x/slide" Target="slides/slide1.xml"/>
                                 <Relationship Id="r2" Type="x/slide" Target="slides/slide2.xml"/>)")},
      {"ppt/slides/slide1.xml", R"(<p:sld xmlns:p="p" show="0"/>)"},
      {"ppt/slides/slide2.xml", slide(steps)},
      {"ppt/slides/_rels/slide2.xml.rels",
       relations(R"(<Relationship Id="a" Type="x/video" Target="films/my%20film.mp4" TargetMode="External"/>
          <Relationship Id="b" Type="x/media" Target="films/my%20film.mp4" TargetMode="External"/>
          <Relationship Id="c" Type="x/hyperlink" Target="https://example.org" TargetMode="External"/>
          <Relationship Id="d" Type="x/image" Target="file:///C:\Talks\a.png" TargetMode="External"/>
          <Relationship Id="e" Type="x/image" Target="../media/image1.png"/>)")},
  });
  const TemporaryFolder folder;
  std::ofstream(folder / "talk.pptx", std::ios::binary) << bytes;
  // Relative links start from the folder given here, not from the one the file lies in; hence
  // "/talks/films/my film.mp4" below.
  const auto deck = read_deck_file(folder / "talk.pptx", "/talks");
  ASSERT_TRUE(deck) << deck.error().full();
  // Two clicks: one from the first group, one from the nested pair. The effects that start with or
  // after another add none, nor does the interactive sequence, and the copy in the fallback must
  // not make it four.
  EXPECT_EQ(deck->clicks, (std::vector<uint32_t>{2, 0}));
  EXPECT_EQ(deck->hidden, std::vector<uint32_t>{2});
  EXPECT_EQ(deck->fonts, (std::vector<std::pair<std::string, bool>>{{"Own", true}, {"Carlito", false}}));
  // The film is named as video and as media but listed once, with %20 turned into a space. The web
  // link and the picture inside the archive are no outside files and stay out.
  EXPECT_EQ(deck->links, (std::vector<std::string>{"/talks/films/my film.mp4", "C:\\Talks\\a.png"}));
  EXPECT_DOUBLE_EQ(deck->aspect, 4. / 3);
  std::ofstream(folder / "broken.pptx") << "no archive";
  EXPECT_FALSE(read_deck_file(folder / "broken.pptx", "/"));
}

// The office would unpack the part for every slide.
TEST(DeckFile, a_small_file_is_refused_when_its_slides_are_huge) {
  std::string ids, links;
  // All 60 entries lead to the same part of 10 MB. Counted for every slide it comes to 600 MB,
  // although the archive holds it once.
  for (int i = 0; i < 60; ++i) {
    ids += fmt::format(R"(<p:sldId id="{}" r:id="r{}"/>)", 256 + i, i);
    links += fmt::format(R"(<Relationship Id="r{}" Type="x/slide" Target="slides/slide1.xml"/>)", i);
  }
  const TemporaryFolder folder;
  std::ofstream(folder / "bomb.pptx", std::ios::binary)
      << make_zip({{"ppt/presentation.xml", "<p:presentation>" + ids + "</p:presentation>"},
                   {"ppt/_rels/presentation.xml.rels", relations(links)},
                   {"ppt/slides/slide1.xml", "<p:sld>" + std::string(10 << 20, ' ') + "</p:sld>"}});
  const auto deck = read_deck_file(folder / "bomb.pptx", "/");
  ASSERT_FALSE(deck);
  EXPECT_EQ(deck.error().text, "the slides are too large");
}

}  // namespace
}  // namespace zuno
