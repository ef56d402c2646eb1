#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace zuno {

// Numbers with their highest byte first, as files and networks have them. The caller has checked that the bytes are there.
template <size_t Count>
uint64_t number_at(std::span<const uint8_t> bytes, size_t place) {
  uint64_t value = 0;
  for (size_t i = 0; i < Count; ++i) value = value << 8 | bytes[place + i];
  return value;
}
inline uint16_t u16_at(std::span<const uint8_t> bytes, size_t place) { return static_cast<uint16_t>(number_at<2>(bytes, place)); }
inline uint32_t u32_at(std::span<const uint8_t> bytes, size_t place) { return static_cast<uint32_t>(number_at<4>(bytes, place)); }

}  // namespace zuno
