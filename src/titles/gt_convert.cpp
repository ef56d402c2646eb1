/*
 * Turns a parsed GT document into the JSON of a custom title. GtConversion indexes the pictures by
 * file name and the unnamed storyboards' animations by object; convert() then indexes the objects
 * by name and makes an item for each visible one, in document order, with places and sizes as
 * percentages of the canvas. A text is also stored at the title's top level under its item's key.
 * Pictures are encoded when an object first asks for them and count towards one total, so earlier
 * objects have first claim on it. An Image object without a usable picture leaves a warning
 * instead of an item, and a title left without items fails.
 */
#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "base/strings.h"
#include "model/title_field.h"
#include "model/title_pictures.h"
#include "titles/gt_document.h"
#include "titles/gt_import.h"
#include "titles/gt_picture.h"

namespace zuno {

namespace {

constexpr size_t longest_picture = 6'291'456;  // of its text, for an object that is a picture
constexpr size_t longest_title = 64 << 20;     // of all pictures' texts as the title's page holds them, one for each object

// A text that bears one of these names would replace a part of the design.
constexpr std::string_view reserved_keys[] = {"template", "bg",    "outAnim", "gt",     "gtSb", "items", "gtWarnings",
                                              "data",     "timer", "tlLoop",  "scale", "font"};

// The steps are those in one unit: 10 keeps one decimal, so 33.333 becomes 33.3, and 100 keeps
// two.
double rounded(double value, double steps) { return std::round(value * steps) / steps; }

// The key becomes a member of the title itself, so a text whose key would be "data" gets "data_".
std::string text_key(const GtObject& object) {
  std::string key = split_title_field(object.name);
  if (std::ranges::find(reserved_keys, key) != std::end(reserved_keys)) key += '_';
  return key;
}

std::string file_name_of(std::string_view path) { return lower_ascii(path_file_name(path)); }

// The order of the tests decides: a zoom from the left grows, and a slide from the left uses
// "left" instead of "up". Right is shown as "left" too, and what is not recognised fades. The
// words are compared in small letters, as the reader stores them.
std::string_view entrance_of(const GtAnimation& animation) {
  const auto &kind = animation.kind, &direction = animation.direction;
  if (kind.contains("fade")) return "fade";
  if (kind.contains("zoom") || kind.contains("scale") || kind.contains("grow")) return "grow";
  if (direction.contains("left") || direction.contains("right")) return "left";
  if (kind.contains("reveal") || kind.contains("wipe") || kind.contains("slide") || kind.contains("fly")) return "up";
  return "fade";
}

// Here a direction goes before a zoom, the reverse of entrance_of: a zoom towards the left leaves
// by "left", and shrinks only when no side or bottom is named.
std::string_view exit_of(const GtAnimation& animation) {
  const auto &kind = animation.kind, &direction = animation.direction;
  if (kind.contains("fade")) return "fade";
  if (direction.contains("left") || direction.contains("right")) return "left";
  if (direction.contains("down") || direction.contains("bottom")) return "down";
  if (kind.contains("zoom") || kind.contains("scale")) return "shrink";
  return "fade";
}

// The name for a step of a named storyboard. The step counts as leaving if its storyboard does or
// if its own kind or direction says so. A fade is not tested first as in the two functions above:
// a fade with direction "left" gives "left" here.
std::string_view effect_of(const GtAnimation& animation) {
  const auto &kind = animation.kind, &direction = animation.direction;
  const bool sideways = direction.contains("left") || direction.contains("right");
  if (animation.out || kind.contains("out") || kind.contains("hide") || direction.contains("out")) {
    if (kind.contains("zoom") || kind.contains("scale") || kind.contains("shrink")) return "out-shrink";
    if (sideways) return "out-left";
    return direction.contains("down") || direction.contains("bottom") ? "out-down" : "out-fade";
  }
  if (kind.contains("zoom") || kind.contains("scale") || kind.contains("grow")) return "grow";
  if (sideways) return "left";
  if (kind.contains("reveal") || kind.contains("wipe") || kind.contains("slide") || kind.contains("fly")) return "up";
  return "fade";
}

// The colour of the letters' depth: theirs, much darker.
std::string darker(const std::string& hex) {
  // Each channel is cut to two fifths in whole numbers: "#ff8000" has 255, 128 and 0, which become
  // 102, 51 and 0, so "#663300".
  std::string dark = "#";
  for (size_t i = 1; i + 1 < hex.size(); i += 2) {
    dark += fmt::format("{:02x}", (hex_value(hex[i]) * 16 + hex_value(hex[i + 1])) * 2 / 5);
  }
  return dark;
}

// Keeps a reference to the document and pointers to the pictures, so both must outlive it.
// convert() moves the title and the warnings out, so an instance serves for one call.
class GtConversion {
 public:
  GtConversion(const GtDocument& document, const GtPictures& pictures) : document_(document) {
    // Of pictures whose names differ only in folder or case the first one stays. Nothing is
    // encoded yet; picture_of does that on demand.
    for (const auto& picture : pictures) pictures_.try_emplace(file_name_of(picture.first), Picture{&picture, {}, 0});
    for (const GtAnimation& each : document.animations) {
      // The first animation of an object in each direction counts, later ones are dropped. Those
      // of named storyboards go to storyboards() instead.
      if (each.storyboard.empty()) ways_.try_emplace({each.object, each.out}, &each);
    }
  }

