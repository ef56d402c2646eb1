/*
 * Prepares presentations for showing: finds their click steps, converts files of the old format
 * through LibreOffice and draws a picture of each slide. open, queue and want_picture put a deck
 * into queue_; the endless loop in run takes one deck per round and does one step on it through
 * work_on and make_next. Progress reaches others as DeckContents, replaced whole by publish or
 * finish. lock_ guards decks_ and queue_, the deck's own lock its meta and error. link_, opened_
 * and presentation_ have no lock and belong to the loop alone.
 */
#include "slides/preparation.h"

#include <fmt/ranges.h>

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "engine/media_file.h"
#include "media/media_cache.h"
#include "model/atomic_file.h"
#include "platform/file_scope.h"
#include "slides/deck_file.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view target = "zuno::sessions";
constexpr auto conversion_limit = 60s;
constexpr auto edits_every = 2s;

// The format before 2007 can't be read here. A copy in the newer one tells the click steps; it is also shown where the office
// would not step through the file itself in the same way. Otherwise the copy lacks colours, shadows and dates.
constexpr const char *copy_to_read = "steps.pptx", *copy_to_show = "stepwise.pptx";

bool is_old_format(const std::string& path) {
  const auto beginning = read_file(path, 4);
  // Goes by the contents, not by the ending of the name. A file that can't be read counts as not
  // old.
  return beginning && *beginning == "\xD0\xCF\x11\xE0";
}

Error not_installed() {
  return Error(tr("cannot start LibreOffice Impress", "không khởi động được LibreOffice Impress"),
               make_powerpoint_missing_error());
}

}  // namespace

Result<PreparedDeckPtr> Preparation::find(const std::string& path) {
  TRY(check_media_file(path));
  const std::filesystem::path folder = TRY(get_media_cache_dir("ppt", path));
  std::lock_guard held(lock_);
  PreparedDeckPtr& known = decks_[path];
  if (known && known->folder == folder) return known;
  // The cache folder for this path has changed. Holders of the old deck keep it, marked as
  // outdated, and later callers get the new one.
  if (known) known->outdated = true;
  known = std::make_shared<PreparedDeck>();
  known->source = path;
  known->folder = folder;
  return known;
}

// Reads what is known, or the file itself. The office is needed only to convert one of the old format.
Result<> Preparation::analyse(PreparedDeck& deck) {
  {
    std::lock_guard held(deck.lock);
    if (deck.meta) return {};
  }
  // These two differ only when steps.pptx exists: then the copy is read for its steps while the
  // office shows the source. With stepwise.pptx both are the copy.
  std::string shown = deck.source, read = deck.source;
  if (is_old_format(deck.source)) {
    read = deck.folder / copy_to_read;
    if (!is_file(read)) read = shown = deck.folder / copy_to_show;
    // The empty text is a signal, not a message: the file must be converted first. open then
    // queues the deck, and make_next converts it.
    if (!is_file(read)) return fail("");
  }
  std::optional<PptMeta> meta = read_ppt_meta(deck.folder);
  if (!meta || meta->slides == 0) {
    // Relative links start from the folder of the source, even when the file read is the copy in
    // the cache.
    DeckFile file = TRY(read_deck_file(read, std::filesystem::path(deck.source).parent_path()));
    meta = PptMeta{static_cast<uint32_t>(file.clicks.size()), std::move(file.clicks), std::move(file.fonts),
                   std::move(file.links), 0, file.aspect, slide_picture_size(file.aspect).w, std::move(file.hidden)};
    TRY(write_ppt_meta(deck.folder, *meta));
  }
  if (meta->slides == 0) return fail(tr("the presentation has no slides", "bài trình chiếu không có slide"));
  if (meta->hidden.size() >= meta->slides) {
    return fail(tr("all slides of the presentation are hidden", "mọi slide của bài trình chiếu đều bị ẩn"));
  }
  publish(deck, *meta);  // first: whoever finds the analysis relies on the contents
  {
    std::lock_guard held(deck.lock);
    deck.shown = std::move(shown);
    deck.meta = std::move(meta);
  }
  deck.known.notify_all();
  return {};
}

