#pragma once

#include <chrono>
#include <mutex>

#include "output/channels.h"

namespace zuno {

// The windows of a channel: `program` and `curtain` (our pages), the web page pair `canva` and `canvapvw`, and
// the transparent `overlay`. They never take the focus, and where they stand is arrange.h's business.

// Creates `program`, `curtain` and `canva` where they are missing.
Result<> create_output_windows(ScreenId window_number);
// The same from any other thread than the UI thread: waits for set-up first (at most 120 s).
Result<> create_output_windows_when_ready(ScreenId window_number);
// Creates `overlay` and `canvapvw` where they are missing, then brings them up to date.
void create_extra_windows(OutputChannel& channel);
// The same on the thread "zuno-extra-windows" after `delay`, unless ZUNO_NO_BG switches "extra" off.
void spawn_extra_windows_thread(OutputChannel& channel, std::chrono::milliseconds delay);
// Something is to be shown in a window that is still missing: creates them now.
void hurry_extra_windows(OutputChannel& channel, std::string_view missing_kind);
void close_output_windows(ScreenId window_number);

// Set-up raises this once the first output windows exist. Whoever creates windows later waits for it, at most
// 120 s, and then holds the creation lock; never take that lock on the UI thread after set-up.
void set_initial_outputs_ready();
void wait_for_initial_outputs();
std::mutex& window_creation_lock();

// The window "{kind}-{N}"; 0 without it.
WindowId channel_window_handle(const OutputChannel& channel, std::string_view kind);

}  // namespace zuno
