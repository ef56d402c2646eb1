// The JSON forms of what the engine tells others about itself.

#include "base/record_table.h"
#include "engine/requests.h"

namespace zuno {

// The unnamed pointer only selects the overload by type; its value is not used. The table is built
// at the first call and lives until exit, so the reference stays good. It is given names without
// values, so their order has to follow that of the enum.
const JsonShape& json_shape(const SessionState*) {
  static const EnumTable table({"Idle", "Loading", "Ready", "Error"});
  return table;
}

// The quoted names are what readers of the JSON depend on. A C++ member can be renamed freely; a
// changed key breaks whoever reads it.
const JsonShape& json_shape(const VideoFlags*) {
  static const RecordTable<VideoFlags> table("VideoFlags", {
      field<&VideoFlags::looped>("looped"),
      field<&VideoFlags::muted>("muted"),
      field<&VideoFlags::volume>("volume"),
      unless_default<&VideoFlags::ended>("ended"),
  });
  return table;
}

// A new member of SessionInfo needs a line here to reach the readers. The compiler checks the
// member pointers but not the keys, so a misspelt key goes unnoticed.
const JsonShape& json_shape(const SessionInfo*) {
  static const RecordTable<SessionInfo> table("SessionInfo", {
      field<&SessionInfo::state>("state"),
      field<&SessionInfo::error>("error"),
      field<&SessionInfo::warning>("warning"),
      field<&SessionInfo::item_index>("itemIndex"),
      field<&SessionInfo::item_count>("itemCount"),
      field<&SessionInfo::step>("step"),
      field<&SessionInfo::steps>("steps"),
      field<&SessionInfo::supports_steps>("supportsSteps"),
      field<&SessionInfo::supports_play>("supportsPlay"),
      field<&SessionInfo::playing>("playing"),
      field<&SessionInfo::live_preview>("livePreview"),
      field<&SessionInfo::position_known>("positionKnown"),
      field<&SessionInfo::in_transition>("inTransition"),
      field<&SessionInfo::thumbnails>("thumbnails"),
      field<&SessionInfo::step_counts>("stepCounts"),
      field<&SessionInfo::video>("video"),
  });
  return table;
}

// Names by position again, as for SessionState.
const JsonShape& json_shape(const ScreenSource*) {
  static const EnumTable table({"program", "preview", "input"});
  return table;
}

const JsonShape& json_shape(const BusState*) {
  static const RecordTable<BusState> table("BusState", {
      field<&BusState::cue>("cue"),
      field<&BusState::info>("info"),
      field<&BusState::render>("render"),
      unless_default<&BusState::replaced>("replaced"),
  });
  return table;
}

// `window`, by which send_video_times() finds a channel, has no entry here; in the JSON a channel
// is known by its `ch`.
const JsonShape& json_shape(const ChannelSnapshot*) {
  static const RecordTable<ChannelSnapshot> table("ChannelSnapshot", {
      field<&ChannelSnapshot::ch>("ch"),
      field<&ChannelSnapshot::preview>("preview"),
      field<&ChannelSnapshot::program>("program"),
      unless_default<&ChannelSnapshot::cut_brings>("cutBrings"),
      unless_default<&ChannelSnapshot::coming>("coming"),
      field<&ChannelSnapshot::last_error>("lastError"),
      field<&ChannelSnapshot::source>("source"),
      field<&ChannelSnapshot::aux>("aux"),
  });
  return table;
}

// The outermost form: the channels in it are written by the table above, and their buses by the
// one for BusState.
const JsonShape& json_shape(const EngineSnapshot*) {
  static const RecordTable<EngineSnapshot> table("EngineSnapshot", {
      field<&EngineSnapshot::channels>("channels"),
      field<&EngineSnapshot::pending>("pending"),
      field<&EngineSnapshot::preparing>("preparing"),
      field<&EngineSnapshot::standby>("standby"),
  });
  return table;
}

}  // namespace zuno
