#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "model/cue.h"

namespace zuno {

// What covers a screen's whole Program.
enum class CurtainMode { None, Black, Hold, Still };

// What one page draws for one picture (a Program, a Preview, a layer). The playback sessions make it, the
// output module keeps it for each channel, the pages draw it.
struct MultiItem;

struct RenderNone {
  bool operator==(const RenderNone&) const = default;
};
struct RenderImage {
  std::string path;  // a file, or "zupage:" and the key of a rendered page
  std::vector<std::string> preload;
  bool operator==(const RenderImage&) const = default;
};
struct RenderVideo {
  std::string path;
  bool playing = false, looped = false, muted = false;
  uint32_t restart = 0;  // another value than before: back to the start
  uint8_t volume = 100;
  uint32_t seek = 0;  // another value than before, not 0: go to seek_to seconds
  double seek_to = 0;
  std::optional<AudioFx> fx;
  float rate = 1;
  bool operator==(const RenderVideo&) const = default;
};
struct RenderNative {
  int64_t window = 0;  // the X11 id of a window that fills the output
  bool operator==(const RenderNative&) const = default;
};
struct RenderBrowser {
  std::string url;
  bool operator==(const RenderBrowser&) const = default;
};
struct RenderCamera {
  std::string label, device_id;
  uint32_t width = 0, height = 0, fps = 0;
  bool operator==(const RenderCamera&) const = default;
};
struct RenderStream {
  std::string url;
  bool muted = false;
  uint8_t volume = 100;
  bool operator==(const RenderStream&) const = default;
};
struct RenderMulti {
  std::vector<MultiItem> items;  // the first at the bottom
  bool operator==(const RenderMulti&) const;
};

using RenderSpec = std::variant<RenderNone, RenderImage, RenderVideo, RenderNative, RenderBrowser, RenderCamera,
                                RenderStream, RenderMulti>;

struct MultiItem {
  RenderSpec render;
  InputLayout layout;
  bool operator==(const MultiItem&) const = default;
};

inline bool RenderMulti::operator==(const RenderMulti& other) const { return items == other.items; }

// The picture of a cue's own source, before anybody plays it or turns its pages. `address` is what the pages load: a
// file that they can show, the live address of a network input, a web address. A camera has none.
RenderSpec describe_source(const Cue& cue, std::string address);

// One operation on the video of a bus; JSON tagged by "op" with the lower-case name.
struct VideoSeek {
  double t = 0;
  bool operator==(const VideoSeek&) const = default;
};
struct VideoLoop {
  bool on = false;
  bool operator==(const VideoLoop&) const = default;
};
struct VideoMute {
  bool on = false;
  bool operator==(const VideoMute&) const = default;
};
struct VideoVolume {
  float v = 0;
  bool operator==(const VideoVolume&) const = default;
};
struct VideoSpeed {
  float rate = 1;
  bool operator==(const VideoSpeed&) const = default;
};
using VideoOp = std::variant<VideoSeek, VideoLoop, VideoMute, VideoVolume, VideoSpeed>;

// The JSON form of each (base/record.h).
const JsonShape& json_shape(const RenderNone*);
const JsonShape& json_shape(const RenderImage*);
const JsonShape& json_shape(const RenderVideo*);
const JsonShape& json_shape(const RenderNative*);
const JsonShape& json_shape(const RenderBrowser*);
const JsonShape& json_shape(const RenderCamera*);
const JsonShape& json_shape(const RenderStream*);
const JsonShape& json_shape(const RenderMulti*);
const JsonShape& json_shape(const MultiItem*);
const JsonShape& json_shape(const RenderSpec*);
const JsonShape& json_shape(const VideoSeek*);
const JsonShape& json_shape(const VideoLoop*);
const JsonShape& json_shape(const VideoMute*);
const JsonShape& json_shape(const VideoVolume*);
const JsonShape& json_shape(const VideoSpeed*);
const JsonShape& json_shape(const VideoOp*);

}  // namespace zuno
