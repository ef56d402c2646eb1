#pragma once

#include <algorithm>
#include <chrono>
#include <optional>
#include <vector>

#include "engine/requests.h"
#include "engine/video_reports.h"

namespace zuno {

// When an entry that plays "until its end" is over: a film when the engine says that it has ended, also when it would
// begin again, photos after the interval of each. Pauses don't count. When the operator has put something else on air,
// its time runs on by the clock.
class EntryEnd {
 public:
  using Clock = std::chrono::steady_clock;
  EntryEnd(CuePtr cue, Clock::time_point taken) : cue_(std::move(cue)), taken_(taken), last_look_(taken) {}

  // How many seconds each of its films plays, in their order, once that is known.
  void set_lengths(std::vector<double> lengths) { lengths_ = std::move(lengths); }

  // With what the screen's Program is, and what its page last said of the film there.
  bool is_over(const std::optional<BusState>& program, const std::optional<VideoReport>& film, Clock::time_point now);
  // Seconds until then, as far as they are known.
  std::optional<double> left() const;

 private:
  CuePtr cue_;
  Clock::time_point taken_, last_look_;
  std::optional<double> left_;  // seconds of the present film, once it plays, or of all photos
  std::vector<double> lengths_;
  size_t item_ = std::max(cue_->start_index, 1u);  // the present film
  double rate_ = cue_->speed > 0 ? cue_->speed : 1;
  size_t photos_ = std::max<size_t>(cue_->list ? cue_->list->files.size() : 0, 1);
};

}  // namespace zuno
