/*
 * Checks the text and colour that build_deck_key_faces gives a key for its shortcut, the show and
 * the lamps. The table tries one shortcut on key 1 at a time; a second call passes several at once
 * to see which of them make a face at all. Program or a lit lamp decides the colour first, then
 * Preview, then idle.
 */
#include "control/key_faces.h"

#include <gtest/gtest.h>

namespace zuno {
namespace {

CuePtr cue(std::string name) {
  auto made = std::make_shared<Cue>();
  made->id = *new_uuid();
  made->display_name = std::move(name);
  return made;
}

TEST(KeyFaces, ShowWhatAKeyDoesAndWhereItsInputIs) {
  constexpr KeyColour idle{45, 50, 60}, on_air{200, 30, 30}, in_preview{20, 150, 50};
  ShowState state;
  state.cues = {cue("Stage"), cue("Sông Hồng"), cue("Logo")};
  state.program = ShownInput{state.cues[0]->id};
  state.preview = ShownInput{state.cues[1]->id};
  struct Case {
    std::string_view what;
    Shortcut shortcut;
    ActivatorStates lamps;
    DeckKeyFace face;
  };
  // Inputs are found by number, by id or by name whatever its case, and the face shows the cue's
  // own spelling. Without a cue the function's name stands there.
  const Case cases[] = {
      {"on air", {"sd:1", "PreviewInput", "1", ""}, {}, {"Stage", on_air}},
      {"in Preview", {"sd:1", "CutDirect", "sông hồng", ""}, {}, {"Sông Hồng", in_preview}},
      {"neither", {"sd:1", "CutDirect", state.cues[2]->id.text(), ""}, {}, {"Logo", idle}},
      {"a lit lamp counts before Preview", {"sd:1", "CutDirect", "2", ""}, {{"sd:1", true}}, {"Sông Hồng", on_air}},
      {"a dark one does not", {"sd:1", "CutDirect", "2", ""}, {{"sd:1", false}}, {"Sông Hồng", in_preview}},
      {"without an input", {"sd:1", "StartStopRecording", " ", ""}, {{"sd:1", true}}, {"StartStopRecording", on_air}},
      {"its input is gone", {"sd:1", "CutDirect", "9", ""}, {}, {"CutDirect", idle}},
      {"an overlay says which", {"sd:1", "OverlayInput1In", "3", ""}, {}, {"1In Logo", idle}},
  };
  for (const Case& each : cases) {
    const auto faces = build_deck_key_faces({each.shortcut}, state, each.lamps);
    // An ASSERT, as at(1) would throw if key 1 had no face.
    ASSERT_EQ(faces.size(), 1) << each.what;
    EXPECT_EQ(faces.at(1), each.face) << each.what;
  }
  // Only key 2 gets a face: the prefix must be "sd:" in small letters and the rest a number from 1
  // up, so Sd:3, xk:4, sd:x and sd:0 drop out.
  const auto faces = build_deck_key_faces(
      {{"sd:2", "Cut", "", ""}, {"sd:2", "Fade", "", ""}, {"Sd:3", "Cut", "", ""}, {"xk:4", "Cut", "", ""}, {"sd:x", "Cut", "", ""}, {"sd:0", "Cut", "", ""}},
      state, {});
  EXPECT_EQ(faces, (DeckKeyFaces{{2, {"Cut", idle}}})) << "the first shortcut of a key decides";
}

}  // namespace
}  // namespace zuno