Result<PreparedDeckPtr> Preparation::open(const std::string& path, uint32_t slide) {
  PreparedDeckPtr deck = TRY(find(path));
  auto analysed = analyse(*deck);
  if (!analysed && !analysed.error().text.empty()) return std::unexpected(analysed.error());
  // A picture that failed once is tried again when it is wanted.
  const auto is_done = [&] {
    const DeckContentsPtr contents = deck->contents.copy();
    // Slide 0 counts as the first, since 0 - 1 would wrap around. A number past the end needs no
    // picture.
    const size_t first = std::max(slide, 1u) - 1;
    std::lock_guard held(deck->lock);
    return deck->meta && is_complete(*deck->meta) &&
           (first >= contents->pictures.size() || !contents->pictures[first].empty());
  };
  if (is_done()) return deck;
  if (!is_powerpoint_installed()) return std::unexpected(not_installed());
  deck->wanted = slide;
  std::unique_lock held(deck->lock);
  // Left in place, the old error would end the wait below at once.
  deck->error.reset();  // of an earlier try
  held.unlock();
  enqueue(deck, true);
  held.lock();
  // Waits for the analysis only, not for pictures. If meta is already known this returns at once
  // and the pictures follow in the background.
  deck->known.wait_for(held, conversion_limit, [&] { return deck->meta || deck->error; });
  if (deck->meta) return deck;
  return fail(deck->error.value_or(std::string(tr("the file could not be converted in time", "không chuyển đổi kịp tệp"))));
}

void Preparation::queue(const std::string& path) {
  const auto deck = find(path);
  if (!deck) return;
  (*deck)->reported = false;  // another cue may show it, too
  enqueue(*deck, false);
}

void Preparation::want_picture(const PreparedDeckPtr& deck, uint32_t slide) {
  deck->wanted = slide;
  if (!deck->contents.copy()->error) enqueue(deck, false);  // one that failed before is in no queue
}

void Preparation::enqueue(const PreparedDeckPtr& deck, bool front) {
  std::lock_guard held(lock_);
  const auto place = std::ranges::find(queue_, deck);
  // In an empty queue begin and end are the same, so the second test tells "already first" from
  // "not in it".
  if (place == queue_.begin() && place != queue_.end()) return;
  if (place != queue_.end()) {
    if (!front) return;
    queue_.erase(place);
  }
  front ? queue_.push_front(deck) : queue_.push_back(deck);
  work_.notify_all();
}

bool Preparation::busy() {
  // A deck stays in the queue while it is worked on and leaves it in finish, so the one in hand
  // counts too.
  std::lock_guard held(lock_);
  return !queue_.empty();
}

PreparedDeckPtr Preparation::next_deck() {
  std::unique_lock held(lock_);
  if (queue_.empty() && link_) {
    // Ending the office and calling changed_ happen without lock_, so callers of find or busy are
    // not held up. The queue may fill meanwhile; the wait below checks it again.
    held.unlock();
    link_.reset();  // its office ends with it
    opened_.clear();
    changed_();
    held.lock();
  }
  work_.wait_for(held, edits_every, [&] { return !queue_.empty(); });
  // A deck with a wanted slide goes ahead of the front. With an empty queue the answer is null
  // after edits_every, which sends run to look for edits.
  const auto wanted = std::ranges::find_if(queue_, [](const PreparedDeckPtr& deck) { return deck->wanted != 0; });
  if (wanted != queue_.end()) return *wanted;
  return queue_.empty() ? nullptr : queue_.front();
}

void Preparation::run() {
  while (true) {
    guarded("preparing presentations", [&] {
      if (const PreparedDeckPtr deck = next_deck()) {
        work_on(deck);
      } else {
        look_for_edits();
      }
    });
  }
}

