#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/geometry.h"

namespace zuno {

// Makes NV12 pictures of one size into those of another. One thread at a time.
class Nv12Scaler {
 public:
  Nv12Scaler();
  ~Nv12Scaler();
  // Both sizes are even.
  void scale(const std::vector<uint8_t>& picture, Size size, std::vector<uint8_t>& out, Size wanted);

 private:
  struct Context;
  std::unique_ptr<Context> context_;
};

}  // namespace zuno
