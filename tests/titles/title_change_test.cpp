/*
 * Checks changes to titles in a show: by function, by the editor, by the clock and by rows of a
 * table. The fixture sets up an App with a data folder of its own and an event sink that keeps the
 * last title event. Tests add titles with add(), change them with run() or change_title(), and
 * read the result back from the shared show. run() addresses input 1, so the title to be changed
 * has to be the first one added.
 */
#include "titles/title_change.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <thread>

#include "engine/requests.h"
#include "output/channels.h"
#include "state/events.h"
#include "state/save_queue.h"
#include "temporary_folder.h"
#include "titles/title_functions.h"

namespace zuno {
namespace {

// Titles in a show without windows or engine; the console only hears of them.
class TitleChange : public testing::Test {
 protected:
  // The folders are set before a title is saved, so its files go to the test's own folder. The
  // engine handle has a board and a sender, but nothing here answers its requests.
  void SetUp() override {
    setenv("ZUNO_DATA_DIR", folder_.path().c_str(), 1);
    setenv("ZUNO_UI_DIR", ZUNO_SOURCE_DIR "/ui", 1);
    app_->engine = std::make_shared<EngineHandle>(make_channel<PostedRequest>().sender, std::make_shared<EngineBoard>());
    app_->outputs = std::make_shared<OutputChannels>();
    // Keeps the latest event whose name starts with "title"; a later one replaces it.
    set_event_sink([this](std::string, const std::string& event, const std::string& json) {
      if (event.starts_with("title")) *told_.lock() = *parse_json(json);
    });
    add_title_functions(*app_);
  }
  // The sink captures the fixture and goes first. Pending saves must then finish, because the
  // temporary folder is deleted along with the fixture right afterwards.
  void TearDown() override {
    set_event_sink({});
    wait_until_saved();
  }

  // An empty id asks for a new title; the id that it got is returned.
  Uuid add(std::string_view design, std::string_view name = "") {
    return *save_edited_title(*app_, {}, name, *parse_json(design), {});
  }
  // Gives an empty string on success and the full error text otherwise, so one comparison covers
  // both.
  std::string run(std::string_view function, std::string_view value) {
    const auto done = app_->functions.run(function, "1", value);
    return done ? "" : done.error().full();
  }
  Json title(const Uuid& id) { return *app_->shared->find_cue(id)->title; }

