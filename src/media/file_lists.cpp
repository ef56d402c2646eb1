/*
 * Finds the files for list cues and settles their playing order. list_folder picks the suitable
 * files of one folder and sorts them; build_list_play_order works on the files stored in the cue
 * and does not touch the disk.
 */
#include "media/file_lists.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "base/strings.h"
#include "model/cue_new.h"

namespace zuno {

bool is_list_media(bool media_list, std::string_view path) {
  return kind_of_file(path) == (media_list ? SourceKind::Video : SourceKind::Image);
}

bool is_companion_file(std::string_view path) {
  const std::string_view name = path_file_name(path);
  return name.starts_with("._") || name.starts_with("~$");
}

Result<std::vector<std::string>> list_folder(const std::string& folder, bool media_list) {
  std::error_code code;
  std::filesystem::directory_iterator entries(folder, code);
  if (code) return std::unexpected(system_error(code.value()));
  std::vector<std::pair<std::string, std::string>> found;  // lower-case form, path
  for (const std::filesystem::directory_iterator end; entries != end; entries.increment(code)) {
    std::error_code unreadable;
    if (!entries->is_regular_file(unreadable) || !is_list_media(media_list, entries->path().native())) continue;
    std::string path = entries->path().native();
    if (is_companion_file(path)) continue;
    if (!is_valid_utf8(path)) continue;  // neither the pages nor the show's file can name it
    // std::move only casts here, so lower_case still reads the whole path.
    found.emplace_back(lower_case(path), std::move(path));
  }
  // Names that differ only in case keep the order in which the folder gave them.
  std::ranges::stable_sort(found, {}, &std::pair<std::string, std::string>::first);
  std::vector<std::string> files;
  for (auto& [order, path] : found) files.push_back(std::move(path));
  return files;
}

std::vector<std::string> build_list_play_order(const Cue& cue) {
  if (!cue.list) return {};
  std::vector<std::string> files = cue.list->files;
  if (!cue.list->shuffle || files.size() < 3) return files;
  uint64_t random = 0;
  // The seed comes from the cue's id, which is why the order repeats. Other bytes or shifts would
  // reorder lists that are already in use.
  for (size_t i = 8; i < 16; ++i) random = random << 8 | cue.id.bytes[i];
  // From zero the steps below would yield nothing but zeros.
  random |= 1;
  for (size_t count = files.size(); count >= 2; --count) {
    random ^= random << 13;
    random ^= random >> 7;
    random ^= random << 17;
    // Settles the last open place: with count 5 and a remainder of 1, files 4 and 1 change places,
    // and 4 is done.
    std::swap(files[count - 1], files[random % count]);
  }
  return files;
}

}  // namespace zuno
