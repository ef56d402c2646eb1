/*
 * Builds the default recording and streaming configuration and brings a loaded one into the same
 * shape. migrate_cast_config first moves the old top-level values into the lists, then each
 * stream's old size into its quality, and last evens out the list lengths. The old fields are
 * zeroed once moved, which is how a later run knows there is nothing left to do.
 */
#include "model/cast_config.h"

#include <fmt/format.h>

#include "base/strings.h"

namespace zuno {

namespace {

constexpr size_t recorder_count = 2;
constexpr size_t stream_count = 3;

void fill_recorders(std::vector<RecorderCfg>& recorders) {
  while (recorders.size() < recorder_count) recorders.emplace_back().enabled = false;
}

// A bitrate of 0 means none was given, so the quality keeps its own; width and height are taken as
// they are.
void take_over_size(EncodeQuality& quality, uint32_t width, uint32_t height, uint32_t video_kbps) {
  quality.width = width;
  quality.height = height;
  if (video_kbps != 0) quality.video_kbps = video_kbps;
}

void migrate_single_recorder(CastConfig& config) {
  // Channel 2 becomes "pgm:2", channel 0 an empty source.
  const std::string source = config.channel != 0 ? fmt::format("pgm:{}", config.channel) : "";
  // Comes before front(), which needs a list that is not empty.
  fill_recorders(config.recorders);
  RecorderCfg& recorder = config.recorders.front();
  recorder.source = source;
  take_over_size(recorder.quality, config.width, config.height, config.video_kbps);
  if (config.audio_kbps != 0) recorder.quality.audio_kbps = config.audio_kbps;
  // Only an explicit false chooses the CPU; an unset value compares unequal to false and leaves
  // the encoder alone.
  if (config.hardware == false) recorder.quality.encoder = "cpu";
  recorder.folder = std::exchange(config.record_dir, {});
  config.ndi_width = config.width;
  config.ndi_height = config.height;
  config.ndi_source = source;
  for (StreamDest& stream : config.streams) {
    if (stream.source.empty()) stream.source = source;
    if (stream.service == "custom" && trimmed(stream.url).starts_with("srt://")) stream.service = "srt";
  }
  config.channel = 0;
  // Must come after the last use of these values. The zero width keeps the next run from
  // overwriting the first recorder again.
  config.width = config.height = config.video_kbps = config.audio_kbps = 0;
  config.hardware.reset();
}

}  // namespace

StreamDest new_stream_dest(int32_t number) {
  StreamDest stream;
  stream.name = fmt::format("Stream {}", number);
  stream.enabled = number == 1;
  return stream;
}

CastConfig default_cast_config() {
  CastConfig config;
  config.recorders = {RecorderCfg{}, RecorderCfg{}};
  config.recorders[1].enabled = false;
  config.streams = {new_stream_dest(1), new_stream_dest(2), new_stream_dest(3)};
  return config;
}

void migrate_cast_config(CastConfig& config) {
  if (config.width != 0) migrate_single_recorder(config);
  for (StreamDest& stream : config.streams) {
    if (stream.width == 0) continue;
    take_over_size(stream.quality, stream.width, stream.height, stream.video_kbps);
    stream.width = stream.height = stream.video_kbps = 0;
  }
  fill_recorders(config.recorders);
  // The list has at least two entries by now, so this can only cut surplus ones.
  config.recorders.resize(recorder_count);
  config.recorders.front().enabled = true;
  while (config.streams.size() < stream_count) {
    // The number comes from the size before the push: a list of one gains "Stream 2" and "Stream
    // 3". In an empty list "Stream 1" arrives enabled, hence the next line.
    config.streams.push_back(new_stream_dest(static_cast<int32_t>(config.streams.size() + 1)));
    config.streams.back().enabled = false;
  }
  config.streams.resize(stream_count);
}

}  // namespace zuno
