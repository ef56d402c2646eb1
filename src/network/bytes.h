#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/big_endian.h"

namespace zuno {

// What the network protocols are made of: numbers with their highest byte first.
using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

inline void append(Bytes& out, ByteView bytes) { out.insert(out.end(), bytes.begin(), bytes.end()); }

template <size_t Count>
void append_number(Bytes& out, uint64_t value) {
  for (size_t i = Count; i-- > 0;) out.push_back(static_cast<uint8_t>(value >> (8 * i)));
}

}  // namespace zuno
