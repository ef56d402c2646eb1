/*
 * Opens a document in the background and then moves pages through two slots: wanted_ is the page
 * asked for, shown_ the one on the screen. goto_item() fills either of them, depending on whether
 * the page is already drawn, and poll() moves a wanted page over once it is ready. Because shown_
 * is left alone until then, a slow page leaves the former one standing. The session's state
 * decides whether output_view() gives out anything at all, and Program reaches Ready later than
 * Preview.
 */
#include "engine/sessions/pdf_session.h"

#include <algorithm>

#include "base/text.h"
#include "engine/media_file.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto first_page_limit = 30s;   // for a page that is to go on air
constexpr auto thumbnail_pause = 500ms;  // each batch of new ones sends the console the whole list again
// From page 5 of 100 this promotes pages 6 to 17; near the end the range stops at the last page.
constexpr uint32_t promoted_pages = 12;

}  // namespace

PdfSession::PdfSession(CuePtr cue, bool live, ContextPtr context)
    : SourceSession(std::move(cue), live), context_(std::move(context)) {}

Result<> PdfSession::prepare(uint32_t start_index) {
  state_ = SessionState::Loading;
  // Kept as given, since the page count is not known yet; goto_item() clamps it once the document
  // is open.
  current_ = start_index;
  prepared_at_ = Clock::now();
  opening_.start(*context_, [path = cue()->source, services = context_->services]() -> Result<std::unique_ptr<PdfView>> {
    TRY(check_media_file(path));
    return services->open_pdf(path);
  });
  return {};
}

void PdfSession::set_failed(std::string reason) {
  state_ = SessionState::Error;
  error_ = std::move(reason);
}

void PdfSession::opened(Result<std::unique_ptr<PdfView>> result) {
  if (!result) return set_failed(result.error().full());
  view_ = std::move(*result);
  pages_ = view_->page_count();
  if (pages_ == 0) return set_failed(std::string(tr("PDF not loaded", "PDF chưa nạp")));
  thumbnails_.assign(pages_, {});
  // Brings the start page into range, so 0 becomes 1 and 99 of 10 becomes 10. It must run before
  // the state is chosen below, as a page that is already drawn fills shown_ right here.
  goto_item(current_);
  // Preview shows a page whenever it comes; Program changes only when there is something to show.
  if (!is_live() || shown_) state_ = SessionState::Ready;
  view_->want_thumbnails();
}

Result<> PdfSession::goto_item(uint32_t item) {
  if (pages_ == 0) return fail(tr("PDF not loaded", "PDF chưa nạp"));
  // Moves at once, ahead of the picture: status() names the page asked for while shown_ may still
  // hold the former one. Repeated steps therefore count on from the request.
  current_ = std::clamp(item, 1u, pages_);
  // The message belonged to the page asked for before.
  warning_.reset();
  Picture picture{current_, context_->screen->picture_size()};
  if (view_->page_state(picture.page, picture.box) == PdfPageState::Ready) {
    put_up(picture);
  } else {
    wanted_ = picture;
    view_->want_page(picture.page, picture.box, is_live() ? PdfPriority::OnAir : PdfPriority::Preview);
  }
  for (uint32_t page : neighbours()) {
    view_->want_page(page, picture.box, is_live() ? PdfPriority::NextOnAir : PdfPriority::NextInPreview);
  }
  if (is_live() && current_ < pages_) view_->promote_pages(current_ + 1, std::min(current_ + promoted_pages, pages_));
  rebuild_preload();
  return {};
}

void PdfSession::put_up(Picture picture) {
  shown_ = picture;
  // Also ends lags(), which is true just as long as a page is wanted.
  wanted_.reset();
  view_->keep_page(picture.page, picture.box);
}

// The pages that may be asked for next: some ahead, and the one before.
std::vector<uint32_t> PdfSession::neighbours() const {
  std::vector<uint32_t> pages;
  // On page 5 of 7 Program gets 6, 7 and 4, Preview gets 6 and 4.
  uint32_t last = std::min(pages_, current_ + (is_live() ? 4 : 1));
  for (uint32_t page = current_ + 1; page <= last; ++page) pages.push_back(page);
  if (current_ > 1) pages.push_back(current_ - 1);
  return pages;
}

