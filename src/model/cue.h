#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/uuid.h"

namespace zuno {

// A member has the name of its JSON key in snake_case; the defaults here are those of a key missing in a file.
// Reading one clamps and checks nothing: users apply their own limits.

enum class SourceKind { Image, Pdf, PowerPoint, WebPage, Video, Camera, Stream };
enum class CueHealth { Unknown, Ok, Warning, Error };
enum class Transition {
  Cut, Fade, Wipe, Slide, Zoom, Stinger, WipeDown, SlideUp, Fly, CrossZoom, Cube, Stinger2, Merge
};

// Position, crop, keying and colour of a picture.
struct InputLayout {
  float zoom = 1, x = 0, y = 0;
  float crop_l = 0, crop_t = 0, crop_r = 0, crop_b = 0;
  bool chroma = false;
  std::string key = "#00ff00";
  float similarity = 0.4f, smoothness = 0.08f;
  float brightness = 1, contrast = 1, saturation = 1, hue = 0;
  bool flip_h = false, flip_v = false;
  float lift = 0, gamma = 1, gain = 1, temp = 0, tint = 0, sharpen = 0;
  float rotate = 0;
  uint32_t delay = 0;
  bool deinterlace = false;
  std::string lut;
  float lut_mix = 1;
  float blur = 0, glow = 0, vignette = 0, pixelate = 0, posterize = 0, sepia = 0;
  bool grayscale = false, invert = false;
  std::string fit;
  bool luma = false;
  float luma_threshold = 0.15f, luma_soft = 0.1f;
  bool luma_invert = false;
  bool operator==(const InputLayout&) const = default;
};

struct LayerCfg {
  Uuid cue;
  InputLayout layout;
  bool operator==(const LayerCfg&) const = default;
};

struct InputOpts {
  std::string color, click, go;
  bool restart = false;
  uint8_t tally_addr = 0;
  bool hide_mv = false;
  std::optional<Uuid> virtual_of;
  bool no_proxy = false;
  bool operator==(const InputOpts&) const = default;
};

struct CameraCfg {
  std::string device_id;
  uint32_t width = 0, height = 0, fps = 0;
  std::string audio;
  bool operator==(const CameraCfg&) const = default;
};

// Whether both show the same picture, wherever their sound comes from.
bool same_camera(const std::optional<CameraCfg>& a, const std::optional<CameraCfg>& b);

struct ListCfg {
  std::vector<std::string> files;
  uint32_t interval_s = 0;
  bool shuffle = false;
  bool operator==(const ListCfg&) const = default;
};

struct Trigger {
  std::string event, function, input, value;
  uint32_t delay_ms = 0;
  bool operator==(const Trigger&) const = default;
};

struct VstSlot {
  std::string path, name, state;
  bool bypass = false;
  bool operator==(const VstSlot&) const = default;
};

struct AudioFx {
  float gain_db = 0, eq_low = 0, eq_mid = 0, eq_high = 0;
  bool gate = false;
  float gate_db = -45;
  bool comp = false;
  float comp_db = -18, comp_ratio = 4;
  float pan = 0;
  std::string channels;
  std::vector<VstSlot> vst;
  bool operator==(const AudioFx&) const = default;
};

struct Cue {
  Uuid id;
  SourceKind kind = SourceKind::Image;
  std::string source;
  std::string display_name;
  uint32_t start_index = 1;
  std::optional<std::string> fallback_video;
  bool auto_play = true;
  bool loop_video = false;
  uint8_t volume = 100;
  bool muted = false;
  std::optional<CameraCfg> camera;
  std::optional<Json> title;
  uint64_t page_version = 0;  // of a title's page, another one whenever it must load anew; 0: not written in this run
  std::optional<Transition> transition;
  std::optional<InputLayout> layout;
  std::optional<ListCfg> list;
  std::optional<std::vector<LayerCfg>> layers;  // present, even empty: a multi-layer view
  std::vector<LayerCfg> input_layers;
  InputOpts opts;
  std::vector<Trigger> triggers;
  double mark_in = 0, mark_out = 0;
  bool iso = false;
  std::optional<AudioFx> audio_fx;
  float speed = 1;
  CueHealth health = CueHealth::Unknown;  // written, never read
  std::vector<std::string> issues;        // written, never read
  bool operator==(const Cue&) const = default;
};

// What a page file's address ends with, so that a page written anew is another page to whoever shows it.
std::string page_version_mark(const Cue& cue);

// A show is copied many times a second and a cue can hold megabytes, so cues never change: an edit puts a new
// one in the old one's place.
using CuePtr = std::shared_ptr<const Cue>;

// Who may change which field stands in the cue's table (cue.cpp).

// Takes over from `edit` what an editor of inputs may change, and repairs values out of range. True when the cue
// is another camera now, which has to be opened again.
bool take_edit(Cue& cue, const Cue& edit);
// Takes over what reaches a cue that already plays.
void take_live_changes(Cue& playing, const Cue& edited);

// The JSON form of each (base/record.h).
const JsonShape& json_shape(const SourceKind*);
const JsonShape& json_shape(const CueHealth*);
const JsonShape& json_shape(const Transition*);
const JsonShape& json_shape(const InputLayout*);
const JsonShape& json_shape(const LayerCfg*);
const JsonShape& json_shape(const InputOpts*);
const JsonShape& json_shape(const CameraCfg*);
const JsonShape& json_shape(const ListCfg*);
const JsonShape& json_shape(const Trigger*);
const JsonShape& json_shape(const VstSlot*);
const JsonShape& json_shape(const AudioFx*);
const JsonShape& json_shape(const Cue*);

}  // namespace zuno
