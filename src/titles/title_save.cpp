#include "titles/title_save.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <system_error>

#include "base/base64.h"
#include "base/file_descriptor.h"
#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/write_all.h"
#include "engine/requests.h"
#include "model/atomic_file.h"
#include "model/title_pictures.h"
#include "output/overlays.h"
#include "output/web_pages.h"
#include "platform/picture_files.h"
#include "state/data_dir.h"
#include "state/events.h"
#include "state/input_check.h"

namespace zuno {

namespace fs = std::filesystem;

namespace {

constexpr size_t largest_image = size_t{3} << 20;

Result<fs::path> page_file(const Uuid& id) {
  const fs::path folder = data_subdir("cache") / "titles";
  std::error_code problem;
  fs::create_directories(folder, problem);
  if (problem) return std::unexpected(system_error(problem.value()));
  return folder / (id.text() + ".html");
}

// Answers whether there was another one, or none. In one step, so that a full disk never leaves half a title behind the
// one on air. Without waiting for the disk: after a power cut the page is made again from the show.
Result<bool> replace_page(const fs::path& path, std::string_view page) {
  std::error_code is_new;
  if (fs::file_size(path, is_new) == page.size() && read_file(path, page.size()).value_or("") == page) return false;
  const fs::path fresh = path.native() + ".new";
  const auto give_up = [&] {
    const Error why = system_error(errno);
    unlink(fresh.c_str());
    return std::unexpected(why);
  };
  FileDescriptor file(open(fresh.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
  if (!file) return give_up();
  if (const auto written = write_all(file.get(), page); !written) {
    unlink(fresh.c_str());
    return std::unexpected(written.error());
  }
  if (rename(fresh.c_str(), path.c_str()) != 0) return give_up();
  return true;
}

Cue new_title_cue(const Uuid& id) {
  Cue cue;
  cue.id = id;
  cue.kind = SourceKind::WebPage;
  cue.muted = true;
  return cue;
}

// Whoever changes a title holds this from reading it to showing it: of two changes at once, none is lost.
std::mutex& one_at_a_time() {
  static auto& lock = *new std::mutex;
  return lock;
}

// What the screens know each title's page by. A show that is opened again finds its titles on air, and they are to go on
// without a new entrance. Belongs to whoever holds the lock above.
std::map<Uuid, uint64_t>& page_versions() {
  static auto& versions = *new std::map<Uuid, uint64_t>;
  return versions;
}

// `edited` is the input that the title was made from; without one it may be new.
Result<> store(App& app, const Uuid& id, DrawnTitle title, const CuePtr& edited) {
  const fs::path path = TRY(page_file(id));
  TRY(replace_page(path, with_title_pictures(std::move(title.page))));
  take_out_title_pictures(title.title);

  CuePtr saved;
  bool is_new = false;
  {
    auto show = app.shared->show.lock();
    const auto found = std::ranges::find(show->cues, id, &Cue::id);
    is_new = found == show->cues.end();
    if (edited && (is_new || (*found)->title != edited->title)) return {};  // removed, or another show is open
    auto cue = std::make_shared<Cue>(is_new ? new_title_cue(id) : **found);
    cue->source = path.native();
    const std::string_view name = trimmed(title.name);
    cue->display_name = name.empty() ? "Title" : name;
    cue->title = std::move(title.title);
    if (title.live.is_null() || cue->page_version == 0) cue->page_version = next_state_number();
    page_versions()[id] = cue->page_version;
    saved = std::move(cue);
    is_new ? show->cues.push_back(saved) : void(*found = saved);
  }
  app.shared->autosave_and_emit_show();
  forget_unused_title_pictures(app.shared->cues());

  if (is_new) {
    log_info("zuno::titles", "{}", trf("Added title \"{}\"", "Đã thêm title \"{}\"", saved->display_name));
    spawn_input_check(app, {saved});
    return {};
  }
  app.engine->send(request::CueUpdated{saved});
  renew_overlays(app, *saved);  // for live texts, too: an overlay may show the page from before the show was opened anew
  if (title.live.as_object()) send_to_shown_title(app, *saved, title.live);
  return {};
}

}  // namespace

Result<Uuid> save_title(App& app, std::optional<Uuid> known, DrawnTitle title) {
  const Uuid id = known ? *known : TRY(new_uuid());
  const std::lock_guard held(one_at_a_time());
  if (const CuePtr cue = app.shared->find_cue(id); cue && !cue->title) {
    return fail(trf("\"{}\" is not a title", "\"{}\" không phải title", cue->display_name));
  }
  TRY(store(app, id, std::move(title), nullptr));
  return id;
}

Result<> edit_title(App& app, const Uuid& id, const TitleEdit& edit) {
  const std::lock_guard held(one_at_a_time());
  const CuePtr newest = app.shared->find_cue(id);
  if (!newest || !newest->title) return {};
  DrawnTitle title = TRY(edit(*newest));
  return title.title.is_null() ? Result<>() : store(app, id, std::move(title), newest);
}

Result<> write_title_pages(App& app, const std::vector<CuePtr>& titles, const TitlePageMaker& make_page) {
  Result<> done;
  std::vector<CuePtr> written;
  const auto write_page = [&](const Uuid& id) -> Result<> {
    const std::lock_guard held(one_at_a_time());
    const CuePtr newest = app.shared->find_cue(id);
    if (!newest || !newest->title || newest->page_version) return {};  // the show has changed meanwhile
    const fs::path path = TRY(page_file(id));
    const bool is_new = TRY(replace_page(path, with_title_pictures(TRY(make_page(*newest)))));
    uint64_t& version = page_versions()[id];
    if (is_new || version == 0) version = next_state_number();
    auto show = app.shared->show.lock();
    const auto found = std::ranges::find(show->cues, id, &Cue::id);
    if (found == show->cues.end()) return {};
    auto cue = std::make_shared<Cue>(**found);
    cue->source = path.native();
    cue->page_version = version;
    written.push_back(*found = std::move(cue));
    return {};
  };
  for (const CuePtr& each : titles) {
    if (const auto page = write_page(each->id); !page) done = page;
  }
  if (written.empty()) return done;
  app.shared->autosave_and_emit_show();
  spawn_input_check(app, written);
  return done;
}

void remove_title_page(App& app, const Uuid& id) {
  const std::lock_guard held(one_at_a_time());
  if (const CuePtr newest = app.shared->find_cue(id); newest && newest->page_version) return;
  std::error_code was_missing;
  if (const auto path = page_file(id)) fs::remove(*path, was_missing);
}

void send_to_shown_title(App& app, const Cue& cue, const Json& values) {
  const std::string page = "file://" + percent_encoded(cue.source) + page_version_mark(cue);
  const std::string src = cue.source + page_version_mark(cue);
  for (const ChannelPtr& channel : list_all_channels(app)) {
    update_title_page(*channel, page, values);
    const auto shows_it = [&](const auto& slot) { return slot && slot->cue_id == cue.id; };
    if (std::ranges::any_of(get_overlay_slots(*channel, false), shows_it)) send_title_values(*channel, src, values);
  }
}

Result<> begin_title_animation(App& app, const Cue& cue, std::string_view storyboard) {
  if (!cue.title || (*cue.title)["template"] == Json("sequence")) {
    return fail(tr("TitleBeginAnimation: that input is not a title", "TitleBeginAnimation: input đó không phải title"));
  }
  storyboard = trimmed(storyboard);
  if (storyboard.empty() || storyboard.size() > 60) {
    return fail("Value: storyboard name (TransitionIn, TransitionOut, ...)");
  }
  send_to_shown_title(app, cue, Json(Json::Object{{"__anim", storyboard}}));
  return {};
}

Result<std::string> read_title_image(const std::string& path) {
  const std::string extension = lower_ascii(path_extension(path));
  std::string_view mime;
  if (extension == "png") mime = "image/png";
  if (extension == "jpg" || extension == "jpeg") mime = "image/jpeg";
  if (extension == "webp") mime = "image/webp";
  if (extension == "gif") mime = "image/gif";
  if (extension == "svg") mime = "image/svg+xml";
  if (mime.empty()) {
    return fail(tr("Use a PNG, JPG, WEBP, GIF or SVG image", "Hãy dùng ảnh PNG, JPG, WEBP, GIF hoặc SVG"));
  }
  // Anybody who may set a title's picture names the file: it can be of any size.
  const std::string bytes = TRY(read_file(path, largest_image + 1));
  if (bytes.size() > largest_image) {
    return fail(tr("The image is too large for a title (over 3 MB)", "Ảnh quá lớn cho title (trên 3 MB)"));
  }
  return picture_data_url(mime, bytes);
}

std::string small_title_picture(std::string picture, uint32_t width) {
  const size_t comma = picture.find(',');
  if (comma == std::string::npos || picture.starts_with("data:image/svg")) return picture;
  const auto small = smaller_copy(decode_base64(std::string_view(picture).substr(comma + 1)), width * (width * 9.0 / 16));
  if (!small || small->bytes.size() * 4 / 3 >= picture.size()) return picture;
  return picture_data_url(small->see_through ? "image/png" : "image/jpeg", small->bytes);
}

}  // namespace zuno
