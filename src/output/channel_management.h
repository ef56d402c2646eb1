#pragma once

#include <functional>
#include <string>
#include <vector>

#include "output/channels.h"

namespace zuno {

// A new record with its slide-show host window; waits for that window. The windows that show pages come from
// create_output_windows (output_windows.h).
ChannelPtr new_output_channel_state(App& app, uint64_t ch, const OutputSettings& settings);
ChannelPtr new_virtual_channel_state(App& app, uint32_t width, uint32_t height);

enum class MonitorChoice { Operators, Programs };
// Brings the channel's pages, windows and status in line with new settings. A monitor that the operator has chosen may
// cover the console.
void apply_output_settings(OutputChannel& channel, const OutputSettings& settings,
                           MonitorChoice choice = MonitorChoice::Operators);
// Off its monitor, or back on it: then also over the console.
void set_output_released(OutputChannel& channel, bool on);

// Brings the channels in line with a list of settings: removes from the end, adds, applies. An empty list is one
// screen with the default settings. Waits for windows: not on the UI thread.
Result<> match_output_channels(App& app, std::vector<OutputSettings> settings);
// A show from another computer may name no monitor, or one that is not here or the operator's: Program would leave its
// projector, or cover the console. Then all its screens stay where the `present` ones are.
void keep_places(std::vector<OutputSettings>& opened, const std::vector<OutputSettings>& present,
                 const std::vector<MonitorInfo>& monitors, const std::string& console_monitor);
// The operator removes a screen from the show.
Result<> remove_output_channel(App& app, uint64_t ch);
// Makes a channel (at most the last) the active one; re-arranges and reports those whose mark changed.
void set_active_channel(App& app, uint64_t active_channel);

// Called for each channel that becomes the active one, or no longer is; must not wait. Given during set-up.
void on_active_changed(std::function<void(OutputChannel& channel)> listener);

// Called before a screen leaves the list: the first one stands in for it from then on, which its own sends must not show.
// May wait for them to end. Given during set-up.
void on_screen_leaving(std::function<void(ScreenId screen)> listener);

// Called as soon as the show's sources have changed with the screen at `removed`; must not wait. Given during set-up.
void on_screen_removed(std::function<void(uint64_t removed)> listener);

// Called on a worker after screens were added, removed or changed, or the monitors were; given during set-up.
void on_outputs_changed(std::function<void(App& app)> listener);
void outputs_changed(App& app);

}  // namespace zuno
