/*
 * Finds a picture on the disk that can stand for a cue and remembers the answer, also when it is
 * none. list_cue_thumbnails reduces the cue to a Subject, looks it up in a map that all threads
 * share, and runs find_picture through read_in_time once the entry is too old. The search enters
 * its result in the map itself, so one that ends after the wait is still kept for the next
 * question.
 */
#include "media/thumbnails.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <map>

#include "base/guarded.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "engine/media_file.h"
#include "media/image_file.h"
#include "media/image_sequence.h"
#include "media/media_cache.h"
#include "media/pdf_renderer.h"

namespace zuno {
namespace {

using Clock = std::chrono::steady_clock;
// Counted from the end of a search, not from its start.
constexpr std::chrono::seconds remembered_time(5);
constexpr std::chrono::milliseconds moment(250);

// The page's thumbnail, else any picture of it that was made for a screen.
std::optional<std::string> find_pdf_picture(const std::string& source, uint32_t page) {
  const auto file = identify_pdf(source);
  if (!file) return {};
  page = std::min(page, read_pdf_doc_info(**file).value_or(page));  // of a shorter document the last one is shown
  if (const auto thumbnail = (*file)->thumbnail_file(page); is_file(thumbnail)) return thumbnail.string();
  // The underscore keeps page 1 from matching the pictures of page 12.
  const std::string beginning = fmt::format("pp{}_", page);
  std::error_code code;
  // With the error code, a folder that is missing or cannot be read ends the loop instead of
  // throwing.
  for (std::filesystem::directory_iterator entry((*file)->folder, code), end; !code && entry != end; entry.increment(code)) {
    const std::string name = entry->path().filename().string();
    if (name.starts_with(beginning) && name.ends_with(".jpg")) return entry->path().string();
  }
  return {};
}

std::optional<std::string> first_of_sequence(const std::string& folder) {
  const std::vector<std::string> images = list_sequence_images(folder);
  if (images.empty()) return {};
  return (std::filesystem::path(folder) / images.front()).native();
}

// What a picture is made from: a page of a file, or a folder of pictures.
struct Subject {
  SourceKind kind = SourceKind::Image;
  std::string path;
  uint32_t page = 1;
  // The map needs an order for its keys.
  auto operator<=>(const Subject&) const = default;
};

std::optional<Subject> subject_of(const Cue& cue) {
  switch (cue.kind) {
    case SourceKind::Image:
    case SourceKind::Pdf:
    // A start index of 0 means the first page, as pages count from 1 here.
    case SourceKind::PowerPoint: return Subject{cue.kind, cue.source, std::max(1u, cue.start_index)};
    case SourceKind::WebPage:
      if (!cue.title || (*cue.title)["template"] != Json("sequence")) return {};
      return Subject{cue.kind, (*cue.title)["folder"].text_or("")};
    default: return {};
  }
}

std::optional<std::string> find_picture(const Subject& subject) {
  switch (subject.kind) {
    case SourceKind::Image:
      if (const auto shown = get_displayable_image(subject.path)) return shown->string();
      return {};
    case SourceKind::Pdf: return find_pdf_picture(subject.path, subject.page);
    case SourceKind::PowerPoint:
      if (const auto folder = get_media_cache_dir("ppt", subject.path)) {
        const auto slide = *folder / fmt::format("{}.png", subject.page);
        if (is_file(slide)) return slide.string();
      }
      return {};
    default: return first_of_sequence(subject.path);
  }
}

}  // namespace

std::optional<std::string> list_cue_thumbnails(const Cue& cue) {
  struct Found {
    std::optional<std::string> picture;
    Clock::time_point searched;
  };
  // Never freed, so a search still running while the program ends has a map to write to.
  static auto& found = *new Guarded<std::map<Subject, Found>>;
  const auto subject = subject_of(cue);
  if (!subject) return {};
  // A subject asked for the first time gets an empty entry with the clock's zero as its time,
  // ordinarily long enough ago to start a search.
  const Found known = (*found.lock())[*subject];
  if (Clock::now() - known.searched < remembered_time) return known.picture;
  // The subject is copied into the search, which may outlive this call.
  read_in_time(subject->path, moment, [subject = *subject] {
    auto picture = find_picture(subject);
    (*found.lock())[subject] = {std::move(picture), Clock::now()};
  });
  // When the wait ran out, this is still the earlier answer, or none at the first question.
  return (*found.lock())[*subject].picture;
}

}  // namespace zuno