  Result<Json> convert(std::string_view title_name) {
    title_ = {{"template", "custom"}, {"title", title_name}, {"bg", "transparent"}, {"outAnim", "none"}, {"gt", true}};
    // Done for all objects before the first item is made, because a frame may come before the
    // object that it surrounds. Hidden objects are included, and of two with one name the later is
    // found.
    for (const GtObject& object : document_.objects) by_name_[object.name] = &object;
    Json::Array items;
    for (const GtObject& object : document_.objects) {
      if (auto item = object.hidden ? std::nullopt : item_of(object)) items.emplace_back(std::move(*item));
    }
    if (items.empty()) return fail("the GT title has no supported objects (text, shapes, images)");
    if (Json::Object boards = storyboards(); !boards.empty()) title_["gtSb"] = std::move(boards);
    title_["items"] = std::move(items);
    if (!warnings_.empty()) title_["gtWarnings"] = std::move(warnings_);
    return Json(std::move(title_));
  }

 private:
  using Item = Json::Object;

  // Gives one decimal: 480 of 1920 is 25. The divisor is a side of the canvas, and
  // read_gt_document fails unless both sides are above zero.
  static double percent(double value, double of) { return rounded(value / of * 100, 10); }
  // Font sizes, outlines and both shadow offsets are measured against the width, even the vertical
  // offset, so that they share one unit: 96 pixels on a canvas of 1920 are 5.
  double of_width(double value) const { return rounded(value / document_.width * 100, 100); }

  std::optional<Item> item_of(const GtObject& object) {
    Item item = common(object);
    if (object.kind == "TextBlock" || object.kind == "Text3D" || object.kind == "Ticker") {
      add_text(item, object);
      return item;
    }
    if (object.kind == "Image") return picture(std::move(item), object);
    // A shape filled with a picture becomes an image. If the picture is missing or too large, the
    // shape falls through to box() and is drawn in its colours, without a warning.
    if (std::string source = object.image.empty() ? "" : picture_of(object, longest_title); !source.empty()) {
      item["type"] = "image";
      item["src"] = std::move(source);
      return item;
    }
    return box(std::move(item), object);
  }

