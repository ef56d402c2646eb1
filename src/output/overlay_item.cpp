#include "output/overlay_item.h"

#include <fmt/format.h>

#include "base/record_table.h"

namespace zuno {

OverlayItem make_overlay_item(const Cue& cue, const RenderSpec& picture) {
  OverlayItem item{cue.id, cue.display_name, "", "", cue.loop_video, cue.muted, cue.layout, cue.volume, {}};
  const auto show = [&item](std::string_view kind, std::string src) {
    item.kind = kind;
    item.src = std::move(src);
  };
  if (const auto* image = std::get_if<RenderImage>(&picture)) show("image", image->path);
  if (const auto* page = std::get_if<RenderBrowser>(&picture)) show("web", page->url);
  if (const auto* stream = std::get_if<RenderStream>(&picture)) show("stream", stream->url);
  if (const auto* camera = std::get_if<RenderCamera>(&picture)) {
    show("camera", fmt::format("{}|{}|{}|{}|{}", camera->device_id, camera->label, camera->width, camera->height, camera->fps));
  }
  if (const auto* video = std::get_if<RenderVideo>(&picture)) {
    show("video", video->path);
    item.loop = true;  // an overlay stays until it is taken off
    item.file = keep_file(item.src);
  }
  return item;
}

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
      unless_default<&OverlayItem::paused>("paused"),
      unless_default<&OverlayItem::subs>("subs"),
  });
  return table;
}

}  // namespace zuno
