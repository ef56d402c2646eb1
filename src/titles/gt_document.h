#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace zuno {

// What a document of the GT title designer says: objects on a canvas, and storyboards that move them. Positions and
// sizes are pixels of that canvas.

struct GtColor {
  std::string hex;  // "#" and six digits
  double alpha = 1;
  bool operator==(const GtColor&) const = default;
};

struct GtGradient {
  std::string from, to;
  double angle = 0;  // degrees; 0 points up, 90 to the right
  bool operator==(const GtGradient&) const = default;
};

struct GtShadow {
  std::string color;
  double dx = 0, dy = 0, blur = 0;
};

// Makes an object frame another one.
struct GtBounding {
  std::string object;
  double left = 0, top = 0, right = 0, bottom = 0;
};

struct GtObject {
  std::string kind;  // "Rectangle", "RoundedRectangle", "Ellipse", "Triangle", "TextBlock", "Text3D", "Ticker", "Image"
  std::string name, text, font_family, align, image;
  std::optional<GtColor> fill, stroke;
  std::optional<GtGradient> gradient;
  std::optional<GtShadow> shadow;
  std::optional<GtBounding> bounding;
  double x = 0, y = 0, w = 0, h = 0;
  double font_size = 0, stroke_width = 0, opacity = 1, speed = 0;
  bool bold = false, italic = false, hidden = false;
};

struct GtAnimation {
  std::string object, kind, direction;  // the last two in small letters
  std::string storyboard;               // empty: the one that brings the title in, or takes it out
  double delay = 0, duration = 0;       // seconds
  bool out = false;
};

struct GtDocument {
  std::vector<GtObject> objects;
  double width = 0, height = 0;
  std::vector<GtAnimation> animations;
};

// The document's text, whichever of the three encodings it has; what is broken becomes U+FFFD.
std::string decode_gt_text(std::string_view bytes);

// Takes what it knows and passes over the rest. Fails for broken XML and without a canvas.
Result<GtDocument> read_gt_document(std::string_view text);

std::optional<GtColor> parse_gt_color(std::string_view text);

}  // namespace zuno
