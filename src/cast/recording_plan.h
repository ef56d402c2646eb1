#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "cast/audio_source.h"
#include "cast/recording_thread.h"
#include "cast/video_settings.h"
#include "model/settings.h"

namespace zuno {

struct App;

// A recorder's settings and the present show, turned into what the recording needs.
struct RecordingSpec {
  std::string label;  // "Recording 1"
  VideoEncodeSettings video;
  RecordingTarget target;  // its picture size and rate are filled in when the recording starts
  SplitLimits split;
  bool multitrack = false;
};

// `number` counts recorders from 1.
RecordingSpec build_recording_plan(App& app, size_t number, const RecorderCfg& recorder);

// What the engine starts with when nothing runs yet.
AudioCaptureMode audio_mode(const CastConfig& config);

VideoEncodeSettings encoder_profile_from_quality(std::string_view source, const EncodeQuality& quality);

// The folder that a recorder's settings name; none for an empty text, and with a warning for one that is no folder here.
std::optional<std::filesystem::path> find_recording_folder(std::string_view typed);
// "Zuno" in the user's folder for videos.
std::filesystem::path default_recording_folder();
// Where the first recorder writes: snapshots and highlights lie beside its files.
std::filesystem::path first_recording_folder(App& app);

}  // namespace zuno
