/*
 * Draws PDF pages and thumbnails in the background and lets views ask for them. A supervising loop
 * takes jobs from the queue and runs each on a thread of its own, so that a read that hangs costs
 * one worker and not the loop. A page that was asked for goes into the page cache first, then
 * those who wait are answered, and then it is written to the disk. Views look into the same cache
 * and queue and draw nothing themselves. make_pdf_renderer must come first, and start before
 * anyone waits for a job.
 */
#include "media/pdf_renderer.h"

#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <future>
#include <set>
#include <system_error>

#include "base/json.h"
#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "engine/media_file.h"
#include "media/media_cache.h"
#include "media/pdf_document.h"
#include "media/picture.h"
#include "model/atomic_file.h"
#include "platform/picture_files.h"
#include "platform/picture_scaling.h"

namespace zuno {
namespace {

constexpr const char* log_target = "zuno::pdf_render";
constexpr size_t most_open_documents = 4;
// The limit is looked at only between waits of usual_page: a job that still runs after 18 s gets
// another 3 s, so it is given up after about 21 s, not 20.
constexpr std::chrono::seconds usual_page(3), longest_page(20);

Result<BgraImage> load_page(const std::filesystem::path& path) { return decode_page_jpeg(TRY(read_page_jpeg(path))); }

BgraImage fit_picture(const BgraImage& picture, Size box) {
  const Size size = fit_size(picture.width, picture.height, box);
  const PixelView pixels{picture.bytes.data(), size_t{4} * picture.width, static_cast<int32_t>(picture.width),
                         static_cast<int32_t>(picture.height)};
  return {scale_picture(pixels, size), static_cast<uint32_t>(size.w), static_cast<uint32_t>(size.h)};
}

// The page as it was drawn for a screen of another size.
Result<BgraImage> load_page_of_any_size(const PdfFile& file, uint32_t page) {
  // The underscore ends the number: "pp1_" does not match a file of page 12, which begins with
  // "pp12_".
  const std::string beginning = fmt::format("pp{}_", page);
  std::error_code code;
  // With an error code instead of exceptions, a folder that is gone simply ends the loop. The
  // order of entries is unspecified, so the first readable size wins, not the best one.
  for (std::filesystem::directory_iterator entry(file.folder, code), end; !code && entry != end; entry.increment(code)) {
    if (!entry->path().filename().native().starts_with(beginning)) continue;
    if (auto picture = load_page(entry->path())) return picture;
  }
  return fail("the page was never drawn");
}

// One thread's share of the work, with documents that no other thread touches.
class Worker {
 public:
  Worker(PdfRenderer& renderer, const std::function<void()>& page_done)
      : queue_(renderer.queue), cache_(renderer.cache), page_done_(page_done) {}

  // On a thread that ends with this job.
  void serve(const PdfRenderQueue::Taken& taken) {
    thread_ = gettid();
    std::function<void()> afterwards;
    // Stands if `run` never gets as far as returning a result, so that finish still has a failure
    // to report.
    Result<> outcome = fail("the job was given up");
    guarded("PDF page", [&] { outcome = run(taken, afterwards); });
    if (!outcome) {
      const std::string text = outcome.error().full();
      const std::string path = valid_utf8(taken.job.file->path);
      // The page number is left out of the comparison on purpose: pages 1, 2 and 3 failing alike
      // give one line. Only the last message is remembered, so two files failing in turn are both
      // logged again.
      if (told_ != path + text) {
        told_ = path + text;
        log_message(LogLevel::Warn, log_target,
                    trf("Render PDF {} page {} failed: {}", "Render PDF {} trang {} lỗi: {}", path, taken.job.page, text));
      }
    }
    // Before `afterwards`, so that nobody waits for the disk to see a page. The supervising loop
    // does wait for both, and its time limit covers the writing too.
    queue_.finish(taken, outcome);
    if (page_done_) page_done_();
    if (afterwards) {
      guarded("PDF page on disk", afterwards);
      if (page_done_) page_done_();
    }
  }

