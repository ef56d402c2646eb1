#include "output/overlay_item.h"

#include "base/record_table.h"

namespace zuno {

const JsonShape& json_shape(const OverlayItem*) {
  static const RecordTable<OverlayItem> table("OverlayItem", {
      field<&OverlayItem::cue_id>("cueId"),
      field<&OverlayItem::name>("name"),
      field<&OverlayItem::kind>("kind"),
      field<&OverlayItem::src>("src"),
      field<&OverlayItem::loop>("loop"),
      field<&OverlayItem::muted>("muted"),
      field<&OverlayItem::layout>("layout"),
      field<&OverlayItem::volume>("volume"),
      unless_default<&OverlayItem::subs>("subs"),
  });
  return table;
}

}  // namespace zuno
