#pragma once

#include <algorithm>
#include <chrono>
#include <optional>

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

  // With what the screen's Program is, and what its page last said of the film there.
  bool is_over(const std::optional<BusState>& program, const std::optional<VideoReport>& film, Clock::time_point now);

 private:
  CuePtr cue_;
  Clock::time_point taken_, last_look_;
  std::optional<double> left_;  // seconds of the present file, once it plays
  size_t photos_ = std::max<size_t>(cue_->list ? cue_->list->files.size() : 0, 1);
};

}  // namespace zuno
