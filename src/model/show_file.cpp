/*
 * Reads show files into normalized shows and writes shows back. Loading goes from cheap to costly:
 * the first 4096 bytes, then the size, then the whole content, which parse_show_file() checks,
 * parses, normalizes and frees of embedded title pictures. Writing puts the pictures back into the
 * text. Both sides share damage marks kept by path, which decide what is set aside and whether a
 * backup is made.
 */
#include "model/show_file.h"

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "base/record.h"
#include "base/strings.h"
#include "base/text.h"
#include "model/damaged_files.h"
#include "model/title_pictures.h"

namespace zuno {

namespace {

// Titles bring their pictures along. A disk image picked by mistake must not fill the memory on air.
constexpr size_t size_limit = size_t{2} << 30;

// Skips a UTF-8 byte order mark and leading blanks. For text of nothing but blanks the search
// gives npos; min() limits that to the size, so the result is empty and is reported as an empty
// file.
std::string_view document(std::string_view bytes) {
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
  bytes.remove_prefix(std::min(bytes.find_first_not_of(" \t\n\f\r"), bytes.size()));
  return bytes;
}

// Recognizes files by their first bytes, none of which can begin a JSON text. "PK" starts a ZIP
// archive, the container of .pptx and its relatives.
std::string_view other_kind(std::string_view document) {
  if (document.starts_with("%PDF")) return "PDF";
  if (document.starts_with("PK")) return "PowerPoint/Office";
  if (document.starts_with("\xD0\xCF\x11\xE0")) return "PowerPoint 97-2003";
  return {};
}

std::unexpected<Error> not_a_show(std::string_view kind) {
  return fail(trf("this is a {} file, not a Zuno show (.zushow) - add it to the cue list with + Files",
                  "đây là tệp {}, không phải tệp show Zuno (.zushow) - thêm vào cue list bằng + Tệp", kind));
}

std::unexpected<Error> damaged(const Error& cause) {
  return fail(tr("show file is corrupt or has an invalid format", "tệp show hỏng hoặc sai định dạng"), cause);
}

// The pages of titles belong to the machine and the run that wrote them.
void unpack_titles(ShowFile& show) {
  for (CuePtr& cue : show.cues) {
    if (!cue->title) continue;
    // Works on a copy and then swaps the pointer, so whoever else holds the old cue does not see
    // it change.
    auto unpacked = std::make_shared<Cue>(*cue);
    take_out_title_pictures(*unpacked->title);
    unpacked->page_version = 0;
    cue = std::move(unpacked);
  }
}

}  // namespace

ShowFile new_empty_show() {
  ShowFile show;
  show.name = tr("New show", "Chương trình mới");
  normalize_show(show);
  return show;
}

void normalize_show(ShowFile& show) {
  // The single output of the earlier form becomes the first channel, or a default one if there is
  // none. If `outputs` already has entries, the old one is dropped by the reset below.
  if (show.outputs.empty()) show.outputs.push_back(std::move(show.output).value_or(OutputSettings{}));
  show.output.reset();
  for (size_t i = 0; i < show.outputs.size(); ++i) {
    // Numbered by place from 1: a nameless second channel becomes "Screen 2".
    if (is_blank(show.outputs[i].name)) show.outputs[i].name = trf("Screen {}", "Màn {}", i + 1);
  }
  show.version = 2;
}

Result<ShowFile> parse_show_file(std::string_view bytes) {
  bytes = document(bytes);
  if (bytes.empty()) {
    return fail(tr("the show file is empty (0 bytes) - probably a save was interrupted (power loss / crash)",
                   "tệp show rỗng (0 byte) - có thể lần lưu trước bị ngắt (mất điện / treo máy)"));
  }
  if (auto kind = other_kind(bytes); !kind.empty()) return not_a_show(kind);
  auto show = record_from_text<ShowFile>(bytes);
  if (!show) return damaged(show.error());
  normalize_show(*show);
  unpack_titles(*show);
  return show;
}

Result<ShowFile> load_show_file(const std::filesystem::path& path) {
  auto unreadable = [&](const Error& cause) {
    remember_damaged(path);
    return fail(trf("read {}", "đọc {}", valid_utf8(path.native())), cause);
  };
  // A large file is not read whole before its beginning has been looked at.
  auto beginning = read_file(path, 4096);
  if (!beginning) return unreadable(beginning.error());
  // Returns without remember_damaged(), unlike the failures around it: a PDF is a wrong choice,
  // not a damaged show.
  if (auto kind = other_kind(document(*beginning)); !kind.empty()) return not_a_show(kind);
  std::error_code ignored;
  // When the size cannot be found out, file_size() returns the largest possible value, so such a
  // file is refused as well.
  if (std::filesystem::file_size(path, ignored) > size_limit) {
    remember_damaged(path);
    return damaged(system_error(EFBIG));
  }
  auto bytes = read_file(path);
  if (!bytes) return unreadable(bytes.error());
  auto show = parse_show_file(*bytes);
  show ? forget_damaged(path) : remember_damaged(path);
  return show;
}

Result<> write_show_file(const ShowFile& show, const std::filesystem::path& path, mode_t mode) {
  const std::string text = with_title_pictures(record_to_file_text(show));
  // The same bound as in loading: exactly 2147483648 bytes pass in both places, one more fails in
  // both.
  if (text.size() > size_limit) {  // nobody could open it again
    return fail(tr("the pictures in its titles make the show larger than 2 GB", "ảnh trong các title làm show lớn hơn 2 GB"));
  }
  // If the file is marked as damaged it is set aside, and the write below then makes no backup, so
  // damaged content does not replace the one in bak_path().
  const bool replaces_damaged = keep_damaged(path);
  // Otherwise the write overwrites the backup; one that is itself marked as damaged has to be set
  // aside before that.
  if (!replaces_damaged && keep_damaged(bak_path(path))) forget_damaged(bak_path(path));
  auto written = write_file_atomic(path, text, !replaces_damaged, mode);
  if (written) forget_damaged(path);
  return written;
}

}  // namespace zuno
