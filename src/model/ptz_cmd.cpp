/*
 * Describes the camera commands for JSON: a table of fields for each command, and one for the
 * variant that picks among them by "op". The pointer parameters are never read; their type selects
 * the overload. Each table is built on the first call and lives until the program ends, so the
 * returned references stay valid.
 */
#include "model/ptz_cmd.h"

#include "base/record_table.h"

namespace zuno {

const JsonShape& json_shape(const PtzMove*) {
  static const RecordTable<PtzMove> table("struct variant Cmd::Move", {
      required<&PtzMove::pan>("pan"),
      required<&PtzMove::tilt>("tilt"),
  });
  return table;
}

const JsonShape& json_shape(const PtzZoom*) {
  static const RecordTable<PtzZoom> table("struct variant Cmd::Zoom", {required<&PtzZoom::speed>("speed")});
  return table;
}

const JsonShape& json_shape(const PtzStop*) {
  static const RecordTable<PtzStop> table("unit variant Cmd::Stop");
  return table;
}

const JsonShape& json_shape(const PtzHome*) {
  static const RecordTable<PtzHome> table("unit variant Cmd::Home");
  return table;
}

const JsonShape& json_shape(const PtzRecall*) {
  static const RecordTable<PtzRecall> table("struct variant Cmd::Recall", {required<&PtzRecall::preset>("preset")});
  return table;
}

const JsonShape& json_shape(const PtzSave*) {
  static const RecordTable<PtzSave> table("struct variant Cmd::Save", {required<&PtzSave::preset>("preset")});
  return table;
}

const JsonShape& json_shape(const PtzAutoFocus*) {
  static const RecordTable<PtzAutoFocus> table("unit variant Cmd::AutoFocus");
  return table;
}

const JsonShape& json_shape(const PtzCmd*) {
  // The names stand in the order of PtzCmd's alternatives, which is all that ties them together
  // here: "recall" is fifth, as PtzRecall is. A new command needs its name at the same place in
  // both.
  static const VariantTable<PtzCmd> table("Cmd", "op", {"move", "zoom", "stop", "home", "recall", "save", "autoFocus"});
  return table;
}

}  // namespace zuno
