#include "audio/master_output.h"

#include <algorithm>

namespace zuno {

void MasterOutput::set(const AudioFx& effects, uint32_t delay_ms) {
  *settings_.lock() = effect_settings(effects);
  const size_t length = std::min(delay_ms, 2'000u) * size_t{96};
  auto delay = delay_.lock();
  if (delay->waiting.size() != length) *delay = {std::vector<int16_t>(length), 0};
}

void MasterOutput::process(std::vector<int16_t>& block) {
  effects_.apply(settings_.copy(), block.data(), block.size());
  auto delay = delay_.lock();
  if (delay->waiting.empty()) return;
  for (int16_t& sample : block) {
    std::swap(sample, delay->waiting[delay->next]);
    if (++delay->next == delay->waiting.size()) delay->next = 0;
  }
}

}  // namespace zuno
