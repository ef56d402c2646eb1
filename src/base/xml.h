#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace zuno {

struct XmlAttribute {
  std::string_view name;  // as written, with its prefix
  std::string value;      // references resolved; empty when one of them has no meaning
  std::string_view local_name() const;
};

// Reads an XML document piece by piece, from the first tag to the last. It is forgiving where documents from
// spreadsheets, feeds and design programs are careless (undeclared prefixes, unknown entities, repeated or broken
// attributes, elements left open at the end) and refuses what cannot be meant, such as an end tag that closes
// another element. The text must outlive the reader.
class XmlReader {
 public:
  enum class Piece { Start, Empty, End, Text, CData, Finished };
  static constexpr size_t kMaxDepth = 63;

  explicit XmlReader(std::string_view document, size_t max_depth = kMaxDepth)
      : document_(document), max_depth_(max_depth) {}

  // Comments, processing instructions, the declaration and the document type are passed over.
  Result<Piece> next();

  // Of the tag that was read last, without its prefix.
  std::string_view name() const { return name_; }
  const std::vector<XmlAttribute>& attributes() const { return attributes_; }
  // Of the text or CDATA that was read last, with all its white space.
  std::string& text() { return text_; }
  // The elements that are open now, outermost first, as written.
  const std::vector<std::string_view>& open() const { return open_; }

 private:
  std::unexpected<Error> broken(std::string_view what) const;
  Result<bool> skip_to(std::string_view end, std::string_view what);
  Result<bool> skip_document_type();
  Result<Piece> read_end_tag();
  Result<Piece> read_start_tag();
  void read_attributes(std::string_view tag);
  void read_text();

  std::string_view document_;
  size_t max_depth_;
  size_t at_ = 0;
  std::string_view name_;
  std::vector<XmlAttribute> attributes_;
  std::string text_;
  std::vector<std::string_view> open_;
};

// Replaces the five references every XML document knows and those that give a character's number. Everything else
// that begins with an ampersand stays as it is written.
std::string resolve_references(std::string_view text);

}  // namespace zuno
