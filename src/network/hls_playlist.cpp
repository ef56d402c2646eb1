/*
 * Turns the text of an HLS playlist into variants and segments with absolute addresses. parse_m3u8
 * hands trimmed lines one by one to a Reader, whose fields hold what the tags have said until an
 * address line uses it. A stream tag or a byte range counts for the next address alone, while a
 * map or a key stays in force until another tag changes it, so the order of the lines matters.
 * Unknown tags are passed over, and an encryption that cannot be read is noted in the list's error
 * without stopping the parse.
 */
#include "network/hls_playlist.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/strings.h"
#include "base/text.h"

namespace zuno {

namespace {

// NAME=value,NAME="a, b": names in any case.
std::optional<std::string_view> find_attribute(std::string_view list, std::string_view name) {
  const std::string wanted = lower_ascii(name);
  while (!list.empty()) {
    const size_t equals = list.find('=');
    if (equals == std::string_view::npos) return {};
    // After a quoted value the list goes on at the comma behind the closing quote, so in
    // URI="a,b",IV=0x1 the second name is first seen as ",IV".
    std::string_view found = trimmed(list.substr(0, equals));
    while (found.starts_with(',')) found.remove_prefix(1);
    list.remove_prefix(equals + 1);
    const bool quoted = list.starts_with('"');
    if (quoted) list.remove_prefix(1);
    const size_t end = list.find(quoted ? '"' : ',');
    if (quoted && end == std::string_view::npos) return {};
    const std::string_view value = list.substr(0, end);
    if (lower_ascii(trimmed(found)) == wanted) return value;
    list.remove_prefix(std::min(value.size() + 1, list.size()));
  }
  return {};
}

// "0x" and up to 32 hexadecimal digits, as a number of 16 bytes.
std::optional<AesBlock> parse_iv(std::string_view text) {
  text = trimmed(text);
  if (!text.starts_with("0x") && !text.starts_with("0X")) return {};
  std::string digits(text.substr(2));
  // Short numbers are filled up with zeros on the left: "0x1F" becomes 30 zeros and "1F", so the
  // last byte is 31 and the others are 0.
  if (digits.size() < 32) digits.insert(0, 32 - digits.size(), '0');
  AesBlock iv{};
  for (size_t i = 0; i < iv.size(); ++i) {
    const int high = hex_value(digits[2 * i]), low = hex_value(digits[2 * i + 1]);
    if (high < 0 || low < 0) return {};
    iv[i] = static_cast<uint8_t>(high << 4 | low);
  }
  return iv;
}

// Compares only the start of each piece between commas, so AVERAGE-BANDWIDTH does not match. Gives
// 0 when there is no readable number.
uint64_t bandwidth_of(std::string_view attributes) {
  while (!attributes.empty()) {
    const size_t comma = std::min(attributes.find(','), attributes.size());
    const std::string_view piece = trimmed(attributes.substr(0, comma));
    if (piece.starts_with("BANDWIDTH=")) {
      if (const auto value = read_unsigned(piece.substr(10), UINT64_MAX)) return *value;
    }
    attributes.remove_prefix(std::min(comma + 1, attributes.size()));
  }
  return 0;
}

// A list without pictures, for players that only listen.
bool is_sound_alone(std::string_view attributes) {
  const std::string_view codecs = find_attribute(attributes, "CODECS").value_or("");
  return codecs.starts_with("mp4a.") && codecs.find(',') == std::string_view::npos;
}

// Big-endian in the last eight bytes, as HLS wants a segment's number for an IV: 258 puts 1 into
// byte 14 and 2 into byte 15.
AesBlock block_of(uint64_t number) {
  AesBlock block{};
  for (size_t i = 0; i < 8; ++i) block[15 - i] = static_cast<uint8_t>(number >> (8 * i));
  return block;
}

class Reader {
 public:
  explicit Reader(std::string_view base) : base_(base) {}

  void read_line(std::string_view line) {
    const auto after = [&](std::string_view tag) -> std::optional<std::string_view> {
      if (!line.starts_with(tag)) return {};
      return line.substr(tag.size());
    };
    if (const auto rest = after("#EXT-X-STREAM-INF:")) {
      // Even a 0 fills the optional, and that alone makes the next address a variant.
      bandwidth_ = is_sound_alone(*rest) ? 0 : bandwidth_of(*rest);  // it comes last, whatever it says
    } else if (const auto rest = after("#EXT-X-TARGETDURATION:")) {
      const double seconds = read_decimal(*rest).value_or(6);
      list.target_duration = std::isnan(seconds) ? 6 : seconds;
    } else if (const auto rest = after("#EXT-X-MEDIA-SEQUENCE:")) {
      list.media_sequence = read_unsigned(*rest, UINT64_MAX).value_or(0);
    } else if (const auto rest = after("#EXT-X-MEDIA:")) {
      // One such tag is enough. Without a URI the sound comes within the variant's own stream and
      // does not count.
      list.sound_apart |= rest->find("TYPE=AUDIO") != std::string_view::npos && find_attribute(*rest, "URI").has_value();
    } else if (after("#EXT-X-ENDLIST")) {
      list.ended = true;
    } else if (const auto rest = after("#EXT-X-MAP:")) {
      read_map(*rest);
    } else if (const auto rest = after("#EXT-X-KEY:")) {
      read_key(*rest);
    } else if (const auto rest = after("#EXT-X-BYTERANGE:")) {
      // A view into the playlist's text, which must therefore outlive the reader.
      range_ = *rest;
    } else if (!line.starts_with('#')) {
      take_address(line);
    }
  }

