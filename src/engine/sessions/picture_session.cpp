/*
 * Shows one picture, or a list of photos that can turn by itself. Files are looked at in the
 * background, and poll() takes over the results; a later look that fails leaves what is already
 * shown in place. A list is opened in rounds: each hands its partial result to the next until the
 * whole list has been looked at, while the photos found so far can be used. In Program poll() also
 * keeps the time, and before a turn it has the disk checked for the next photo that exists.
 */
#include "engine/sessions/picture_session.h"

#include <algorithm>

#include "base/text.h"
#include "engine/media_file.h"
#include "platform/file_scope.h"

namespace zuno {
namespace {

// Limits when another photo is begun, not how long one takes, and gives way to the photo that is
// to be shown first.
constexpr std::chrono::milliseconds longest_look{500};

}  // namespace

PictureSession::PictureSession(CuePtr cue, bool live, ContextPtr context)
    : SourceSession(std::move(cue), live), context_(std::move(context)) {}

Result<> PictureSession::prepare(uint32_t) {
  state_ = SessionState::Loading;
  open();
  return {};
}

// Chosen again: its file may have been changed since.
Result<> PictureSession::goto_item(uint32_t) {
  // state_ is left as it is, so a picture already shown stays up while the file is looked at.
  open();
  return {};
}

void PictureSession::open() {
  opening_.start(*context_, [path = cue()->source, services = context_->services]() -> Result<Opened> {
    TRY(check_media_file(path));
    std::string picture = TRY(services->displayable_image(path));
    // Travels with the path in one result, so shown_ and kept_ are replaced together.
    KeptFile kept = keep_file(picture);
    return Opened{std::move(picture), std::move(kept)};
  });
}

bool PictureSession::poll() {
  auto result = opening_.take();
  if (!result) return false;
  // The unchanged path returns before the moves, so kept_ also stays the one taken with shown_.
  if (state_ == SessionState::Ready && (!*result || (*result)->picture == shown_)) return false;  // what is shown stays
  state_ = *result ? SessionState::Ready : SessionState::Error;
  if (*result) {
    shown_ = std::move((*result)->picture);
    kept_ = std::move((*result)->kept);
  } else {
    error_ = result->error().full();
  }
  return true;
}

SessionInfo PictureSession::status() {
  SessionInfo info;
  info.state = state_;
  info.error = error_;
  if (!shown_.empty()) info.thumbnails = {shown_};
  return info;
}

RenderSpec PictureSession::output_view() {
  if (state_ != SessionState::Ready) return RenderNone{};
  return RenderImage{shown_, {}};
}

PhotoListSession::PhotoListSession(CuePtr cue, bool live, ContextPtr context)
    : SourceSession(std::move(cue), live), context_(std::move(context)) {}

Result<> PhotoListSession::prepare(uint32_t start_index) {
  state_ = SessionState::Loading;
  // Items count from 1, photos from 0: item 3 is index 2, and 0 is taken as the first.
  current_ = start_index > 0 ? start_index - 1 : 0;
  open({});
  return {};
}

// The first time a large photo takes a second, for its smaller copy. So the list opens with the photos that are ready,
// and the others follow.
void PhotoListSession::open(Opened so_far) {
  opening_.start(*context_, [cue = cue(), services = context_->services, wanted = current_,
                             opened = std::move(so_far)]() mutable -> Result<Opened> {
    const auto limit = Clock::now() + longest_look;
    if (opened.files.empty()) opened.files = services->list_play_order(*cue);
    // Goes on past the limit until the wanted photo is in: index 4 needs five usable photos,
    // skipped files not counted. With no photo found the first condition stays true, so the
    // failure below means the whole list was tried.
    while (!opened.is_whole() && (opened.photos.size() <= wanted || Clock::now() < limit)) {
      if (auto shown = services->displayable_image(opened.files[opened.looked_at()])) {
        opened.photos.push_back(std::move(*shown));
      } else {
        ++opened.skipped;
      }
    }
    if (opened.photos.empty()) {
      return fail(tr("no usable photo in the list", "danh sách không có ảnh nào dùng được"));
    }
    return opened;
  });
}

// True when there is something else to show or to say.
bool PhotoListSession::opened(Result<Opened> result) {
  const bool again = state_ == SessionState::Ready;
  // A fresh look may not shorten the list halfway: with 40 photos shown, a round that has 12 so
  // far is passed over while the next goes on from there. A whole list that is shorter is
  // accepted, as photos may be gone.
  if (again && (!result || (!result->is_whole() && result->photos.size() < photos_.size()))) return false;
  if (!result) {
    state_ = SessionState::Error;
    error_ = result.error().full();
    return true;
  }
  coming_ = result->files.size() - result->looked_at();
  std::optional<std::string> warning;
  if (result->skipped > 0) {
    warning = trf("{} photos skipped (missing / unreadable)", "Bỏ qua {} ảnh (thiếu / không đọc được)", result->skipped);
  }
  if (again && result->photos == photos_ && warning == warning_) return false;
  // The index now stands for another photo, or for none. If "c" was at 2 and a new one came before
  // it, current_ becomes 3; if "c" is gone, the index stays and is clamped below.
  const bool moved = again && (current_ >= result->photos.size() || result->photos[current_] != photos_[current_]);
  if (moved) {  // the photo that is shown stays, though others may have come before it
    const auto shown = std::ranges::find(result->photos, photos_[current_]);
    if (shown != result->photos.end()) current_ = static_cast<size_t>(shown - result->photos.begin());
  }
  photos_ = std::move(result->photos);
  // A check still under way would answer with an index into the old list.
  turning_ = {};
  // Needs at least one photo, or the subtraction wraps round; open() fails on an empty result.
  current_ = std::min(current_, photos_.size() - 1);
  warning_ = std::move(warning);
  // A fresh look leaves the clock and playing_ alone, so a running show keeps its rhythm.
  if (again) return true;
  state_ = SessionState::Ready;
  shown_at_ = Clock::now();
  playing_ = is_live() && cue()->auto_play && interval().count() > 0;
  return true;
}

std::chrono::seconds PhotoListSession::interval() const {
  return std::chrono::seconds(cue()->list ? cue()->list->interval_s : 0);
}

std::optional<size_t> PhotoListSession::photo_after(size_t photo) const {
  if (photo + 1 < photos_.size()) return photo + 1;
  // Back to the start only when no more are coming; otherwise the later photos would be passed
  // over. A single photo has no successor.
  if (cue()->loop_video && photos_.size() >= 2 && coming_ == 0) return 0;
  return {};
}

void PhotoListSession::show(size_t photo) {
  if (photos_.empty()) return;
  current_ = std::min(photo, photos_.size() - 1);
  shown_at_ = Clock::now();
  // Drops a check begun from the former photo, which would otherwise turn the list once more right
  // after this.
  turning_ = {};
}

// One that has been deleted since would be black for its whole time. Only the disk knows, and may take long to answer.
void PhotoListSession::turn() {
  std::vector<std::pair<size_t, std::string>> following;
  // Lists the candidates in playing order, stopping at the end or back at the current one: with
  // four photos in a loop, from index 2 they are 3, 0, 1. The paths are gathered here so that the
  // background work doesn't touch photos_.
  for (auto next = photo_after(current_); next && *next != current_; next = photo_after(*next)) {
    following.emplace_back(*next, path_on_disk(photos_[*next]));
  }
  turning_.start(*context_, [following = std::move(following)]() -> Result<size_t> {
    for (const auto& [photo, file] : following) {
      if (is_file(file)) return photo;
    }
    return fail("no photo is there");
  });
}

Result<> PhotoListSession::next_item() {
  if (auto next = photo_after(current_)) show(*next);
  return {};
}

Result<> PhotoListSession::prev_item() {
  // On the first photo this shows it again, and its time starts anew.
  show(current_ > 0 ? current_ - 1 : 0);
  return {};
}

// Chosen again: photos may have come or been changed since.
Result<> PhotoListSession::goto_item(uint32_t item) {
  // Item 7 with three photos in: Preview starts over with 7 as the wanted one, and the round runs
  // until it is there. Program must not go blank, so show() stops at the last photo it has.
  if (coming_ > 0 && !is_live() && item > photos_.size()) return prepare(item);
  show(item > 0 ? item - 1 : 0);
  open({});
  return {};
}

Result<> PhotoListSession::toggle_play() {
  playing_ = !playing_;
  ended_ = false;
  // The photo gets a full interval after a pause, whatever had passed before it.
  shown_at_ = Clock::now();
  turning_ = {};
  return {};
}

bool PhotoListSession::poll() {
  if (auto result = opening_.take()) {
    // The next round takes a copy, and must do so before opened() moves the photos out of the
    // result.
    if (*result && !(*result)->is_whole()) open(**result);
    if (opened(std::move(*result))) return true;
  }
  if (state_ != SessionState::Ready || !is_live() || !playing_ || interval().count() == 0) return false;
  auto due = shown_at_ + interval();
  auto now = Clock::now();
  if (auto next = turning_.take()) {
    // show() sets the clock to now, which the correction below may take back.
    if (*next) show(**next);
    else shown_at_ = now;  // until their drive is back
    // At 5 s an interval, due at 105 and turned at 105.3, the clock is set to 105, so the next is
    // due at 110. When a whole interval or more was lost, now stands, or the list would hurry to
    // catch up.
    if (now - due < interval()) shown_at_ = due;  // the ticks come a little late; that must not add up
    return next->has_value();
  }
  if (now < due || turning_.running()) return false;
  // With no successor but more to come, neither branch runs: the last photo waits for the next
  // round.
  if (photo_after(current_)) {
    turn();
  } else if (coming_ == 0) {
    playing_ = false;
    ended_ = true;
    return true;
  }
  return false;
}

SessionInfo PhotoListSession::status() {
  SessionInfo info;
  info.state = state_;
  info.error = error_;
  info.warning = warning_;
  info.item_index = static_cast<uint32_t>(current_) + 1;
  // Those still to be looked at are counted in: 3 ready and 4 coming give 7, less one for each
  // that turns out unusable.
  info.item_count = std::max<uint32_t>(static_cast<uint32_t>(photos_.size() + coming_), 1);
  info.supports_play = interval().count() > 0;
  info.playing = playing_;
  info.thumbnails = photos_;
  return info;
}

RenderSpec PhotoListSession::output_view() {
  if (state_ != SessionState::Ready) return RenderNone{};
  // Ready guarantees a photo at current_, since opened() clamps the index before it sets that
  // state.
  RenderImage view{photos_[current_], {}};
  if (auto next = photo_after(current_)) view.preload.push_back(photos_[*next]);
  return view;
}

}  // namespace zuno