  TemporaryFolder folder_;
  App* app_ = new App;
  Guarded<Json> told_;
};

TEST_F(TitleChange, ReachesTheShowAndItsPageOrIsRefusedWithTheReason) {
  const Uuid id = add(R"({"template":"custom","items":[{"type":"text","key":"Name"},{"type":"rect","key":"Bar"}],"Name":"A"})");
  const uint64_t version = app_->shared->find_cue(id)->page_version;
  EXPECT_EQ(run("SetText", "B <"), "");
  EXPECT_EQ(title(id)["Name"], Json("B <"));
  // A new text is written to the page's file, but the version stays the same; the colour change
  // further down does alter it.
  EXPECT_EQ(app_->shared->find_cue(id)->page_version, version);  // the shown page stays
  std::ifstream page(app_->shared->find_cue(id)->source);
  // The text stands in the page with its special character escaped.
  EXPECT_TRUE(std::string(std::istreambuf_iterator(page), {}).contains(">B &lt;<"));

  // What is before the "=" has a blank and so cannot name a box; the whole value is taken as text.
  EXPECT_EQ(run("SetText", "a b=c"), "");  // the name of a box holds no blank
  EXPECT_EQ(title(id)["Name"], Json("a b=c"));
  // Split at the first "=" alone, so the rest, "B=<", may hold further ones.
  EXPECT_EQ(run("SetText", "Name=B=<"), "");
  EXPECT_EQ(title(id)["Name"], Json("B=<"));

  EXPECT_EQ(run("SetColor", "Bar=#00aa00"), "");
  EXPECT_EQ(title(id)["items"].as_array()->at(1)["bg"], Json("#00aa00"));
  EXPECT_NE(app_->shared->find_cue(id)->page_version, version);

  // A refusal reaches the caller and, as an event, the console.
  EXPECT_EQ(run("SetText", "Other=C"), "SetText: the title has no text box \"Other\"");
  EXPECT_EQ(told_.copy()["error"], Json("SetText: the title has no text box \"Other\""));
  EXPECT_EQ(run("SetColor", "x"), "Value: item=value (or use SelectedName)");
  EXPECT_EQ(app_->functions.run("SetColor", "99", "x").error().full(), "input not found: 99");
  EXPECT_NE(run("SetColor", "Bar=green"), "");
  EXPECT_NE(run("SetImage", "Bar=/none.png"), "");
  EXPECT_NE(run("ScoreUp", ""), "");
  EXPECT_NE(run("StartCountdown", ""), "");
  // None of the refused calls has touched the text.
  EXPECT_EQ(title(id)["Name"], Json("B=<"));
}

// First four threads score at the same time: 4 x 5 = 20. Then an editor saves a copy taken before
// the goals, with a list of the fields it changed.
TEST_F(TitleChange, LosesNoneOfManyAtOnceNorWhatAnOlderCopyLacks) {
  const Uuid id = add(R"({"template":"scoreboard","team1":"HOME"})", "Score");
  const Json copy = title(id);
  std::vector<std::thread> phones;
  for (int i = 0; i < 4; ++i) {
    phones.emplace_back([this] { for (int goal = 0; goal < 5; ++goal) EXPECT_EQ(run("ScoreUp", "2"), ""); });
  }
  for (std::thread& each : phones) each.join();
  EXPECT_EQ(title(id)["score2"], Json("20"));

  Json edited = copy;
  edited["team1"] = "HÀ NỘI";
  // The copy has no score2. As the list does not name it, the save has to keep the 20 from the
  // show.
  ASSERT_TRUE(save_edited_title(*app_, id, "Score", edited, std::vector<std::string>{"team1", "period"}));
  EXPECT_EQ(title(id)["team1"], Json("HÀ NỘI"));
  EXPECT_EQ(title(id)["score2"], Json("20"));
}

TEST_F(TitleChange, SetsClocks) {
  const Uuid id = add(R"({"template":"countdown","mode":"manual","minutes":1})");
  const auto time = [&] { return title(id)["timer"]["ms"].number_or(-1); };
  struct Case {
    const char *function, *value;
    bool works;
    double ms;
  };
  // The cases build on each other. 1:30 gives 90,000 ms, and taking 100 seconds from that stops at
  // 0. Values that are no time are refused and leave the clock alone. The reset goes back to the
  // design's one minute, 60,000 ms.
  for (const Case& each : {Case{"SetCountdown", "1:30", true, 90000}, {"AdjustCountdown", "-100", true, 0},
                           {"AdjustCountdown", "soon", false, 0}, {"SetCountdown", "x", false, 0},
                           {"ResetCountdown", "", true, 60000}, {"ScoreUp", "", false, 60000}}) {
    EXPECT_EQ(run(each.function, each.value).empty(), each.works) << each.function << each.value;
    EXPECT_EQ(time(), each.ms) << each.function << each.value;
  }
  EXPECT_EQ(run("StartCountdown", ""), "");
  EXPECT_EQ(title(id)["timer"]["running"], Json(true));

  const Uuid stopped = add(R"({"template":"scoreboard","timer":{"running":false,"ms":5000,"at":1000,"dir":"up"}})");
  const double begun = title(id)["timer"]["at"].number_or(0);
  // Moves the start of the running clock by the given span, 7 x 3,600,000 ms back; the stopped one
  // keeps its 1000.
  keep_clocks_running(*app_, std::chrono::hours(-7));
  EXPECT_EQ(title(id)["timer"]["at"].number_or(0), begun - 7 * 3'600'000);
  EXPECT_EQ(title(stopped)["timer"]["at"], Json(1000));
}

// The name that people see follows the row, but not one that somebody gave.
TEST_F(TitleChange, FollowsRows) {
  // "name" takes the column's value in the current row, while "*name" joins the whole column into
  // one line.
  const char* design = R"({"template":"lower3","title":"An","data":{"source":"s","row":1,"map":{"title":"name","text":"*name"}}})";
  const Uuid unnamed = add(design), named = add(design, "Guest");
  const auto show = [&](const Uuid& id, int delta, const Json& row, const char* rows) {
    return change_title(*app_, id, "row", Json::Object{
        {"source", "s"}, {"delta", delta}, {"row", row},
        {"table", Json::Object{{"columns", Json::Array{"name"}}, {"rows", *parse_json(rows)}}}}).has_value();
  };
  const char* three = R"([["An"],["Bình"],["Chi"]])";
  // One step back from row 1 goes round to the last row.
  EXPECT_TRUE(show(unnamed, -1, {}, three));
  // Row 5 of three goes round as well: 4, 5 and 6 stand for 1, 2 and 3, so it is the second.
  EXPECT_TRUE(show(named, 0, 5, three));
  EXPECT_EQ(title(unnamed)["title"], Json("Chi"));
  EXPECT_EQ(title(unnamed)["text"], Json("An   •   Bình   •   Chi"));
  EXPECT_EQ(app_->shared->find_cue(unnamed)->display_name, "Chi");
  EXPECT_EQ(title(named)["title"], Json("Bình"));
  EXPECT_EQ(app_->shared->find_cue(named)->display_name, "Guest");
  EXPECT_TRUE(show(unnamed, 0, {}, R"([["An"]])"));  // the file is just being written
  // Row 3 is missing from the short table, so the title keeps its value, while the joined text
  // follows the rows that are there.
  EXPECT_EQ(title(unnamed)["title"], Json("Chi"));
  EXPECT_EQ(title(unnamed)["text"], Json("An")) << "a headline that was withdrawn";
}

// The marks identify rows across readings. The title has to stay with its row when others come or
// go, and a text corrected on air outlasts new readings until the title moves to another row.
TEST_F(TitleChange, StaysWithItsRowAndKeepsWhatWasCorrectedOnAir) {
  const Uuid id = add(R"({"template":"lower3","data":{"source":"s","row":1,"map":{"title":"name","subtitle":"role"}}})");
  // Applies one reading of the table, moves by delta rows and returns the two texts shown.
  const auto read = [&](const char* rows, const char* marks, int delta = 0) {
    const Json table =
        Json::Object{{"columns", Json::Array{"name", "role"}}, {"rows", *parse_json(rows)}, {"marks", *parse_json(marks)}};
    EXPECT_TRUE(change_title(*app_, id, "row", Json::Object{{"source", "s"}, {"delta", delta}, {"row", {}}, {"table", table}}));
    return title(id)["title"].text_or("") + ", " + title(id)["subtitle"].text_or("");
  };
  EXPECT_EQ(read(R"([["An","Host"],["Bihn","Guest"]])", R"(["a","b"])", 1), "Bihn, Guest");
  EXPECT_EQ(run("SetText", "title=Bình"), "");
  EXPECT_EQ(read(R"([["An","Host"],["Bihn","Guest"]])", R"(["a","b"])"), "Bình, Guest");
  const char* late = R"([["An","Host"],["Chi","Guest"],["Bihn","Guest"]])";
  EXPECT_EQ(read(late, R"(["a","c","b"])"), "Bình, Guest") << "a row was put in above";
  // The changed role comes through, but the name in the table is still "Bihn", so the correction
  // on air stays.
  EXPECT_EQ(read(R"([["An","Host"],["Chi","Guest"],["Bihn","Judge"]])", R"(["a","c","d"])"), "Bình, Judge");
  EXPECT_EQ(read(late, R"(["a","c","b"])", -1), "Chi, Guest");
  EXPECT_EQ(app_->shared->find_cue(id)->display_name, "Chi");
  // Coming back to the row reads it afresh; the correction went when the title moved away.
  EXPECT_EQ(read(late, R"(["a","c","b"])", 1), "Bihn, Guest");
  read(late, R"(["a","c","b"])", -1);
  EXPECT_EQ(read(R"([["An","Host"],["Bihn","Guest"]])", R"(["a","b"])"), "Chi, Guest") << "the row was taken out";
  EXPECT_EQ(read(R"([["An","Host"],["Binh","Guest"]])", R"(["a","e"])"), "Chi, Guest") << "the next name was corrected";
  // With its own row gone, a step forward leads to the row that now stands in its place.
  EXPECT_EQ(read(R"([["An","Host"],["Bihn","Guest"]])", R"(["a","b"])", 1), "Bihn, Guest");
  read(R"([["An","Host"],["Bihn","Guest"]])", R"(["a","b"])", -1);
  // Here row "a" is gone and "b" has taken its place in a table that is still two rows long, and
  // this time the title follows.
  EXPECT_EQ(read(R"([["Bihn","Guest"],["Chi","Guest"]])", R"(["b","c"])"), "Bihn, Guest") << "all moved up";
}

}  // namespace
}  // namespace zuno
