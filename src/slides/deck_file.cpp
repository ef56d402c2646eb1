#include "slides/deck_file.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

#include "base/percent.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/xml.h"
#include "platform/archive.h"

namespace zuno {
namespace {

constexpr size_t largest_part = 64 << 20;  // of XML
constexpr size_t most_unpacked = 512 << 20;
constexpr size_t deepest = 4000;           // groups in groups, effects in effects
constexpr size_t most_slides = 10000;
constexpr size_t most_names = 1000;  // of fonts, and of linked files

std::string value_of(const XmlReader& reader, std::string_view name) {
  for (const XmlAttribute& attribute : reader.attributes()) {
    if (attribute.local_name() == name) return attribute.value;
  }
  return {};
}

// The prefix matters where an element has two attributes of the same name: id and r:id.
std::string relation_of(const XmlReader& reader) {
  for (const XmlAttribute& attribute : reader.attributes()) {
    if (attribute.name.ends_with(":id")) return attribute.value;
  }
  return {};
}

struct Relation {
  std::string type, target;
  bool external = false;
};

// "../theme/theme1.xml" as seen from "ppt/slides/slide1.xml".
std::string part_path(const std::string& from, const std::string& target) {
  if (target.starts_with('/')) return target.substr(1);
  return (std::filesystem::path(from).parent_path() / target).lexically_normal().string();
}

std::string linked_file(const std::string& target, const std::string& folder) {
  constexpr std::string_view scheme = "file:///";
  const std::string lower = lower_ascii(target.substr(0, 8));
  if (lower.starts_with("http")) return target;
  std::string path = percent_decoded(lower == scheme ? target.substr(scheme.size() - 1) : target);
  // Paths of other systems stay as they are: no such file is found, and its name says which one it was.
  if (path.size() > 3 && path[0] == '/' && path[2] == ':') return path.substr(1);
  if (path.starts_with('/') || path.starts_with('\\') || (path.size() > 2 && path[1] == ':')) return path;
  return (std::filesystem::path(folder) / path).lexically_normal().string();
}

class Reader {
 public:
  Reader(Archive archive, std::string folder) : archive_(std::move(archive)), folder_(std::move(folder)) {}

  Result<DeckFile> read() {
    const std::string main = main_part();
    std::vector<std::string> slides;
    TRY(read_part(main, [&](const XmlReader& reader, size_t) {
      // The lists of the sections name the slides once more, without their relation.
      if (reader.name() == "sldId" && !relation_of(reader).empty()) slides.push_back(relation_of(reader));
      if (reader.name() == "sldSz") read_size(reader);
      if (reader.name() == "font") add_font(value_of(reader, "typeface"), true);
    }));
    if (slides.size() > most_slides) return fail(tr("too many slides", "quá nhiều slide"));
    const auto relations = read_relations(main);
    for (const auto& [id, relation] : relations) {
      if (relation.type.ends_with("/theme")) read_fonts(part_path(main, relation.target));
    }
    for (const std::string& id : slides) {
      const auto slide = relations.find(id);
      if (slide == relations.end()) return fail(tr("a slide is missing in the file", "tệp thiếu một slide"));
      TRY(add_slide(part_path(main, slide->second.target)));
    }
    return std::move(deck_);
  }

 private:
  struct Slide {
    uint32_t clicks = 0;
    bool hidden = false;
    size_t bytes = 0;
  };

  // Calls `visit` for every start tag of the part, with the number of elements that it lies in. Answers the part's size.
  template <class Visit>
  Result<size_t> read_part(const std::string& name, Visit visit) {
    const auto member = archive_.find(name);
    if (!member) return fail(trf("{} is missing in the file", "tệp thiếu {}", name));
    const auto bytes = TRY(archive_.read(*member, std::min(largest_part, left_)));
    if (!bytes) return fail(trf("{} is too large", "{} quá lớn", name));
    left_ -= bytes->size();
    XmlReader reader(*bytes, deepest);
    while (true) {
      const auto piece = TRY(reader.next());
      if (piece == XmlReader::Piece::Finished) return bytes->size();
      const size_t depth = reader.open().size();
      if (piece == XmlReader::Piece::Start) visit(reader, depth - 1);
      if (piece == XmlReader::Piece::Empty) visit(reader, depth);
    }
  }

