#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "model/cue.h"

namespace zuno {

enum class Aspect { R16x9, R4x3, Full, R9x16 };
enum class Fit { Fit, Fill };

struct OutputSettings {
  std::string name, monitor;
  int32_t window_x = 0, window_y = 0, window_w = 0, window_h = 0;
  Aspect aspect = Aspect::R16x9;
  Fit fit = Fit::Fit;
  Transition transition = Transition::Cut;
  uint32_t fade_ms = 300;
  std::optional<std::string> still_image;
  bool multiview = false;
  bool ndi = false;
  std::string ndi_name;
  bool srt = false;
  std::string srt_url;  // may carry a pass phrase: never log or show it whole
  bool omt = false;
  std::string omt_name;
  std::string decklink;
  std::string decklink_mode = "1080p30";
  std::optional<std::string> stinger;
  uint32_t stinger_cut_ms = 500;
  std::optional<std::string> stinger2;
  uint32_t stinger2_cut_ms = 500;
  uint16_t hide_overlays = 0;  // bit k: overlay slot k + 1 is hidden on this channel
  bool operator==(const OutputSettings&) const = default;
};

struct Shortcut {
  std::string key, function, input, value;
  bool operator==(const Shortcut&) const = default;
};

struct Activator {
  std::string key, event, input, value;
  bool operator==(const Activator&) const = default;
};

struct DataSource {
  std::string id, name, kind, location, sheet;
  uint32_t refresh_s = 0;
  bool operator==(const DataSource&) const = default;
};

struct PtzCam {
  std::string id, name, host;
  uint16_t port = 0;
  std::string protocol;
  uint8_t address = 0;
  std::string input;
  bool operator==(const PtzCam&) const = default;
};

struct PlaylistItem {
  std::string cue;
  float duration = 0;
  std::string transition;  // the name of a function, not a Transition
  bool operator==(const PlaylistItem&) const = default;
};

struct Playlist {
  std::vector<PlaylistItem> items;
  bool looped = false;
  bool operator==(const Playlist&) const = default;
};

struct Script {
  std::string name, code;
  bool operator==(const Script&) const = default;
};

struct OverlayFx {
  std::string kind = "fade";
  uint32_t ms = 300;
  bool operator==(const OverlayFx&) const = default;
};

struct ShowFile {
  uint32_t version = 2;
  std::string name;
  std::vector<CuePtr> cues;  // never null
  std::vector<OutputSettings> outputs;
  std::vector<Shortcut> shortcuts;
  std::vector<DataSource> data_sources;
  std::vector<Activator> activators;
  std::vector<PtzCam> ptz;
  Playlist playlist;
  std::vector<Script> scripts;
  std::vector<OverlayFx> overlay_fx;
  std::optional<OutputSettings> output;  // the one channel of the earlier form; read, never written
};

// Whether it holds an address with a password, a passphrase or a key: whoever reads the show learns them.
bool has_secrets(const ShowFile& show);

// The JSON form of each (base/record.h).
const JsonShape& json_shape(const Aspect*);
const JsonShape& json_shape(const Fit*);
const JsonShape& json_shape(const OutputSettings*);
const JsonShape& json_shape(const Shortcut*);
const JsonShape& json_shape(const Activator*);
const JsonShape& json_shape(const DataSource*);
const JsonShape& json_shape(const PtzCam*);
const JsonShape& json_shape(const PlaylistItem*);
const JsonShape& json_shape(const Playlist*);
const JsonShape& json_shape(const Script*);
const JsonShape& json_shape(const OverlayFx*);
const JsonShape& json_shape(const ShowFile*);

}  // namespace zuno
