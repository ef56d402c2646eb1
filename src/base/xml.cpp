/*
 * Reads an XML document piece by piece, without building a tree. Each call of `next` looks at what
 * stands at `at_`, passes over comments, processing instructions and the document type, and stops
 * at the first tag or text. The name, attributes or text of that piece are left in members that
 * later pieces overwrite, so a caller must take them before going on. Start tags put their full
 * names on `open_` and end tags must match its last entry. Errors carry the line on which `at_`
 * stands.
 */
#include "base/xml.h"

#include <fmt/format.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <optional>
#include <unordered_set>

namespace zuno {

namespace {

bool is_space(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

std::string_view without_prefix(std::string_view name) {
  const size_t colon = name.find(':');
  return colon == std::string_view::npos ? name : name.substr(colon + 1);
}

std::optional<std::string> character(std::string_view number) {
  const bool hex = !number.empty() && (number.front() == 'x' || number.front() == 'X');
  if (hex) number.remove_prefix(1);
  // from_chars takes no plus sign, so it is removed here. "x41" and "65" both give "A".
  if (!number.empty() && number.front() == '+') number.remove_prefix(1);
  uint32_t code = 0;
  const char* end = number.data() + number.size();
  const auto read = std::from_chars(number.data(), end, code, hex ? 16 : 10);
  // Refuses trailing characters, halves of surrogate pairs and numbers beyond Unicode; the
  // unchecked macro below depends on that.
  if (read.ec != std::errc() || read.ptr != end || code > 0x10FFFF || (code >= 0xD800 && code < 0xE000)) return {};
  uint8_t bytes[U8_MAX_LENGTH];
  int32_t length = 0;
  U8_APPEND_UNSAFE(bytes, length, code);
  return std::string(reinterpret_cast<const char*>(bytes), static_cast<size_t>(length));
}

// What stands between an ampersand and its semicolon.
std::optional<std::string> reference(std::string_view name) {
  if (name == "lt") return "<";
  if (name == "gt") return ">";
  if (name == "amp") return "&";
  if (name == "quot") return "\"";
  if (name == "apos") return "'";
  if (!name.empty() && name.front() == '#') return character(name.substr(1));
  return {};
}

// The name of the reference that begins at the ampersand: none when this is just an ampersand.
std::string_view reference_name(std::string_view text, size_t ampersand) {
  const size_t end = text.find_first_of("; \t\r\n&<", ampersand + 1);
  // An empty answer stands for a bare ampersand and for "&;" alike.
  if (end == std::string_view::npos || text[end] != ';') return {};
  return text.substr(ampersand + 1, end - ampersand - 1);
}

// White space becomes blanks, a line end of two characters a single one. A reference without a meaning spoils the
// whole value.
std::string attribute_value(std::string_view written) {
  std::string value;
  value.reserve(written.size());
  for (size_t at = 0; at < written.size(); ++at) {
    const char c = written[at];
    if (c == '&') {
      const std::string_view name = reference_name(written, at);
      const std::optional<std::string> resolved = reference(name);
      // A bare ampersand has an empty name and so empties the value too, whereas read_text keeps
      // it.
      if (!resolved) return {};
      value += *resolved;
      // Goes to the semicolon, and the loop steps over it: for "&lt;" at 0 the name has 2
      // characters, `at` becomes 3 and then 4.
      at += name.size() + 1;
    } else if (c == '\r' && at + 1 < written.size() && written[at + 1] == '\n') {
      // Only the carriage return is dropped; the line feed after it becomes the blank.
      continue;
    } else {
      value += is_space(c) ? ' ' : c;
    }
  }
  return value;
}

}  // namespace

std::string_view XmlAttribute::local_name() const { return without_prefix(name); }

// The line is the number of line feeds before `at_`, plus one. Callers therefore move `at_` past a
// tag only after their checks, so that the error names the line where it begins.
std::unexpected<Error> XmlReader::broken(std::string_view what) const {
  const std::string_view read = document_.substr(0, at_);
  return fail(fmt::format("{} (line {})", what, std::count(read.begin(), read.end(), '\n') + 1));
}

Result<bool> XmlReader::skip_to(std::string_view end, std::string_view what) {
  const size_t found = document_.find(end, at_);
  if (found == std::string_view::npos) return broken(fmt::format("{} has no end", what));
  // Moves behind the end mark, and stays put when there is none.
  at_ = found + end.size();
  return true;
}

// It may hold declarations between square brackets, and those hold angle brackets and quoted texts.
Result<bool> XmlReader::skip_document_type() {
  int depth = 0;
  for (size_t at = at_; at < document_.size(); ++at) {
    const char c = document_[at];
    if (c == '"' || c == '\'') {
      at = document_.find(c, at + 1);
      if (at == std::string_view::npos) break;
    } else if (c == '<') {
      // `at_` still stands on the opening "<!", so that bracket makes the depth 1. A declaration
      // inside raises it to 2 and its end lowers it to 1; only the outer bracket reaches 0.
      // Brackets within quotes are jumped over above.
      ++depth;
    } else if (c == '>' && --depth == 0) {
      at_ = at + 1;
      return true;
    }
  }
  return broken("The document type has no end");
}

Result<XmlReader::Piece> XmlReader::next() {
  while (at_ < document_.size()) {
    const std::string_view rest = document_.substr(at_);
    if (rest.front() != '<') {
      read_text();
      return Piece::Text;
    }
    // Comments and CDATA sections also begin with "<!", so they must be tested before the document
    // type.
    if (rest.starts_with("<!--")) {
      // Steps over the opening first, or the dashes in "<!-->" would count as the comment's end.
      at_ += 4;
      TRY(skip_to("-->", "A comment"));
    } else if (rest.starts_with("<![CDATA[")) {
      const size_t start = at_ + 9;
      at_ = start;
      TRY(skip_to("]]>", "A CDATA section"));
      // `at_` is now behind the three characters of the end mark. For "<![CDATA[ab]]>" at 0, start
      // is 9 and `at_` 14, which leaves 14 - 3 - 9 = 2 characters. References in them stay as
      // written.
      text_.assign(document_.substr(start, at_ - 3 - start));
      return Piece::CData;
    } else if (rest.starts_with("<?")) {
      TRY(skip_to("?>", "A processing instruction"));
    } else if (rest.starts_with("<!")) {
      TRY(skip_document_type());
    } else {
      return rest.starts_with("</") ? read_end_tag() : read_start_tag();
    }
  }
  return Piece::Finished;
}

Result<XmlReader::Piece> XmlReader::read_end_tag() {
  const size_t end = document_.find('>', at_);
  if (end == std::string_view::npos) return broken("An end tag has no end");
  std::string_view name = document_.substr(at_ + 2, end - at_ - 2);
  while (!name.empty() && is_space(name.back())) name.remove_suffix(1);
  if (open_.empty()) return broken(fmt::format("</{}> closes nothing", name));
  // Compares names with their prefixes; only the name given to the caller loses it.
  if (open_.back() != name) return broken(fmt::format("</{}> stands where </{}> is expected", name, open_.back()));
  open_.pop_back();
  name_ = without_prefix(name);
  // Otherwise the attributes of an earlier start tag would still be there.
  attributes_.clear();
  at_ = end + 1;
  return Piece::End;
}

Result<XmlReader::Piece> XmlReader::read_start_tag() {
  // A quoted value may hold the angle bracket that ends a tag.
  size_t end = at_ + 1;
  // `quote` holds the character that opened a value, or 0 outside, so the other kind of quote
  // inside a value means nothing. In <a b="1>2"> the first angle bracket is passed over.
  for (char quote = 0; end < document_.size() && (quote || document_[end] != '>'); ++end) {
    const char c = document_[end];
    if (quote) {
      if (c == quote) quote = 0;
    } else if (c == '"' || c == '\'') {
      quote = c;
    }
  }
  if (end >= document_.size()) return broken("A tag has no end");
  std::string_view tag = document_.substr(at_ + 1, end - at_ - 1);
  const bool empty = tag.ends_with('/');
  if (empty) tag.remove_suffix(1);
  const std::string_view name = tag.substr(0, std::min(tag.find_first_of(" \t\r\n"), tag.size()));
  if (name.empty()) return broken("A tag has no name");
  // An element that closes itself never enters `open_`, so it may stand at the greatest depth.
  if (!empty && open_.size() >= max_depth_) return fail("too deep");
  name_ = without_prefix(name);
  read_attributes(tag.substr(name.size()));
  if (!empty) open_.push_back(name);
  at_ = end + 1;
  // No End follows an Empty piece; a caller that counts levels must not wait for one.
  return empty ? Piece::Empty : Piece::Start;
}

// Of a name that is repeated the first one counts. What is no name="value" is passed over, up to the next blank.
void XmlReader::read_attributes(std::string_view tag) {
  constexpr size_t few = 32;  // looking through them is quicker than any table
  attributes_.clear();
  std::unordered_set<std::string_view> names;  // once there are more
  size_t at = 0;
  const auto skip_space = [&] { while (at < tag.size() && is_space(tag[at])) ++at; };
  for (skip_space(); at < tag.size(); skip_space()) {
    const size_t start = at;
    while (at < tag.size() && !is_space(tag[at]) && tag[at] != '=') ++at;
    const std::string_view name = tag.substr(start, at - start);
    skip_space();
    if (at == tag.size()) return;
    if (tag[at] != '=') continue;  // a name without a value; the next one begins here
    ++at;
    skip_space();
    if (at == tag.size()) return;
    const char quote = tag[at];
    // A value without quotes is treated like a missing closing quote: it is passed over up to the
    // next blank, so a=1 b="2" leaves only b.
    const size_t end = quote == '"' || quote == '\'' ? tag.find(quote, at + 1) : std::string_view::npos;
    if (end == std::string_view::npos) {
      while (at < tag.size() && !is_space(tag[at])) ++at;
      continue;
    }
    const std::string_view written = tag.substr(at + 1, end - at - 1);
    at = end + 1;
    // Tested only after the value has been consumed, so that its contents are not taken for
    // attributes.
    if (name.empty()) continue;
    if (attributes_.size() < few) {
      if (std::ranges::find(attributes_, name, &XmlAttribute::name) != attributes_.end()) continue;
    } else {
      // The first attribute to arrive after 32 are stored fills the table with their names; from
      // then on the table alone finds repetitions.
      if (names.empty()) for (const XmlAttribute& known : attributes_) names.insert(known.name);
      if (!names.insert(name).second) continue;
    }
    attributes_.push_back({name, attribute_value(written)});
  }
}

void XmlReader::read_text() {
  // `next` calls this only when `at_` is not on an angle bracket, so at least one character is
  // consumed each time.
  const size_t end = std::min(document_.find('<', at_), document_.size());
  const std::string_view written = document_.substr(at_, end - at_);
  at_ = end;
  text_.clear();
  for (size_t from = 0; from < written.size();) {
    const size_t ampersand = std::min(written.find('&', from), written.size());
    text_.append(written, from, ampersand - from);
    if (ampersand == written.size()) return;
    const std::string_view name = reference_name(written, ampersand);
    if (name.empty()) {
      text_ += '&';
      from = ampersand + 1;
      continue;
    }
    // Texts made from web pages hold the blank that never breaks; other unknown names stand for nothing.
    text_ += name == "nbsp" ? " " : reference(name).value_or("");
    // Skips the ampersand, the name and the semicolon: in "a&amp;b" the ampersand is at 1 and the
    // name has 3 characters, so reading goes on at 6, the "b".
    from = ampersand + name.size() + 2;
  }
}

// Unlike read_text, this leaves an unknown reference as it was written. What has been resolved is
// not read again, so "&amp;lt;" becomes "&lt;" and not an angle bracket.
std::string resolve_references(std::string_view text) {
  constexpr size_t kLongestName = 9;
  std::string resolved;
  resolved.reserve(text.size());
  for (size_t from = 0; from < text.size();) {
    const size_t ampersand = std::min(text.find('&', from), text.size());
    resolved.append(text, from, ampersand - from);
    if (ampersand == text.size()) break;
    // Looks only as far as the longest name and its semicolon, so a text full of bare ampersands
    // is not searched to its end for each.
    const std::string_view near = text.substr(ampersand + 1, kLongestName + 1);
    const std::string_view name = near.substr(0, near.find(';'));
    // Without a semicolon in reach the name is all of `near`, and equal sizes mean that there is
    // no reference.
    const std::optional<std::string> meant = name.size() < near.size() ? reference(name) : std::nullopt;
    resolved += meant ? *meant : "&";
    // Past the semicolon when resolved, else just past the ampersand, so that the following
    // characters are copied as plain text.
    from = ampersand + 1 + (meant ? name.size() + 1 : 0);
  }
  return resolved;
}

}  // namespace zuno
