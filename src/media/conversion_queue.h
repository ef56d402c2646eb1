#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/geometry.h"

namespace zuno {

// How far the playable copy of a video is. A video whose copy is ready, or that needs none, has no state.
struct ConversionState {
  enum Kind { Queued, Running, Failed } kind = Queued;
  double progress = 0;  // 0 to 1
  std::string error;
  bool operator==(const ConversionState&) const = default;
};

struct ConversionJob {
  std::string path;
  double seconds = 0;
  Size box;
  bool proxy = false;       // the video plays as it is; the copy only spares the machine
  bool only_sound = false;  // the pictures play as they are
};

// Videos that wait for a copy. Those that cannot play without one go first, and push a running proxy aside: it
// starts again later. Any thread.
class ConversionQueue {
 public:
  std::optional<ConversionState> state(const std::string& path) const;
  void set_state(const std::string& path, std::optional<ConversionState> state);
  // Queues the job unless the video waits or runs already; the answer is its state now. A failed video stays
  // failed unless `again`.
  ConversionState send(ConversionJob job, bool again = false);
  void prefer(const std::string& path);  // the next to be taken, if it waits: somebody wants to play it
  void forget_failed();

  // For the one thread that converts. Waits; while `hold_proxies` answers true it takes none of them. None once
  // the queue is closed.
  std::optional<ConversionJob> take(const std::function<bool()>& hold_proxies);
  void put_back(ConversionJob job);  // one that was pushed aside
  // Stops the running job too. False when its thread has not ended within the limit.
  bool close(std::chrono::milliseconds limit = {});
  // True while the running job has to stop.
  const std::atomic<bool>& stop() const { return stop_; }

 private:
  mutable std::mutex lock_;
  std::condition_variable changed_;
  std::map<std::string, ConversionState> states_;
  std::deque<ConversionJob> needed_, proxies_;
  bool proxy_running_ = false, closed_ = false, ended_ = false;
  std::atomic<bool> stop_{false};
};

ConversionQueue& conversion_queue();

}  // namespace zuno