bool PdfSession::rebuild_preload() {
  if (!is_live()) return false;
  Size box = context_->screen->picture_size();
  std::vector<std::string> ready;
  for (uint32_t page : neighbours()) {
    // Pages not drawn yet are left out and join on a later poll(), which calls this again.
    if (view_->page_state(page, box) == PdfPageState::Ready) ready.push_back(view_->page_address(page, box));
  }
  if (ready == preload_) return false;
  preload_ = std::move(ready);
  return true;
}

bool PdfSession::poll_wanted_page() {
  if (!wanted_) return false;
  // A copy, so page and box stay valid when wanted_ is emptied below.
  auto [page, box] = *wanted_;
  switch (view_->page_state(page, box)) {
    case PdfPageState::Ready: put_up(*wanted_); break;
    case PdfPageState::Queued: return false;
    case PdfPageState::Missing:  // it was withdrawn, or fell out of memory
      // wanted_ stays set, so the next poll() looks again; without this request nothing here would
      // bring the page back.
      view_->want_page(page, box, is_live() ? PdfPriority::OnAir : PdfPriority::Preview);
      return false;
    case PdfPageState::Failed:
      // The former page stays up with a warning. For the first page in Program, poll() turns the
      // warning into an error, as there is nothing to fall back on.
      warning_ = view_->page_error(page, box);
      wanted_.reset();
      break;
  }
  return true;
}

bool PdfSession::collect_thumbnails() {
  auto now = Clock::now();
  if (now - thumbnails_at_ < thumbnail_pause) return false;
  thumbnails_at_ = now;
  bool found = false;
  for (uint32_t page = 1; page <= pages_; ++page) {
    std::string& thumbnail = thumbnails_[page - 1];
    // A thumbnail once received is not asked for again.
    if (!thumbnail.empty()) continue;
    thumbnail = view_->thumbnail(page);
    found |= !thumbnail.empty();
  }
  return found;
}

bool PdfSession::poll() {
  if (auto result = opening_.take()) {
    opened(std::move(*result));
    return true;
  }
  if (pages_ == 0 || state_ == SessionState::Error) return false;
  // The screen has another size than when the page was drawn: this one stands until it is there in the new size.
  if (shown_ && !wanted_ && shown_->box != context_->screen->picture_size()) (void)goto_item(current_);
  bool changed = poll_wanted_page();
  // With the document open, this is Program still without its first page. It leaves this state by
  // a page, by that page's failure or by the time limit.
  if (state_ == SessionState::Loading) {
    if (shown_) {
      state_ = SessionState::Ready;
    } else if (warning_) {
      set_failed(*std::exchange(warning_, {}));
    } else if (Clock::now() - prepared_at_ > first_page_limit) {
      set_failed(trf("PDF render exceeded {} s", "render PDF quá {} s", first_page_limit.count()));
      changed = true;
    }
  }
  changed |= rebuild_preload();
  changed |= collect_thumbnails();
  return changed;
}

SessionInfo PdfSession::status() {
  SessionInfo info;
  info.state = state_;
  info.error = error_;
  info.warning = warning_;
  // Until the document is open this reports item 1 of 1 or more, so readers don't meet a zero.
  info.item_index = std::max(current_, 1u);
  info.item_count = std::max(pages_, 1u);
  info.thumbnails = thumbnails_;
  return info;
}

RenderSpec PdfSession::output_view() {
  if (state_ != SessionState::Ready) return RenderNone{};
  // Preview prefers a small picture of the right page to a sharp one of the former page. Program
  // skips this and keeps the former page.
  if (!is_live() && wanted_ && !thumbnails_[wanted_->page - 1].empty()) {
    return RenderImage{thumbnails_[wanted_->page - 1], {}};
  }
  if (!shown_) return RenderNone{};
  return RenderImage{view_->page_address(shown_->page, shown_->box), preload_};
}

}  // namespace zuno
