/*
 * Has PDF pages drawn ahead of time and reports how far that has come. Each readable PDF cue is
 * identified and handed to the render queue together with the distinct picture sizes of the
 * channels; the drawing itself isn't done here. The pump compares the queue's progress with what
 * it sent last, and identifies the files again from time to time.
 */
#include "media/pdf_planning.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <thread>

#include "base/json.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "engine/media_file.h"
#include "media/folder_visits.h"
#include "media/pdf_renderer.h"
#include "output/channels.h"
#include "output/geometry.h"
#include "state/app.h"
#include "state/events.h"

namespace zuno {
namespace {

// Every picture size in use, the smallest first.
std::vector<Size> picture_sizes(App& app) {
  std::vector<Size> sizes;
  for (const ChannelPtr& channel : list_channels(app)) sizes.push_back(compute_output_size(*channel));
  // Equal sizes have to stand side by side for std::unique. Screens of 1920x1080, 1280x720 and
  // 1920x1080 leave 1280x720 and 1920x1080.
  const auto order = [](Size a, Size b) { return std::pair(a.w, a.h) < std::pair(b.w, b.h); };
  std::sort(sizes.begin(), sizes.end(), order);
  sizes.erase(std::unique(sizes.begin(), sizes.end()), sizes.end());
  return sizes;
}

std::string progress_json(const std::vector<PrerenderProgress>& all) {
  std::string json = "[";
  for (const PrerenderProgress& document : all) {
    if (json.size() > 1) json += ',';
    json += "{\"path\":";
    // A path on Linux can hold bytes that aren't UTF-8, which JSON can't carry.
    append_json_string(json, valid_utf8(document.path));
    json += fmt::format(",\"done\":{},\"total\":{},\"pages\":{},\"size\":[{},{}]}}", document.done, document.total,
                        document.pages, document.size.w, document.size.h);
  }
  return json + "]";
}

// What is chosen again comes on air as its file is then. Often nobody else looks at it meanwhile.
void look_for_edits(const App& app) {
  for (const CuePtr& cue : app.shared->cues()) {
    if (cue->kind != SourceKind::Pdf) continue;
    read_in_time(cue->source, std::chrono::milliseconds(250), [path = cue->source] {
      std::error_code gone;
      // A file written 0.4 s ago waits for a later round, one written 3 s ago is identified now. A
      // time in the future doesn't hold it back.
      const auto age = std::filesystem::file_time_type::clock::now() - std::filesystem::last_write_time(path, gone);
      const bool may_be_half_there = age > std::chrono::seconds(0) && age < std::chrono::seconds(1);
      // Called for its side effect: it records the file's present key as the latest, which
      // is_latest compares with.
      if (!gone && !may_be_half_there) (void)identify_pdf(path);
    });
  }
}

}  // namespace

void plan_pdf_prerender(App& app, const std::vector<CuePtr>& cues) {
  visit_by_folder(cues, [sizes = picture_sizes(app)](const Cue& cue) {
    if (cue.kind != SourceKind::Pdf || !is_file(cue.source)) return;
    if (const auto file = identify_pdf(cue.source)) pdf_renderer().queue.plan(*file, sizes);
  });
}

void replan_pdf_prerender(App& app) { plan_pdf_prerender(app, app.shared->cues()); }

void withdraw_pdf_prerender(const std::string& path) { pdf_renderer().queue.withdraw_plan(path); }

void prerender_progress_pump(const App& app) {
  std::vector<PrerenderProgress> sent;
  for (int turn = 0; !app.exiting; ++turn) {
    if (turn % 4 == 0) look_for_edits(app);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    std::vector<PrerenderProgress> now = pdf_renderer().queue.progress();
    // Nothing is sent before the first document is planned, but an empty list is once the last has
    // been withdrawn.
    if (now == sent) continue;
    emit_event("main", "prerender", progress_json(now));
    sent = std::move(now);
  }
}

}  // namespace zuno
