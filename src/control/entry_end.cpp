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
  if (!program || program->cue->id != cue_->id) {
    if (left_) *left_ -= passed;
  } else if (film && film->arrived > taken_ && film->duration > 0 && (left_ || film->playing)) {
    const bool has_mark = !cue_->list && cue_->mark_out > 0;
    const double end = has_mark ? std::min(cue_->mark_out, film->duration) : film->duration;
    left_ = (end - film->position_now()) / film->rate;
    return false;
  }
  return left_ ? *left_ <= 0 : now - taken_ > longest_start;
}

}  // namespace zuno
