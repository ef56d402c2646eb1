#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "audio/plugin_messages.h"
#include "base/channel.h"
#include "base/guarded.h"
#include "platform/process.h"
#include "platform/shared_memory.h"

namespace zuno {

// The running program that holds the plug-ins of one owner (src/plugins). It ends with this, at the latest with the
// thread that started it.
class PluginProgram {
 public:
  struct Events {  // on a thread of its own
    std::function<void(std::vector<PluginReport>)> news;     // as PluginAnswer has them
    std::function<void()> ended;                             // by itself, or because it was stuck
  };
  static Result<std::shared_ptr<PluginProgram>> start(Events events);
  ~PluginProgram();

  // Any thread but the sound's. Waits no longer than `is_wanted` says so, which is asked ten times a second.
  Result<PluginAnswer> ask(PluginRequest request, std::chrono::milliseconds limit = std::chrono::seconds(20),
                           const std::function<bool()>& is_wanted = [] { return true; });

  // Sends sound through the plug-ins. It waits 20 ms at most, and once: while they are behind, the sound stays as it is.
  // After two seconds of that the program is ended. Threads take turns.
  void process(int16_t* samples, size_t frames);

  bool has_ended() const { return inbox_->ended; }
  bool was_stuck() const { return stuck_; }
  // The plug-in that has ended or holds up the program; 0 when it is not known.
  uint64_t culprit() const;

 private:
  using Clock = std::chrono::steady_clock;
  struct Inbox {
    Events events;
    Guarded<std::map<uint64_t, ReplySlot<PluginAnswer>>> waiting;
    std::atomic<bool> ended{false};
    void take(const std::optional<std::string>& line);
  };
  PluginProgram(std::shared_ptr<Inbox> inbox, SharedMemory memory)
      : inbox_(std::move(inbox)), memory_(std::move(memory)) {}
  bool process_piece(int16_t* samples, uint32_t frames, Clock::time_point limit);

  const std::shared_ptr<Inbox> inbox_;
  const SharedMemory memory_;
  std::unique_ptr<Companion> companion_;
  std::atomic<uint64_t> last_number_{0};
  std::timed_mutex turn_;
  uint32_t asked_ = 0;  // blocks, as in the memory
  Clock::time_point given_;
  // How long plug-ins may still be slower than their sound. Each block of one that always is would be in time, and the
  // whole later and later, until nobody hears it.
  Clock::duration spare_ = std::chrono::milliseconds(20);
  std::atomic<bool> stuck_{false};
};

}  // namespace zuno
