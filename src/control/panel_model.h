#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/hid_devices.h"

namespace zuno {

// What sets the panels of the two families apart: how many keys they have, and how their reports tell which are down.
struct PanelModel {
  enum class Family { StreamDeck, XKeys };
  Family family = Family::StreamDeck;
  std::string name;
  size_t keys = 0;                   // of X-keys panels nobody tells the number
  size_t columns = 1;
  size_t first_key_byte = 3;
  size_t key_bytes = 0;              // X-keys: eight keys each; a clock or a joystick may follow
  uint32_t picture_size = 0;         // of each key's display, in pixels; 0 without displays
  bool upside_down = false;          // its pictures are
  bool right_to_left = false;        // tells the keys of a row in this order
  bool has_dials = false;            // whose reports must not be taken for keys
};

// None when the device is no panel.
std::optional<PanelModel> find_panel_model(const HidDevice& device);

// The keys that are down, by place; none for a report that is about something else.
std::optional<std::vector<bool>> read_keys(const PanelModel& model, std::span<const uint8_t> report);

// As shortcuts and activators name it: "sd:1", "xk:1".
std::string panel_key_name(const PanelModel& model, size_t place);

}  // namespace zuno
