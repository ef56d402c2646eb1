/*
 * Keeps what is known of a presentation in meta.json. write_ppt_meta puts the text together by
 * hand, and read_ppt_meta gives nothing when a needed field is absent or the edition differs, so a
 * new field has to be added to both. The reader and is_complete both measure the stored width
 * against slide_picture_size, which decides whether pictures still count.
 */
#include "slides/ppt_meta.h"

#include <cmath>
#include <limits>

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "base/json.h"
#include "base/strings.h"
#include "media/media_cache.h"
#include "model/atomic_file.h"

namespace zuno {
namespace {

constexpr size_t largest_meta = 64 << 20;
constexpr double edition = 2;  // a deck that was read in another way is read again

int32_t rounded(double value) {
  using Limits = std::numeric_limits<int32_t>;
  const double whole = std::round(value);
  if (std::isnan(whole)) return 0;
  return whole >= Limits::max() ? Limits::max() : whole <= Limits::min() ? Limits::min() : static_cast<int32_t>(whole);
}

std::optional<uint32_t> count_of(const Json& json) {
  // Negative numbers, fractions and counts above UINT32_MAX give nothing. For the slide count this
  // rejects the whole file, while an entry in a list becomes 0.
  auto* number = json.as_unsigned();
  return number && *number <= UINT32_MAX ? std::optional(static_cast<uint32_t>(*number)) : std::nullopt;
}

}  // namespace

Size slide_picture_size(double aspect) {
  // 16:9 gives 1920x1080, a wider 2:1 gives 1920x960, and 4:3 gives 1440x1080.
  if (aspect >= 1.7777777777777777) return {1920, rounded(1920 / aspect)};
  return {rounded(1080 * aspect), 1080};
}

bool is_complete(const PptMeta& meta) {
  return meta.slides >= 1 && meta.thumbs_done >= meta.slides && meta.width >= slide_picture_size(meta.aspect).w;
}

std::optional<PptMeta> read_ppt_meta(const std::filesystem::path& folder) {
  const auto text = read_file(folder / "meta.json", largest_meta);
  // A failed read is passed on as a failed parse, so the one check below covers both.
  const auto json = text ? parse_json(*text) : Result<Json>(std::unexpected(text.error()));
  if (!json) return {};
  const auto slides = count_of((*json)["slides"]), done = count_of((*json)["thumbs_done"]);
  const auto *clicks = (*json)["clicks"].as_array(), *fonts = (*json)["fonts"].as_array(),
             *links = (*json)["links"].as_array(), *hidden = (*json)["hidden"].as_array();
  const double aspect = (*json)["aspect"].number_or(0);
  // Written as !(aspect > 0) so that NaN is rejected too; a missing aspect was read as 0 and fails
  // here as well.
  if (!slides || !done || !clicks || !fonts || !links || !hidden || !(aspect > 0)) return {};
  if ((*json)["edition"].number_or(0) != edition) return {};
  PptMeta meta{*slides, {}, {}, {}, *done, aspect, static_cast<int32_t>((*json)["width"].number_or(0)), {}};
  for (const Json& each : *clicks) meta.clicks.push_back(count_of(each).value_or(0));
  for (const Json& each : *fonts) {
    if (auto* font = each.as_array(); font && font->size() == 2) {
      meta.fonts.emplace_back((*font)[0].text_or(""), (*font)[1].bool_or(false));
    }
  }
  for (const Json& each : *links) meta.links.push_back(each.text_or(""));
  for (const Json& each : *hidden) meta.hidden.push_back(count_of(each).value_or(0));
  // Pictures of a smaller size are made again.
  if (meta.width < slide_picture_size(aspect).w) meta.thumbs_done = 0;
  return meta;
}

Result<> write_ppt_meta(const std::filesystem::path& folder, const PptMeta& meta) {
  std::string text = fmt::format("{{\"slides\":{},\"clicks\":[{}],\"fonts\":[", meta.slides, fmt::join(meta.clicks, ","));
  for (const auto& [name, embedded] : meta.fonts) {
    // Only before its first entry does the list end with its opening bracket; after that the text
    // ends with "]" and a comma is due.
    text += text.ends_with('[') ? "[" : ",[";
    append_json_string(text, valid_utf8(name));
    text += embedded ? ",true]" : ",false]";
  }
  text += "],\"links\":[";
  for (const std::string& link : meta.links) {
    if (!text.ends_with('[')) text += ',';
    append_json_string(text, valid_utf8(link));
  }
  text += fmt::format("],\"thumbs_done\":{},\"aspect\":", meta.thumbs_done);
  append_json_float(text, meta.aspect);
  text += fmt::format(",\"width\":{},\"hidden\":[{}],\"edition\":{}}}", meta.width, fmt::join(meta.hidden, ","), edition);
  return write_cache_file(folder / "meta.json", text.data(), text.size());
}

}  // namespace zuno
