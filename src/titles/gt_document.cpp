/*
 * Reads the XML of a GT design in one forward pass into a flat list of objects and animations.
 * GtReader takes piece after piece from the XML reader; begin() decides by the tag's name and by
 * what is open at that moment, and end() closes it again. Nested layers add up their offsets, tags
 * inside an object refine that object, and tags inside a storyboard become animations. An object's
 * attributes are read first, so its inner tags override them. Values that cannot be read fall back
 * to defaults, while broken XML, too many parts or a missing canvas fail.
 */
#include "titles/gt_document.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <initializer_list>
#include <numbers>
#include <tuple>
#include <utility>

#include "base/numbers.h"
#include "base/strings.h"
#include "base/xml.h"

namespace zuno {

namespace {

// Designs nest their layers; nobody nests them this deep.
constexpr size_t deepest = 10'000;
// Objects and animations. Designs have some hundreds; drawing a page of a hundred thousand would hold a core for minutes.
constexpr size_t most_parts = 10'000;

constexpr std::array<std::string_view, 8> object_kinds = {"Rectangle", "RoundedRectangle", "Ellipse", "Triangle",
                                                          "TextBlock", "Text3D",           "Ticker",  "Image"};
bool is_object(std::string_view name) { return std::ranges::find(object_kinds, name) != object_kinds.end(); }

// The designer writes no blanks around its numbers: what has some is none.
std::optional<double> parse_number(std::string_view text) {
  if (text != trimmed(text)) return {};
  const auto value = read_decimal(text);
  // Infinite values and those that are not a number count as unreadable, so they never reach a
  // position or size.
  return value && std::isfinite(*value) ? value : std::nullopt;
}

// Yields at least one piece, and empty ones are kept: an empty text gives one, "1," gives two and
// "1,,2" three.
std::vector<std::string_view> pieces(std::string_view text) {
  std::vector<std::string_view> all;
  for (size_t from = 0; from <= text.size();) {
    const size_t comma = std::min(text.find(',', from), text.size());
    all.push_back(trimmed(text.substr(from, comma - from)));
    from = comma + 1;
  }
  return all;
}

using Point = std::pair<double, double>;
// Both coordinates must be readable, or there is no point at all and the caller's default replaces
// both. Pieces after the second are ignored.
std::optional<Point> parse_point(std::string_view text) {
  const auto parts = pieces(text);
  if (parts.size() < 2) return {};
  const auto x = parse_number(parts[0]), y = parse_number(parts[1]);
  if (!x || !y) return {};
  return Point{*x, *y};
}

using Names = std::initializer_list<std::string_view>;

// The attributes of one tag by their local names; of two with the same one the later counts.
class Attributes {
 public:
  // Only refers to the tag's list, so it must not be kept longer than that; begin() makes a new
  // one for each tag.
  explicit Attributes(const std::vector<XmlAttribute>& all) : all_(all) {}

  const std::string* find(std::string_view name) const {
    const auto found = std::find_if(all_.rbegin(), all_.rend(), [&](const auto& each) { return each.local_name() == name; });
    return found == all_.rend() ? nullptr : &found->value;
  }
  // The first that is there decides, whatever it holds.
  std::string_view text(Names names) const {
    for (std::string_view name : names) {
      if (const std::string* value = find(name)) return *value;
    }
    return {};
  }
  std::optional<GtColor> color(Names names) const { return parse_gt_color(text(names)); }
  Point point(std::string_view name, Point other) const { return parse_point(text({name})).value_or(other); }
  double exact(std::string_view name, double other) const { return parse_number(text({name})).value_or(other); }
  // The first that holds a number.
  std::optional<double> number(Names names) const {
    // Unlike text(), this passes over a name whose value is no number: with Thickness "thin" and
    // StrokeThickness "3" the result is 3.
    for (std::string_view name : names) {
      const std::string* value = find(name);
      if (const auto read = value ? parse_number(*value) : std::nullopt) return read;
    }
    return {};
  }

