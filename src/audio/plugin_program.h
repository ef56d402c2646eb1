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
    std::function<void(std::vector<PluginReport>)> changed;  // settings that somebody turned
    std::function<void()> ended;                             // by itself, or because it was stuck
  };
  static Result<std::shared_ptr<PluginProgram>> start(Events events);
  ~PluginProgram();

  // Any thread but the sound's.
  Result<PluginAnswer> ask(PluginRequest request, std::chrono::milliseconds limit = std::chrono::seconds(20));

  // Sends sound through the plug-ins. It waits 20 ms at most, and once: while they are behind, the sound stays as it is.
  // After two seconds of that the program is ended. Threads take turns.
  void process(int16_t* samples, size_t frames);

  bool has_ended() const { return inbox_->ended; }
  bool was_stuck() const { return stuck_; }
  void end();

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
