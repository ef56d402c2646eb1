#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "model/show.h"
#include "platform/label_picture.h"
#include "state/show_state.h"

namespace zuno {

// What a key shows. One that has only a light is lit for every colour but black.
struct DeckKeyFace {
  std::string label;
  KeyColour colour;
  bool operator==(const DeckKeyFace&) const = default;
};
inline constexpr KeyColour lit_colour{200, 30, 30};
using DeckKeyFaces = std::map<uint64_t, DeckKeyFace>;  // by the key's number on its panel, from 1

// Whether the lamp of each key is lit, by the key's name. A key without an activator has no entry.
using ActivatorStates = std::map<std::string, bool, std::less<>>;

// The faces of keys with displays: the input or function of their first shortcut, red on air and green in Preview.
DeckKeyFaces build_deck_key_faces(const std::vector<Shortcut>& shortcuts, const ShowState& state,
                                  const ActivatorStates& activators);

// A key's picture as its display takes it, a JPEG file. Any thread, while the desktop is there.
Result<std::vector<uint8_t>> render_key_image(uint32_t size, const DeckKeyFace& face, bool upside_down);

// "sd:3" is key 3 of "sd"; none for keys of other devices.
std::optional<uint64_t> key_number(std::string_view key, std::string_view device);

}  // namespace zuno
