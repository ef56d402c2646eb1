#include "media/thumbnails.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>

#include "base/text.h"
#include "engine/media_file.h"
#include "media/image_file.h"
#include "media/image_sequence.h"
#include "media/media_cache.h"
#include "media/pdf_renderer.h"

namespace zuno {
namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::seconds remembered_time(5);

// The page's thumbnail, else any picture of it that was made for a screen.
std::optional<std::string> find_pdf_picture(const std::string& source, uint32_t page) {
  const auto file = identify_pdf(source);
  if (!file) return {};
  page = std::min(page, read_pdf_doc_info(**file).value_or(page));  // of a shorter document the last one is shown
  if (const auto thumbnail = (*file)->thumbnail_file(page); is_file(thumbnail)) return thumbnail.string();
  const std::string beginning = fmt::format("pp{}_", page);
  std::error_code code;
  for (std::filesystem::directory_iterator entry((*file)->folder, code), end; !code && entry != end; entry.increment(code)) {
    const std::string name = entry->path().filename().string();
    if (name.starts_with(beginning) && name.ends_with(".jpg")) return entry->path().string();
  }
  return {};
}

std::optional<std::string> first_of_sequence(const Json& title) {
  if (title["template"] != Json("sequence")) return {};
  const std::filesystem::path folder = title["folder"].text_or("");
  const std::vector<std::string> images = list_sequence_images(folder.native());
  if (images.empty()) return {};
  return (folder / images.front()).native();
}

std::optional<std::string> find_picture(const Cue& cue) {
  const uint32_t page = std::max(1u, cue.start_index);
  switch (cue.kind) {
    case SourceKind::Image:
      if (const auto shown = get_displayable_image(cue.source)) return shown->string();
      return {};
    case SourceKind::Pdf: return find_pdf_picture(cue.source, page);
    case SourceKind::PowerPoint:
      if (const auto folder = get_media_cache_dir("ppt", cue.source)) {
        const auto slide = *folder / fmt::format("{}.png", page);
        if (is_file(slide)) return slide.string();
      }
      return {};
    case SourceKind::WebPage: return cue.title ? first_of_sequence(*cue.title) : std::nullopt;
    default: return {};
  }
}

}  // namespace

std::optional<std::string> list_cue_thumbnails(const Cue& cue) {
  struct Entry {
    std::optional<std::string> picture;
    Clock::time_point searched;
  };
  static std::mutex lock;
  static auto& known = *new std::map<std::string, Entry>;
  const std::string key = fmt::format("{}|{}|{}", cue.id.text(), cue.source, cue.start_index);
  {
    std::lock_guard held(lock);
    const auto found = known.find(key);
    if (found != known.end() && Clock::now() - found->second.searched < remembered_time) return found->second.picture;
  }
  auto picture = find_picture(cue);
  std::lock_guard held(lock);
  known[key] = {picture, Clock::now()};
  return picture;
}

}  // namespace zuno