  // Whatever it still draws gets the processor when nobody else wants it.
  void give_way() const { setpriority(PRIO_PROCESS, static_cast<id_t>(thread_.load()), 19); }

 private:
  struct Document {
    OpenPdf pdf;
    bool current = false;  // still the version that was asked for; else nothing of it goes to the disk
  };

  // What is left to do once the waiting are answered goes into `afterwards`.
  Result<> run(const PdfRenderQueue::Taken& taken, std::function<void()>& afterwards) {
    const PdfJob& job = taken.job;
    if (is_made(job)) return {};  // then its drive may have gone away
    // A failure is not returned at once: a page of a file that is gone or has changed may still be
    // made from one drawn earlier.
    auto opened = open(job.file);
    // What is being shown stays when its screen gets another size.
    if (job.kind == PdfJobKind::Page && !(opened && (*opened)->current) && fit_drawn_page(job)) return {};
    if (!opened) return fail(tr("open PDF", "mở PDF"), opened.error());
    const Document& document = **opened;
    switch (job.kind) {
      // Opening the document was the whole job: `open` has already given the page count to the
      // queue.
      case PdfJobKind::Info: return {};
      case PdfJobKind::Plan: queue_.expand_plan(taken, document.pdf.page_count); return {};
      case PdfJobKind::Page: return make_page(document, job, afterwards);
      case PdfJobKind::Pre: return prerender(document, job);
      case PdfJobKind::Thumb: return make_thumbnail(document, job);
    }
    return {};
  }

  // The pointer holds until the next call, which may replace the entry or clear them all. A known
  // document that can no longer be read is opened again and takes the old one's place.
  Result<const Document*> open(const PdfFilePtr& file) {
    const auto known = documents_.find(file->key);
    if (known != documents_.end() && can_be_read(known->second.pdf)) return &known->second;
    // All are dropped at once, not the oldest: the fifth document leaves itself as the only one
    // open.
    if (documents_.size() >= most_open_documents) documents_.clear();
    Document document{TRY(open_pdf_document(file->path))};
    // Hashed after opening, so that a file replaced before or while it was opened is not taken for
    // the version asked for. A hash that fails counts as a different version.
    const auto key = hash_media_file(file->path);
    document.current = key && *key == file->key;
    const uint32_t pages = document.pdf.page_count;
    queue_.set_page_count(file->key, pages);
    // A missing or unreadable doc.json gives an empty optional, which differs from any number, so
    // it is written then as well.
    if (document.current && read_pdf_doc_info(*file) != pages) {
      const std::string text = fmt::format("{{\"pages\":{}}}", pages);
      (void)write_cache_file(file->folder / "doc.json", text.data(), text.size());
    }
    return &(documents_[file->key] = std::move(document));
  }

  // In this run of the program or an earlier one.
  bool is_made(const PdfJob& job) {
    const std::filesystem::path page_file = job.file->page_file(job.page, job.box);
    switch (job.kind) {
      // What these jobs are for comes from the opened document, so they always go on to `open`.
      case PdfJobKind::Info:
      case PdfJobKind::Plan: return false;
      case PdfJobKind::Page: {
        const std::string key = job.file->page_key(job.page, job.box);
        if (cache_.contains(key)) return true;
        // The bytes go into the cache as they are. Only the two ends of the JPEG are checked here;
        // nothing is decoded.
        auto stored = read_page_jpeg(page_file);
        if (stored) cache_.insert(key, std::move(*stored));
        return stored.has_value();
      }
      case PdfJobKind::Pre:
        if (!is_file(page_file)) return false;
        [[fallthrough]];
      case PdfJobKind::Thumb:
        if (!is_file(job.file->thumbnail_file(job.page))) return false;
        // The queue answers has_thumbnail from memory, so a file left by an earlier run has to be
        // made known to it.
        queue_.add_thumbnail(job.file->key, job.page);
        return true;
    }
    return false;
  }

