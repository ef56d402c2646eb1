#include "control/entry_end.h"

#include <algorithm>

namespace zuno {

bool EntryEnd::is_over(const std::optional<BusState>& program, const std::optional<VideoReport>& film,
                       Clock::time_point now) {
  constexpr std::chrono::seconds longest_start(15);  // a film that has not begun by then never will
  const double passed = std::chrono::duration<double>(now - last_look_).count();
  last_look_ = now;
  if (cue_->kind == SourceKind::Image) {  // a photo list; without an interval the operator turns its pages
    if (program && program->cue->id == cue_->id) photos_ = program->info.item_count;  // without those that are missing
    const size_t passed_over = std::clamp<size_t>(cue_->start_index, 1, photos_) - 1;
    const auto length = std::chrono::seconds(cue_->list ? cue_->list->interval_s * (photos_ - passed_over) : 0);
    return length.count() > 0 && now - taken_ >= length;
  }
  const bool is_on_air = program && program->cue->id == cue_->id;
  if (!is_on_air) {
    if (left_) *left_ -= passed;
  } else if (film && film->arrived > taken_ && (left_ || film->playing)) {
    if (film->duration > 0) {
      const bool has_mark = !cue_->list && cue_->mark_out > 0;
      const double end = has_mark ? std::min(cue_->mark_out, film->duration) : film->duration;
      left_ = (end - film->position_now()) / film->rate;
    } else if (film->position > cue_->mark_in) {  // it plays, though its file does not say how long
      left_ = std::chrono::duration<double>(longest_start).count();
    }
  }
  if (!left_) return now - taken_ > longest_start;
  return !is_on_air && *left_ <= 0;  // on air the engine tells the end
}

}  // namespace zuno