 private:
  const std::vector<XmlAttribute>& all_;
};

// Degrees run counter-clockwise from the right, while y grows downwards, hence the minus. The
// default of 315 degrees and distance 4 gives about 2.83 for both, a shadow to the lower right.
GtShadow throw_shadow(std::string color, double distance, double degrees, double blur) {
  const double angle = degrees * std::numbers::pi / 180;
  return {std::move(color), std::cos(angle) * distance, -std::sin(angle) * distance, blur};
}

// A ShadowColor is enough by itself; without one, Shadow must say "true". A colour that cannot be
// read becomes black, and one that is almost transparent means no shadow.
std::optional<GtShadow> shadow_of_attributes(const Attributes& given) {
  const std::string* named = given.find("ShadowColor");
  if (!named && lower_ascii(given.text({"Shadow"})) != "true") return {};
  const auto color = named ? parse_gt_color(*named) : std::nullopt;
  if (color && color->alpha <= 0.01) return {};
  return throw_shadow(color ? color->hex : "#000000", given.number({"ShadowDepth", "ShadowDistance"}).value_or(4),
                      given.number({"ShadowDirection", "ShadowAngle"}).value_or(315),
                      given.number({"ShadowBlur", "ShadowSoftness", "ShadowBlurRadius"}).value_or(6));
}

// The tag itself asks for the shadow, so no colour is needed. Opacity multiplies the colour's
// alpha: 0.5 with 0.01 is 0.005, too faint to keep. An empty result also removes a shadow that the
// object's attributes had set, because describe() assigns it.
std::optional<GtShadow> shadow_of_effect(const Attributes& given) {
  const auto color = given.color({"Color"});
  if (color && color->alpha * given.number({"Opacity"}).value_or(1) <= 0.01) return {};
  return throw_shadow(color ? color->hex : "#000000", given.number({"ShadowDepth", "Depth", "Distance"}).value_or(4),
                      given.number({"Direction", "Angle"}).value_or(315),
                      given.number({"BlurRadius", "Blur", "Softness"}).value_or(6));
}

double gradient_angle(const Attributes& given) {
  double angle = 0;
  if (const auto turned = given.number({"Angle"})) {
    // An Angle of 0 points to the right, which is 90 for GtGradient.
    angle = *turned + 90;
  } else {
    const Point start = given.point("StartPoint", {0, 0}), end = given.point("EndPoint", {1, 1});
    // Swapping the arguments and negating y measures from the top: the default from (0,0) to (1,1)
    // gives atan2(1, -1), 135 degrees, to the lower right.
    angle = std::atan2(end.first - start.first, -(end.second - start.second)) * 180 / std::numbers::pi;
  }
  // fmod keeps the sign, so negative angles are lifted by a full turn below: an Angle of -180
  // becomes -90 and then 270.
  angle = std::fmod(angle, 360);
  return std::round((angle < 0 ? angle + 360 : angle) * 10) / 10;
}

bool is_bold(std::string_view weight) {
  constexpr std::array<std::string_view, 7> heavy = {"bold",     "black",     "heavy",    "semibold",
                                                     "demibold", "extrabold", "ultrabold"};
  return std::ranges::find(heavy, lower_ascii(weight)) != heavy.end();
}

// read() moves the document out, so a reader serves for one call. The members after document_
// describe what is open at the current piece.
class GtReader {
 public:
  explicit GtReader(std::string_view text) : xml_(text, deepest) {}

  Result<GtDocument> read() {
    for (;;) {
      // One tag adds at most one part, so checking before each piece stops the reading as soon as
      // the limit is passed.
      if (document_.objects.size() + document_.animations.size() > most_parts) {
        return fail(fmt::format("the GT title has more than {} objects and animations", most_parts));
      }
      switch (TRY(xml_.next())) {
        case XmlReader::Piece::Start:
          begin(true);
          // Pushed only after begin(), so that parent() there means the enclosing tag and not the
          // tag itself.
          open_.emplace_back(xml_.name());
          break;
        // A tag without content gets no End, so begin() must leave nothing open for it.
        case XmlReader::Piece::Empty: begin(false); break;
        case XmlReader::Piece::End: end(); break;
        case XmlReader::Piece::Text: read_text(trimmed(xml_.text())); break;
        case XmlReader::Piece::CData: break;
        case XmlReader::Piece::Finished:
          // The width is still zero if no Composition came; one that states a size of zero or less
          // fails as well.
          if (document_.width <= 0 || document_.height <= 0) return fail("not a GT title (no Composition)");
          return std::move(document_);
      }
    }
  }

