#include "output/popups.h"

#include <algorithm>
#include <map>

#include "output/window_order.h"
#include "platform/window_tools.h"

namespace zuno {

bool is_under_popup(OutputChannel& channel) {
  constexpr int most_times = 3;
  static std::map<WindowId, int>& covered = *new std::map<WindowId, int>;  // how often each was, since it appeared
  WindowId top = 0;
  {
    const auto state = channel.state.lock();
    // A window on the operator's own monitor lies among menus that are in use.
    if (state->settings.monitor.empty() || !state->arranged || state->arranged->shown.empty()) return false;
    top = state->arranged->shown.back().window;
  }
  std::erase_if(covered, [](const auto& popup) { return !is_window_shown(popup.first); });
  return std::ranges::any_of(list_popups_over(top), [&](WindowId popup) { return ++covered[popup] <= most_times; });
}

}  // namespace zuno