  // The result goes into memory only. On the disk, is_made would later take the scaled copy for a
  // page drawn at this size.
  Result<> fit_drawn_page(const PdfJob& job) {
    const BgraImage picture = TRY(load_page_of_any_size(*job.file, job.page));
    cache_.insert(job.file->page_key(job.page, job.box), TRY(encode_page_jpeg(fit_picture(picture, job.box))));
    return {};
  }

  Result<> make_page(const Document& document, const PdfJob& job, std::function<void()>& afterwards) {
    const std::string key = job.file->page_key(job.page, job.box);
    const std::filesystem::path page_file = job.file->page_file(job.page, job.box);
    // Shared, because a std::function must be copyable and copying it should not copy the pixels.
    auto picture = std::make_shared<BgraImage>(TRY(render_pdf_page(document.pdf, job.page, job.box)));
    auto jpeg = TRY(encode_page_jpeg(*picture));
    cache_.insert(key, jpeg);
    if (document.current) {
      // Captures values, since the locals are gone when serve calls it. Failures to write are
      // ignored: the page is in memory already and can be drawn again.
      afterwards = [this, file = job.file, page = job.page, page_file, picture, jpeg = std::move(jpeg)] {
        (void)write_cache_file(page_file, jpeg.data(), jpeg.size());
        (void)write_thumbnail(*file, page, *picture);
      };
    }
    return {};
  }

  Result<> prerender(const Document& document, const PdfJob& job) {
    if (!document.current) return {};  // the file has changed; its new version has a plan of its own
    const std::filesystem::path page_file = job.file->page_file(job.page, job.box);
    // is_made also says no when just the thumbnail is missing; the stored page then saves drawing
    // it again.
    if (const auto picture = load_page(page_file)) return write_thumbnail(*job.file, job.page, *picture);
    const BgraImage picture = TRY(render_pdf_page(document.pdf, job.page, job.box));
    auto jpeg = TRY(encode_page_jpeg(picture));
    // The result is held back until the cache has been served, so that a full disk does not keep
    // the page from someone who waits for it.
    const auto written = write_cache_file(page_file, jpeg.data(), jpeg.size());
    // Someone has asked for this very page meanwhile.
    if (queue_.is_wanted({job.file, PdfJobKind::Page, job.page, job.box})) {
      cache_.insert(job.file->page_key(job.page, job.box), std::move(jpeg));
    }
    if (!written) return written;
    return write_thumbnail(*job.file, job.page, picture);
  }

  Result<> make_thumbnail(const Document& document, const PdfJob& job) {
    if (!document.current) return {};
    // The page will be made for the screens as well: drawing it once serves both.
    if (const auto progress = queue_.progress_of(job.file->path)) {
      // Runs at once, inside this thumbnail job. A later Pre job for the same page and size finds
      // both files in is_made and ends there.
      return prerender(document, {job.file, PdfJobKind::Pre, job.page, progress->size});
    }
    return write_thumbnail(*job.file, job.page, TRY(render_pdf_page(document.pdf, job.page, thumbnail_box)));
  }

  Result<> write_thumbnail(const PdfFile& file, uint32_t page, const BgraImage& picture) {
    const std::filesystem::path path = file.thumbnail_file(page);
    if (!is_file(path)) {
      std::error_code shows_in_the_write;
      std::filesystem::create_directories(file.folder, shows_in_the_write);
      // Written under another name and then moved, so that a reader never meets half a picture at
      // the final path.
      const std::filesystem::path temporary = temporary_name(path);
      TRY(write_png(temporary, fit_picture(picture, thumbnail_box)));
      TRY(put_in_place(temporary, path));
    }
    // Only once the file is in place, because View::thumbnail hands out its path from this moment.
    queue_.add_thumbnail(file.key, page);
    return {};
  }

