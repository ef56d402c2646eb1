/*
 * Builds a recording target and a pipeline order from encoder settings, starts the pipeline on the
 * caller's engine and returns the path found in the recording's status.
 */
#pragma once

#include <filesystem>
#include <string>

#include "cast/cast_engine.h"
#include "cast/recording_thread.h"

namespace zuno {

// Starts a recording as the program does, without its settings and screens.
inline std::filesystem::path record_screen(CastEngine& engine, const std::string& name, const VideoEncodeSettings& settings,
                                           const std::filesystem::path& folder, SplitLimits split = {}) {
  RecordingTarget target;
  const bool prores = settings.prores != ProResProfile::None;
  // ProRes wins where both are asked for: settings with a ProRes profile and mjpeg go to
  // MovProRes.
  target.container.container = prores ? Container::MovProRes : settings.mjpeg ? Container::Avi : Container::Mp4;
  target.folders = {folder};
  target.name = name;
  PipelineOrder order;
  order.name = order.label = name;
  order.thread = "zuno-rec";
  order.picture = settings;
  order.end_limit.reset();
  SharedStatus status;
  // The opener fills the local status through a reference, so it has to run before start_pipeline
  // returns; the path is read from it right after.
  start_pipeline(engine, order, [&](PipelineParts parts) {
    status = parts.status;
    return open_recording(target, split, std::move(parts));
  }).value();
  return *status->copy().path;
}

}  // namespace zuno