// One slide, or the conversion: whoever needs another deck at once does not wait for all of this one.
void Preparation::work_on(const PreparedDeckPtr& deck) {
  // A file still to be converted fails here and is reported in the round after its conversion.
  if (!deck->reported && analyse(*deck)) {
    deck->reported = true;
    std::unique_lock held(deck->lock);
    const PptMeta meta = *deck->meta;
    held.unlock();
    finished_(deck->source, meta);
  }
  auto more = make_next(*deck);
  if (!more) {
    const bool ended = link_ && link_->gone();
    if (ended) {
      link_.reset();
      opened_.clear();
      // The first and second time the deck stays queued and the next round repeats the step; the
      // third time it fails.
      if (++restarts_ < 3) return;  // the same slide again, in a new office
    }
    restarts_ = 0;
    return finish(deck, more.error());
  }
  if (!*more) finish(deck, {});
}

Result<> Preparation::open_in_office(PreparedDeck& deck, const std::string& path) {
  if (!is_powerpoint_installed()) return std::unexpected(not_installed());
  const bool answers = link_ && !link_->gone() && !link_->is_behind();  // it may hang over a file
  // The folder is part of the key because the same path may have got another cache folder; by path
  // alone the old contents would stay open.
  const std::string opening = deck.folder.string() + path;
  if (answers && opened_ == opening) return {};
  if (!answers) {
    opened_.clear();
    link_.reset();  // an office that hangs ends with it
    link_ = TRY(PresenterLink::start(PresenterLink::Purpose::Pictures));
    TRY(get_powerpoint_version(*link_));
  }
  close_presentation();
  auto opened = link_->invoke_long({"presentations"}, "Open", {file_address(path)});
  if (!opened) return fail(trf("open {}", "mở {}", deck.source), why_not_opened(opened.error()));
  presentation_ = TRY(com_value_to_dispatch(*opened));
  // Set last, so a failed opening is not taken for an open presentation.
  opened_ = opening;
  return {};
}

void Preparation::close_presentation() {
  // Wherever link_ is reset opened_ is cleared too, so a filled opened_ means that there is a link
  // to call.
  if (!opened_.empty()) (void)link_->invoke_long(presentation_, "Close", {});
  opened_.clear();
}

Result<> Preparation::convert(PreparedDeck& deck) {
  TRY(open_in_office(deck, deck.source));
  // Pictures that an earlier version made of a copy.
  std::error_code ignored;
  // Done after the source has opened, so a failure there leaves the folder alone, and before the
  // copy is saved into it. An old meta.json goes as well, or analyse would trust it.
  for (const auto& entry : std::filesystem::directory_iterator(deck.folder, ignored)) std::filesystem::remove(entry, ignored);
  // Saved under a passing name and moved at the end, because analyse takes a file under the final
  // name for a finished conversion.
  const std::filesystem::path making = deck.folder / "making.pptx";
  TRY(link_->invoke_long(presentation_, "SaveCopyAs", {file_address(making)}));
  TRY(sync_file(making));
  const std::string steps = TRY(com_value_to_string(TRY(link_->invoke_long(presentation_, "Clicks", {}))));
  const DeckFile copy = TRY(read_deck_file(making, std::filesystem::path(deck.source).parent_path()));
  // If the office counts "0,2,1" and the copy has 0, 2 and 1, the source itself can be shown. With
  // "0,3,1" the copy is shown instead.
  const bool same = steps == fmt::format("{}", fmt::join(copy.clicks, ","));
  return put_in_place(making, deck.folder / (same ? copy_to_read : copy_to_show));
}

