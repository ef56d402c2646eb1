#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "state/shared_state.h"

namespace zuno {

// What the previous run left in the data directory, read once before the first window opens and in this order.
// Nothing here fails: what cannot be read is logged and replaced by what a new installation has.

// Also sets the interface language.
AppSettings load_settings();
// The autosaved show, else its backup copy, else a new one.
ShowFile restore_show();
// What was on Program when the previous run ended abnormally; call it only then. None when nothing was.
std::optional<std::vector<RecoveryItem>> recovery_offer(const ShowFile& show);

// ZUNO_NO_BG switches background tasks off: "all", "1", or their names separated by commas.
bool is_background_task_disabled(std::string_view name);

}  // namespace zuno
