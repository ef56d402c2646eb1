#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/strings.h"
#include "model/title_field.h"
#include "model/title_pictures.h"
#include "titles/gt_document.h"
#include "titles/gt_import.h"
#include "titles/gt_picture.h"

namespace zuno {

namespace {

constexpr size_t longest_picture = 6'291'456;  // of its text, for an object that is a picture

// A text that bears one of these names would replace a part of the design.
constexpr std::string_view reserved_keys[] = {"template", "bg",    "outAnim", "gt",     "gtSb", "items", "gtWarnings",
                                              "data",     "timer", "tlLoop",  "scale", "font"};

double rounded(double value, double steps) { return std::round(value * steps) / steps; }

std::string text_key(const GtObject& object) {
  std::string key = split_title_field(object.name);
  if (std::ranges::find(reserved_keys, key) != std::end(reserved_keys)) key += '_';
  return key;
}

std::string file_name_of(std::string_view path) { return lower_ascii(path_file_name(path)); }

std::string_view entrance_of(const GtAnimation& animation) {
  const auto &kind = animation.kind, &direction = animation.direction;
  if (kind.contains("fade")) return "fade";
  if (kind.contains("zoom") || kind.contains("scale") || kind.contains("grow")) return "grow";
  if (direction.contains("left") || direction.contains("right")) return "left";
  if (kind.contains("reveal") || kind.contains("wipe") || kind.contains("slide") || kind.contains("fly")) return "up";
  return "fade";
}

std::string_view exit_of(const GtAnimation& animation) {
  const auto &kind = animation.kind, &direction = animation.direction;
  if (kind.contains("fade")) return "fade";
  if (direction.contains("left") || direction.contains("right")) return "left";
  if (direction.contains("down") || direction.contains("bottom")) return "down";
  if (kind.contains("zoom") || kind.contains("scale")) return "shrink";
  return "fade";
}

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
  std::string dark = "#";
  for (size_t i = 1; i + 1 < hex.size(); i += 2) {
    dark += fmt::format("{:02x}", (hex_value(hex[i]) * 16 + hex_value(hex[i + 1])) * 2 / 5);
  }
  return dark;
}

class GtConversion {
 public:
  GtConversion(const GtDocument& document, const GtPictures& pictures) : document_(document), pictures_(pictures) {}

  Result<Json> convert(std::string_view title_name) {
    title_ = {{"template", "custom"}, {"title", title_name}, {"bg", "transparent"}, {"outAnim", "none"}, {"gt", true}};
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

  static double percent(double value, double of) { return rounded(value / of * 100, 10); }
  double of_width(double value) const { return rounded(value / document_.width * 100, 100); }

  std::optional<Item> item_of(const GtObject& object) {
    Item item = common(object);
    if (object.kind == "TextBlock" || object.kind == "Text3D" || object.kind == "Ticker") {
      add_text(item, object);
      return item;
    }
    if (object.kind == "Image") return picture(std::move(item), object);
    if (const std::string source = object.image.empty() ? "" : picture_of(object); !source.empty()) {
      item["type"] = "image";
      item["src"] = source;
      return item;
    }
    return box(std::move(item), object);
  }

  Item common(const GtObject& object) {
    double x = object.x, y = object.y, w = object.w, h = object.h;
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
      item["strokeW"] = std::max(of_width(object.stroke_width), 0.02);
    }
    return item;
  }

  void add_ways(Item& item, const GtObject& object) const {
    const auto way = [&](bool out) -> const GtAnimation* {
      const auto found = std::ranges::find_if(document_.animations, [&](const GtAnimation& each) {
        return each.storyboard.empty() && each.out == out && each.object == object.name;
      });
      return found == document_.animations.end() ? nullptr : &*found;
    };
    const bool designed = std::ranges::any_of(document_.animations, &std::string::empty, &GtAnimation::storyboard);
    const GtAnimation *in = way(false), *out = way(true);
    item["anim"] = in ? entrance_of(*in) : designed ? "none" : "fade";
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
      item["speed"] = object.speed > 0 ? std::clamp(object.speed / document_.width * 100, 2.0, 60.0) : 10.0;
    }
    if (object.kind == "Text3D") {
      item["depth"] = rounded(object.font_size / document_.width * 100 * 0.08, 100);
      item["depthColor"] = darker(color);
    }
    title_[key] = object.text;
  }

  std::string picture_of(const GtObject& object) const {
    const std::string wanted = file_name_of(object.image);
    const auto found = std::ranges::find_if(pictures_, [&](const auto& each) { return file_name_of(each.first) == wanted; });
    return found == pictures_.end() ? "" : gt_picture(found->first, found->second);
  }

  std::optional<Item> picture(Item item, const GtObject& object) {
    std::string source = picture_of(object);
    if (source.empty() || source.size() >= longest_picture) {
      warnings_.emplace_back(fmt::format("image {} not found in the package", object.name));
      return {};
    }
    item["type"] = "image";
    item["src"] = std::move(source);
    item["key"] = split_title_field(object.name);
    return item;
  }

  std::optional<Item> box(Item item, const GtObject& object) const {
    const bool filled = object.fill && (!object.stroke || object.fill->alpha > 0.01);
    const auto& color = filled ? object.fill : object.stroke;
    if (!color || color->alpha <= 0.01) return {};
    item["type"] = "rect";
    item["key"] = split_title_field(object.name);
    item["bg"] = color->hex;
    item["fill"] = filled;
    item["opacity"] = std::round(std::clamp(object.opacity, 0.0, 1.0) * color->alpha * 100);
    if (!filled) {
      item["stroke"] = true;
      item["strokeColor"] = color->hex;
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
      Json& steps = boards.try_emplace(each.storyboard, Json::Array{}).first->second;
      steps.as_array()->emplace_back(
          Json::Object{{"s", each.object}, {"k", effect_of(each)}, {"d", each.delay}, {"t", each.duration}});
    }
    return boards;
  }

  const GtDocument& document_;
  const GtPictures& pictures_;
  std::map<std::string, const GtObject*, std::less<>> by_name_;
  Json::Object title_;
  Json::Array warnings_;
};

}  // namespace

Result<Json> convert_gt_document(std::string_view text, const GtPictures& pictures, std::string_view title_name) {
  const GtDocument document = TRY(read_gt_document(text));
  return GtConversion(document, pictures).convert(title_name);
}

}  // namespace zuno
