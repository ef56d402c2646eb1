#include "control/entry_end.h"

#include <algorithm>

namespace zuno {

namespace {
constexpr double shortest_look = 0.06;               // the next entry needs a moment to come
constexpr std::chrono::seconds late_report(3);
constexpr std::chrono::seconds longest_start(15);  // a film that has not begun by then never will
}  // namespace

bool EntryEnd::is_over(const std::optional<BusState>& program, const std::optional<VideoReport>& video,
                       Clock::time_point now) {
  const double passed = std::chrono::duration<double>(now - last_look_).count();
  last_look_ = now;
  if (cue_->kind == SourceKind::Image) {  // a photo list; without an interval the operator turns its pages
    const auto length = std::chrono::seconds(cue_->list ? cue_->list->interval_s * cue_->list->files.size() : 0);
    return length.count() > 0 && now - taken_ >= length;
  }
  // What is known of Program and its film may still be from before the take.
  const bool is_there = program && program->cue->id == cue_->id;
  const bool has_news =
      is_there && video && video->arrived > taken_ && (has_played_ || !is_of_run_before(*video));
  if (!has_played_ && !(has_news && (video->playing || video->failed))) return now - taken_ > longest_start;
  if (has_news) return is_film_over(program->info, *video);
  left_ -= passed;
  return left_ <= 0;
}

// The same film twice: on a busy machine its page still tells of the end of the first run when the second has been
// taken. A film can't be further than the time since then.
bool EntryEnd::is_of_run_before(const VideoReport& video) const {
  const auto since = video.arrived - taken_;
  const double begin = cue_->list ? 0 : cue_->mark_in;
  return since < late_report && video.position - begin > std::chrono::duration<double>(since).count() * video.rate + 0.5;
}

bool EntryEnd::is_film_over(const SessionInfo& info, const VideoReport& video) {
  const bool began_again = info.item_index < last_item_ && last_item_ == info.item_count;
  last_item_ = info.item_index;
  has_played_ = true;
  const bool is_last = info.item_index >= info.item_count;
  if (video.failed) return is_last;
  if (video.duration <= 0) return false;
  const double end = !cue_->list && cue_->mark_out > 0 ? std::min(cue_->mark_out, video.duration) : video.duration;
  const double before = left_;
  left_ = (end - video.position_now()) / video.rate;
  const bool looped = before > 0 && before < 0.5 && left_ > before + 0.5;
  return began_again || (is_last && (left_ <= shortest_look || looped));
}

}  // namespace zuno
