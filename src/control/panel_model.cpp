/*
 * Recognises panels by their USB identity and reads which keys their reports say are down.
 * find_panel_model yields a PanelModel that describes the layout; read_keys picks the family's
 * reader by it and returns one flag per key. A key's index among those flags is its place, from
 * which panel_key_name makes the name that shortcuts use.
 */
#include "control/panel_model.h"

#include <fmt/format.h>

#include <algorithm>

namespace zuno {
namespace {

using Family = PanelModel::Family;

// Products that share one layout.
struct StreamDeck {
  std::vector<uint16_t> products;
  PanelModel model;
};

const std::vector<StreamDeck>& stream_decks() {
  const auto deck = [](std::string name, size_t keys, size_t columns, size_t first_key_byte, uint32_t picture_size) {
    // Pictures are taken to be upside down wherever there are displays; the exception is set
    // below. A picture size of 0 means that keys are read but no pictures are written.
    return PanelModel{.name = std::move(name), .keys = keys, .columns = columns, .first_key_byte = first_key_byte,
                      .picture_size = picture_size, .upside_down = picture_size > 0};
  };
  static const std::vector<StreamDeck> all = [&] {
    std::vector<StreamDeck> decks = {
        {{0x0060}, deck("Stream Deck", 15, 5, 1, 0)},
        {{0x0063, 0x0090}, deck("Stream Deck Mini", 6, 3, 1, 0)},
        {{0x006C, 0x008F}, deck("Stream Deck XL", 32, 8, 4, 96)},
        {{0x006D, 0x0080, 0x00A5, 0x00B9}, deck("Stream Deck MK.2", 15, 5, 4, 72)},
        {{0x0084}, deck("Stream Deck +", 8, 4, 4, 120)},
        {{0x009A}, deck("Stream Deck Neo", 8, 4, 4, 96)},
    };
    // These indices follow the order of the list above: 0 is "Stream Deck", 4 is "Stream Deck +".
    // A row inserted before them would move the corrections to another model.
    decks[0].model.right_to_left = true;
    decks[4].model.upside_down = false;
    decks[4].model.has_dials = true;
    return decks;
  }();
  return all;
}

// How many bytes of a report hold keys, by product number: 1425 gives 4, 1400 gives 3, and a
// number in none of the lists gives 10.
size_t x_keys_key_bytes(uint16_t product) {
  const auto between = [product](uint16_t first, uint16_t last) { return product >= first && product <= last; };
  constexpr uint16_t with_four[] = {1027, 1029, 1049, 1051, 1062, 1064, 1065, 1067,
                                    1127, 1129, 1130, 1132, 1213, 1216, 1404};
  if (std::ranges::find(with_four, product) != std::end(with_four) || between(1422, 1428) || between(1488, 1494)) return 4;
  return between(1396, 1402) ? 3 : 10;
}

std::optional<std::vector<bool>> read_x_keys(const PanelModel& model, std::span<const uint8_t> report) {
  constexpr size_t kind = 2;  // up to 3 it tells keys
  constexpr uint8_t last_key_kind = 3;
  // The length is tested first: with first_key_byte at 3, it also makes sure that report[kind]
  // exists.
  if (report.size() <= model.first_key_byte || report[kind] > last_key_kind) return {};
  const auto bytes = report.subspan(model.first_key_byte);
  std::vector<bool> down;
  // Stops at key_bytes, so that what follows the keys isn't read as keys, and at the report's end
  // if that is shorter.
  for (uint8_t byte : bytes.first(std::min(bytes.size(), model.key_bytes))) {
    // The lowest bit comes first: bit 2 of the second key byte is place 8 + 2 = 10, named "xk:11".
    for (int bit = 0; bit < 8; ++bit) down.push_back(byte >> bit & 1);
  }
  return down;
}

std::optional<std::vector<bool>> read_stream_deck(const PanelModel& model, std::span<const uint8_t> report) {
  constexpr uint8_t about_input = 1;
  if (report.size() < 2 || report[0] != about_input || (model.has_dials && report[1] != 0)) return {};
  std::vector<bool> down(model.keys);
  for (size_t key = 0; key < model.keys; ++key) {
    const size_t column = key % model.columns;
    // Mirrors the column within its row. With 5 columns, key 6 is in column 1 and is read at 6 - 1
    // + 5 - 1 - 1 = 8, while key 7 in the middle stays at 7.
    const size_t place = model.right_to_left ? key - column + model.columns - 1 - column : key;
    const size_t at = model.first_key_byte + place;
    // Keys beyond the end of a short report count as up.
    down[key] = at < report.size() && report[at] != 0;
  }
  return down;
}

}  // namespace

std::optional<PanelModel> find_panel_model(const HidDevice& device) {
  constexpr uint16_t stream_deck_maker = 0x0FD9, x_keys_maker = 0x05F3, consumer_controls = 0x000C;
  constexpr size_t shortest_x_keys_report = 16;
  if (device.vendor == stream_deck_maker) {
    for (const StreamDeck& deck : stream_decks()) {
      // A product that is in no row falls through and gives none, rather than a guessed layout.
      if (std::ranges::find(deck.products, device.product) != deck.products.end()) return deck.model;
    }
  }
  // X-keys are accepted whatever their product number, so usage page and report length must single
  // out the interface that tells keys.
  if (device.vendor == x_keys_maker && device.usage_page == consumer_controls &&
      device.input_length >= shortest_x_keys_report) {
    // `keys` stays 0 and first_key_byte stays 3, which read_x_keys relies on.
    return PanelModel{.family = Family::XKeys, .name = fmt::format("X-keys (PID {:04X})", device.product),
                      .key_bytes = x_keys_key_bytes(device.product)};
  }
  return {};
}

std::optional<std::vector<bool>> read_keys(const PanelModel& model, std::span<const uint8_t> report) {
  return model.family == Family::XKeys ? read_x_keys(model, report) : read_stream_deck(model, report);
}

// Places count from 0 and names from 1, which is why key_number refuses 0.
std::string panel_key_name(const PanelModel& model, size_t place) {
  return fmt::format("{}:{}", model.family == Family::XKeys ? "xk" : "sd", place + 1);
}

}  // namespace zuno