  // These references belong to the renderer. A worker that was set aside may go on using them, so
  // the renderer must outlive it.
  PdfRenderQueue& queue_;
  PageCache& cache_;
  const std::function<void()>& page_done_;
  std::unordered_map<std::string, Document> documents_;  // by the key of their version
  std::string told_;  // a full disk fails every page: one line says so
  // Written by the thread of the job and read by the supervising one in give_way.
  std::atomic<pid_t> thread_{0};
};

// Pages whose thumbnails lie in the document's folder.
std::set<uint32_t> list_thumbnails(const PdfFile& file, uint32_t pages) {
  // One pass over the folder instead of a question to the disk for each page; a missing folder
  // gives an empty set.
  std::set<std::string> names;
  std::error_code code;
  for (std::filesystem::directory_iterator entry(file.folder, code), end; !code && entry != end; entry.increment(code)) {
    names.insert(entry->path().filename().string());
  }
  std::set<uint32_t> found;
  for (uint32_t page = 1; page <= pages; ++page) {
    if (names.contains(file.thumbnail_file(page).filename().string())) found.insert(page);
  }
  return found;
}

// Holds no pictures and no states: each answer comes afresh from the cache or the queue. Its
// wishes carry its client number, so the destructor can withdraw them together.
class View final : public PdfView {
 public:
  View(PdfRenderer& renderer, PdfFilePtr file, uint32_t pages)
      : queue_(renderer.queue), cache_(renderer.cache), file_(std::move(file)), pages_(pages),
        client_(queue_.new_client()) {}
  ~View() override {
    if (!kept_.empty()) cache_.unpin(kept_);
    queue_.withdraw(client_);
  }

  uint32_t page_count() const override { return pages_; }
  bool outdated() override { return !is_latest(*file_); }

  void want_page(uint32_t page, Size box, PdfPriority priority) override {
    // Only memory counts here. A page that lies on the disk still needs a job, which is_made then
    // ends early.
    if (cache_.contains(file_->page_key(page, box))) return;
    // Indexed by the value of PdfPriority, so both must keep the same order.
    static constexpr PdfUrgency urgencies[] = {PdfUrgency::Now, PdfUrgency::Next, PdfUrgency::Preview,
                                               PdfUrgency::PreviewNext};
    queue_.enqueue(job(page, box), urgencies[static_cast<int>(priority)], client_);
  }

  PdfPageState page_state(uint32_t page, Size box) override {
    // In this order: a page goes into the cache before its job ends.
    const bool wanted = queue_.is_wanted(job(page, box));
    // Asked the other way round, a page finished between the two questions would be neither in the
    // cache nor wanted, and would be called Missing.
    if (cache_.contains(file_->page_key(page, box))) return PdfPageState::Ready;
    // Comes before `wanted`, since the queue may also name a reason while the job is still
    // waiting.
    if (queue_.failure(job(page, box))) return PdfPageState::Failed;
    return wanted ? PdfPageState::Queued : PdfPageState::Missing;
  }

  std::string page_error(uint32_t page, Size box) override { return queue_.failure(job(page, box)).value_or(""); }
  std::string page_address(uint32_t page, Size box) override { return "zupage:" + file_->page_key(page, box); }

  void keep_page(uint32_t page, Size box) override {
    std::string key = file_->page_key(page, box);
    // Otherwise the same key would be pinned and then unpinned below.
    if (key == kept_) return;
    // The new page is pinned before the old one is let go, so at no moment is neither of them
    // held.
    cache_.pin(key);
    if (!kept_.empty()) cache_.unpin(kept_);
    kept_ = std::move(key);
  }

  void promote_pages(uint32_t first, uint32_t last) override { queue_.promote(file_, first, last); }

  void want_thumbnails() override {
    for (uint32_t page = 1; page <= pages_; ++page) {
      if (queue_.has_thumbnail(file_->key, page)) continue;
      queue_.enqueue({file_, PdfJobKind::Thumb, page, thumbnail_box}, PdfUrgency::Background, client_);
    }
  }

  std::string thumbnail(uint32_t page) override {
    return queue_.has_thumbnail(file_->key, page) ? file_->thumbnail_file(page).string() : std::string();
  }

 private:
  PdfJob job(uint32_t page, Size box) const { return {file_, PdfJobKind::Page, page, box}; }

