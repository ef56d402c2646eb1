/*
 * Shows a presentation in two ways: as still pictures with counted clicks, or as a running slide
 * show whose window is handed to the renderer. In both, prepare() only starts the opening of the
 * deck, and poll() later takes the result, so the calls in between work on the empty contents each
 * session is built with. From then on poll() compares the deck's newest contents with the ones it
 * holds and returns whether something changed. Slides count from 1, and item 0 asks for the deck's
 * own beginning. A step set through set_inner_place() waits in next_step_ until one jump uses it
 * up.
 */
#include "engine/sessions/slide_session.h"

#include "base/text.h"
#include "engine/media_file.h"

namespace zuno {
namespace {

// The work holds its own copies of the services handle, path and slide number, so it needs nothing
// from the session once it has been made. A file that fails the check ends it before the services
// are asked for a deck.
Opening<std::unique_ptr<DeckView>>::Work open_deck(const SessionContext& context, const std::string& path, uint32_t slide) {
  return [services = context.services, path, slide]() -> Result<std::unique_ptr<DeckView>> {
    TRY(check_media_file(path));
    return services->open_deck(path, slide);
  };
}

// Prefers the place where the deck says it goes on, step included. Otherwise it is the first
// neighbour after 0, or slide 1 if there is none, at step 0.
DeckPlace own_beginning(DeckView& deck, const DeckContents& contents) {
  return deck.goes_on_at().value_or(DeckPlace{contents.neighbour(0, true).value_or(1), 0});
}

}  // namespace

// A start index of 0 stays in index_ until the deck is open; poll() then lets goto_item() resolve
// it.
Result<> SlideImagesSession::prepare(uint32_t start_index) {
  state_ = SessionState::Loading;
  index_ = start_index;
  opening_.start(*context_, open_deck(*context_, cue()->source, index_));
  return {};
}

uint32_t SlideImagesSession::clicks_of(uint32_t slide) const {
  return slide >= 1 && slide <= contents_->clicks.size() ? contents_->clicks[slide - 1] : 0;
}

const std::string& SlideImagesSession::picture_of(uint32_t slide) const {
  // Static, because the function returns a reference that must outlive the call. An empty string
  // means that there is no picture yet.
  static const std::string none;
  return slide >= 1 && slide <= contents_->pictures.size() ? contents_->pictures[slide - 1] : none;
}

// With 2 clicks on a slide, Preview goes through steps 0, 1 and 2, and the next call turns to the
// following slide. On Program each call turns at once.
Result<> SlideImagesSession::next_step() {
  if (!is_live() && step_ < clicks_of(index_)) return ++step_, Result<>();
  return next_item();
}

Result<> SlideImagesSession::prev_step() {
  if (is_live()) return prev_item();
  if (step_ > 0) return --step_, Result<>();
  const auto before = contents_->neighbour(index_, false);
  if (!before) return {};
  // Going back lands on the last step of the slide before. This has to be set ahead of
  // goto_item(), which would otherwise begin at step 0.
  next_step_ = clicks_of(*before);
  return goto_item(*before);
}

// Both parts are held within the deck: slide 9 at step 5, in a deck of 6 slides whose last has 2
// clicks, becomes slide 6 at step 2. Taking next_step_ out with exchange keeps it from leaking
// into a later jump.
Result<> SlideImagesSession::goto_item(uint32_t item) {
  DeckPlace place{item, std::exchange(next_step_, 0)};
  if (!item && deck_) place = own_beginning(*deck_, *contents_);
  index_ = std::clamp(place.slide, 1u, count());
  step_ = is_live() ? 0 : std::min(place.step, clicks_of(index_));
  show_picture();
  return {};
}

Result<> SlideImagesSession::turn(bool forward) {
  const auto slide = contents_->neighbour(index_, forward);
  // Forward from the last slide does nothing. Backward from the first goes to the same slide
  // again, which puts its step back to 0.
  return slide || !forward ? goto_item(slide.value_or(index_)) : Result<>();
}

bool SlideImagesSession::outdated() {
  if (deck_ && deck_->outdated()) return true;
  return is_live() && context_->screen->takes_slide_shows() &&
         context_->services->can_run_slide_show(context_->screen->window_number());
}

// If the picture is not there yet, picture_ keeps the one before and the deck is asked for the new
// one. poll() calls this again when the contents change.
void SlideImagesSession::show_picture() {
  if (const std::string& picture = picture_of(index_); !picture.empty()) {
    picture_ = picture;
  } else if (deck_) {
    deck_->want_picture(index_);
  }
}

bool SlideImagesSession::poll() {
  if (auto result = opening_.take()) {
    if (!*result) {
      state_ = SessionState::Error;
      error_ = result->error().full();
      return true;
    }
    deck_ = std::move(**result);
    contents_ = deck_->contents();
    // Run again now that contents_ is filled: with the empty contents every slide would have been
    // clamped to 1. It also resolves index 0 and applies a waiting step.
    goto_item(index_);
    // Preview shows a slide whenever it comes; Program changes only when there is something to show.
    if (!is_live() || !picture_.empty()) state_ = SessionState::Ready;
    return true;
  }
  if (!deck_ || state_ == SessionState::Error) return false;
  DeckContentsPtr now = deck_->contents();
  // The pointers are compared first to spare the full comparison when the deck still hands out the
  // same contents.
  if (now == contents_ || *now == *contents_) return false;
  contents_ = std::move(now);
  show_picture();
  if (state_ == SessionState::Loading) {
    if (!picture_.empty()) state_ = SessionState::Ready;
    // The deck's error counts only while there is nothing to show; a session that is already Ready
    // keeps its picture.
    if (picture_.empty() && contents_->error) {
      state_ = SessionState::Error;
      error_ = contents_->error;
    }
  }
  return true;
}

std::optional<std::string> SlideImagesSession::warning() const {
  if (state_ != SessionState::Ready) return {};
  // The sum leaves out slide 1 at step 0 (1 + 0), the plain beginning, where the notice would say
  // nothing. deck_ is set here, since Ready is reached only after opening.
  if (!is_live() && step_ + index_ > 1 && deck_->goes_on_at() == DeckPlace{index_, step_}) {
    return std::string(tr("The slide show goes on here, where it left Program.",
                          "Slide show sẽ chiếu tiếp từ đây, nơi nó rời Program."));
  }
  if (!is_live()) {
    return std::string(tr("Static Preview: animation runs only on Program (PowerPoint engine).",
                          "Preview tĩnh: animation chỉ chạy trên Program (engine PowerPoint)."));
  }
  const auto owner = context_->services->slide_show_screen();
  if (owner && *owner != context_->screen->window_number()) {
    return trf("Static slide (no animation): PowerPoint can run only one slide show, currently used by {}.",
               "Slide tĩnh (không animation): PowerPoint chỉ chạy được một slide show, đang dùng ở {}.",
               context_->services->screen_name(*owner));
  }
  if (!owner && !context_->services->can_run_slide_show(context_->screen->window_number())) {
    return std::string(tr("Static slide (no animation): LibreOffice Impress is not installed.",
                          "Slide tĩnh (không animation): chưa cài LibreOffice Impress."));
  }
  return std::string(tr("Static slide (no animation). TAKE again to run the slide show with animation.",
                        "Slide tĩnh (không animation). TAKE lại để chạy slide show có animation."));
}

SessionInfo SlideImagesSession::status() {
  SessionInfo info;
  info.state = state_;
  info.error = error_;
  info.warning = warning();
  // index_ can still be 0 before the deck is open.
  info.item_index = std::max(index_, 1u);
  info.item_count = count();
  info.step = step_;
  info.steps = is_live() ? 0 : clicks_of(index_);
  info.supports_steps = !is_live();
  info.live_preview = false;
  info.thumbnails = contents_->pictures;
  info.step_counts = contents_->clicks;
  return info;
}

RenderSpec SlideImagesSession::output_view() {
  if (state_ != SessionState::Ready || picture_.empty()) return RenderNone{};
  return RenderImage{picture_, {}};
}

Result<> SlideShowSession::prepare(uint32_t start_index) {
  start_ = start_index;
  // Gives status() a slide to report until the show's own status replaces it.
  status_.slide = std::max(start_, 1u);
  opening_.start(*context_, open_deck(*context_, cue()->source, start_));
  return {};
}

bool SlideShowSession::poll() {
  if (auto result = opening_.take()) {
    if (!*result) {
      status_.state = SessionState::Error;
      status_.error = result->error().full();
      return true;
    }
    deck_ = std::move(**result);
    contents_ = deck_->contents();
    // deck_ and contents_ must be set before this, because take_place() reads both when the start
    // is item 0.
    show_ = context_->services->start_slide_show({cue()->source, cue()->display_name, take_place(start_),
                                                  context_->screen->picture_size(), context_->screen->window_number(),
                                                  context_->wake});
    return true;
  }
  // This also covers a deck that is not open yet or failed to open, so deck_ can be used below.
  if (!show_) return false;
  bool changed = false;
  if (DeckContentsPtr now = deck_->contents(); now != contents_) {
    changed = *now != *contents_;
    contents_ = std::move(now);
  }
  if (SlideShowStatus now = show_->status(); now != status_) {
    status_ = std::move(now);
    changed = true;
  }
  return changed;
}

DeckPlace SlideShowSession::take_place(uint32_t item) {
  // Taken out even for item 0, which ignores it, so that it cannot turn up in a later jump.
  const uint32_t step = std::exchange(next_step_, 0);
  return item ? DeckPlace{item, step} : own_beginning(*deck_, *contents_);
}

template <class Act>
Result<> SlideShowSession::with_show(Act act) {
  // There is no show until poll() has opened the deck and started one; commands before that fail
  // and are not kept for later.
  if (!show_) return fail(tr("slide show is not running", "slide show chưa chạy"));
  act(*show_);
  return {};
}

Result<> SlideShowSession::next_step() {
  return with_show([](SlideShow& show) { show.step(true); });
}
Result<> SlideShowSession::prev_step() {
  return with_show([](SlideShow& show) { show.step(false); });
}
Result<> SlideShowSession::next_item() {
  return with_show([](SlideShow& show) { show.turn(true); });
}
Result<> SlideShowSession::prev_item() {
  return with_show([](SlideShow& show) { show.turn(false); });
}
Result<> SlideShowSession::goto_item(uint32_t item) {
  // take_place() runs inside the action, so a jump refused for want of a show leaves the waiting
  // step for the start of the show.
  return with_show([&](SlideShow& show) { show.go_to(take_place(item)); });
}

SessionInfo SlideShowSession::status() {
  SessionInfo info;
  info.state = status_.state;
  info.error = status_.error;
  info.item_index = std::max(status_.slide, 1u);
  info.item_count = std::max<uint32_t>(static_cast<uint32_t>(contents_->clicks.size()), 1);
  info.step = status_.step;
  info.steps = status_.steps;
  info.supports_steps = true;
  info.in_transition = status_.in_transition;
  if (status_.past_end) info.warning = tr("PowerPoint is on a black screen", "PowerPoint đang ở màn đen");
  info.thumbnails = contents_->pictures;
  info.step_counts = contents_->clicks;
  return info;
}

// A show that has failed still holds its last picture: it stays on air until the one that follows has started.
RenderSpec SlideShowSession::output_view() {
  const bool shown = status_.state == SessionState::Ready || status_.state == SessionState::Error;
  if (!shown || !status_.window) return RenderNone{};
  return RenderNative{status_.window};
}

}  // namespace zuno
