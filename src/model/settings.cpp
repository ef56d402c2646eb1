/*
 * Gives the settings their JSON form: a list of names for Action, and for each record a table that
 * pairs its members with camelCase keys. The pointer parameters are never read; their type selects
 * the overload. Each table is a function static, built once on the first call, even when several
 * threads arrive together, and returned by reference for the rest of the run. The tables of
 * CastConfig and AppSettings also carry a function that fills a whole record with its defaults.
 * Member and key are written separately, so renaming a member leaves the JSON as it is, while
 * changing a key changes the format.
 */
#include "model/settings.h"

#include "base/record_table.h"
#include "model/cast_config.h"
#include "model/settings_file.h"

namespace zuno {

// The names come without values, so their places alone tie them to an Action. A new action needs
// its name where its enumerator stands; one put in the middle of just one of the two would shift
// all that follow, so that "Hold", say, would stand for its neighbour.
const JsonShape& json_shape(const Action*) {
  static const EnumTable names{"Take",        "NextStep",  "PrevStep", "NextItem", "PrevItem",
                               "PreviewNext", "PreviewPrev", "PlayPause", "Black", "Hold",
                               "Still",       "Restore",   "Jump",     "Fallback", "TakeNow"};
  return names;
}

const JsonShape& json_shape(const EncodeQuality*) {
  // The units are part of the keys, as in "videoKbps" and "keyframeSecs". A member that changes
  // its unit needs another key, or a number in JSON made earlier would be taken for something
  // else.
  static const RecordTable<EncodeQuality> table("EncodeQuality", {
      field<&EncodeQuality::width>("width"),
      field<&EncodeQuality::height>("height"),
      field<&EncodeQuality::fps>("fps"),
      field<&EncodeQuality::video_kbps>("videoKbps"),
      field<&EncodeQuality::audio_kbps>("audioKbps"),
      field<&EncodeQuality::keyframe_secs>("keyframeSecs"),
      field<&EncodeQuality::profile>("profile"),
      field<&EncodeQuality::rate>("rate"),
      field<&EncodeQuality::encoder>("encoder"),
      field<&EncodeQuality::codec>("codec"),
  });
  return table;
}

const JsonShape& json_shape(const RecorderCfg*) {
  // The limits for splitting, "splitMinutes" and "splitMb", are separate rows, so a recorder can
  // carry both at once. The same goes for "folder" and "folder2": neither replaces the other here.
  static const RecordTable<RecorderCfg> table("RecorderCfg", {
      field<&RecorderCfg::enabled>("enabled"),
      field<&RecorderCfg::source>("source"),
      field<&RecorderCfg::format>("format"),
      field<&RecorderCfg::quality>("quality"),
      field<&RecorderCfg::folder>("folder"),
      field<&RecorderCfg::folder2>("folder2"),
      field<&RecorderCfg::name_pattern>("namePattern"),
      field<&RecorderCfg::split_minutes>("splitMinutes"),
      field<&RecorderCfg::split_mb>("splitMb"),
      field<&RecorderCfg::multitrack>("multitrack"),
  });
  return table;
}

const JsonShape& json_shape(const StreamDest*) {
  // One table serves every kind of service, so the SRT rows are there for a destination that does
  // not use SRT as well. Width, height and videoKbps are also keys of EncodeQuality, but here they
  // belong to the destination itself and are marked read_only, so do not take them for those
  // inside "quality".
  static const RecordTable<StreamDest> table("StreamDest", {
      field<&StreamDest::name>("name"),
      field<&StreamDest::service>("service"),
      field<&StreamDest::url>("url"),
      field<&StreamDest::key>("key"),
      field<&StreamDest::enabled>("enabled"),
      field<&StreamDest::source>("source"),
      field<&StreamDest::same_as_record>("sameAsRecord"),
      field<&StreamDest::quality>("quality"),
      field<&StreamDest::srt_latency>("srtLatency"),
      field<&StreamDest::passphrase>("passphrase"),
      field<&StreamDest::srt_gcm>("srtGcm"),
      read_only<&StreamDest::width>("width"),
      read_only<&StreamDest::height>("height"),
      read_only<&StreamDest::video_kbps>("videoKbps"),
  });
  return table;
}

const JsonShape& json_shape(const CastConfig*) {
  // The last seven rows are marked read_only, and "width" and "height" among them are other
  // members than "outWidth" and "outHeight". The function at the end overwrites the whole
  // CastConfig with default_cast_config(), including any member without a row. It gets a void
  // pointer, so the compiler cannot check that the type in its cast is that of the table; the two
  // must be changed together.
  static const RecordTable<CastConfig> table("CastConfig", {
      field<&CastConfig::fps>("fps"),
      field<&CastConfig::audio>("audio"),
      field<&CastConfig::recorders>("recorders"),
      field<&CastConfig::streams>("streams"),
      field<&CastConfig::auto_record>("autoRecord"),
      field<&CastConfig::ndi_name>("ndiName"),
      field<&CastConfig::ndi_source>("ndiSource"),
      field<&CastConfig::ndi_width>("ndiWidth"),
      field<&CastConfig::ndi_height>("ndiHeight"),
      field<&CastConfig::out_width>("outWidth"),
      field<&CastConfig::out_height>("outHeight"),
      field<&CastConfig::ndi_inputs>("ndiInputs"),
      read_only<&CastConfig::channel>("channel"),
      read_only<&CastConfig::width>("width"),
      read_only<&CastConfig::height>("height"),
      read_only<&CastConfig::video_kbps>("videoKbps"),
      read_only<&CastConfig::audio_kbps>("audioKbps"),
      read_only<&CastConfig::hardware>("hardware"),
      read_only<&CastConfig::record_dir>("recordDir"),
  }, [](void* config) { *static_cast<CastConfig*>(config) = default_cast_config(); });
  return table;
}

const JsonShape& json_shape(const AudioInputCfg*) {
  // "busA" and "busB" have keys of their own and any further buses go under "busesMore", as
  // "audioBusA", "audioBusB" and "audioBusMore" do in AppSettings. "follow" is the one row marked
  // unless_default; the others are plain fields.
  static const RecordTable<AudioInputCfg> table("AudioInputCfg", {
      field<&AudioInputCfg::id>("id"),
      field<&AudioInputCfg::device_id>("deviceId"),
      field<&AudioInputCfg::name>("name"),
      field<&AudioInputCfg::volume>("volume"),
      field<&AudioInputCfg::muted>("muted"),
      field<&AudioInputCfg::delay_ms>("delayMs"),
      field<&AudioInputCfg::monitor>("monitor"),
      field<&AudioInputCfg::fx>("fx"),
      field<&AudioInputCfg::solo>("solo"),
      unless_default<&AudioInputCfg::follow>("follow"),
      field<&AudioInputCfg::to_master>("toMaster"),
      field<&AudioInputCfg::bus_a>("busA"),
      field<&AudioInputCfg::bus_b>("busB"),
      field<&AudioInputCfg::buses_more>("busesMore"),
  });
  return table;
}

const JsonShape& json_shape(const DuckSettings*) {
  // As with the encoder, the keys hold the units: decibels for the amount and the threshold,
  // milliseconds for the release. "duckApp" and "duckInputs" say separately what is lowered, next
  // to the "enabled" of the whole.
  static const RecordTable<DuckSettings> table("DuckSettings", {
      field<&DuckSettings::enabled>("enabled"),
      field<&DuckSettings::triggers>("triggers"),
      field<&DuckSettings::amount_db>("amountDb"),
      field<&DuckSettings::threshold_db>("thresholdDb"),
      field<&DuckSettings::release_ms>("releaseMs"),
      field<&DuckSettings::duck_app>("duckApp"),
      field<&DuckSettings::duck_inputs>("duckInputs"),
  });
  return table;
}

const JsonShape& json_shape(const MvBox*) {
  // The keys are single letters like the members, so they say little when read alone; they are
  // still part of the format and cannot be renamed freely.
  static const RecordTable<MvBox> table("MvBox", {
      field<&MvBox::t>("t"),
      field<&MvBox::x>("x"),
      field<&MvBox::y>("y"),
      field<&MvBox::w>("w"),
      field<&MvBox::h>("h"),
  });
  return table;
}

const JsonShape& json_shape(const MultiviewCfg*) {
  // The rows are flat: the values of the window and of the region sit beside "mode" and "region"
  // instead of in records of their own, and stay in the JSON whatever the mode is.
  static const RecordTable<MultiviewCfg> table("MultiviewCfg", {
      field<&MultiviewCfg::mode>("mode"),
      field<&MultiviewCfg::monitor>("monitor"),
      field<&MultiviewCfg::layout>("layout"),
      field<&MultiviewCfg::channel>("channel"),
      field<&MultiviewCfg::first_input>("firstInput"),
      field<&MultiviewCfg::labels>("labels"),
      field<&MultiviewCfg::clock>("clock"),
      field<&MultiviewCfg::meters>("meters"),
      field<&MultiviewCfg::status>("status"),
      field<&MultiviewCfg::win_x>("winX"),
      field<&MultiviewCfg::win_y>("winY"),
      field<&MultiviewCfg::win_w>("winW"),
      field<&MultiviewCfg::win_h>("winH"),
      field<&MultiviewCfg::region>("region"),
      field<&MultiviewCfg::rx>("rx"),
      field<&MultiviewCfg::ry>("ry"),
      field<&MultiviewCfg::rw>("rw"),
      field<&MultiviewCfg::rh>("rh"),
      field<&MultiviewCfg::fit>("fit"),
      field<&MultiviewCfg::boxes>("boxes"),
  });
  return table;
}

const JsonShape& json_shape(const RemoteCfg*) {
  // There is one "enabled" for the whole record and none for each port, so "httpPort", "tcpPort"
  // and "oscPort" have no switch of their own in the JSON.
  static const RecordTable<RemoteCfg> table("RemoteCfg", {
      field<&RemoteCfg::enabled>("enabled"),
      field<&RemoteCfg::http_port>("httpPort"),
      field<&RemoteCfg::tcp_port>("tcpPort"),
      field<&RemoteCfg::password>("password"),
      field<&RemoteCfg::tsl>("tsl"),
      field<&RemoteCfg::osc_port>("oscPort"),
      field<&RemoteCfg::osc_reply>("oscReply"),
  });
  return table;
}

const JsonShape& json_shape(const SocialSettings*) {
  static const RecordTable<SocialSettings> table("SocialSettings", {
      field<&SocialSettings::twitch>("twitch"),
      field<&SocialSettings::youtube>("youtube"),
      field<&SocialSettings::youtube_key>("youtubeKey"),
  });
  return table;
}

const JsonShape& json_shape(const AppSettings*) {
  // The sound settings are flat keys that begin with "audio", while "cast", "social" and "remote"
  // are single rows. The two multiviews are two keys, not a list, so a third would need a member
  // and a row of its own. As in CastConfig, the function at the end replaces the whole record,
  // here with default_app_settings(), and its cast must name the type of this table. A default for
  // a new member therefore belongs in default_app_settings(), not in the row.
  static const RecordTable<AppSettings> table("AppSettings", {
      field<&AppSettings::hotkeys>("hotkeys"),
      field<&AppSettings::last_show>("lastShow"),
      field<&AppSettings::ppt_auto_recover>("pptAutoRecover"),
      field<&AppSettings::ppt_hang_secs>("pptHangSecs"),
      field<&AppSettings::language>("language"),
      field<&AppSettings::update_channel>("updateChannel"),
      field<&AppSettings::gpu_mode>("gpuMode"),
      field<&AppSettings::hw_video_decode>("hwVideoDecode"),
      field<&AppSettings::cast>("cast"),
      field<&AppSettings::audio_master>("audioMaster"),
      field<&AppSettings::audio_master_mute>("audioMasterMute"),
      field<&AppSettings::audio_ppt>("audioPpt"),
      field<&AppSettings::audio_ppt_mute>("audioPptMute"),
      field<&AppSettings::swap_on_take>("swapOnTake"),
      field<&AppSettings::audio_inputs>("audioInputs"),
      field<&AppSettings::audio_master_fx>("audioMasterFx"),
      field<&AppSettings::audio_phones>("audioPhones"),
      field<&AppSettings::audio_bus_a>("audioBusA"),
      field<&AppSettings::audio_bus_b>("audioBusB"),
      field<&AppSettings::audio_master_phones>("audioMasterPhones"),
      field<&AppSettings::audio_master_delay_ms>("audioMasterDelayMs"),
      field<&AppSettings::audio_bus_more>("audioBusMore"),
      field<&AppSettings::audio_duck>("audioDuck"),
      field<&AppSettings::replay_secs>("replaySecs"),
      field<&AppSettings::replay_inputs>("replayInputs"),
      field<&AppSettings::social>("social"),
      field<&AppSettings::multiview>("multiview"),
      field<&AppSettings::multiview2>("multiview2"),
      field<&AppSettings::remote>("remote"),
      field<&AppSettings::call_turn_url>("callTurnUrl"),
      field<&AppSettings::call_turn_user>("callTurnUser"),
      field<&AppSettings::call_turn_pass>("callTurnPass"),
  }, [](void* settings) { *static_cast<AppSettings*>(settings) = default_app_settings(); });
  return table;
}

}  // namespace zuno
