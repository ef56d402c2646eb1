#pragma once

#include <deque>
#include <mutex>
#include <optional>

#include "network/live_channel.h"
#include "replay/clip_file.h"

namespace zuno {

// The last seconds of a live input in memory, as the fragments that came. It begins with a key picture and holds no more
// than its time. Any thread.
class AngleRing {
 public:
  using Time = std::chrono::steady_clock::time_point;

  // How the stream goes on: what came in another format before cannot be joined with it. `joined`: its times may be on
  // another line from here on.
  void begin(SharedBytes init, bool joined);
  void push(LivePiece piece);
  void set_window(std::chrono::seconds window);
  double seconds();  // 0 when nothing comes any more

  // A film of that time, beginning exactly at `from`, or with the first picture that is there. None when too little came
  // in that time, or nothing any more at its end.
  std::optional<Result<ClipPtr>> write(Time from, Time to, const std::filesystem::path& path);

 private:
  void trim(Time now);

  std::mutex lock_;
  std::chrono::seconds window_{60};
  SharedBytes init_;
  std::deque<LivePiece> pieces_;
  bool begins_anew_ = false;
};

}  // namespace zuno