  HlsPlaylist list;

 private:
  // "length@start"; without a start it follows what was asked for last.
  std::string range_of(std::string_view text, const std::string& uri) {
    const size_t at = text.find('@');
    const auto length = read_unsigned(text.substr(0, at), UINT64_MAX);
    // A length of 0 has no last byte to name, so the result is empty, which stands for the whole
    // file.
    if (!length || *length == 0) return {};
    // After "500@1000" has given "1000-1499", a bare "200" for the same file gives "1500-1699".
    // For another file it starts at 0.
    uint64_t start = uri == ranged_uri_ ? range_end_ : 0;
    if (at != std::string_view::npos) start = read_unsigned(text.substr(at + 1), UINT64_MAX).value_or(0);
    ranged_uri_ = uri;
    range_end_ = start + *length;
    return fmt::format("{}-{}", start, range_end_ - 1);
  }

  void read_map(std::string_view attributes) {
    // Cleared first, so that a tag without a URI leaves no older map in force.
    map_.reset();
    const auto uri = find_attribute(attributes, "URI");
    if (!uri) return;
    map_ = HlsPart{resolve_uri(base_, *uri), {}};
    // Shares its memory with the segments: if the next one lies in the same file and has a bare
    // length, it starts where the map ended.
    if (const auto range = find_attribute(attributes, "BYTERANGE")) map_->range = range_of(*range, map_->uri);
  }

  void read_key(std::string_view attributes) {
    const std::string_view method = find_attribute(attributes, "METHOD").value_or("NONE");
    const auto uri = find_attribute(attributes, "URI");
    // A missing METHOD counts as NONE, too, and ends the encryption for the segments that follow.
    if (method == "NONE") {
      key_.reset();
    } else if (method != "AES-128") {
      list.error = trf("encrypted HLS {} (DRM) is not supported - only AES-128",
                       "không hỗ trợ HLS mã hóa {} (DRM) - chỉ hỗ trợ AES-128", valid_utf8(method.substr(0, 50)));
    } else if (!uri) {
      list.error = tr("AES-128 key without URI", "khóa AES-128 thiếu URI");
    } else {
      key_ = HlsKey{resolve_uri(base_, *uri)};
      // Stays empty when the IV is missing or unreadable; take_address then makes one from each
      // segment's number.
      iv_ = parse_iv(find_attribute(attributes, "IV").value_or(""));
    }
  }

  void take_address(std::string_view line) {
    std::string uri = resolve_uri(base_, line);
    if (bandwidth_) {
      list.variants.push_back({*bandwidth_, std::move(uri)});
    } else {
      // Must come before uri is moved away, since range_of compares and remembers it.
      std::string range = range_.empty() ? "" : range_of(range_, uri);
      // Reckoned before the segment is added: with a media sequence of 100, the third segment
      // finds two in the list and gets 102. The sequence tag has to stand before the first address
      // for this.
      if (key_) key_->iv = iv_.value_or(block_of(list.media_sequence + list.segments.size()));
      list.segments.push_back({{std::move(uri), std::move(range)}, map_, key_});
    }
    bandwidth_.reset();
    range_ = {};
  }

  const std::string_view base_;
  std::optional<uint64_t> bandwidth_;
  std::optional<HlsPart> map_;
  std::optional<HlsKey> key_;
  std::optional<AesBlock> iv_;  // for all segments of the key
  std::string_view range_;
  std::string ranged_uri_;
  uint64_t range_end_ = 0;
};

}  // namespace

std::string resolve_uri(std::string_view base, std::string_view reference) {
  reference = trimmed(reference);
  if (reference.starts_with("http://") || reference.starts_with("https://")) return std::string(reference);
  const size_t scheme = base.find("://");
  if (reference.starts_with("//")) {
    return fmt::format("{}:{}", scheme == std::string_view::npos ? "http" : base.substr(0, scheme), reference);
  }
  if (reference.starts_with('/')) {
    // Without a scheme or a path this is npos, and the whole base is kept in front of the
    // reference.
    const size_t path = scheme == std::string_view::npos ? scheme : base.find('/', scheme + 3);
    return fmt::format("{}{}", base.substr(0, path), reference);
  }
  // The query goes first, because a slash in it would pass for the end of the folder: seen from
  // "/live/list.m3u8?t=a/b", "1.ts" is "/live/1.ts".
  const std::string_view place = base.substr(0, base.find('?'));
  const size_t slash = place.rfind('/');
  return fmt::format("{}{}", slash == std::string_view::npos ? base : place.substr(0, slash + 1), reference);
}

HlsPlaylist parse_m3u8(std::string_view text, std::string_view base) {
  Reader reader(base);
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    const std::string_view line = trimmed(text.substr(0, end));
    if (!line.empty()) reader.read_line(line);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return std::move(reader.list);
}

}  // namespace zuno
