/*
 * Collects boxes in one vector: box() leaves four bytes for the size, lets the body write, which
 * may open further boxes inside, and then fills in the size with patch(). Places are kept as
 * offsets because a growing vector may move its bytes.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace zuno {

// Writes the boxes that MP4 files and streams are made of. Numbers have their highest byte first.
class Boxes {
 public:
  std::vector<uint8_t> bytes;

  void u8(uint64_t value) { bytes.push_back(static_cast<uint8_t>(value)); }
  void u16(uint64_t value) { big_endian(value, 2); }
  void u24(uint64_t value) { big_endian(value, 3); }
  void u32(uint64_t value) { big_endian(value, 4); }
  void u64(uint64_t value) { big_endian(value, 8); }
  void zeros(size_t count) { bytes.insert(bytes.end(), count, 0); }
  void text(std::string_view value) { bytes.insert(bytes.end(), value.begin(), value.end()); }
  void data(const std::vector<uint8_t>& value) { bytes.insert(bytes.end(), value.begin(), value.end()); }

  template <class Body>
  void box(std::string_view type, Body body) {
    size_t start = bytes.size();
    u32(0);
    text(type);
    body();
    // The size counts itself and the type: 4 bytes of content give 12.
    patch(start, bytes.size() - start);
  }
  template <class Body>
  void full_box(std::string_view type, uint32_t version, uint32_t flags, Body body) {
    box(type, [&] {
      u8(version);
      u24(flags);
      body();
    });
  }
  // Overwrites and adds nothing, so the four bytes must be there already.
  void patch(size_t at, uint64_t value) {
    for (int i = 0; i < 4; ++i) bytes[at + static_cast<size_t>(i)] = static_cast<uint8_t>(value >> (24 - 8 * i));
  }

 private:
  void big_endian(uint64_t value, int count) {
    for (int i = count - 1; i >= 0; --i) u8(value >> (8 * i));
  }
};

}  // namespace zuno
