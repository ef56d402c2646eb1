/*
 * Loads a title from disk, either a zip package or a plain document with its pictures in the same
 * folder. Both ways produce a Design: the decoded text and the bytes of those pictures whose file
 * names the document mentions. convert_gt_document then makes the title and calls back into
 * gt_picture for each picture that an object shows. Sizes are limited while reading, before
 * anything is converted.
 */
#include "titles/gt_import.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <system_error>

#include "base/log.h"
#include "base/strings.h"
#include "base/xml.h"
#include "model/atomic_file.h"
#include "model/title_pictures.h"
#include "platform/archive.h"
#include "platform/picture_files.h"
#include "titles/gt_document.h"
#include "titles/gt_picture.h"

namespace zuno {

namespace fs = std::filesystem;

namespace {

constexpr size_t largest_member = size_t{64} << 20;
constexpr size_t largest_package = size_t{512} << 20;  // all members together
constexpr size_t largest_neighbour = size_t{6} << 20;
constexpr size_t kept_as_it_is = size_t{3} << 20;

std::string title_name(const std::string& path) {
  const std::string_view name = path_file_name(path);
  if (name.empty() || name == "..") return "GT Title";
  return valid_utf8(path_stem(name));
}

// The names that the document mentions anywhere, as pictures are compared: other files need not be unpacked.
std::set<std::string, std::less<>> names_in(std::string_view document) {
  std::set<std::string, std::less<>> names;
  // Nesting is not limited here and broken XML just ends the search with the names found so far;
  // read_gt_document reads the same text later and reports the failure.
  XmlReader reader(document, SIZE_MAX);
  for (;;) {
    const auto piece = reader.next();
    if (!piece || *piece == XmlReader::Piece::Finished) return names;
    if (*piece != XmlReader::Piece::Start && *piece != XmlReader::Piece::Empty) continue;
    // Every attribute of every tag is taken, whatever its name. Values that are no file names do
    // no harm, as they are only compared with files that exist.
    for (const XmlAttribute& each : reader.attributes()) names.insert(lower_ascii(path_file_name(each.value)));
  }
}

// Folder and case do not count: "images/Logo.PNG" matches a mention of "logo.png".
bool is_named(const std::set<std::string, std::less<>>& names, std::string_view file) {
  return names.contains(lower_ascii(path_file_name(file)));
}

struct Design {
  std::string text;
  GtPictures pictures;
};

Result<Design> read_package(const std::string& bytes) {
  Archive archive = TRY(read_archive(bytes));
  const std::vector<std::string>& members = archive.names();
  // The last document counts; other designs stand in for it only while there is none.
  std::optional<size_t> document;
  for (size_t i = 0; i < members.size(); ++i) {
    const std::string name = lower_ascii(members[i]);
    const bool stands_in = name.ends_with(".gtxml") || name.ends_with(".xaml");
    if (name.ends_with("document.xml") || (!document && stands_in)) document = i;
  }
  if (!document) return fail("document.xml is missing - not a GT Designer title");
  const auto text = TRY(archive.read(*document, largest_member));
  if (!text) return fail("document.xml is missing - not a GT Designer title");

  Design design{decode_gt_text(*text), {}};
  const auto names = names_in(design.text);
  size_t total = 0;
  for (size_t i = 0; i < members.size() && total < largest_package; ++i) {
    if (i == *document || picture_mime(members[i]).empty() || !is_named(names, members[i])) continue;
    // The limit shrinks by what has been unpacked already, so all pictures together stay within
    // largest_package. The loop's condition keeps it above zero.
    auto picture = TRY(archive.read(i, std::min(largest_member, largest_package - total)));
    if (!picture) continue;
    total += picture->size();
    design.pictures.insert_or_assign(members[i], std::move(*picture));
  }
  return design;
}

// Cannot fail for want of pictures: if the folder cannot be listed the design simply has none. At
// most 500 entries are looked at, so a huge folder does not hold up the import.
Design read_plain(const std::string& path, std::string_view bytes) {
  Design design{decode_gt_text(bytes), {}};
  const auto names = names_in(design.text);
  std::error_code problem;
  size_t looked_at = 0;
  for (fs::directory_iterator entry(fs::path(path).parent_path(), problem), end; !problem && entry != end && looked_at < 500;
       entry.increment(problem), ++looked_at) {
    // Kept apart from problem, which ends the loop: one file that cannot be examined is only
    // skipped.
    std::error_code unreadable;
    const std::string name = valid_utf8(entry->path().native());
    if (picture_mime(name).empty() || !is_named(names, name)) continue;
    if (entry->file_size(unreadable) >= largest_neighbour || unreadable) continue;
    if (auto picture = read_file(entry->path(), largest_neighbour)) design.pictures.emplace(name, std::move(*picture));
  }
  return design;
}

}  // namespace

std::string_view picture_mime(std::string_view name) {
  const size_t dot = name.rfind('.');
  // A name without a dot is its own ending, so "png" counts as a PNG. The contents are not looked
  // at.
  const std::string ending = lower_ascii(dot == std::string_view::npos ? name : name.substr(dot + 1));
  if (ending == "png") return "image/png";
  if (ending == "jpg" || ending == "jpeg") return "image/jpeg";
  if (ending == "gif") return "image/gif";
  if (ending == "webp") return "image/webp";
  if (ending == "svg") return "image/svg+xml";
  if (ending == "bmp") return "image/bmp";
  return {};
}

std::string gt_picture(std::string_view name, const std::string& bytes) {
  const std::string_view mime = picture_mime(name);
  if (mime.empty()) return {};
  // An SVG has no pixels to reduce, and a GIF may be animated, which a smaller still copy would
  // lose.
  const bool scales = mime != "image/svg+xml" && mime != "image/gif";
  if (bytes.size() <= kept_as_it_is || !scales) return picture_data_url(mime, bytes);
  const auto smaller = smaller_copy(bytes, 3840.0 * 2160.0);
  // The original stays if no copy could be made or if the copy saves nothing.
  if (!smaller || smaller->bytes.size() >= bytes.size()) return picture_data_url(mime, bytes);
  // JPEG has no transparency, so a picture that needs it must become a PNG.
  return picture_data_url(smaller->see_through ? "image/png" : "image/jpeg", smaller->bytes);
}

Result<Json> import_gt_title(const std::string& path) {
  const std::string bytes = TRY(read_file(path, largest_package));
  // Zip archives begin with "PK"; everything else is taken as the document itself.
  const Design design = bytes.starts_with("PK") ? TRY(read_package(bytes)) : read_plain(path, bytes);
  return convert_gt_document(design.text, design.pictures, title_name(path));
}

}  // namespace zuno
