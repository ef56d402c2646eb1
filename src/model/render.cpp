/*
 * Makes the first picture of a cue from its kind, and gives the pictures and video operations
 * their JSON form. The pointer parameters of json_shape are never read; their type selects the
 * overload, and each table is built on its first call and kept until the program ends. RenderSpec
 * and VideoOp are variants, whose tables add a tag ("type" or "op") that says which record
 * follows.
 */
#include "model/render.h"

#include "base/record_table.h"

namespace zuno {

// `address` is taken by value and moved into the picture, so a caller that is done with its string
// can move it in.
RenderSpec describe_source(const Cue& cue, std::string address) {
  switch (cue.kind) {
    case SourceKind::Image:
    // A PDF is drawn as an image too: its address has to be that of a rendered page. Nothing is
    // preloaded yet.
    case SourceKind::Pdf: return RenderImage{std::move(address), {}};
    case SourceKind::Video: {
      RenderVideo video;
      video.path = std::move(address);
      // The video starts at once. `restart` and `seek` stay 0, `rate` stays 1 and `fx` stays
      // empty, as the cue's look and sound are only partly taken over here.
      video.playing = true;
      video.looped = cue.loop_video;
      video.muted = cue.muted;
      video.volume = cue.volume;
      return video;
    }
    case SourceKind::WebPage: return RenderBrowser{std::move(address)};
    case SourceKind::Camera: {
      // A camera cue without settings gets the defaults of CameraCfg, and any 0 among width,
      // height and fps is then replaced.
      const CameraCfg wanted = cue.camera.value_or(CameraCfg{});
      // Each number is replaced by itself: 1280 by 0 at 0 fps becomes 1280 by 1080 at 30 fps.
      const auto or_usual = [](uint32_t value, uint32_t usual) { return value != 0 ? value : usual; };
      // The label is the cue's source, since a camera has no address; `address` goes unused here.
      return RenderCamera{cue.source, wanted.device_id, or_usual(wanted.width, 1920), or_usual(wanted.height, 1080),
                          or_usual(wanted.fps, 30)};
    }
    case SourceKind::Stream: return RenderStream{std::move(address), cue.muted, cue.volume};
    case SourceKind::PowerPoint: break;  // a window of its own
  }
  // Reached for PowerPoint, and for a value outside the listed kinds.
  return RenderNone{};
}

const JsonShape& json_shape(const RenderNone*) {
  static const RecordTable<RenderNone> table("RenderNone");
  return table;
}

const JsonShape& json_shape(const RenderImage*) {
  static const RecordTable<RenderImage> table("RenderImage", {
      field<&RenderImage::path>("path"),
      unless_default<&RenderImage::preload>("preload"),
  });
  return table;
}

const JsonShape& json_shape(const RenderVideo*) {
  static const RecordTable<RenderVideo> table("RenderVideo", {
      field<&RenderVideo::path>("path"),
      field<&RenderVideo::playing>("playing"),
      field<&RenderVideo::looped>("looped"),
      field<&RenderVideo::muted>("muted"),
      field<&RenderVideo::restart>("restart"),
      field<&RenderVideo::volume>("volume"),
      field<&RenderVideo::seek>("seek"),
      field<&RenderVideo::seek_to>("seekTo"),
      unless_default<&RenderVideo::fx>("fx"),
      field<&RenderVideo::rate>("rate"),
  });
  return table;
}

const JsonShape& json_shape(const RenderNative*) {
  // The key differs from the member: `window` travels as "hwnd", and the pages' side has to use
  // that name.
  static const RecordTable<RenderNative> table("RenderNative", {
      field<&RenderNative::window>("hwnd"),
  });
  return table;
}

const JsonShape& json_shape(const RenderBrowser*) {
  static const RecordTable<RenderBrowser> table("RenderBrowser", {
      field<&RenderBrowser::url>("url"),
  });
  return table;
}

const JsonShape& json_shape(const RenderCamera*) {
  static const RecordTable<RenderCamera> table("RenderCamera", {
      field<&RenderCamera::label>("label"),
      field<&RenderCamera::device_id>("deviceId"),
      field<&RenderCamera::width>("width"),
      field<&RenderCamera::height>("height"),
      field<&RenderCamera::fps>("fps"),
  });
  return table;
}

const JsonShape& json_shape(const RenderStream*) {
  static const RecordTable<RenderStream> table("RenderStream", {
      field<&RenderStream::url>("url"),
      field<&RenderStream::muted>("muted"),
      field<&RenderStream::volume>("volume"),
  });
  return table;
}

const JsonShape& json_shape(const RenderMulti*) {
  // A layer's `render` is again a RenderSpec, so the types allow a multi inside a multi. The order
  // of `items` is the drawing order and must survive the trip through JSON.
  static const RecordTable<RenderMulti> table("RenderMulti", {
      field<&RenderMulti::items>("items"),
  });
  return table;
}

const JsonShape& json_shape(const MultiItem*) {
  static const RecordTable<MultiItem> table("MultiItem", {
      field<&MultiItem::render>("render"),
      field<&MultiItem::layout>("layout"),
  });
  return table;
}

const JsonShape& json_shape(const RenderSpec*) {
  // The tags follow the order of RenderSpec's alternatives: "native" is fourth, as RenderNative
  // is. A new kind of picture needs its tag at the same place as its type.
  static const VariantTable<RenderSpec> table(
      "RenderSpec", "type", {"none", "image", "video", "native", "browser", "camera", "stream", "multi"});
  return table;
}

const JsonShape& json_shape(const VideoSeek*) {
  // The fields of the operations are marked required, unlike those of the pictures above, even
  // where the struct has a default, such as the rate of 1 in VideoSpeed.
  static const RecordTable<VideoSeek> table("struct variant VideoOp::Seek", {
      required<&VideoSeek::t>("t"),
  });
  return table;
}

const JsonShape& json_shape(const VideoLoop*) {
  static const RecordTable<VideoLoop> table("struct variant VideoOp::Loop", {
      required<&VideoLoop::on>("on"),
  });
  return table;
}

const JsonShape& json_shape(const VideoMute*) {
  static const RecordTable<VideoMute> table("struct variant VideoOp::Mute", {
      required<&VideoMute::on>("on"),
  });
  return table;
}

const JsonShape& json_shape(const VideoVolume*) {
  // `v` is a float, while RenderVideo keeps its volume in a uint8_t; whoever applies the operation
  // has to convert it.
  static const RecordTable<VideoVolume> table("struct variant VideoOp::Volume", {
      required<&VideoVolume::v>("v"),
  });
  return table;
}

const JsonShape& json_shape(const VideoSpeed*) {
  static const RecordTable<VideoSpeed> table("struct variant VideoOp::Speed", {
      required<&VideoSpeed::rate>("rate"),
  });
  return table;
}

const JsonShape& json_shape(const VideoOp*) {
  // These tags, too, follow the order of the variant's alternatives, from VideoSeek to VideoSpeed.
  static const VariantTable<VideoOp> table("VideoOp", "op", {"seek", "loop", "mute", "volume", "speed"});
  return table;
}

}  // namespace zuno
