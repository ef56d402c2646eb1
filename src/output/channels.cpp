/*
 * Keeps the two lists of channels, numbered screens and virtual ones, and finds a channel in them
 * by position, window number or web label. The lookups work on a copy of a list made under a
 * shared lock, so they walk it with the lock released, and the shared handles keep a channel alive
 * even when it is taken out meanwhile. Appending, removing and renumbering take the lock
 * exclusively. The remaining functions read one channel's state briefly under that channel's own
 * lock, or turn a kind and a window number into a label.
 */
#include "output/channels.h"

#include <algorithm>
#include <iterator>

#include "base/log.h"
#include "base/text.h"
#include "model/call_source.h"
#include "model/layers.h"
#include "state/app.h"

namespace zuno {

std::string_view curtain_mode_name(CurtainMode mode) {
  switch (mode) {
    case CurtainMode::None: break;
    case CurtainMode::Black: return "Black";
    case CurtainMode::Hold: return "Hold";
    case CurtainMode::Still: return "Still";
  }
  // Reached for None through its break, and for a value outside the enumeration.
  return "None";
}

std::vector<ChannelPtr> OutputChannels::list() const {
  std::shared_lock held(lock_);
  return channels_;
}

void OutputChannels::append(ChannelPtr channel) {
  std::unique_lock held(lock_);
  channels_.push_back(std::move(channel));
}

ChannelPtr OutputChannels::take_out(uint64_t index) {
  std::unique_lock held(lock_);
  // Refusing to take the last entry keeps the list from becoming empty again once a screen exists,
  // which get_channel and get_active_channel rely on for a non-null answer.
  if (channels_.size() < 2 || index >= channels_.size()) return nullptr;
  auto place = channels_.begin() + static_cast<std::ptrdiff_t>(index);
  ChannelPtr channel = std::move(*place);
  channels_.erase(place);
  channel->index = OutputChannel::no_index;  // who still holds it reaches none of the others
  // With three channels, taking out entry 1 leaves two, and the former entry 2 now has index 1.
  // This happens under the same exclusive lock as the erasure, so nobody can copy a list whose
  // order and numbers disagree.
  for (size_t i = 0; i < channels_.size(); ++i) channels_[i]->index = i;
  return channel;
}

std::vector<ChannelPtr> OutputChannels::virtual_list() const {
  std::shared_lock held(lock_);
  return virtual_channels_;
}

void OutputChannels::register_virtual(ChannelPtr channel) {
  std::unique_lock held(lock_);
  virtual_channels_.push_back(std::move(channel));
}

void OutputChannels::remove_virtual(ScreenId window_number) {
  std::unique_lock held(lock_);
  std::erase_if(virtual_channels_, [&](const ChannelPtr& channel) { return channel->window_number == window_number; });
}

std::vector<ChannelPtr> list_channels(App& app) { return app.outputs->list(); }
std::vector<ChannelPtr> list_virtual_channels(App& app) { return app.outputs->virtual_list(); }
std::vector<ChannelPtr> list_all_channels(App& app) {
  // The lists are copied under two separate locks, one after the other, so this is not a snapshot
  // of both at a single moment.
  std::vector<ChannelPtr> channels = list_channels(app);
  std::ranges::copy(list_virtual_channels(app), std::back_inserter(channels));
  return channels;
}
void register_virtual_channel(const ChannelPtr& channel) { channel->app.outputs->register_virtual(channel); }

ChannelPtr get_channel(App& app, uint64_t ch) {
  std::vector<ChannelPtr> channels = list_channels(app);
  if (channels.empty()) return nullptr;
  return channels[ch < channels.size() ? ch : 0];
}

ScreenId screen_at(App& app, uint64_t ch) {
  const std::vector<ChannelPtr> channels = list_channels(app);
  return ch < channels.size() ? channels[ch]->window_number : no_screen;
}

ChannelPtr find_channel(App& app, ScreenId window_number) {
  const std::vector<ChannelPtr> channels = list_channels(app);
  const auto found = std::ranges::find(channels, window_number, [](const ChannelPtr& each) { return each->window_number; });
  return found == channels.end() ? nullptr : *found;
}

ChannelPtr get_active_channel(App& app) {
  const std::vector<ChannelPtr> channels = list_channels(app);
  if (channels.empty()) return nullptr;
  // Clamps to the last screen, where get_channel falls back to the first: with active_channel 2
  // and two screens left, this answers entry 1.
  return channels[std::min<size_t>(app.active_channel, channels.size() - 1)];
}

Result<ChannelPtr> screen_of(App& app, const FunctionCall& call) {
  // A call that names a window whose screen is gone fails here; it does not fall back to the
  // active screen and act on the wrong one.
  if (ChannelPtr channel = call.window ? find_channel(app, *call.window) : get_active_channel(app)) return channel;
  return fail(tr("its screen has been removed", "màn chiếu của nó đã bị bỏ"));
}

ChannelPtr find_channel_by_web_label(App& app, std::string_view label) {
  auto has_label = [&](const ChannelPtr& channel) {
    return label == window_label("canva", *channel) || label == window_label("canvapvw", *channel);
  };
  const std::vector<ChannelPtr> channels = list_all_channels(app);
  const auto found = std::ranges::find_if(channels, has_label);
  return found == channels.end() ? nullptr : *found;
}

OutputSettings get_output_settings(OutputChannel& channel) { return channel.state.lock()->settings; }

OverlaySlots get_overlay_slots(OutputChannel& channel, bool preview) {
  auto state = channel.state.lock();
  return preview ? state->preview_overlays : state->program_overlays;
}

CurtainMode get_curtain_mode(OutputChannel& channel) { return channel.state.lock()->curtain; }

std::optional<InputLayout> get_program_layout(OutputChannel& channel) {
  // The lock lasts only for this statement. The copied handle keeps the cue alive while its layout
  // is cloned without the lock.
  CuePtr cue = channel.state.lock()->program_cue;
  return cue ? clone_input_layout(*cue) : std::nullopt;
}

std::string window_label(std::string_view kind, ScreenId window_number) {
  return fmt::format("{}-{}", kind, window_number);
}

std::string mirrored_picture(const RenderSpec& render) {
  const auto* page = std::get_if<RenderBrowser>(&render);
  return page && is_call_picture(page->url) ? page->url : "";
}

std::string web_window_label(OutputChannel& channel, bool preview) {
  bool swapped = channel.state.lock()->web.swapped;
  // The swap exchanges the roles of the two windows. Unswapped, Program is "canva" and Preview
  // "canvapvw"; swapped, Preview is "canva" and Program "canvapvw".
  return window_label(preview == swapped ? "canva" : "canvapvw", channel);
}

}  // namespace zuno