 private:
  struct Gradient {
    struct Stop {
      double offset;
      std::string color;
    };
    // An index, because pointers into the list of objects would not survive its growth.
    size_t object;
    bool of_stroke;
    double angle;
    std::vector<Stop> stops;
  };
  struct Storyboard {
    std::string name;
    bool out;
  };

  std::string_view parent() const { return open_.empty() ? std::string_view() : open_.back(); }
  // The pointer holds only until the next object is added; current_ itself is an index and stays
  // right.
  GtObject* current() { return current_ ? &document_.objects[*current_] : nullptr; }

  // The order of the tests matters: an object's tag makes an object wherever it stands, and any
  // other unknown tag belongs to an open storyboard before it can describe an open object.
  void begin(bool has_content) {
    const std::string_view name = xml_.name();
    const Attributes given(xml_.attributes());
    if (name == "Composition") {
      if (document_.width != 0) return;  // the layers hold compositions of their own
      document_.width = given.exact("Width", 1920);
      document_.height = given.exact("Height", 1080);
    } else if (name == "Layer") {
      // An empty layer contains nothing, and without an End its offset would never be removed.
      if (!has_content) return;
      const Point place = given.point("Location", {0, 0}), outer = offsets_.back();
      // Offsets are stored as sums: a layer at (100,50) inside one at (20,10) puts (120,60) on
      // top, and an object at (5,5) in it lands at (125,65).
      offsets_.emplace_back(outer.first + place.first, outer.second + place.second);
    } else if (is_object(name)) {
      add_object(name, given);
      // A self-closing object is already complete, so the tags that follow must not describe it.
      if (has_content) current_ = document_.objects.size() - 1;
    } else if (name == "Storyboard") {
      if (has_content) begin_storyboard(given);
    } else if (storyboard_) {
      add_animation(name, given);
    } else if (GtObject* object = current()) {
      describe(*object, name, given, has_content);
    }
  }

  void add_object(std::string_view kind, const Attributes& given) {
    GtObject object;
    object.kind = kind;
    const std::string* name = given.find("Name");
    // A nameless object is named by its kind and its place in the list: an Ellipse that comes
    // third is "Ellipse3".
    object.name = name ? *name : object.kind + std::to_string(document_.objects.size() + 1);
    const Point place = given.point("Location", {0, 0});
    object.x = offsets_.back().first + place.first;
    object.y = offsets_.back().second + place.second;
    // The default is 30 by 10 percent of the canvas, 576 by 108 on 1920 by 1080. It needs the
    // Composition to have been read. The font size below needs this height: 108 gives 64.8.
    std::tie(object.w, object.h) = given.point("Dimensions", {0.3 * document_.width, 0.1 * document_.height});
    object.text = given.text({"Text"});
    object.font_family = given.text({"FontFamily"});
    object.font_size = given.exact("FontSize", 0.6 * object.h);
    object.bold = is_bold(given.text({"FontWeight"}));
    object.italic = lower_ascii(given.text({"FontStyle"})) == "italic";
    const std::string align = lower_ascii(given.text({"TextAlign", "TextAlignment", "HorizontalAlignment"}));
    object.align = align.empty() ? "left" : align;
    object.fill = given.color({"Fill", "Color", "Foreground"});
    object.stroke = given.color({"Stroke", "OutlineColor", "Outline"});
    object.stroke_width =
        given.number({"StrokeThickness", "Thickness", "OutlineThickness", "OutlineWidth", "OutlineSize"}).value_or(0);
    object.image = given.text({"Source", "ImageSource", "Image", "Path", "File", "Filename"});
    object.opacity = given.exact("Opacity", 1);
    object.speed = given.exact("Speed", 0);
    const std::string* visibility = given.find("Visibility");
    // Any Visibility other than "visible" hides the object, whereas Visible hides it only with
    // "false".
    object.hidden = (visibility && lower_ascii(*visibility) != "visible") || lower_ascii(given.text({"Visible"})) == "false";
    object.shadow = shadow_of_attributes(given);
    document_.objects.push_back(std::move(object));
  }

