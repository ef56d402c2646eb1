/*
 * Checks which activators are lit for one made-up state of the show. The state and the audio
 * levels are set up once, and a table pairs activators with the answer that check_activator must
 * give for them. A failing case prints its event, input and value, since the table gives the cases
 * no names.
 */
#include "control/activators.h"

#include <gtest/gtest.h>

namespace zuno {
namespace {

CuePtr cue(std::string name) {
  auto made = std::make_shared<Cue>();
  made->id = *new_uuid();
  made->display_name = std::move(name);
  return made;
}

TEST(Activators, AreLitWhileSomethingIsTrueOfTheShow) {
  ShowState state;
  state.cues = {cue("Stage"), cue("Logo"), cue("Map")};
  state.program = ShownInput{state.cues[0]->id};
  state.preview = ShownInput{state.cues[1]->id};
  // Overlays count from 1: the id in the third place belongs to Overlay3. It is that of Logo, the
  // second cue, so input "2" matches there and "3" does not.
  state.overlays = {{}, {}, state.cues[1]->id, {}, {}, {}, {}, {}};
  state.recording = true;
  state.curtain = CurtainMode::Black;
  // A level of 0.1 is 20 * log10(0.1) = -20 dB, so MIC 1 is lit at -21 and dark at -20. The
  // nameless entry at 0.001 is -60 dB and stays under -40.
  const std::vector<AudioLevelEntry> levels = {{"MIC 1", 0.1f, false}, {"Choir", 0, true}, {"", 0.001f, false}};
  const std::pair<Activator, bool> cases[] = {
      {{"", "InputProgram", "1", ""}, true},
      {{"", "input", "stage", ""}, true},
      {{"", "InputProgram", "2", ""}, false},
      {{"", "InputProgram", "gone", ""}, false},
      {{"", "INPUTPREVIEW", state.cues[1]->id.text(), ""}, true},
      {{"", "Input Program", "1", ""}, false},
      {{"", "Overlay3", "", ""}, true},
      {{"", "Overlay3", "2", ""}, true},
      {{"", "Overlay3", "3", ""}, false},
      {{"", "Overlay2", "", ""}, false},
      {{"", "Overlay0", "", ""}, false},
      {{"", "Overlay9", "", ""}, false},
      {{"", "Overlay", "", ""}, false},
      {{"", "Recording", "", ""}, true},
      {{"", "Streaming", "", ""}, false},
      {{"", "External", "", ""}, false},
      {{"", "FadeToBlack", "", ""}, true},
      {{"", "AudioLevel", " mic 1 ", "-21"}, true},
      {{"", "AudioLevel", "mic 1", "-20"}, false},  // lit above its threshold, not at it
      {{"", "AudioLevel", "mic 1", "loud"}, true},  // -40
      {{"", "AudioLevel", "", ""}, false},
      {{"", "AudioLevel", "choir", "-200"}, false},
      {{"", "AudioLevel", "nobody", "-200"}, false},
      {{"", "AudioMuted", "choir", ""}, true},
      {{"", "AudioMuted", "", ""}, false},
      {{"", "AudioBroken", "choir", ""}, false},
  };
  for (const auto& [activator, lit] : cases) {
    EXPECT_EQ(check_activator(activator, state, levels), lit) << activator.event << " " << activator.input << " " << activator.value;
  }
}

}  // namespace
}  // namespace zuno
