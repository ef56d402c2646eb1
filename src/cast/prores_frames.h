#pragma once

#include <span>
#include <vector>

#include "base/result.h"
#include "cast/parallel_work.h"
#include "cast/prores_slice.h"
#include "containers/container_writer.h"

namespace zuno {

// Turns pictures into ProRes 422 frames, each complete in itself, on up to 16 threads. The size of one frame decides
// how finely the next is coded. One thread uses it.
class ProResFrames {
 public:
  ProResFrames(uint32_t width, uint32_t height, ProResProfile profile);

  // `nv12` holds a picture of that size, rounded down to even.
  Result<std::vector<uint8_t>> encode(std::span<const uint8_t> nv12);

 private:
  void fill_row(std::span<const uint8_t> nv12, size_t macroblock_row);
  std::vector<uint8_t> assemble(const std::vector<std::vector<uint8_t>>& coded) const;

  uint32_t width_, height_;
  const ProResMatrix& matrix_;
  uint64_t wanted_size_;
  uint32_t quantiser_;
  ProResPlanes planes_;
  std::vector<ProResSlice> slices_;
  ParallelWork workers_;
};

}  // namespace zuno
