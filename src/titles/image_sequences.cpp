/*
 * Turns a folder of pictures into a title with the template "sequence" and a page that plays it.
 * Saving checks the folder and hands title, name and page on together to be saved as a title. The
 * other path starts from titles that have no page yet, builds the same settings from their stored
 * keys and lists the folder anew. It reads all folders first and writes the pages in one go at the
 * end.
 */
#include "titles/image_sequences.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <map>

#include "base/strings.h"
#include "base/text.h"
#include "media/image_sequence.h"
#include "platform/file_scope.h"
#include "titles/title_save.h"

namespace zuno {

Result<Uuid> save_sequence(App& app, const SequenceDraft& draft) {
  // clamp would let NaN through, so a rate that is not finite becomes 30 first. Others are
  // limited: 0.2 is kept as 1, 500 as 120.
  const ImageSequence sequence{
      .folder = std::string(trimmed(draft.folder)),
      .fps = std::isfinite(draft.fps) ? std::clamp(draft.fps, 1.0f, 120.0f) : 30.0f,
      .loop = draft.loop,
  };
  // With an error code the check answers false for an unreadable path instead of throwing, so both
  // cases end in the same message.
  std::error_code unreadable;
  if (!std::filesystem::is_directory(sequence.folder, unreadable)) {
    return fail(trf("Folder not found: {}", "Không tìm thấy thư mục: {}", draft.folder));
  }
  const std::vector<std::string> images = list_sequence_images(sequence.folder);
  if (images.empty()) {
    return fail(tr("The folder has no images (PNG, JPG, WebP...)", "Thư mục không có ảnh (PNG, JPG, WebP...)"));
  }
  allow_folder(sequence.folder, false);

  // Slashes at the end go first, or the last part would be empty: "/photos/intro/" gives "intro".
  // Without a slash, npos + 1 wraps to 0 and the whole text stays.
  std::string_view folder_name = sequence.folder;
  while (folder_name.ends_with('/')) folder_name.remove_suffix(1);
  folder_name = folder_name.substr(folder_name.rfind('/') + 1);
  std::string name(trimmed(draft.name));
  if (name.empty()) name = folder_name.empty() ? "Image sequence" : folder_name;
  return save_title(app, draft.id,
                    {.title = Json(Json::Object{{"template", "sequence"},
                                                {"folder", sequence.folder},
                                                {"fps", sequence.fps},
                                                {"loop", sequence.loop},
                                                {"frames", images.size()}}),
                     .name = std::move(name),
                     .page = sequence_page(sequence, images),
                     .live = {}});
}

Result<> write_sequence_pages(App& app) {
  // The folders are read before: a network drive that hangs must not hold up the changes of titles.
  std::vector<CuePtr> sequences;
  std::map<std::string, std::string> pages;
  for (const CuePtr& cue : app.shared->cues()) {
    if (cue->page_version || !cue->title || (*cue->title)["template"] != Json("sequence")) continue;
    const Json& title = *cue->title;
    const double fps = title["fps"].number_or(30);
    const ImageSequence sequence{.folder = title["folder"].text_or(""),
                                 .fps = std::isfinite(fps) ? std::clamp(fps, 1.0, 120.0) : 30,
                                 .loop = title["loop"].bool_or(true)};
    const std::vector<std::string> images = list_sequence_images(sequence.folder);
    if (images.empty()) {
      remove_title_page(app, cue->id);
      continue;
    }
    // While the folder is being copied there, the page would know only its first pictures.
    std::error_code unreadable;
    // A time stamp in the future gives a negative age and does not hold the sequence back; nor
    // does one that cannot be read. A folder changed one second ago is left for a later call.
    const auto age = std::filesystem::file_time_type::clock::now() - std::filesystem::last_write_time(sequence.folder, unreadable);
    if (!unreadable && age > std::chrono::seconds(0) && age < std::chrono::seconds(3)) continue;
    sequences.push_back(cue);
    pages.emplace(cue->id.text(), sequence_page(sequence, images));
  }
  // The callback only looks up by id what was read above, so no folder is touched during the
  // writing.
  return write_title_pages(app, sequences, [&](const Cue& cue) { return pages[cue.id.text()]; });
}

}  // namespace zuno