  Item common(const GtObject& object) {
    double x = object.x, y = object.y, w = object.w, h = object.h;
    // A frame takes its place from the object it surrounds: one at x 100 and 200 wide, with 10 to
    // the left and 20 to the right, gives x 90 and width 230. The other object's own measures are
    // used even if it is a frame itself. With an unknown name the object keeps its own.
    if (object.bounding) {
      const GtBounding& pad = *object.bounding;
      if (const auto framed = by_name_.find(pad.object); framed != by_name_.end()) {
        x = framed->second->x - pad.left;
        y = framed->second->y - pad.top;
        w = framed->second->w + pad.left + pad.right;
        h = framed->second->h + pad.top + pad.bottom;
      }
    }
    Item item{{"x", percent(x, document_.width)},
              {"y", percent(y, document_.height)},
              {"w", percent(std::max(w, 1.0), document_.width)},
              {"h", percent(std::max(h, 1.0), document_.height)},
              {"opacity", std::round(std::clamp(object.opacity, 0.0, 1.0) * 100)},
              {"name", object.name},
              {"sid", object.name}};
    add_ways(item, object);
    if (object.shadow) {
      item["shadow"] = true;
      item["shadowColor"] = object.shadow->color;
      item["shadowX"] = of_width(object.shadow->dx);
      item["shadowY"] = of_width(object.shadow->dy);
      item["shadowBlur"] = of_width(object.shadow->blur);
    }
    if (object.stroke_width > 0 && object.stroke) {
      item["stroke"] = true;
      item["strokeColor"] = object.stroke->hex;
      // The lower limit keeps a very thin outline from being rounded to nothing: 0.05 pixels of
      // 1920 would become 0.
      item["strokeW"] = std::max(of_width(object.stroke_width), 0.02);
    }
    return item;
  }

  void add_ways(Item& item, const GtObject& object) const {
    const auto way = [&](bool out) -> const GtAnimation* {
      const auto found = ways_.find({object.name, out});
      return found == ways_.end() ? nullptr : found->second;
    };
    const GtAnimation *in = way(false), *out = way(true);
    // If no object has a transition, all items fade in. If at least one has, the items without an
    // entrance simply stand there.
    item["anim"] = in ? entrance_of(*in) : ways_.empty() ? "fade" : "none";
    item["out"] = out ? exit_of(*out) : "auto";
    if (in && in->delay > 0) item["delay"] = in->delay;
    if (in && in->duration > 0) item["dur"] = in->duration;
  }

  void add_text(Item& item, const GtObject& object) {
    const std::string key = text_key(object), color = object.fill ? object.fill->hex : "#ffffff";
    item["type"] = "text";
    item["key"] = key;
    item["text"] = object.text;
    item["size"] = of_width(object.font_size);
    item["bold"] = object.bold;
    item["italic"] = object.italic;
    item["align"] = object.align.contains("center") ? "center" : object.align.contains("right") ? "right" : "left";
    item["color"] = color;
    item["fill"] = false;
    item["pad"] = 0;
    if (!object.font_family.empty()) item["font"] = object.font_family;
    if (object.gradient) {
      item["textGrad"] = true;
      item["color"] = object.gradient->from;
      item["color2"] = object.gradient->to;
      item["gradAngle"] = object.gradient->angle;
    }
    if (object.kind == "Ticker") {
      item["scroll"] = true;
      // A speed of 192 on a canvas 1920 wide gives 10, which is also the value when none is set.
      // Others are held between 2 and 60.
      item["speed"] = object.speed > 0 ? std::clamp(object.speed / document_.width * 100, 2.0, 60.0) : 10.0;
    }
    if (object.kind == "Text3D") {
      // The depth is 8 percent of the letters' size: 96 pixels on a canvas of 1920 are 5, which
      // gives 0.4.
      item["depth"] = rounded(object.font_size / document_.width * 100 * 0.08, 100);
      item["depthColor"] = darker(color);
    }
    // Two texts with the same key share this entry, and the later one's text stays.
    title_[key] = object.text;
  }

