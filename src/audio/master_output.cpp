#include "audio/master_output.h"

#include <algorithm>

namespace zuno {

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
