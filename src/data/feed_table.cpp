/*
 * Makes a table of an XML document whose layout isn't known beforehand. The document is read into
 * a tree, the element that repeats most below one parent is chosen as the row, and each such
 * element fills one row: its attributes and children become cells under their own names.
 * Children's values are reduced to plain text on the way. The tree has to live until the last row
 * is made, as the choice points into it.
 */
#include <algorithm>
#include <deque>
#include <memory>
#include <unordered_map>

#include "base/strings.h"
#include "base/text.h"
#include "base/xml.h"
#include "data/text_tables.h"

namespace zuno {

namespace {

// Small, and in a container that never moves them: eight megabytes can hold two million elements.
struct Node {
  // Only a view: what it points to must outlive the tree, which is still used after the XmlReader
  // is gone.
  std::string_view name;
  Node* parent = nullptr;
  Node* first = nullptr;  // child
  Node* last = nullptr;
  Node* next = nullptr;  // sibling
  std::unique_ptr<std::vector<XmlAttribute>> attributes;
  std::unique_ptr<std::string> text;

  std::string_view own_text() const { return text ? std::string_view(*text) : std::string_view(); }
};

class Tree {
 public:
  Result<> read(std::string_view document) {
    XmlReader xml(document);
    // A nameless root above the document's top element, so that every element has a parent. `open`
    // is the innermost element not yet closed.
    Node* open = &nodes_.emplace_back();
    for (;;) {
      const XmlReader::Piece piece = TRY(xml.next());
      switch (piece) {
        case XmlReader::Piece::Start: open = add(xml, *open); break;
        case XmlReader::Piece::Empty: add(xml, *open); break;
        // Counts on the reader to report starts and ends in pairs, as the root has no parent.
        case XmlReader::Piece::End: open = open->parent; break;
        case XmlReader::Piece::Text:
        case XmlReader::Piece::CData:
          // Text may come in several pieces, between children or as CDATA; they are joined in
          // order.
          if (open->text) *open->text += xml.text();
          else open->text = std::make_unique<std::string>(xml.text());
          break;
        case XmlReader::Piece::Finished: return {};
      }
    }
  }
  // In the order of the document; the first holds the others.
  const std::deque<Node>& nodes() const { return nodes_; }

 private:
  Node* add(const XmlReader& xml, Node& parent) {
    Node& node = nodes_.emplace_back();
    node.name = xml.name();
    node.parent = &parent;
    if (!xml.attributes().empty()) node.attributes = std::make_unique<std::vector<XmlAttribute>>(xml.attributes());
    (parent.last ? parent.last->next : parent.first) = &node;
    parent.last = &node;
    return &node;
  }

  // A deque leaves its elements in place when it grows at the end, so the pointers between nodes
  // stay valid.
  std::deque<Node> nodes_;
};

struct RowElements {
  const Node* parent = nullptr;
  std::string_view name;
};

// The element that stands for a row: the one that repeats most below one parent, and before all others the items of
// a feed.
RowElements choose_row_element(const Tree& tree) {
  RowElements best;
  size_t best_score = 0;
  std::vector<std::pair<std::string_view, size_t>> counts;  // by first appearance
  std::unordered_map<std::string_view, size_t> places;
  for (const Node& node : tree.nodes()) {
    if (!node.first) continue;
    counts.clear();
    places.clear();
    for (const Node* child = node.first; child; child = child->next) {
      auto [place, is_new] = places.try_emplace(child->name, counts.size());
      if (is_new) counts.emplace_back(child->name, 0);
      ++counts[place->second].second;
    }
    for (const auto& [name, count] : counts) {
      // One item scores 1000 and so beats another element that repeats 999 times.
      const size_t score = name == "item" || name == "entry" ? count * 1000 : count;
      // On a tie the first found stays. Where nothing repeats and there is no item or entry, that
      // is the top element, which gives a table of one row.
      if (score <= best_score) continue;
      best_score = score;
      best = {&node, name};
    }
  }
  return best;
}

// The element's own text comes first, then that of its children: a<b>x</b>c gives "ac x".
std::string node_text(const Node& node) {
  std::string text(node.own_text());
  for (const Node* child = node.first; child; child = child->next) {
    const std::string part = node_text(*child);
    if (!text.empty() && !part.empty()) text += ' ';
    text += part;
  }
  return text;
}

// The words of a text that is a piece of a web page.
std::string without_tags(std::string_view page) {
  std::string text;
  bool in_tag = false;
  for (char c : page) {
    if (c == '<') {
      in_tag = true;
    } else if (!in_tag) {
      text += c;
    } else if (c == '>') {
      in_tag = false;
      // A tag leaves a space, so that words on both sides of a line break tag don't grow together.
      text += ' ';
    }
  }
  replace_all(text, "&nbsp;", " ");
  // Only after the tags are gone: a &lt; resolved earlier would be taken for the start of one.
  text = resolve_references(text);
  std::string words;
  for (std::string_view rest = trimmed(text); !rest.empty(); rest = trimmed(rest)) {
    size_t end = 0;
    while (end < rest.size() && !is_blank(rest.substr(end, 1)) && !rest.substr(end).starts_with("\xC2\xA0")) ++end;
    if (!words.empty()) words += ' ';
    words.append(rest, 0, end);
    rest.remove_prefix(end);
  }
  return words;
}

std::string child_value(const Node& child) {
  std::string value(trimmed(node_text(child)));
  // Elements such as pictures often have no text; their address is then the value.
  if (value.empty() && child.attributes) {
    const auto address = std::ranges::find_if(*child.attributes, [](const XmlAttribute& attribute) {
      return attribute.name == "url" || attribute.name == "src" || attribute.name == "href";
    });
    if (address != child.attributes->end()) value = address->value;
  }
  // Both marks are needed, so a text like "a < b" stays whole.
  return value.contains('<') && value.contains('>') ? without_tags(value) : value;
}

void add_row(NamedRows& rows, const Node& element) {
  rows.begin_row();
  const auto add = [&rows](std::string_view name, std::string_view value) {
    bool is_new = false;
    std::string* cell = rows.cell(name, is_new);
    if (!cell || value.empty()) return;
    // Children of the same name share a cell: two categories A and B give "A, B".
    if (!cell->empty()) *cell += ", ";
    *cell += value;
  };
  if (element.attributes) {
    for (const XmlAttribute& attribute : *element.attributes) {
      bool is_new = false;
      std::string* cell = rows.cell(attribute.name, is_new);
      if (cell && is_new) *cell = attribute.value;
    }
  }
  // An element without children has its text as a cell under its own name; beside children, its
  // own text is left out.
  if (const std::string_view text = trimmed(element.own_text()); !element.first && !text.empty()) add(element.name, text);
  for (const Node* child = element.first; child; child = child->next) add(child->name, child_value(*child));
}

}  // namespace

Result<DataTable> parse_feed_table(std::string_view text) {
  Tree tree;
  if (auto read = tree.read(text); !read) {
    return fail(trf("Invalid XML: {}", "XML không hợp lệ: {}", read.error().full()));
  }
  const RowElements chosen = choose_row_element(tree);
  // No element at all is an empty table, not an error.
  if (!chosen.parent) return DataTable{};
  NamedRows rows;
  size_t count = 0;
  for (const Node* child = chosen.parent->first; child && count < TableRows::max_rows; child = child->next) {
    // The parent may hold other things too, such as a feed's title in front of its items.
    if (child->name != chosen.name) continue;
    add_row(rows, *child);
    ++count;
  }
  return std::move(rows).finish();
}

}  // namespace zuno
