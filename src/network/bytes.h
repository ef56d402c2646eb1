#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace zuno {

// What the network protocols are made of: numbers with their highest byte first.
using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

inline void append(Bytes& out, ByteView bytes) { out.insert(out.end(), bytes.begin(), bytes.end()); }

template <size_t Count>
void append_number(Bytes& out, uint64_t value) {
  for (size_t i = Count; i-- > 0;) out.push_back(static_cast<uint8_t>(value >> (8 * i)));
}

// The caller has checked that the bytes are there.
template <size_t Count>
uint64_t number_at(ByteView bytes, size_t place) {
  uint64_t value = 0;
  for (size_t i = 0; i < Count; ++i) value = value << 8 | bytes[place + i];
  return value;
}
inline uint16_t u16_at(ByteView bytes, size_t place) { return static_cast<uint16_t>(number_at<2>(bytes, place)); }
inline uint32_t u32_at(ByteView bytes, size_t place) { return static_cast<uint32_t>(number_at<4>(bytes, place)); }

}  // namespace zuno
