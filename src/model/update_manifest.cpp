/*
 * Turns a packed update manifest into a checked record and derives two things from such data: the
 * text a release signature covers, and version numbers that can be compared. read_update_manifest
 * goes from base64url to JSON to the record and stops at the first error. The record keeps its
 * texts as they came, so release_record and parse_version_triple trim for themselves.
 */
#include "model/update_manifest.h"

#include <fmt/format.h>

#include <charconv>

#include "base/base64.h"
#include "base/record_table.h"
#include "base/strings.h"

namespace zuno {

// The order of the entries matters: a manifest that comes as a list is matched by position, so a
// new entry in the middle would shift those after it.
const JsonShape& json_shape(const UpdateManifest*) {
  static const RecordTable<UpdateManifest> table("UpdateManifest", {
      required<&UpdateManifest::v>("v"),
      required<&UpdateManifest::product>("product"),
      required<&UpdateManifest::version>("version"),
      required<&UpdateManifest::channel>("channel"),
      required<&UpdateManifest::url>("url"),
      required<&UpdateManifest::sha256>("sha256"),
      required<&UpdateManifest::size>("size"),
      required<&UpdateManifest::mandatory>("mandatory"),
      required<&UpdateManifest::for_version>("forVersion"),
      required<&UpdateManifest::notes_en>("notesEn"),
      required<&UpdateManifest::notes_vi>("notesVi"),
      required<&UpdateManifest::published_at>("publishedAt"),
      required<&UpdateManifest::issued_at>("issuedAt"),
      field<&UpdateManifest::release_sig>("releaseSig"),
  });
  return table;
}

// Decodes, encodes again and compares, so each content has one accepted spelling. "QQ" is the
// letter A; "QR" differs only in bits that belong to no byte, would be written again as "QQ", and
// is refused.
std::optional<std::string> decode_base64url(std::string_view text) {
  std::string plain(text);
  for (char& letter : plain) {
    if (letter == '+' || letter == '/' || letter == '=') return std::nullopt;
    if (letter == '-') letter = '+';
    if (letter == '_') letter = '/';
  }
  std::string bytes = decode_base64(plain);
  // Whatever was passed over, or left over, would be missing when it is written again.
  std::string again = encode_base64(bytes);
  // For an empty text the search gives npos, and adding 1 wraps to 0, so it stays empty.
  again.resize(again.find_last_not_of('=') + 1);
  if (again != plain) return std::nullopt;
  return bytes;
}

Result<UpdateManifest> read_update_manifest(std::string_view packed) {
  const auto text = decode_base64url(packed);
  if (!text) return fail("no base64url");
  // A list holds the same values in their order.
  const bool is_list = trimmed(*text).starts_with('[');
  const UpdateManifest manifest = is_list ? TRY(record_from_json<UpdateManifest>(TRY(parse_json(*text))))
                                          : TRY(record_from_text<UpdateManifest>(*text));
  if (manifest.v != 1 || manifest.product != "zuno") return fail("not for this program");
  constexpr std::string_view allowed = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ.-+";
  if (trimmed(manifest.version).find_first_not_of(allowed) != std::string::npos) return fail("no version");
  return manifest;
}

static std::string quoted(std::string_view text) {
  std::string out = "\"";
  for (const char letter : text) {
    switch (letter) {
      case '"': out += "\\\""; break;
      case '\\': out += "\\\\"; break;
      case '\b': out += "\\b"; break;
      case '\t': out += "\\t"; break;
      case '\n': out += "\\n"; break;
      case '\f': out += "\\f"; break;
      case '\r': out += "\\r"; break;
      default:
        if (static_cast<uint8_t>(letter) < 0x20) out += fmt::format("\\u{:04x}", static_cast<int>(letter));
        else out += letter;
    }
  }
  return out + '"';
}

// Key order, spacing and escapes must stay exactly so, or signatures no longer match. Channel and
// hash are trimmed and put in lower case, while the notes go in untouched. The fields mandatory,
// for_version and both times are not part of the text.
std::string release_record(const UpdateManifest& manifest) {
  return fmt::format(R"({{"v":1,"product":"zuno","version":{},"channel":{},"url":{},"sha256":{},"size":{},"notesEn":{},"notesVi":{}}})",
                     quoted(trimmed(manifest.version)), quoted(lower_case(trimmed(manifest.channel))), quoted(trimmed(manifest.url)),
                     quoted(lower_case(trimmed(manifest.sha256))), manifest.size, quoted(manifest.notes_en), quoted(manifest.notes_vi));
}

std::optional<VersionTriple> parse_version_triple(std::string_view text) {
  text = trimmed(text);
  text.remove_prefix(std::min(text.find_first_not_of("vV"), text.size()));
  text = text.substr(0, text.find_first_of("-+"));
  VersionTriple triple;
  for (size_t i = 0; i < triple.size(); ++i) {
    const size_t end = i + 1 < triple.size() ? text.find('.') : text.size();
    if (end == std::string_view::npos) return std::nullopt;
    const auto [stopped, problem] = std::from_chars(text.data(), text.data() + end, triple[i]);
    // Refuses empty parts, numbers too large for 64 bits, and anything behind the digits, as in
    // "1.2x.3".
    if (problem != std::errc() || stopped != text.data() + end) return std::nullopt;
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return triple;
}

}  // namespace zuno
