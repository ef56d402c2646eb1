/*
 * Creates cues for files, web pages, cameras and network streams, and tidies links to designs. The
 * creating functions choose a kind, a source and a display name and leave the rest to new_cue,
 * which adds the identifier and passes on its failure. Display names are derived separately from
 * the source, so shortening a name never changes what the cue opens.
 */
#include "model/cue_new.h"

#include <algorithm>
#include <filesystem>
#include <system_error>
#include <vector>

#include "base/strings.h"

namespace zuno {

namespace {

constexpr std::string_view canva_domain = "canva.com";
constexpr std::string_view canva_other_domains[] = {"canva.site", "canva.link"};

Result<Cue> new_cue(SourceKind kind, std::string_view source, std::string_view name) {
  auto id = new_uuid();
  if (!id) return fail("could not retrieve random bytes for uuid", id.error());
  Cue cue;
  cue.id = *id;
  cue.kind = kind;
  cue.source = source;
  cue.display_name = name;
  return cue;
}

// The result is a view into one of the arguments and must not outlive it. Only `name` is trimmed;
// `other` comes back as it is.
std::string_view name_or(std::string_view name, std::string_view other) { return is_blank(name) ? other : trimmed(name); }

// The name shows on tiles, the multiview and remote pages: without query, without "user:password@" and without the stream
// key, which stands behind the application in an RTMP address.
std::string name_of_address(std::string_view address) {
  // Both prefixes are six characters long; what follows them is the name, query included.
  if (address.starts_with("ndi://") || address.starts_with("omt://")) return std::string(address.substr(6));
  std::string name(address.substr(0, address.find('?')));
  const size_t scheme = name.find("://");
  if (scheme == std::string::npos) return name;
  const size_t host = scheme + 3;
  // Looks only in front of the first "/" after the scheme, so an "@" in the path is left alone.
  // The last "@" counts, as a password may contain one itself.
  const size_t at = name.substr(0, name.find('/', host)).rfind('@');
  if (at != std::string::npos && at >= host) name.erase(host, at + 1 - host);
  if (lower_ascii(name).starts_with("rtmp")) {
    const size_t app = name.find('/', host);
    // Cuts at the second "/" after the host: host/live/abc becomes host/live. With no second "/"
    // the min keeps the name whole.
    if (app != std::string::npos) name.resize(std::min(name.find('/', app + 1), name.size()));
  }
  return name;
}

}  // namespace

std::optional<SourceKind> kind_of_file(std::string_view path) {
  struct Known {
    SourceKind kind;
    std::vector<std::string_view> extensions;
  };
  static const Known table[] = {
      {SourceKind::Image, {"jpg", "jpeg", "png", "gif", "bmp", "tif", "tiff", "webp"}},
      {SourceKind::Pdf, {"pdf"}},
      {SourceKind::PowerPoint, {"ppt", "pps", "pptx", "ppsx", "pptm"}},
      {SourceKind::Video,
       {"mp4", "m4v", "mov", "webm", "mp3", "wav", "m4a", "aac", "ogg", "oga", "opus", "flac"}},
      {SourceKind::WebPage, {"htm", "html"}},
  };
  // The table is in lower case, so "JPG" is found as "jpg".
  const std::string extension = lower_ascii(path_extension(path));
  for (const Known& known : table) {
    if (std::ranges::find(known.extensions, extension) != known.extensions.end()) return known.kind;
  }
  return {};
}

Result<std::optional<Cue>> new_cue_from_path(std::string_view text) {
  const std::string lower = lower_ascii(text);
  // The scheme is tested before the extension: a web address ending in ".pdf" is a page, not a
  // Pdf.
  std::optional<SourceKind> kind = lower.starts_with("http://") || lower.starts_with("https://")
                                       ? SourceKind::WebPage
                                       : kind_of_file(text);
  if (!kind) return std::nullopt;
  std::error_code unreadable;
  // An HTML file on disk is named after its stem; a web address is no regular file and gets the
  // fixed name. The error code keeps a failed lookup from throwing.
  const bool names_page = *kind == SourceKind::WebPage && !std::filesystem::is_regular_file(text, unreadable);
  return TRY(new_cue(*kind, text, names_page ? "Canva" : path_stem(text)));
}

Result<Cue> new_cue_with_source(std::string_view source, CameraCfg camera, std::string_view name) {
  Cue cue = TRY(new_cue(SourceKind::Camera, source, name_or(name, source)));
  cue.camera = std::move(camera);
  cue.muted = true;
  return cue;
}

Result<Cue> new_stream_cue(std::string_view address, std::string_view name) {
  // name_or may return a view into the temporary string from name_of_address. It lives until the
  // end of this statement, and new_cue has copied it by then.
  return new_cue(SourceKind::Stream, trimmed(address), name_or(name, name_of_address(address)));
}

bool is_canva_address(std::string_view address) {
  const std::string lower = lower_ascii(address);
  auto named = [&](std::string_view domain) { return lower.find(domain) != std::string::npos; };
  return named(canva_domain) || std::ranges::any_of(canva_other_domains, named);
}

// Rebuilds the link from the pieces after "/design/": D1/T2/edit?x ends as D1/T2/view, and
// D1/watch stays D1/watch.
std::string normalize_canva_link(std::string_view text) {
  text = trimmed(text);
  const std::string unchanged(text);
  const size_t mark = text.find("/design/");
  if (mark == std::string_view::npos) return unchanged;
  if (lower_ascii(text.substr(0, mark)).find(canva_domain) == std::string::npos) return unchanged;
  // 8 is the length of "/design/".
  std::string_view path = text.substr(mark + 8);
  path = path.substr(0, path.find_first_of("?#"));

  std::vector<std::string_view> pieces;
  bool watch = false;
  while (!path.empty()) {
    const size_t slash = std::min(path.find('/'), path.size());
    // Skips the empty piece that a doubled slash leaves.
    if (slash > 0) {
      pieces.push_back(path.substr(0, slash));
      watch = watch || lower_ascii(pieces.back()) == "watch";
    }
    path.remove_prefix(std::min(slash + 1, path.size()));
  }
  if (pieces.empty()) return unchanged;

  std::string link = "https://" + std::string(canva_web_host) + "/design/" + std::string(pieces[0]);
  if (pieces.size() > 1) {
    const std::string second = lower_ascii(pieces[1]);
    const bool mode = second == "edit" || second == "view" || second == "watch" || second == "preview" || second == "present";
    // A second piece that is a mode word is dropped, since the ending is added below; any other is
    // kept in its original case, lowered only for the comparison.
    if (!mode) link += "/" + std::string(pieces[1]);
  }
  return link + (watch ? "/watch" : "/view");
}

}  // namespace zuno
