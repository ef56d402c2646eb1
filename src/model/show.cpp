/*
 * Defines how a show and its parts are laid out as JSON, and tells whether a show carries secrets
 * in its addresses. Each json_shape() overload builds its table on the first call and returns the
 * same one from then on; the unnamed pointer serves to select the type and is not read. The
 * ShowFile table is the root, and the tables of outputs, shortcuts, playlist and the rest describe
 * its members. The quoted names are the file format: a member can be renamed freely, but a changed
 * name no longer matches shows already saved.
 */
#include "model/show.h"

#include <algorithm>

#include "base/record_table.h"
#include "base/strings.h"

namespace zuno {

namespace {
bool has_secret(std::string_view address) {
  const std::string text = lower_ascii(address);
  // Guests of a call, and senders to an RTMP input, are known by a key in the address.
  if (text.starts_with("call:") || text.starts_with("rtmp") || text.find("passphrase=") != text.npos) return true;
  // Text without a scheme, such as a plain file path, has no user part to look for.
  const size_t scheme = text.find("://");
  if (scheme == text.npos) return false;
  const std::string_view rest = std::string_view(text).substr(scheme + 3);
  const std::string_view place = rest.substr(0, rest.find_first_of("/?#"));
  // Keeps what stands up to the last "@" and looks for a colon in it. "user:pw@host:80" leaves
  // "user:pw@" and is a secret; "user@host:80" leaves "user@" and is not. Without "@", npos + 1
  // wraps to 0 and leaves nothing, so the colon of a port in "host:8080" does not count.
  return place.substr(0, place.rfind('@') + 1).find(':') != place.npos;  // user:password@host
}
}  // namespace

// Expects a normalized show: the single output of the earlier form is looked at after
// normalize_show() has moved it into `outputs`. Cues are dereferenced unchecked, relying on the
// rule that they are not null. A new member that can hold an address has to be added here to be
// noticed.
bool has_secrets(const ShowFile& show) {
  return std::ranges::any_of(show.cues, [](const CuePtr& cue) { return has_secret(cue->source); }) ||
         std::ranges::any_of(show.outputs, [](const OutputSettings& output) { return has_secret(output.srt_url); }) ||
         std::ranges::any_of(show.data_sources, [](const DataSource& table) { return has_secret(table.location); });
}

const JsonShape& json_shape(const Aspect*) {
  // The table is given names without values, so they must stand in the order of the enumerators; a
  // new aspect belongs at the same place in both lists.
  static const EnumTable names{"R16x9", "R4x3", "Full", "R9x16"};
  return names;
}
const JsonShape& json_shape(const Fit*) {
  static const EnumTable names{"Fit", "Fill"};
  return names;
}

const JsonShape& json_shape(const OutputSettings*) {
  // hideOverlays is a number made of bits: 5 has bits 0 and 2 set and hides overlay slots 1 and 3.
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
  // `location` is among the values that has_secrets() examines, as it can be an address with a
  // login.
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
  // `transition` is a text here, so a name that no function has does not fail the reading.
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
  // The wrapper decides how a member is treated. A text without version, name or cues is refused,
  // while the lists under unless_default stay out of the file as long as they are empty. A
  // playlist is left out when it has no items and is not looped. `output` is accepted from the
  // earlier form, and normalize_show() then turns it into the first of `outputs`.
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
