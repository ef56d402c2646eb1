/*
 * Defines the field names under which Program and curtain events are written for the pages of the
 * output windows. Each table is built at the first call and shared by later ones; a renamed field
 * must change in the pages, too.
 */
#include "output/page_events.h"

#include "base/record_table.h"

namespace zuno {

const JsonShape& json_shape(const RenderEvent*) {
  static const RecordTable<RenderEvent> table("RenderEvent", {
      field<&RenderEvent::render>("render"),
      field<&RenderEvent::settings>("settings"),
      field<&RenderEvent::layout>("layout"),
      field<&RenderEvent::cue>("cue"),
      field<&RenderEvent::id>("id"),
  });
  return table;
}

const JsonShape& json_shape(const CurtainEvent*) {
  static const RecordTable<CurtainEvent> table("CurtainEvent", {
      field<&CurtainEvent::mode>("mode"),
      field<&CurtainEvent::image>("image"),
      field<&CurtainEvent::id>("id"),
  });
  return table;
}

}  // namespace zuno
