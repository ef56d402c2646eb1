#pragma once

#include <filesystem>
#include <string>

#include "cast/cast_engine.h"
#include "cast/recording_thread.h"

namespace zuno {

// Starts a recording as the program does, without its settings and screens.
inline std::filesystem::path record_screen(CastEngine& engine, const std::string& name, const VideoEncodeSettings& settings,
                                           const std::filesystem::path& folder, SplitLimits split = {}) {
  PipelineEntry entry;
  entry.engine = engine.start(30, AudioCaptureMode::App).value();
  entry.encode = settings;
  RecordingTarget target;
  const bool prores = settings.prores != ProResProfile::None;
  target.container = {.container = prores ? Container::MovProRes : settings.mjpeg ? Container::Avi : Container::Mp4,
                      .width = settings.width,
                      .height = settings.height,
                      .fps = settings.fps,
                      .hevc = settings.hevc,
                      .prores = settings.prores};
  target.folders = {folder};
  target.name = name;
  auto [sender, receiver] = make_channel<PipelineMessage>(recording_queue);
  entry.packets = std::move(sender);
  auto job = std::make_shared<RecordingJob>(
      RecordingJob{std::move(receiver), RecordingWriter::open(target, 1).value(), target, split, entry.stop, entry.status});
  std::filesystem::path path = job->writer->files().paths().front();
  entry.thread = std::thread([job] { run_recording_thread(std::move(*job)); });
  engine.add_pipeline(name, std::move(entry));
  return path;
}

}  // namespace zuno