  // Type goes before Name when deciding what the storyboard is. The words for in and out, or
  // neither attribute, give the title's own transition, which has an empty name. Anything else
  // keeps a name: Name "GoalOut" alone becomes a storyboard "GoalOut" that takes out, because the
  // word contains "out".
  void begin_storyboard(const Attributes& given) {
    const std::string_view written = given.text({"Type", "Name"});
    const std::string word = lower_ascii(written);
    if (word == "in" || word == "transitionin" || (!given.find("Type") && !given.find("Name"))) {
      storyboard_ = Storyboard{"", false};
    } else if (word == "out" || word == "transitionout") {
      storyboard_ = Storyboard{"", true};
    } else {
      const std::string* name = given.find("Name");
      storyboard_ = Storyboard{name ? *name : std::string(written), word.contains("out")};
    }
  }

  void add_animation(std::string_view kind, const Attributes& given) {
    // A tag that names no object has nothing to move.
    if (!given.find("Object") && !given.find("Target")) return;
    // The tag's name is the kind of animation. begin() calls this only while a storyboard is open,
    // which the use of storyboard_ relies on.
    document_.animations.push_back({std::string(given.text({"Object", "Target"})), lower_ascii(kind),
                                    lower_ascii(given.text({"Direction"})), storyboard_->name, given.exact("Delay", 0),
                                    given.number({"Duration"}).value_or(0), storyboard_->out});
  }

  // What stands inside an object: its brushes, effects and the frame it makes.
  void describe(GtObject& object, std::string_view name, const Attributes& given, bool has_content) {
    if (name.ends_with("GradientBrush")) {
      gradient_.reset();
      // The nearest enclosing tag with a dot, such as "Rectangle.Stroke", tells whether the brush
      // paints the outline or the fill. It need not be the direct parent.
      const auto property = std::find_if(open_.rbegin(), open_.rend(), [](const std::string& each) { return each.contains('.'); });
      const bool of_stroke = property != open_.rend() && property->ends_with(".Stroke");
      // Without content there can be no stops, and no End would come to finish the gradient.
      if (has_content) gradient_ = Gradient{*current_, of_stroke, gradient_angle(given), {}};
    }
    if (name == "GradientStop" && gradient_) {
      if (const auto color = given.color({"Color"})) {
        const auto count = static_cast<double>(gradient_->stops.size());
        // A stop without an offset gets the number of stops before it, so that stops without
        // offsets keep their order: 0, 1, 2.
        gradient_->stops.push_back({given.number({"Offset"}).value_or(count), color->hex});
      }
    }
    if (name == "DropShadowEffect" || name == "DropShadow" || name == "Shadow" || name == "ShadowEffect") {
      object.shadow = shadow_of_effect(given);
    }
    // A Thickness elsewhere in the object may belong to something else, so it counts only directly
    // inside a stroke or on a tag with Stroke in its name.
    const bool in_stroke = parent().ends_with(".Stroke");
    if (const auto width = given.number({"Thickness", "StrokeThickness"}); width && (in_stroke || name.contains("Stroke"))) {
      object.stroke_width = *width;
    }
    if (parent().ends_with(".Fill") || parent().ends_with(".Foreground") || parent().ends_with(".Background")) {
      if (const auto color = given.color({"Color"})) object.fill = color;
      for (std::string_view source : {"ImageSource", "Source", "Image"}) {
        if (const std::string* image = given.find(source)) {
          object.image = *image;
          break;
        }
      }
    } else if (in_stroke) {
      if (const auto color = given.color({"Color"})) object.stroke = color;
    } else if (const std::string* framed = given.find("Object"); framed && name == "Bounding") {
      frame(object, *framed, given.text({"Padding"}));
    }
  }

