#include "control/entry_end.h"

#include <algorithm>

namespace zuno {

std::optional<double> EntryEnd::left() const {
  if (!left_) return {};
  double behind = 0;  // of the films that follow
  for (size_t i = item_; i < lengths_.size(); ++i) behind += lengths_[i];
  return *left_ + behind / rate_;
}

bool EntryEnd::is_over(const std::optional<BusState>& program, const std::optional<VideoReport>& film,
                       Clock::time_point now) {
  constexpr std::chrono::seconds longest_start(15);  // a film that has not begun by then never will
  const double passed = std::chrono::duration<double>(now - last_look_).count();
  last_look_ = now;
  if (cue_->kind == SourceKind::Image) {  // a photo list; without an interval the operator turns its pages
    if (program && program->cue->id == cue_->id) photos_ = program->info.item_count;  // without those that are missing
    const size_t passed_over = std::clamp<size_t>(cue_->start_index, 1, photos_) - 1;
    const auto length = std::chrono::seconds(cue_->list ? cue_->list->interval_s * (photos_ - passed_over) : 0);
    if (length.count() == 0) return false;
    left_ = std::chrono::duration<double>(length - (now - taken_)).count();
    return *left_ <= 0;
  }
  const bool is_on_air = program && program->cue->id == cue_->id;
  if (!is_on_air) {
    if (left_) *left_ -= passed;
    else if (!lengths_.empty()) left_ = lengths_[std::min(item_, lengths_.size()) - 1] / rate_ - std::chrono::duration<double>(now - taken_).count();
  } else if (film && film->arrived > taken_ && (left_ || film->playing)) {
    if (film->duration > 0) {
      const bool has_mark = !cue_->list && cue_->mark_out > 0;
      const double end = has_mark ? std::min(cue_->mark_out, film->duration) : film->duration;
      const double left = (end - film->position_now()) / film->rate;
      // Between two films of a list, the engine speaks of the next one already.
      if (cue_->list && left < 0.1) return false;
      left_ = left;
      rate_ = film->rate;
      if (cue_->list) item_ = program->info.item_index;
    } else if (film->position > cue_->mark_in) {  // it plays, though its file does not say how long
      left_ = std::chrono::duration<double>(longest_start).count();
    }
  }
  if (!left_) return now - taken_ > longest_start;
  return !is_on_air && *left() <= 0;  // on air the engine tells the end
}

}  // namespace zuno
