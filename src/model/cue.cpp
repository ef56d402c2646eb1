/*
 * Holds the JSON shapes of a cue and its parts, and the rules for carrying an edit into an
 * existing cue. One table, cue_fields, serves both: it gives each listed member its JSON key and
 * says which kinds of change may copy it. take_edit copies what the editor may change and then
 * repairs the values; take_live_changes copies the live fields as they stand. A new member of Cue
 * therefore needs an entry here to be read, written or carried over.
 */
#include "model/cue.h"

#include <algorithm>
#include <cmath>

#include "base/record_table.h"
#include "base/strings.h"

namespace zuno {

namespace {

// Who may change a field of a cue in the show, and whether the change reaches what already plays.
enum CueChange : uint8_t {
  // Having no bit, it matches no mask, so copy_fields skips such a field whatever it is asked for.
  by_own_command = 0,
  by_editor = 1,
  by_camera_editor = 2,
  live = 4,  // not loop and sound: what plays can be switched alone, and stays so until the editor switches them
};

// A JSON field with its change bits added. The base part is what the JSON table works with, the
// bits are read in copy_fields.
struct CueField : Field<Cue> {
  constexpr CueField(Field<Cue> field, int who) : Field<Cue>(field), change(who) {}
  int change;
};

// The bits are independent. The title is live without by_editor: take_edit leaves it as it was,
// while take_live_changes brings it to a playing cue. Source and camera have a bit of their own,
// because take_edit accepts them only under a condition.
constexpr CueField cue_fields[] = {
    {required<&Cue::id>("id"), by_own_command},
    {required<&Cue::kind>("kind"), by_own_command},
    {required<&Cue::source>("source"), by_camera_editor},
    {required<&Cue::display_name>("displayName"), by_editor | live},
    {field<&Cue::start_index>("startIndex"), by_editor | live},
    {field<&Cue::fallback_video>("fallbackVideo"), by_editor | live},
    {field<&Cue::auto_play>("autoPlay"), by_editor | live},
    {field<&Cue::loop_video>("loopVideo"), by_editor},
    {field<&Cue::volume>("volume"), by_own_command},
    {field<&Cue::muted>("muted"), by_editor},
    {unless_default<&Cue::camera>("camera"), by_camera_editor},
    {unless_default<&Cue::title>("title"), live},
    {unless_default<&Cue::page_version>("pageVersion"), live},
    {unless_default<&Cue::transition>("transition"), by_editor | live},
    {unless_default<&Cue::layout>("layout"), by_editor | live},
    {unless_default<&Cue::list>("list"), by_own_command},
    {unless_default<&Cue::layers>("layers"), live},
    {unless_default<&Cue::input_layers>("inputLayers"), live},
    {unless_default<&Cue::opts>("opts"), by_editor | live},
    {unless_default<&Cue::triggers>("triggers"), by_editor | live},
    {unless_default<&Cue::mark_in>("markIn"), by_editor | live},
    {unless_default<&Cue::mark_out>("markOut"), by_editor | live},
    {unless_default<&Cue::iso>("iso"), live},
    {unless_default<&Cue::audio_fx>("audioFx"), by_editor | live},
    {unless_default<&Cue::speed>("speed"), by_editor | live},
    {write_only<&Cue::health>("health"), by_own_command},
    {write_only<&Cue::issues>("issues"), by_own_command},
};

void copy_fields(const Cue& from, Cue& to, int change) {
  for (const CueField& field : cue_fields) {
    // One shared bit is enough: a field marked by_editor | live is copied for either request.
    if (field.change & change) field.copy(&from, &to);
  }
}

}  // namespace

// Two missing cameras count as the same, one missing as different. The audio member is left out of
// the comparison, so choosing another sound source alone does not make it another camera.
bool same_camera(const std::optional<CameraCfg>& a, const std::optional<CameraCfg>& b) {
  if (!a || !b) return a.has_value() == b.has_value();
  return a->device_id == b->device_id && a->width == b->width && a->height == b->height && a->fps == b->fps;
}

// The pointer is not read; its type only selects the overload. Names belong to the enumerators by
// position, so both lists must keep the same order: WebPage, the fourth enumerator, is written
// "Canva".
const JsonShape& json_shape(const SourceKind*) {
  static const EnumTable names{"Image", "Pdf", "PowerPoint", "Canva", "Video", "Camera", "Stream"};
  return names;
}
const JsonShape& json_shape(const CueHealth*) {
  static const EnumTable names{"Unknown", "Ok", "Warning", "Error"};
  return names;
}
// Thirteen names for thirteen enumerators, paired by position. Inserting one in the middle of only
// one list would shift the meaning of those behind it.
const JsonShape& json_shape(const Transition*) {
  static const EnumTable names{"Cut",     "Fade", "Wipe",      "Slide", "Zoom",     "Stinger", "WipeDown",
                               "SlideUp", "Fly",  "CrossZoom", "Cube",  "Stinger2", "Merge"};
  return names;
}

// The table is built at the first call and shared from then on, so the returned reference stays
// valid until the program ends.
const JsonShape& json_shape(const InputLayout*) {
  static const RecordTable<InputLayout> table("InputLayout", {
      field<&InputLayout::zoom>("zoom"),
      field<&InputLayout::x>("x"),
      field<&InputLayout::y>("y"),
      field<&InputLayout::crop_l>("cropL"),
      field<&InputLayout::crop_t>("cropT"),
      field<&InputLayout::crop_r>("cropR"),
      field<&InputLayout::crop_b>("cropB"),
      field<&InputLayout::chroma>("chroma"),
      field<&InputLayout::key>("key"),
      field<&InputLayout::similarity>("similarity"),
      field<&InputLayout::smoothness>("smoothness"),
      field<&InputLayout::brightness>("brightness"),
      field<&InputLayout::contrast>("contrast"),
      field<&InputLayout::saturation>("saturation"),
      field<&InputLayout::hue>("hue"),
      field<&InputLayout::flip_h>("flipH"),
      field<&InputLayout::flip_v>("flipV"),
      field<&InputLayout::lift>("lift"),
      field<&InputLayout::gamma>("gamma"),
      field<&InputLayout::gain>("gain"),
      field<&InputLayout::temp>("temp"),
      field<&InputLayout::tint>("tint"),
      field<&InputLayout::sharpen>("sharpen"),
      field<&InputLayout::rotate>("rotate"),
      field<&InputLayout::delay>("delay"),
      field<&InputLayout::deinterlace>("deinterlace"),
      field<&InputLayout::lut>("lut"),
      field<&InputLayout::lut_mix>("lutMix"),
      field<&InputLayout::blur>("blur"),
      field<&InputLayout::glow>("glow"),
      field<&InputLayout::vignette>("vignette"),
      field<&InputLayout::pixelate>("pixelate"),
      field<&InputLayout::posterize>("posterize"),
      field<&InputLayout::sepia>("sepia"),
      field<&InputLayout::grayscale>("grayscale"),
      field<&InputLayout::invert>("invert"),
      field<&InputLayout::fit>("fit"),
      field<&InputLayout::luma>("luma"),
      field<&InputLayout::luma_threshold>("lumaThreshold"),
      field<&InputLayout::luma_soft>("lumaSoft"),
      field<&InputLayout::luma_invert>("lumaInvert"),
  });
  return table;
}

// The cue is required, since a layer without one has nothing to show; the layout may be missing
// and then keeps the defaults of InputLayout.
const JsonShape& json_shape(const LayerCfg*) {
  static const RecordTable<LayerCfg> table("LayerCfg", {
      required<&LayerCfg::cue>("cue"),
      field<&LayerCfg::layout>("layout"),
  });
  return table;
}

const JsonShape& json_shape(const InputOpts*) {
  static const RecordTable<InputOpts> table("InputOpts", {
      field<&InputOpts::color>("color"),
      field<&InputOpts::click>("click"),
      field<&InputOpts::go>("go"),
      field<&InputOpts::restart>("restart"),
      field<&InputOpts::tally_addr>("tallyAddr"),
      field<&InputOpts::hide_mv>("hideMv"),
      field<&InputOpts::virtual_of>("virtualOf"),
      field<&InputOpts::no_proxy>("noProxy"),
  });
  return table;
}

const JsonShape& json_shape(const CameraCfg*) {
  static const RecordTable<CameraCfg> table("CameraCfg", {
      field<&CameraCfg::device_id>("deviceId"),
      field<&CameraCfg::width>("width"),
      field<&CameraCfg::height>("height"),
      field<&CameraCfg::fps>("fps"),
      field<&CameraCfg::audio>("audio"),
  });
  return table;
}

const JsonShape& json_shape(const ListCfg*) {
  static const RecordTable<ListCfg> table("ListCfg", {
      field<&ListCfg::files>("files"),
      field<&ListCfg::interval_s>("intervalS"),
      field<&ListCfg::shuffle>("shuffle"),
  });
  return table;
}

const JsonShape& json_shape(const Trigger*) {
  static const RecordTable<Trigger> table("Trigger", {
      field<&Trigger::event>("event"),
      field<&Trigger::function>("function"),
      field<&Trigger::input>("input"),
      field<&Trigger::value>("value"),
      field<&Trigger::delay_ms>("delayMs"),
  });
  return table;
}

const JsonShape& json_shape(const VstSlot*) {
  static const RecordTable<VstSlot> table("VstSlot", {
      field<&VstSlot::path>("path"),
      field<&VstSlot::name>("name"),
      field<&VstSlot::state>("state"),
      field<&VstSlot::bypass>("bypass"),
  });
  return table;
}

const JsonShape& json_shape(const AudioFx*) {
  static const RecordTable<AudioFx> table("AudioFx", {
      field<&AudioFx::gain_db>("gainDb"),
      field<&AudioFx::eq_low>("eqLow"),
      field<&AudioFx::eq_mid>("eqMid"),
      field<&AudioFx::eq_high>("eqHigh"),
      field<&AudioFx::gate>("gate"),
      field<&AudioFx::gate_db>("gateDb"),
      field<&AudioFx::comp>("comp"),
      field<&AudioFx::comp_db>("compDb"),
      field<&AudioFx::comp_ratio>("compRatio"),
      field<&AudioFx::pan>("pan"),
      field<&AudioFx::channels>("channels"),
      field<&AudioFx::vst>("vst"),
  });
  return table;
}

// Uses the same list as copy_fields, so keys and change rules can't drift apart.
const JsonShape& json_shape(const Cue*) {
  static const RecordTable<Cue> table("Cue", cue_fields);
  return table;
}

// Version 3 gives "?v=3"; version 0 adds nothing to the address.
std::string page_version_mark(const Cue& cue) {
  return cue.page_version ? "?v=" + std::to_string(cue.page_version) : "";
}

// Changes `cue` in place: decide whether the edit picks a camera, compare, copy the permitted
// fields, then repair. The repairs run on the whole result, not only on fields that differ.
bool take_edit(Cue& cue, const Cue& edit) {
  // The kind is that of the existing cue, because an edit can't change it. If the edit has no
  // camera or a blank source, the cue keeps both its camera and its source.
  const bool picks_camera = cue.kind == SourceKind::Camera && edit.camera && !is_blank(edit.source);
  // Has to be worked out before the copy, which overwrites the old camera and source.
  const bool other_camera = picks_camera && (!same_camera(cue.camera, edit.camera) || cue.source != edit.source);
  copy_fields(edit, cue, picks_camera ? by_editor | by_camera_editor : by_editor);

  // The copy brought the source over with any surrounding blanks; they are removed here.
  if (picks_camera) cue.source = trimmed(edit.source);
  // A blank text from the editor means no fallback, and is stored as an absent value.
  if (cue.fallback_video && is_blank(*cue.fallback_video)) cue.fallback_video.reset();
  // Counting starts at 1, so 0 becomes 1.
  cue.start_index = std::max(1u, cue.start_index);
  // A trigger without a function would have nothing to run.
  std::erase_if(cue.triggers, [](const Trigger& trigger) { return is_blank(trigger.function); });
  // The finite check is needed for infinity, which max would let through. A negative mark becomes
  // 0.
  cue.mark_in = std::isfinite(cue.mark_in) ? std::max(0.0, cue.mark_in) : 0;
  // Relies on mark_in being repaired already. With mark_in 5, a mark_out of 3 or 5 becomes 0, its
  // default; 8 stays.
  if (!std::isfinite(cue.mark_out) || cue.mark_out <= cue.mark_in) cue.mark_out = 0;
  // clamp would hand a NaN straight back, so that case is caught first and gives normal speed. 10
  // becomes 4, and 0 becomes 0.1.
  cue.speed = std::isfinite(cue.speed) ? std::clamp(cue.speed, 0.1f, 4.0f) : 1.0f;
  return other_camera;
}

// No repairs happen here: `edited` should hold values already in range. Source, camera, loop,
// volume, muted and list of the playing cue stay as they are.
void take_live_changes(Cue& playing, const Cue& edited) { copy_fields(edited, playing, live); }

}  // namespace zuno