  // The part that belongs to `part` in the package: "ppt/slides/_rels/slide1.xml.rels".
  std::map<std::string, Relation> read_relations(const std::string& part) {
    const size_t slash = part.rfind('/');
    const std::string name = part.substr(0, slash + 1) + "_rels/" + part.substr(slash + 1) + ".rels";
    std::map<std::string, Relation> relations;
    // A part without relations has no such file.
    (void)read_part(name, [&](const XmlReader& reader, size_t) {
      if (reader.name() != "Relationship") return;
      relations[value_of(reader, "Id")] = {value_of(reader, "Type"), value_of(reader, "Target"),
                                           value_of(reader, "TargetMode") == "External"};
    });
    return relations;
  }

  std::string main_part() {
    for (const auto& [id, relation] : read_relations("")) {
      if (relation.type.ends_with("/officeDocument")) return part_path("", relation.target);
    }
    return "ppt/presentation.xml";
  }

  void read_size(const XmlReader& reader) {
    const double width = std::atof(value_of(reader, "cx").c_str()), height = std::atof(value_of(reader, "cy").c_str());
    if (width > 0 && height > 0) deck_.aspect = width / height;
  }

  void add_font(const std::string& name, bool embedded) {
    if (name.empty() || name.starts_with('+')) return;  // "+mn-lt" stands for a font of the theme
    if (deck_.fonts.size() < most_names && fonts_.insert(name).second) deck_.fonts.emplace_back(name, embedded);
  }

  void note_font(const XmlReader& reader) {
    const std::string_view name = reader.name();
    if (name == "latin" || name == "ea" || name == "cs") add_font(value_of(reader, "typeface"), false);
  }

  void read_fonts(const std::string& part) {
    (void)read_part(part, [&](const XmlReader& reader, size_t) { note_font(reader); });
  }

  // Several slides may be the same part. It is read once, but the office will unpack it for each of them.
  Result<> add_slide(const std::string& part) {
    auto known = slides_.find(part);
    if (known == slides_.end()) {
      known = slides_.emplace(part, TRY(read_slide(part))).first;
    } else {
      if (known->second.bytes > left_) return fail(tr("the slides are too large", "các slide quá lớn"));
      left_ -= known->second.bytes;
    }
    deck_.clicks.push_back(known->second.clicks);
    if (known->second.hidden) deck_.hidden.push_back(static_cast<uint32_t>(deck_.clicks.size()));
    return {};
  }

  Result<Slide> read_slide(const std::string& part) {
    Slide slide;
    size_t main_sequence = 0, click = 0, stand_in = 0;  // how deep they lie; 0 outside of them
    slide.bytes = TRY(read_part(part, [&](const XmlReader& reader, size_t depth) {
      note_font(reader);
      if (depth == 0) slide.hidden = value_of(reader, "show") == "0" || value_of(reader, "show") == "false";
      if (depth < main_sequence) main_sequence = 0;
      if (depth <= click) click = 0;
      if (depth < stand_in) stand_in = 0;
      // A slide with an effect that older programs do not know has all its steps once more, for those.
      if (reader.name() == "Fallback") stand_in = depth + 1;
      if (stand_in) return;
      if (reader.name() != "cTn") return;
      const std::string type = value_of(reader, "nodeType");
      if (type == "mainSeq") main_sequence = depth + 1;
      // What a click starts; effects with it and after it are no steps of their own. PowerPoint 2007 marks the group
      // around them as well.
      if ((type != "clickEffect" && type != "clickPar") || !main_sequence || click) return;
      ++slide.clicks;
      click = depth;
    }));
    for (const auto& [id, relation] : read_relations(part)) {
      if (!relation.external || relation.type.ends_with("/hyperlink")) continue;
      std::string file = linked_file(relation.target, folder_);
      if (deck_.links.size() < most_names && links_.insert(file).second) deck_.links.push_back(std::move(file));
    }
    return slide;
  }

  Archive archive_;
  std::string folder_;
  size_t left_ = most_unpacked;
  std::map<std::string, Slide> slides_;  // by their part
  std::set<std::string> fonts_, links_;  // those that deck_ has
  DeckFile deck_;
};

}  // namespace

Result<DeckFile> read_deck_file(const std::string& path, const std::string& folder) {
  auto archive = open_archive(path);
  if (!archive) {
    return fail(tr("the file is damaged, protected or no presentation", "tệp hỏng, có mật khẩu hoặc không phải bài trình chiếu"),
                archive.error());
  }
  return Reader(std::move(*archive), folder).read();
}

}  // namespace zuno
