/*
 * Holds the settings of the application as plain values: keys, audio, recording, streaming,
 * multiview and remote control. AppSettings is the root and contains the other structs, some of
 * them through CastConfig or a list. The structs compare member by member, so one == tells whether
 * two complete settings differ. The json_shape overloads tie the types to their stored form. A
 * bare AppSettings{} is not yet the default state: its hotkeys and its recorder and stream lists
 * are empty until default_app_settings() fills them.
 */
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "model/cue.h"

namespace zuno {

// The order matters beyond this list, since Hotkeys sorts by it: moving an enumerator changes the
// order in which the map is walked.
enum class Action {
  Take, NextStep, PrevStep, NextItem, PrevItem, PreviewNext, PreviewPrev, PlayPause,
  Black, Hold, Still, Restore, Jump, Fallback, TakeNow
};

struct EncodeQuality {
  uint32_t width = 1920, height = 1080;
  uint32_t fps = 0;  // 0 = the capture rate
  // Rates are in kilobits per second: 6000 + 160 makes 6160 kbit/s, about 2.8 GB for an hour.
  uint32_t video_kbps = 6000, audio_kbps = 160, keyframe_secs = 2;
  std::string profile = "high", rate = "cbr", encoder = "auto", codec = "h264";
  bool operator==(const EncodeQuality&) const = default;
};

struct RecorderCfg {
  bool enabled = true;
  std::string source;
  std::string format = "mp4";
  EncodeQuality quality;
  std::string folder, folder2;
  std::string name_pattern = "Zuno_{date}_{time}";
  uint32_t split_minutes = 0, split_mb = 0;
  bool multitrack = false;
  bool operator==(const RecorderCfg&) const = default;
};

// `quality` is kept whatever same_as_record says, so changing it makes two destinations unequal
// even while that flag is set.
struct StreamDest {
  std::string name;
  std::string service = "custom";
  std::string url;
  std::string key;  // sealed
  bool enabled = true;
  std::string source;
  bool same_as_record = true;
  EncodeQuality quality;
  uint32_t srt_latency = 200;
  std::string passphrase;  // sealed
  bool srt_gcm = false;
  // Of the older form; read, never written.
  uint32_t width = 0, height = 0, video_kbps = 0;
  // The fields of the older form are compared too: a destination still holding video_kbps = 4000
  // differs from the same one with 0.
  bool operator==(const StreamDest&) const = default;
};

struct CastConfig {
  uint32_t fps = 30;
  std::string audio = "app";
  std::vector<RecorderCfg> recorders;  // default_cast_config() fills both lists
  std::vector<StreamDest> streams;
  bool auto_record = false;
  std::string ndi_name = "Zuno";
  std::string ndi_source;
  uint32_t ndi_width = 1920, ndi_height = 1080;
  uint32_t out_width = 1920, out_height = 1080;
  bool ndi_inputs = false;
  // Of the older form; read, never written.
  uint64_t channel = 0;
  // Zero cannot be told from a value that was missing in the text, unlike `hardware` below.
  uint32_t width = 0, height = 0, video_kbps = 0, audio_kbps = 0;
  // Three states: empty when nothing was given, otherwise an explicit true or false. A plain bool
  // would turn a missing value into false.
  std::optional<bool> hardware;
  std::string record_dir;
  bool operator==(const CastConfig&) const = default;
};

struct AudioInputCfg {
  std::string id, device_id, name;
  uint8_t volume = 100;
  bool muted = false;
  uint32_t delay_ms = 0;
  bool monitor = false;
  AudioFx fx;
  bool solo = false;
  // An id and not a pointer, so it can outlive what it names; whoever looks it up must cope with
  // finding nothing.
  std::optional<Uuid> follow;
  bool to_master = true;
  bool bus_a = false, bus_b = false;
  std::string buses_more;
  bool operator==(const AudioInputCfg&) const = default;
};

struct DuckSettings {
  bool enabled = false;
  std::vector<std::string> triggers;
  // In decibels, where negative means quieter: -15 dB is a factor of about 0.18 in amplitude, -35
  // dB about 0.018. A NaN here would make the settings unequal even to their own copy.
  float amount_db = -15, threshold_db = -35;
  uint32_t release_ms = 800;
  bool duck_app = true, duck_inputs = true;
  bool operator==(const DuckSettings&) const = default;
};

// The floats are compared exactly, so a box that comes back from a calculation with a rounding
// difference counts as changed.
struct MvBox {
  std::string t;
  float x = 0, y = 0, w = 0, h = 0;
  bool operator==(const MvBox&) const = default;
};

struct MultiviewCfg {
  std::string mode = "off", monitor, layout = "pp8";
  uint64_t channel = 0, first_input = 0;
  bool labels = true, clock = true, meters = true, status = true;
  // Positions are signed, unlike the sizes: a monitor to the left of the primary one or above it
  // can have negative coordinates.
  int32_t win_x = 0, win_y = 0;
  uint32_t win_w = 0, win_h = 0;
  bool region = false;
  int32_t rx = 0, ry = 0;
  uint32_t rw = 0, rh = 0;
  std::string fit = "fit";
  std::vector<MvBox> boxes;
  bool operator==(const MultiviewCfg&) const = default;
};

struct RemoteCfg {
  bool enabled = false;
  uint16_t http_port = 8088, tcp_port = 8099;
  std::string password;  // sealed; a plain value of an older file is the password itself
  std::string tsl;
  // Port 0 is reserved and no peer can address it, so there is no usable OSC port until one is
  // set.
  uint16_t osc_port = 0;
  std::string osc_reply;
  bool operator==(const RemoteCfg&) const = default;
};

struct SocialSettings {
  std::string twitch, youtube;
  std::string youtube_key;  // sealed
  bool operator==(const SocialSettings&) const = default;
};

// Hotkeys are ordered by the action's position in Action, whatever their order in the file.
using Hotkeys = std::map<Action, std::vector<std::string>>;

// A new member joins the comparison by itself, but its stored form is defined apart from it,
// through json_shape().
struct AppSettings {
  Hotkeys hotkeys;  // default_app_settings() fills them
  // Empty means that no show is recorded, which is different from an empty text.
  std::optional<std::string> last_show;
  bool ppt_auto_recover = true;
  uint32_t ppt_hang_secs = 8;
  std::string language = "en";
  std::string update_channel = "stable";
  std::string gpu_mode = "auto";
  bool hw_video_decode = true;
  CastConfig cast;
  uint8_t audio_master = 100;
  bool audio_master_mute = false;
  uint8_t audio_ppt = 100;
  bool audio_ppt_mute = false;
  bool swap_on_take = true;
  std::vector<AudioInputCfg> audio_inputs;
  AudioFx audio_master_fx;
  std::string audio_phones, audio_bus_a, audio_bus_b, audio_master_phones;
  uint32_t audio_master_delay_ms = 0;
  std::vector<std::string> audio_bus_more;
  DuckSettings audio_duck;
  uint32_t replay_secs = 60;
  std::vector<std::string> replay_inputs;
  SocialSettings social;
  MultiviewCfg multiview, multiview2;
  RemoteCfg remote;
  std::string call_turn_url, call_turn_user;
  std::string call_turn_pass;  // sealed
  bool operator==(const AppSettings&) const = default;
};

// The JSON form of each (base/record.h).
const JsonShape& json_shape(const Action*);
// The type of the pointer selects the overload; structs nested in others, such as RecorderCfg and
// MvBox, have their own.
const JsonShape& json_shape(const EncodeQuality*);
const JsonShape& json_shape(const RecorderCfg*);
const JsonShape& json_shape(const StreamDest*);
const JsonShape& json_shape(const CastConfig*);
const JsonShape& json_shape(const AudioInputCfg*);
const JsonShape& json_shape(const DuckSettings*);
const JsonShape& json_shape(const MvBox*);
const JsonShape& json_shape(const MultiviewCfg*);
const JsonShape& json_shape(const RemoteCfg*);
const JsonShape& json_shape(const SocialSettings*);
const JsonShape& json_shape(const AppSettings*);

}  // namespace zuno
