/*
 * Turns the state of one input into a health and a list of messages, each in English and
 * Vietnamese. check_input takes the verdict of check_source, which picks a check by list, layers
 * or kind, and then lets check_further_videos add to it. run_input_check does this for a batch,
 * and commit puts each result into the show as a changed copy of the cue. The files are looked at
 * before commit takes the show's lock, so commit has to find the cue again by its id.
 */
#include "media/input_check.h"

#include <algorithm>
#include <filesystem>

#include "base/strings.h"
#include "base/text.h"
#include "engine/media_file.h"
#include "media/folder_visits.h"
#include "media/image_file.h"
#include "media/image_sequence.h"
#include "media/pdf_document.h"
#include "media/pdf_renderer.h"
#include "media/video_copies.h"
#include "model/call_source.h"
#include "model/layers.h"
#include "model/live_key.h"
#include "network/live_channel.h"
#include "state/app.h"

namespace zuno {
namespace {

// The text becomes the sole issue, also when the health is Ok: a count of pages or photos travels
// as an issue. An empty finding is Ok as well, but has nothing to say.
InputFinding remark(CueHealth health, std::string_view text) { return {health, {std::string(text)}}; }

// Needs cue.list to be set. The count of files is the first issue, and what is missing follows it.
InputFinding check_list(const Cue& cue) {
  const auto& files = cue.list->files;
  const auto missing = std::ranges::count_if(files, [](const std::string& file) { return !is_file(file); });
  InputFinding finding = remark(CueHealth::Ok, cue.kind == SourceKind::Image ? trf("{} photos", "{} ảnh", files.size())
                                                                             : trf("{} items", "{} mục", files.size()));
  // Has to come before the test for some missing: 3 of 3 is an error, 1 of 3 only a warning. An
  // empty list has 0 of 0 missing and is an error too.
  if (missing == std::ssize(files)) {
    finding.health = CueHealth::Error;
    finding.issues.emplace_back(tr("No file of the list was found", "Không tìm thấy tệp nào của danh sách"));
  } else if (missing > 0) {
    finding.health = CueHealth::Warning;
    finding.issues.push_back(trf("{} files not found (skipped)", "{} tệp không tìm thấy (bỏ qua)", missing));
  }
  return finding;
}

// Needs cue.layers to be set. A layer counts as sound when `show` has a cue with its id and that
// cue may be a layer of this one, so a cue that exists but is not eligible counts as lost.
InputFinding check_layers(const Cue& cue, const std::vector<CuePtr>& show) {
  const std::vector<LayerCfg>& layers = *cue.layers;
  const auto sound = std::ranges::count_if(layers, [&](const LayerCfg& layer) {
    return std::ranges::any_of(
        show, [&](const CuePtr& other) { return other->id == layer.cue && is_eligible_layer_cue(*other, cue.id); });
  });
  InputFinding finding = remark(CueHealth::Ok, trf("{} layers", "{} lớp", layers.size()));
  if (sound == 0) {
    finding.health = CueHealth::Error;
    finding.issues.emplace_back(tr("No layer input exists any more", "Không còn input nào của các lớp"));
  } else if (sound < std::ssize(layers)) {
    // With 4 layers of which 3 are sound, the message speaks of 1.
    finding.health = CueHealth::Warning;
    finding.issues.push_back(
        trf("{} layers refer to removed inputs", "{} lớp trỏ tới input đã xóa", std::ssize(layers) - sound));
  }
  return finding;
}

// A folder that cannot be read lists no pictures and so gets the same error as an empty one.
InputFinding check_sequence(const std::string& folder) {
  const size_t images = list_sequence_images(folder).size();
  if (images > 0) return remark(CueHealth::Ok, trf("{} pictures", "{} ảnh", images));
  return remark(CueHealth::Error, trf("No pictures in the folder: {}", "Không có ảnh trong thư mục: {}", folder));
}

// The tests run from the most particular to the general: a picture sequence, a local file or call
// source, a path that leads nowhere, and at last a web address.
InputFinding check_web_page(const Cue& cue) {
  // A sequence is known by its title's template, and its folder is checked in place of cue.source.
  if (cue.title && (*cue.title)["template"] == Json("sequence")) return check_sequence((*cue.title)["folder"].text_or(""));
  if (is_file(cue.source) || parse_call_source(cue.source)) return {};
  // Files that exist have returned above, so a source with a leading slash is a path without a
  // file and not an address.
  if (cue.source.starts_with('/')) return remark(CueHealth::Error, trf("File not found: {}", "Không tìm thấy tệp: {}", cue.source));
  const std::string address = lower_case(cue.source);
  if (!address.starts_with("https://") && !address.starts_with("http://")) {
    return remark(CueHealth::Error, tr("The web address must start with https:// or http://",
                                       "Địa chỉ web phải bắt đầu bằng https:// hoặc http://"));
  }
  // Other addresses end here without a remark; the fallback film is asked for only when this text
  // occurs somewhere in the address.
  if (address.find("canva.") == std::string::npos) return {};
  if (!cue.fallback_video) {
    return remark(CueHealth::Warning, tr("No fallback MP4 in case the network drops",
                                         "Chưa có MP4 dự phòng khi mất mạng"));
  }
  // Only the film's presence counts here. Whether it can be played is added by
  // check_further_videos.
  if (is_file(*cue.fallback_video)) return {};
  return remark(CueHealth::Warning,
                trf("Fallback MP4 not found: {}", "Không tìm thấy MP4 dự phòng: {}", *cue.fallback_video));
}

// The document is opened only when read_pdf_doc_info has no page count for it. An error is
// therefore reported only from the opening, not from the first attempt.
InputFinding check_pdf(const std::string& path) {
  std::optional<uint32_t> pages;
  if (const auto file = identify_pdf(path)) pages = read_pdf_doc_info(**file);
  if (!pages) {
    const auto opened = open_pdf_document(path);
    if (!opened) return remark(CueHealth::Error, opened.error().full());
    pages = opened->page_count;
  }
  return remark(CueHealth::Ok, trf("{} pages", "{} trang", *pages));
}

// Translates the outcome of check_video_conversion. A failed conversion is a warning, while a film
// that cannot be read is an error.
InputFinding check_video(const std::string& path) {
  const VideoCheck check = check_video_conversion(path);
  switch (check.kind) {
    case VideoCheck::PlaysAsIs: return {};
    case VideoCheck::Unreadable:
      return remark(CueHealth::Error, check.error);
    case VideoCheck::Ready:
      if (check.see_through) {
        return remark(CueHealth::Warning, trf("{} - see-through parts are black, use a WebM (VP9)",
                                              "{} - phần trong suốt bị đen, hãy dùng WebM (VP9)", check.reason));
      }
      return remark(CueHealth::Ok,
                    trf("{} - plays the H.264 copy made by Zuno", "{} - phát bản H.264 Zuno đã chuyển", check.reason));
    // The fraction is cut, not rounded: 0.999 shows as 99%, so 100% does not appear before
    // progress reaches 1. The size is named only when the copy is scaled.
    case VideoCheck::Converting: {
      const std::string size = check.scaled ? fmt::format(" {}×{}", check.scaled->w, check.scaled->h) : "";
      return remark(CueHealth::Warning, trf("{} - converting to H.264{}: {}%", "{} - đang chuyển sang H.264{}: {}%",
                                            check.reason, size, static_cast<int>(check.progress * 100)));
    }
    case VideoCheck::ConversionFailed:
      return remark(CueHealth::Warning, trf("{} and converting failed ({}) - convert it to MP4 H.264",
                                            "{} và chuyển mã lỗi ({}) - hãy chuyển sang MP4 H.264", check.reason,
                                            check.error));
  }
  return {};
}

// The further films that an input can play: those of its list, and the spare one. Asking about one has the copy made
// that it needs.
void check_further_videos(const Cue& cue, InputFinding& finding) {
  // An image list is left out, since its files are no films; the fallback film is added whatever
  // the kind.
  std::vector<std::string> files;
  if (cue.list && cue.kind == SourceKind::Video) files = cue.list->files;
  if (cue.fallback_video) files.push_back(*cue.fallback_video);
  for (const std::string& file : files) {
    // Missing files of a list have already been counted by check_list.
    if (!is_file(file)) continue;
    const InputFinding found = check_video(file);
    // Good news about a single film is dropped, or a long list would show a line for each
    // converted copy.
    if (found.health == CueHealth::Ok) continue;
    // A bad further film makes the input a warning at worst, even if the film itself is an error.
    // An error that the input already has is kept.
    if (finding.health != CueHealth::Error) finding.health = CueHealth::Warning;
    for (const std::string& issue : found.issues) {
      // The file's name tells the operator which film is meant. Names on disk can hold any bytes,
      // so it is made valid UTF-8 first.
      finding.issues.push_back(fmt::format("{}: {}", valid_utf8(path_file_name(file)), issue));
    }
  }
}

InputFinding check_file(const Cue& cue) {
  if (!is_file(cue.source)) {
    return remark(CueHealth::Error, trf("File not found: {}", "Không tìm thấy tệp: {}", cue.source));
  }
  std::error_code unreadable;
  // On failure file_size returns the largest number and not 0, so the error code has to be asked
  // as well.
  if (std::filesystem::file_size(cue.source, unreadable) == 0 || unreadable) {
    return remark(CueHealth::Error, tr("Empty file (0 bytes)", "Tệp rỗng (0 byte)"));
  }
  switch (cue.kind) {
    case SourceKind::Image: {
      // The header comes first, so a file that is no picture is turned away before a copy of it is
      // attempted.
      if (const auto size = read_image_size(cue.source); !size) return remark(CueHealth::Error, size.error().full());
      const auto shown = get_displayable_image(cue.source);
      return shown ? InputFinding{} : remark(CueHealth::Error, shown.error().full());
    }
    case SourceKind::Pdf: return check_pdf(cue.source);
    case SourceKind::Video: return check_video(cue.source);
    default:
      // A placeholder for the kinds that are not judged here. commit does not let it replace a
      // health that is already known.
      return remark(CueHealth::Unknown, tr("Analyzing with PowerPoint...", "Đang phân tích bằng PowerPoint..."));
  }
}

// The reader lives in the function, so it exists from the first call on, whoever makes it. No lock
// guards it: it has to be set before checks run on other threads.
std::function<LiveInputStatus(const std::string& key)>& live_status_reader() {
  static std::function<LiveInputStatus(const std::string& key)> reader;
  return reader;
}

InputFinding check_stream(const Cue& cue) {
  // Calling an empty std::function would throw, so without a reader a stream gets no remark.
  if (!live_status_reader()) return {};
  const LiveInputStatus status = live_status_reader()(live_key(cue));
  if (status.text.empty()) return {};
  const LiveChannelPtr channel = find_live_channel(live_key(cue));
  // There may be no channel for the key; the status alone then decides.
  const bool flawed = channel && channel->get_live_status().flawed;
  return remark(status.receiving && !flawed ? CueHealth::Ok : CueHealth::Warning, status.text);
}

// The cue may have been edited or removed since the batch was put together.
void commit(App& app, const Uuid& id, InputFinding finding) {
  // Held to the end, so that the place found stays valid until the new cue is stored there.
  auto show = app.shared->show.lock();
  const auto place = std::ranges::find_if(show->cues, [&](const CuePtr& cue) { return cue->id == id; });
  if (place == show->cues.end()) return;
  // "Still analyzing" must not wipe out a result that came in earlier.
  if (finding.health == CueHealth::Unknown && (*place)->health != CueHealth::Unknown) return;
  // An equal result leaves the pointer as it is, so an unchanged cue is not exchanged for a twin.
  if ((*place)->health == finding.health && (*place)->issues == finding.issues) return;
  // Others may hold the old cue and read it without the lock, so a copy is changed and then
  // swapped in.
  auto checked = std::make_shared<Cue>(**place);
  checked->health = finding.health;
  checked->issues = std::move(finding.issues);
  *place = std::move(checked);
}

}  // namespace

void set_live_status_reader(std::function<LiveInputStatus(const std::string& key)> reader) {
  live_status_reader() = std::move(reader);
}

// List and layers are asked before the kind: an image list has the kind Image too, and would
// otherwise be checked as a single file.
static InputFinding check_source(const Cue& cue, const std::vector<CuePtr>& show) {
  if (cue.list) return check_list(cue);
  if (cue.layers) return check_layers(cue, show);
  switch (cue.kind) {
    case SourceKind::WebPage: return check_web_page(cue);
    case SourceKind::Camera: return {};
    case SourceKind::Stream: return check_stream(cue);
    default: return check_file(cue);
  }
}

// The order matters: check_further_videos only adds to a finding and needs to know whether it is
// already an error.
InputFinding check_input(const Cue& cue, const std::vector<CuePtr>& show) {
  InputFinding finding = check_source(cue, show);
  check_further_videos(cue, finding);
  return finding;
}

void run_input_check(App& app, const std::vector<CuePtr>& cues) {
  const auto publish = [&app] { app.shared->autosave_and_emit_show(); };
  // The show is fetched anew for each cue, so layers are judged by what exists now and not when
  // the batch began. Both arguments are worked out before commit locks the show, so a slow file
  // does not block it.
  visit_by_folder(cues, [&app](const Cue& cue) { commit(app, cue.id, check_input(cue, app.shared->cues())); }, publish);
  publish();
}

}  // namespace zuno
