#include "model/show.h"

#include "base/record_table.h"

namespace zuno {

const JsonShape& json_shape(const Aspect*) {
  static const EnumTable names{"R16x9", "R4x3", "Full", "R9x16"};
  return names;
}
const JsonShape& json_shape(const Fit*) {
  static const EnumTable names{"Fit", "Fill"};
  return names;
}

const JsonShape& json_shape(const OutputSettings*) {
  static const RecordTable<OutputSettings> table("OutputSettings", {
      field<&OutputSettings::name>("name"),
      field<&OutputSettings::monitor>("monitor"),
      field<&OutputSettings::window_x>("windowX"),
      field<&OutputSettings::window_y>("windowY"),
      field<&OutputSettings::window_w>("windowW"),
      field<&OutputSettings::window_h>("windowH"),
      field<&OutputSettings::aspect>("aspect"),
      field<&OutputSettings::fit>("fit"),
      field<&OutputSettings::transition>("transition"),
      field<&OutputSettings::fade_ms>("fadeMs"),
      field<&OutputSettings::still_image>("stillImage"),
      field<&OutputSettings::multiview>("multiview"),
      field<&OutputSettings::ndi>("ndi"),
      field<&OutputSettings::ndi_name>("ndiName"),
      field<&OutputSettings::srt>("srt"),
      field<&OutputSettings::srt_url>("srtUrl"),
      field<&OutputSettings::omt>("omt"),
      field<&OutputSettings::omt_name>("omtName"),
      field<&OutputSettings::decklink>("decklink"),
      field<&OutputSettings::decklink_mode>("decklinkMode"),
      field<&OutputSettings::stinger>("stinger"),
      field<&OutputSettings::stinger_cut_ms>("stingerCutMs"),
      field<&OutputSettings::stinger2>("stinger2"),
      field<&OutputSettings::stinger2_cut_ms>("stinger2CutMs"),
      field<&OutputSettings::hide_overlays>("hideOverlays"),
  });
  return table;
}

const JsonShape& json_shape(const Shortcut*) {
  static const RecordTable<Shortcut> table("Shortcut", {
      field<&Shortcut::key>("key"),
      field<&Shortcut::function>("function"),
      field<&Shortcut::input>("input"),
      field<&Shortcut::value>("value"),
  });
  return table;
}

const JsonShape& json_shape(const Activator*) {
  static const RecordTable<Activator> table("Activator", {
      field<&Activator::key>("key"),
      field<&Activator::event>("event"),
      field<&Activator::input>("input"),
      field<&Activator::value>("value"),
  });
  return table;
}

const JsonShape& json_shape(const DataSource*) {
  static const RecordTable<DataSource> table("DataSource", {
      field<&DataSource::id>("id"),
      field<&DataSource::name>("name"),
      field<&DataSource::kind>("kind"),
      field<&DataSource::location>("location"),
      field<&DataSource::sheet>("sheet"),
      field<&DataSource::refresh_s>("refreshS"),
  });
  return table;
}

const JsonShape& json_shape(const PtzCam*) {
  static const RecordTable<PtzCam> table("PtzCam", {
      field<&PtzCam::id>("id"),
      field<&PtzCam::name>("name"),
      field<&PtzCam::host>("host"),
      field<&PtzCam::port>("port"),
      field<&PtzCam::protocol>("protocol"),
      field<&PtzCam::address>("address"),
      field<&PtzCam::input>("input"),
  });
  return table;
}

const JsonShape& json_shape(const PlaylistItem*) {
  static const RecordTable<PlaylistItem> table("PlaylistItem", {
      field<&PlaylistItem::cue>("cue"),
      field<&PlaylistItem::duration>("duration"),
      field<&PlaylistItem::transition>("transition"),
  });
  return table;
}

const JsonShape& json_shape(const Playlist*) {
  static const RecordTable<Playlist> table("Playlist", {
      field<&Playlist::items>("items"),
      field<&Playlist::looped>("looped"),
  });
  return table;
}

const JsonShape& json_shape(const Script*) {
  static const RecordTable<Script> table("Script", {
      field<&Script::name>("name"),
      field<&Script::code>("code"),
  });
  return table;
}

const JsonShape& json_shape(const OverlayFx*) {
  static const RecordTable<OverlayFx> table("OverlayFx", {
      field<&OverlayFx::kind>("kind"),
      field<&OverlayFx::ms>("ms"),
  });
  return table;
}

const JsonShape& json_shape(const ShowFile*) {
  static const RecordTable<ShowFile> table("ShowFile", {
      required<&ShowFile::version>("version"),
      required<&ShowFile::name>("name"),
      required<&ShowFile::cues>("cues"),
      field<&ShowFile::outputs>("outputs"),
      unless_default<&ShowFile::shortcuts>("shortcuts"),
      unless_default<&ShowFile::data_sources>("dataSources"),
      unless_default<&ShowFile::activators>("activators"),
      unless_default<&ShowFile::ptz>("ptz"),
      unless_default<&ShowFile::playlist>("playlist"),
      unless_default<&ShowFile::scripts>("scripts"),
      unless_default<&ShowFile::overlay_fx>("overlayFx"),
      read_only<&ShowFile::output>("output"),
  });
  return table;
}

}  // namespace zuno
