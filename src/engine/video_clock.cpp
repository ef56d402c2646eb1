/*
 * For each window with overlays, finds the channel behind it and sends the overlay page the time
 * of its Program video.
 */
#include "engine/video_clock.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/record.h"
#include "engine/video_reports.h"
#include "state/events.h"

namespace zuno {

void send_video_times(EngineHandle& engine, const EngineServices& services) {
  auto state = engine.latest();
  for (ScreenId window : services.windows_with_overlays()) {
    auto channel = std::ranges::find(state->channels, window, &ChannelSnapshot::window);
    // The kind is checked because the last report of a film stays stored under the label after
    // another cue has replaced it.
    bool video = channel != state->channels.end() && channel->program && channel->program->cue->kind == SourceKind::Video;
    auto time = video ? get_video_time(fmt::format("program-{}", window)) : std::nullopt;
    emit_event(fmt::format("overlay-{}", window), "video-time", time ? record_to_text(*time) : "null");
  }
}

}  // namespace zuno
