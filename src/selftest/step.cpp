/*
 * Writes evidence files and polls conditions for the scenarios.
 */
#include "selftest/step.h"

#include <fstream>
#include <thread>

#include "output/channels.h"

namespace zuno {

bool Step::keep(std::string_view file, std::span<const uint8_t> bytes) const {
  std::ofstream out(evidence / file, std::ios::binary);
  out.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  // Flushing first brings errors of buffered writes to light before the state is read.
  return out.flush().good();
}

ScreenId first_screen(const Step& step) { return screen_at(step.app, 0); }

bool wait_until(const std::function<bool()>& reached, std::chrono::milliseconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  // The condition is asked before the clock, so even a limit of 0 tests it once.
  while (!reached()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
  return true;
}

}  // namespace zuno