  // Empty when there is none, or too much of it. Any number of objects may show the same.
  std::string picture_of(const GtObject& object, size_t longest) {
    const auto found = pictures_.find(file_name_of(object.image));
    if (found == pictures_.end()) return "";
    Picture& picture = found->second;
    // Taking the pointer out makes the encoding happen once for each picture, even if the result
    // turns out too large. Later calls find the address and size already there.
    if (const auto* file = std::exchange(picture.file, nullptr)) {
      std::string text = gt_picture(file->first, file->second);
      picture.size = text.size();
      picture.address = keep_title_picture(std::move(text));
    }
    // Each object adds the full length, since the page holds the text once per object. With a
    // picture of 5 MiB, twelve objects come to 60 MiB and the thirteenth, at 65, gets nothing. A
    // refused picture adds nothing, so a smaller one may still fit.
    if (picture.size >= longest || shown_ + picture.size > longest_title) return "";
    shown_ += picture.size;
    return picture.address;
  }

  std::optional<Item> picture(Item item, const GtObject& object) {
    std::string source = picture_of(object, longest_picture);
    if (source.empty()) {
      // An empty source has more than one cause; whether the name is known tells which warning
      // fits.
      const bool there = pictures_.contains(file_name_of(object.image));
      warnings_.emplace_back(fmt::format("image {} {}", object.name, there ? "is too large" : "not found in the package"));
      return {};
    }
    item["type"] = "image";
    item["src"] = std::move(source);
    item["key"] = split_title_field(object.name);
    return item;
  }

  std::optional<Item> box(Item item, const GtObject& object) const {
    // A fill that can hardly be seen gives way to an outline if there is one. Without any visible
    // colour the object has no item.
    const bool filled = object.fill && (!object.stroke || object.fill->alpha > 0.01);
    const auto& color = filled ? object.fill : object.stroke;
    if (!color || color->alpha <= 0.01) return {};
    item["type"] = "rect";
    item["key"] = split_title_field(object.name);
    item["bg"] = color->hex;
    item["fill"] = filled;
    // Replaces the opacity set by common(), because the colour's alpha counts too: half opacity
    // with an alpha of 0.5 gives 25.
    item["opacity"] = std::round(std::clamp(object.opacity, 0.0, 1.0) * color->alpha * 100);
    if (!filled) {
      item["stroke"] = true;
      item["strokeColor"] = color->hex;
      // A shape that is only an outline gets at least 2 pixels, in place of the width from
      // common().
      item["strokeW"] = of_width(std::max(object.stroke_width, 2.0));
    }
    if (object.gradient) {
      item["grad"] = true;
      item["bg"] = object.gradient->from;
      item["bg2"] = object.gradient->to;
      item["gradAngle"] = object.gradient->angle;
    }
    if (object.kind == "Ellipse") item["radius"] = 50;
    return item;
  }

  Json::Object storyboards() const {
    Json::Object boards;
    for (const GtAnimation& each : document_.animations) {
      if (each.storyboard.empty()) continue;
      // The steps of one storyboard stay in document order, also when tags with the same name are
      // spread over the document. Their "s" is the name that items carry as "sid".
      Json& steps = boards.try_emplace(each.storyboard, Json::Array{}).first->second;
      steps.as_array()->emplace_back(
          Json::Object{{"s", each.object}, {"k", effect_of(each)}, {"d", each.delay}, {"t", each.duration}});
    }
    return boards;
  }

  struct Picture {
    const GtPictures::value_type* file;  // until it has been made
    std::string address;
    // Length of the encoded text, not of the address; it is zero until picture_of has encoded the
    // picture.
    size_t size;
  };

  const GtDocument& document_;
  std::map<std::string, Picture> pictures_;  // by their files' names
  // The names are views into the document's animations, which must not change while this lives.
  std::map<std::pair<std::string_view, bool>, const GtAnimation*> ways_;  // by object; true: out
  size_t shown_ = 0;
  std::map<std::string, const GtObject*, std::less<>> by_name_;
  Json::Object title_;
  Json::Array warnings_;
};

}  // namespace

Result<Json> convert_gt_document(std::string_view text, const GtPictures& pictures, std::string_view title_name) {
  // The document has to stay in this variable until convert() is done, because the conversion only
  // refers to it.
  const GtDocument document = TRY(read_gt_document(text));
  return GtConversion(document, pictures).convert(title_name);
}

}  // namespace zuno
