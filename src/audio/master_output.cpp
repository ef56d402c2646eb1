#include "audio/master_output.h"

#include <algorithm>
#include <cmath>

namespace zuno {

void MasterFader::undo(float level, const std::vector<int16_t>& mixed, std::vector<int16_t>& plain, Clock::time_point now) {
  // A move of the fader is heard a moment later. Sound that is too quiet for so long is better than a bang.
  constexpr std::chrono::milliseconds longest_way{400};
  if (level >= level_ || now - reached_ > longest_way) {
    level_ = level;
    reached_ = now;
  }
  plain = mixed;
  if (level_ <= 0 || level_ == 1) return;
  for (int16_t& sample : plain) {
    sample = static_cast<int16_t>(std::clamp(std::lround(static_cast<float>(sample) / level_), -32768l, 32767l));
  }
}

void MasterOutput::process(std::vector<int16_t>& block, const MasterSettings& settings) {
  effects_.apply(settings.effects, block.data(), block.size());
  const size_t length = std::min(settings.delay_ms, 2'000u) * size_t{96};
  if (waiting_.size() != length) {
    waiting_.assign(length, 0);
    next_ = 0;
  }
  if (waiting_.empty()) return;
  for (int16_t& sample : block) {
    std::swap(sample, waiting_[next_]);
    if (++next_ == waiting_.size()) next_ = 0;
  }
}

}  // namespace zuno
