#pragma once

#include <cstdint>

namespace zuno {

// Whether an encoding of `fps` pictures a second takes part in tick `n` of a clock that runs at `engine_fps`.
constexpr bool is_due(uint64_t n, uint32_t fps, uint32_t engine_fps) {
  return n == 0 || fps >= engine_fps || n * fps / engine_fps != (n - 1) * fps / engine_fps;
}

// How many ticks to leave out when the thread is so late (in ns): none below four, then all that were missed.
constexpr uint64_t ticks_to_skip(uint64_t late, uint32_t engine_fps) {
  uint64_t missed = late * engine_fps;
  return missed >= 4'000'000'000 ? missed / 1'000'000'000 : 0;
}

}  // namespace zuno
