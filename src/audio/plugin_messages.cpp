/*
 * Gives the JSON form of what Zuno and zuno-plugins send each other. The overloads of json_shape
 * are chosen by the type of a pointer that none of them reads. PluginRequest and PluginAnswer are
 * the outermost records, and the types of their members have tables of their own here. Both
 * programs have to agree on the keys, so renaming one on a single side breaks the talk between
 * them.
 */
#include "audio/plugin_messages.h"

#include "base/record_table.h"

namespace zuno {

const JsonShape& json_shape(const PluginToLoad*) {
  // Built by the first call, even when several threads come at once, and kept, so the returned
  // reference stays good.
  static const RecordTable<PluginToLoad> table("PluginToLoad", {
      required<&PluginToLoad::id>("id"),
      required<&PluginToLoad::path>("path"),
      field<&PluginToLoad::bypass>("bypass"),
      unless_default<&PluginToLoad::state>("state"),
  });
  return table;
}

const JsonShape& json_shape(const PluginParameter*) {
  static const RecordTable<PluginParameter> table("PluginParameter", {
      field<&PluginParameter::title>("title"),
      field<&PluginParameter::id>("id"),
      field<&PluginParameter::value>("value"),
  });
  return table;
}

const JsonShape& json_shape(const PluginTask*) {
  // The names stand in the order of PluginTask's enumerators; a new task needs its name at the
  // same position.
  static const EnumTable names{"Load", "ReadStates", "OpenEditor", "CloseEditors", "SetParameter", "ListParameters"};
  return names;
}

const JsonShape& json_shape(const PluginRequest*) {
  static const RecordTable<PluginRequest> table("PluginRequest", {
      required<&PluginRequest::number>("number"),
      required<&PluginRequest::task>("task"),
      field<&PluginRequest::plugins>("plugins"),
      field<&PluginRequest::plugin>("plugin"),
      field<&PluginRequest::x>("x"),
      field<&PluginRequest::y>("y"),
      field<&PluginRequest::parameter>("parameter"),
  });
  return table;
}

const JsonShape& json_shape(const PluginReport*) {
  static const RecordTable<PluginReport> table("PluginReport", {
      required<&PluginReport::id>("id"),
      field<&PluginReport::name>("name"),
      field<&PluginReport::error>("error"),
      unless_default<&PluginReport::state>("state"),
  });
  return table;
}

const JsonShape& json_shape(const PluginAnswer*) {
  static const RecordTable<PluginAnswer> table("PluginAnswer", {
      required<&PluginAnswer::number>("number"),
      field<&PluginAnswer::error>("error"),
      field<&PluginAnswer::plugins>("plugins"),
      field<&PluginAnswer::parameters>("parameters"),
  });
  return table;
}

}  // namespace zuno
