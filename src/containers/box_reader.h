#pragma once

#include <initializer_list>
#include <string_view>

#include "base/big_endian.h"
#include "containers/annexb.h"

namespace zuno {

// Reads the boxes that MP4 files and streams are made of, from memory.

// Calls visit(type, content) for each box. Damaged ones end it.
template <class Visit>
void each_box(ByteSpan data, Visit visit) {
  while (data.size() >= 8) {
    const size_t size = u32_at(data, 0);
    if (size < 8 || size > data.size()) return;
    visit(std::string_view(reinterpret_cast<const char*>(data.data()) + 4, 4), data.subspan(8, size - 8));
    data = data.subspan(size);
  }
}

// The content of the first box of each type, one inside the other; empty when one is missing.
inline ByteSpan find_box(ByteSpan data, std::initializer_list<std::string_view> path) {
  for (std::string_view wanted : path) {
    ByteSpan found;
    each_box(data, [&](std::string_view type, ByteSpan content) {
      if (type == wanted && found.empty()) found = content;
    });
    data = found;
  }
  return data;
}

}  // namespace zuno
