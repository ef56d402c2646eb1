#pragma once

#include <chrono>
#include <optional>

#include "engine/requests.h"
#include "engine/video_reports.h"

namespace zuno {

// When an entry that plays "until its end" is over: a film at its mark or its last picture, also when it would begin
// again, a list once through, photos after the interval of each. Pauses don't count. When the operator has put something
// else on air, its time runs on by the clock.
class EntryEnd {
 public:
  using Clock = std::chrono::steady_clock;
  EntryEnd(CuePtr cue, Clock::time_point taken) : cue_(std::move(cue)), taken_(taken), last_look_(taken) {}

  // With what the screen's Program is, and what its page last said about a video there.
  bool is_over(const std::optional<BusState>& program, const std::optional<VideoReport>& video, Clock::time_point now);

 private:
  bool is_of_run_before(const VideoReport& video) const;
  bool is_film_over(const SessionInfo& info, const VideoReport& video);

  CuePtr cue_;
  Clock::time_point taken_, last_look_;
  bool has_played_ = false;
  double left_ = 0;        // seconds of the present file
  uint32_t last_item_ = 1;
};

}  // namespace zuno