  PdfRenderQueue& queue_;
  PageCache& cache_;
  const PdfFilePtr file_;
  const uint32_t pages_;
  const uint64_t client_;
  std::string kept_;  // key of the page being shown
};

std::unique_ptr<PdfRenderer>& the_renderer() {
  static auto& renderer = *new std::unique_ptr<PdfRenderer>;  // threads use it until the process is gone
  return renderer;
}

}  // namespace

void PdfRenderer::start() {
  start_detached("zuno-pdf-0", [this] { work(true); });
  start_detached("zuno-pdf-1", [this] { work(false); });
}

// This loop never touches a document. It starts the next job only when the last has ended or its
// worker has been replaced, so no two threads share a Worker.
void PdfRenderer::work(bool urgent_only) {
  using Clock = std::chrono::steady_clock;
  auto worker = std::make_shared<Worker>(*this, page_done_);
  while (const auto taken = queue.take(urgent_only)) {
    // Shared with the thread, which may fulfil it long after this loop has moved on.
    const auto ended = std::make_shared<std::promise<void>>();
    const auto end = ended->get_future();
    const bool has_begun = start_detached("zuno-pdf-page", [worker, taken = *taken, ended] {
      worker->serve(taken);
      ended->set_value();
    });
    if (!has_begun) {
      // Without this the job would count as running for ever and those who wait would get no
      // answer.
      queue.finish(*taken, fail("no thread can be started"));
      continue;
    }
    const Clock::time_point limit = Clock::now() + longest_page;
    bool is_done = false, is_endless = false;
    // A job that has ended wins over the time limit, and the drive is asked only when neither
    // holds.
    while (!(is_done = end.wait_for(usual_page) == std::future_status::ready) && !(is_endless = Clock::now() > limit) &&
           does_drive_answer(taken->job.file->path)) {}
    if (is_done) continue;
    // Its drive has gone away, and with it whoever reads there; or it takes minutes or years to draw.
    const std::string why = is_endless ? trf("PDF render exceeded {} s", "render PDF quá {} s", longest_page.count()) : "";
    queue.set_aside(*taken, why);
    worker->give_way();
    // The stuck thread still uses the old worker and its documents, and keeps it alive through its
    // own pointer. The new one starts with no document open.
    worker = std::make_shared<Worker>(*this, page_done_);
    if (page_done_) page_done_();
  }
}

std::optional<uint32_t> read_pdf_doc_info(const PdfFile& file) {
  const auto text = read_file(file.folder / "doc.json", 1000);
  if (!text) return {};
  const auto info = parse_json(*text);
  if (!info) return {};
  const uint64_t* pages = (*info)["pages"].as_unsigned();
  // Such a count is treated like a missing file, so that page_count goes on to open the document.
  if (!pages || *pages == 0 || *pages > UINT32_MAX) return {};
  return static_cast<uint32_t>(*pages);
}

Result<uint32_t> PdfRenderer::page_count(const PdfFilePtr& file) {
  if (const auto known = queue.page_count(file->key)) return *known;
  if (const auto stored = read_pdf_doc_info(*file)) {
    queue.set_page_count(file->key, *stored);
    return *stored;
  }
  // The reply carries no number: `open` stores the count in the queue before the job is finished,
  // and it is read from there.
  TRY(queue.submit_and_wait({file, PdfJobKind::Info, 0, {}}, std::chrono::seconds(60)));
  if (const auto known = queue.page_count(file->key)) return *known;
  return fail(tr("cannot read the PDF page count", "không đọc được số trang PDF"));
}

Result<std::unique_ptr<PdfView>> PdfRenderer::open_view(const std::string& path) {
  PdfFilePtr file = TRY(identify_pdf(path));
  const uint32_t pages = TRY(page_count(file));
  // Before the view exists, so that want_thumbnails skips those already on the disk.
  queue.set_thumbnails(file->key, list_thumbnails(*file, pages));
  return std::make_unique<View>(*this, std::move(file), pages);
}

PdfRenderer& pdf_renderer() { return *the_renderer(); }
// Starts no threads; until start() is called, jobs only pile up.
void make_pdf_renderer(std::function<void()> page_done) {
  the_renderer() = std::make_unique<PdfRenderer>(std::move(page_done));
}

}  // namespace zuno
