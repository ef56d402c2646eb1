#pragma once

#include <chrono>
#include <optional>

#include "engine/requests.h"
#include "platform/window_tools.h"
#include "selftest/check_table.h"
#include "selftest/step.h"

namespace zuno {

// The window of the slide show on Program; none while something else is there.
std::optional<WindowId> show_window(const ChannelSnapshot& state);
// Until another window than `old` shows the slide show; none when that takes longer. `ended`: the office that had `old`,
// when it is killed: the next one may use the number again.
std::optional<ChannelSnapshot> wait_for_new_show(Step& step, WindowId old, std::chrono::seconds limit, int ended = 0);

// The presentation program hangs, and then somebody ends its show by mistake; both times it must come back by itself,
// and the audience never sees black. `cue` is the presentation on Program.
Result<> check_slide_show_recovery(Step& step, CheckTable& table, const Uuid& cue);

}  // namespace zuno
