/*
 * Checks how a function name finds its handler in a FunctionTable and how the text that comes with
 * a call is understood. Handlers built by note leave what they received in ran. The input tests
 * compare lookups in a small list of cues, then the errors given when an App holds the same list.
 */
#include "state/functions.h"

#include <gtest/gtest.h>

#include "state/app.h"

namespace zuno {
namespace {

TEST(Functions, AreFoundInAnyCaseAndElseByTheirFamily) {
  FunctionTable table;
  std::string ran;
  auto note = [&](std::string what) {
    return [&ran, what](const FunctionCall& call) -> Result<> {
      ran = what + " " + call.op + " " + call.input + " " + call.value;
      return {};
    };
  };
  table.add("OverlayInputAllOff", note("all"));
  table.add_family("OverlayInput", note("one"));
  ASSERT_TRUE(table.check());
  EXPECT_TRUE(table.run("OVERLAYinputAllOff", "2", "x"));
  EXPECT_EQ(ran, "all overlayinputalloff 2 x");
  EXPECT_TRUE(table.run("OverlayInput3In", "", ""));
  EXPECT_EQ(ran, "one overlayinput3in  ");
  // The caller's own spelling comes back, blanks included.
  for (const char* name : {"", " OverlayInputAllOff", "OverlayInput", "Cut"}) {
    // A family needs more than its bare prefix: "OverlayInput3In" runs, "OverlayInput" does not.
    EXPECT_EQ(table.run(name, "", "").error().text, "unknown function: " + std::string(name));
  }
  // Names differing only in case are duplicates, which check reports.
  table.add("overlayinputalloff", note("again"));
  EXPECT_FALSE(table.check());
}

TEST(Functions, AnInputIsNamedByNumberIdOrName) {
  std::vector<CuePtr> cues;
  for (const char* name : {"Camera 1", "5", "", "Đạo diễn", "camera 1"}) {
    auto cue = std::make_shared<Cue>();
    cue->id = *new_uuid();
    cue->display_name = name;
    cues.push_back(cue);
  }
  struct Case {
    std::string text;
    int place;  // 0: nothing
  };
  const std::string id = cues[2]->id.text();
  // Numbers count from 1 and may have leading zeros, so "004" is the fourth cue and "007" is none
  // of the five. Of two equal names the first wins. Case is ignored for ASCII letters only: "Đạo
  // Diễn" matches, "đạo diễn" does not.
  for (const auto& [text, place] : std::vector<Case>{{" 2 ", 2}, {"+2", 2}, {"007", 0}, {"004", 4}, {"0", 0}, {"", 0},
                                                     {"6", 0}, {"+", 0}, {"-2", 0}, {"CAMERA 1", 1}, {"Đạo Diễn", 4},
                                                     {"đạo diễn", 0}, {id, 3}, {"{" + id + "}", 3},
                                                     {new_uuid()->text(), 0}, {"99999999999999999999999", 0}}) {
    EXPECT_EQ(find_input_cue(cues, text), place ? cues[place - 1] : nullptr) << text;
  }
  App app;
  app.shared->show.lock()->cues = cues;
  EXPECT_EQ(require_input_cue(app, " 99").error().text, "input not found:  99");
  EXPECT_EQ(require_input_cue(app, "").error().text, "input not found: ");
  // Blank means no input was asked for, a success holding null; an unknown one is an error.
  EXPECT_EQ(*optional_input_cue(app, "  "), nullptr);
  EXPECT_FALSE(optional_input_cue(app, "99"));
}

TEST(Functions, AFieldAndItsValueAreSplitAtTheFirstSign) {
  EXPECT_EQ(split_field_value(" Box = #ff0000 = "), std::pair(std::string("Box"), std::string("#ff0000 =")));
  EXPECT_FALSE(split_field_value("#ff0000"));
}

}  // namespace
}  // namespace zuno
