/*
 * Works out what each key of a panel with displays shows, and draws it. build_deck_key_faces takes
 * the first shortcut of each "sd" key, looks up its input and gets the text from label_of and the
 * colour from colour_of; render_key_image turns one such face into a JPEG. Nothing is kept between
 * calls, so the caller compares faces to see what changed.
 */
#include "control/key_faces.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/strings.h"
#include "platform/picture_files.h"
#include "state/functions.h"

namespace zuno {
namespace {

constexpr KeyColour idle{45, 50, 60}, on_air = lit_colour, in_preview{20, 150, 50};

// For overlay functions the family name is cut off and the rest goes before the input:
// "OverlayInput2" with the input "Logo" gives "2 Logo".
std::string label_of(const Shortcut& shortcut, const CuePtr& input) {
  if (!input) return shortcut.function;
  if (!lower_ascii(shortcut.function).contains("overlay")) return input->display_name;
  std::string_view which = shortcut.function;
  for (std::string_view family : {"OverlayInput", "overlayinput"}) {
    while (which.starts_with(family)) which.remove_prefix(family.size());
  }
  return fmt::format("{} {}", which, input->display_name);
}

// The order of the tests is the priority: a lit activator, then Program, then Preview. An input
// that is in both is red, and an activator that is off leaves the colour to the input.
KeyColour colour_of(const Shortcut& shortcut, const CuePtr& input, const ShowState& state,
                    const ActivatorStates& activators) {
  const auto lamp = activators.find(shortcut.key);
  if (lamp != activators.end() && lamp->second) return on_air;
  if (!input) return idle;
  if (state.program && state.program->cue_id == input->id) return on_air;
  return state.preview && state.preview->cue_id == input->id ? in_preview : idle;
}

}  // namespace

// The colon is tested apart from the device, so "sdx:3" is not taken for a key of "sd". "sd:0"
// gives none.
std::optional<uint64_t> key_number(std::string_view key, std::string_view device) {
  if (!key.starts_with(device) || !key.substr(device.size()).starts_with(':')) return {};
  const auto number = read_unsigned(key.substr(device.size() + 1));
  return number == 0u ? std::nullopt : number;  // they count from 1
}

DeckKeyFaces build_deck_key_faces(const std::vector<Shortcut>& shortcuts, const ShowState& state,
                                  const ActivatorStates& activators) {
  DeckKeyFaces faces;
  for (const Shortcut& shortcut : shortcuts) {
    const auto number = key_number(shortcut.key, "sd");
    if (!number || faces.contains(*number)) continue;
    const CuePtr input = is_blank(shortcut.input) ? nullptr : find_input_cue(state.cues, shortcut.input);
    faces[*number] = {label_of(shortcut, input), colour_of(shortcut, input, state, activators)};
  }
  return faces;
}

Result<std::vector<uint8_t>> render_key_image(uint32_t size, const DeckKeyFace& face, bool upside_down) {
  BgraImage picture = draw_label(size, face.colour, face.label);
  if (upside_down) {
    auto* pixels = reinterpret_cast<uint32_t*>(picture.bytes.data());
    // Reversing all pixels turns the picture by 180 degrees, as the first of the top row becomes
    // the last of the bottom row. Whole 32-bit pixels are swapped, so the order of the colours
    // within each stays.
    std::reverse(pixels, pixels + picture.bytes.size() / sizeof(uint32_t));
  }
  return encode_jpeg(picture, 90, JpegColours::Full);
}

}  // namespace zuno
