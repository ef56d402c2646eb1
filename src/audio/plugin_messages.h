#pragma once

#include <array>
#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "base/record.h"

namespace zuno {

// What Zuno and zuno-plugins, the program in which the plug-ins of one owner run, say to each other: one JSON line each.
// Settings of plug-ins are Base64.

struct PluginToLoad {
  uint64_t id = 0;  // names it from now on
  std::string path;
  bool bypass = false;
  std::optional<std::string> state;  // absent: a plug-in of this id that is there keeps its settings
  bool operator==(const PluginToLoad&) const = default;
};

struct PluginParameter {
  std::string title;
  uint32_t id = 0;
  double value = 0;  // 0 to 1
  bool operator==(const PluginParameter&) const = default;
};

enum class PluginTask {
  Load,            // `plugins` are the chain from now on; what is there stays as it is
  ReadStates,      // of all
  OpenEditor,      // of `plugin`, with its corner at x, y of the desktop
  CloseEditors,
  SetParameter,    // of `plugin`, as if turned in its window; the next block has it
  ListParameters,  // of `plugin`
};

struct PluginRequest {
  uint64_t number = 0;
  PluginTask task{};
  std::vector<PluginToLoad> plugins;
  uint64_t plugin = 0;
  int32_t x = 0, y = 0;
  PluginParameter parameter;
};

struct PluginReport {
  uint64_t id = 0;
  std::string name;
  std::string error;  // why it is not there
  std::optional<std::string> state;
  bool operator==(const PluginReport&) const = default;
};

struct PluginAnswer {
  uint64_t number = 0;  // of the request; 0: news, settings that somebody turned, or a fault for which one was loaded anew
  std::string error;
  std::vector<PluginReport> plugins;
  std::vector<PluginParameter> parameters;
};

const JsonShape& json_shape(const PluginToLoad*);
const JsonShape& json_shape(const PluginParameter*);
const JsonShape& json_shape(const PluginTask*);
const JsonShape& json_shape(const PluginRequest*);
const JsonShape& json_shape(const PluginReport*);
const JsonShape& json_shape(const PluginAnswer*);

// The sound goes through memory that both see, one block at a time: Zuno writes it and counts `asked` up, the plug-ins'
// program changes it and sets `answered` to the same number. While the numbers differ, Zuno leaves the block alone.
struct PluginBlock {
  static constexpr uint32_t most_frames = 16'384;
  std::atomic<uint32_t> asked, answered;
  // The id of the plug-in that is at work, 0 for none: with the sound, and with anything else. It stays when that one
  // ends the program, or never comes back.
  std::atomic<uint64_t> at_sound, at_other;
  uint32_t frames;
  std::array<int16_t, 2 * most_frames> samples;  // left and right in turn
};

}  // namespace zuno