  // One number pads all sides, two are horizontal and vertical, four are left, top, right and
  // bottom; any other count gives no padding. Unreadable pieces are dropped before counting, so
  // "5,x" pads all sides by 5.
  static void frame(GtObject& object, const std::string& framed, std::string_view padding) {
    std::vector<double> n;
    for (std::string_view piece : pieces(padding)) {
      if (const auto number = parse_number(piece)) n.push_back(*number);
    }
    GtBounding bounding{framed};
    if (n.size() == 1) bounding = {framed, n[0], n[0], n[0], n[0]};
    if (n.size() == 2) bounding = {framed, n[0], n[1], n[0], n[1]};
    if (n.size() == 4) bounding = {framed, n[0], n[1], n[2], n[3]};
    object.bounding = bounding;
  }

  void end() {
    const std::string name = std::move(open_.back());
    open_.pop_back();
    // The first offset belongs to the canvas and stays, so offsets_.back() is valid at every time.
    if (name == "Layer" && offsets_.size() > 1) offsets_.pop_back();
    if (is_object(name)) current_.reset();
    if (name == "Storyboard") storyboard_.reset();
    if (name.ends_with("GradientBrush")) finish_gradient();
  }

  void finish_gradient() {
    // Taking the gradient out also closes it: stops that come later find none and are ignored.
    const auto gradient = std::exchange(gradient_, {});
    if (!gradient || gradient->stops.empty()) return;
    auto stops = gradient->stops;
    // Only the colours at the two ends are kept. Blue at 1, red at 0 and white at 0.5 run from red
    // to blue. Stops with equal offsets keep their document order.
    std::ranges::stable_sort(stops, {}, &Gradient::Stop::offset);
    GtObject& object = document_.objects[gradient->object];
    const std::string &from = stops.front().color, &to = stops.back().color;
    if (gradient->of_stroke) {
      // An outline holds one colour, so it gets the gradient's first.
      object.stroke = GtColor{from, 1};
      return;
    }
    object.fill = GtColor{from, 1};
    // With equal ends the plain fill set above is enough.
    if (from != to) object.gradient = GtGradient{from, to, gradient->angle};
  }

  void read_text(std::string_view text) {
    // Text counts only directly inside a tag such as "TextBlock.Text", where it replaces the Text
    // attribute. The blanks between tags are empty after trimming and change nothing.
    if (GtObject* object = current(); object && !text.empty() && parent().ends_with(".Text")) object->text = text;
  }

  XmlReader xml_;
  GtDocument document_;
  std::vector<std::string> open_;  // local names
  std::vector<Point> offsets_{{0, 0}};
  std::optional<size_t> current_;
  std::optional<Storyboard> storyboard_;
  std::optional<Gradient> gradient_;
};

}  // namespace

std::string decode_gt_text(std::string_view bytes) {
  using namespace std::string_view_literals;
  // Without a byte order mark the first "<" shows the order, as its zero byte comes second or
  // first. The literals need their sv: as plain C strings they would end at the zero.
  if (bytes.starts_with("\xFF\xFE"sv) || bytes.starts_with("<\0"sv)) return utf8_from_utf16(bytes, true);
  if (bytes.starts_with("\xFE\xFF"sv) || bytes.starts_with("\0<"sv)) return utf8_from_utf16(bytes, false);
  if (bytes.starts_with("\xEF\xBB\xBF"sv)) bytes.remove_prefix(3);
  return valid_utf8(bytes);
}

std::optional<GtColor> parse_gt_color(std::string_view text) {
  text = trimmed(text);
  const std::string word = lower_ascii(text);
  if (word == "transparent") return GtColor{"#000000", 0};
  if (word == "white") return GtColor{"#ffffff"};
  if (word == "black") return GtColor{"#000000"};
  if (word == "red") return GtColor{"#ff0000"};
  while (text.starts_with('#')) text.remove_prefix(1);
  // An empty text passes here but fails both length tests below, so it is no colour.
  if (!std::ranges::all_of(text, [](char c) { return hex_value(c) >= 0; })) return {};
  if (text.size() == 6) return GtColor{"#" + std::string(text)};
  if (text.size() != 8) return {};
  // Of eight digits the first two are the alpha: "#80ff0000" is "#ff0000" with 128 / 255, about
  // 0.5.
  return GtColor{"#" + std::string(text.substr(2)), (hex_value(text[0]) * 16 + hex_value(text[1])) / 255.0};
}

Result<GtDocument> read_gt_document(std::string_view text) { return GtReader(text).read(); }

}  // namespace zuno