// False when there is nothing left to make.
Result<bool> Preparation::make_next(PreparedDeck& deck) {
  if (auto analysed = analyse(deck); !analysed) {
    if (!analysed.error().text.empty()) return std::unexpected(analysed.error());
    TRY(convert(deck));
    TRY(analyse(deck));
    // True although no picture was made, so the deck stays in the queue for its slides.
    return true;
  }
  PptMeta meta;
  {
    std::lock_guard held(deck.lock);
    meta = *deck.meta;
  }
  const DeckContentsPtr contents = deck.contents.copy();
  const auto is_missing = [&](uint32_t slide) {
    return slide >= 1 && slide <= meta.slides && contents->pictures[slide - 1].empty();
  };
  uint32_t slide = deck.wanted;
  const bool out_of_turn = is_missing(slide);
  if (!out_of_turn) {
    // Clears the wish only if it is still the one read above; a slide wanted in the meantime is
    // kept.
    deck.wanted.compare_exchange_strong(slide, 0);
    // An outdated deck still gets a picture that is asked for, but no longer the whole series.
    if (deck.outdated) return false;
    slide = meta.thumbs_done + 1;
  }
  while (slide <= meta.slides && !is_missing(slide)) ++slide;
  if (slide <= meta.slides) {
    TRY(open_in_office(deck, deck.shown));
    const std::filesystem::path making = deck.folder / "making.png";
    auto drawn = export_slide_png(*link_, presentation_, slide, making, slide_picture_size(meta.aspect));
    if (drawn) drawn = sync_file(making);
    if (drawn) drawn = put_in_place(making, deck.picture_file(slide));
    // Without an office thumbs_done must not move on, so that work_on can try this slide again.
    // Other failures are logged, and the slide has had its turn.
    if (!drawn && link_->gone()) return std::unexpected(drawn.error());
    if (!drawn) {
      log_warn(target, "{}", trf("Exporting thumbnail for slide {} failed: {}", "Xuất thumbnail slide {} lỗi: {}", slide,
                                 drawn.error().full()));
    }
    // If the drawing failed the slide is still missing, and a wish left standing would pick it
    // again in every round.
    if (slide == deck.wanted) deck.wanted = 0;
  }
  // With 2 done and slide 9 drawn out of turn this stays 2, and 9 is skipped later. The limit
  // matters when no slide was missing and the search ran past the end.
  if (!out_of_turn) meta.thumbs_done = std::min(slide, meta.slides);
  TRY(write_ppt_meta(deck.folder, meta));
  {
    std::lock_guard held(deck.lock);
    deck.meta = meta;
  }
  publish(deck, meta);
  changed_();
  return meta.thumbs_done < meta.slides;
}

void Preparation::finish(const PreparedDeckPtr& deck, const std::optional<Error>& error) {
  {
    std::lock_guard held(lock_);
    // Comes before the error is made known: a caller who then tries again must not have the new
    // entry erased.
    std::erase(queue_, deck);
  }
  if (error) {
    {
      std::lock_guard held(deck->lock);
      deck->error = error->full();
    }
    // Readers may hold the present contents, so a changed copy takes their place. The next publish
    // starts without the error.
    DeckContents contents = *deck->contents.copy();
    contents.error = error->full();
    *deck->contents.lock() = std::make_shared<const DeckContents>(std::move(contents));
  }
  deck->known.notify_all();
  if (error) {
    deck->reported = false;
    finished_(deck->source, std::unexpected(*error));
  }
  changed_();
}

// A path is given out only when its file is there.
void Preparation::publish(PreparedDeck& deck, const PptMeta& meta) {
  DeckContents contents;
  contents.clicks = meta.clicks;
  contents.hidden = meta.hidden;
  const DeckContentsPtr before = deck.contents.copy();
  for (uint32_t slide = 1; slide <= meta.slides; ++slide) {
    std::string known = slide <= before->pictures.size() ? before->pictures[slide - 1] : "";
    const std::string file = deck.picture_file(slide);
    // Only slides without a path are looked up on disk; make_next moves finished pictures to this
    // name, so an existing file is a whole one.
    if (known.empty() && is_file(file)) known = path_for_pages(file);
    contents.pictures.push_back(std::move(known));
  }
  // The list in meta.json may differ in length from the slide count; missing entries become 0 and
  // surplus ones go.
  contents.clicks.resize(meta.slides);
  *deck.contents.lock() = std::make_shared<const DeckContents>(std::move(contents));
}

void Preparation::look_for_edits() {
  std::map<std::string, PreparedDeckPtr> decks;
  {
    std::lock_guard held(lock_);
    // Works on a copy, so lock_ is not held during slow file access.
    decks = decks_;
  }
  for (const auto& [path, deck] : decks) {
    read_in_time(path, 250ms, [path = path, deck = deck] {
      const auto folder = get_media_cache_dir("ppt", path);
      // Only marks the deck; the next find for this path creates its successor. If the folder
      // can't be determined, nothing changes.
      if (folder && *folder != deck->folder) deck->outdated = true;
    });
  }
}

}  // namespace zuno
