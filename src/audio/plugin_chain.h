#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "audio/plugin_program.h"
#include "audio/plugin_slots.h"

namespace zuno {

// The VST3 plug-ins of one owner, a microphone or the Master, as the settings want them. They run in a program of their
// own, which starts anew with their last settings when it crashes or hangs; until then the sound stays as it is. One that
// keeps failing is left off, and the others go on. Any thread.
class PluginChain : public std::enable_shared_from_this<PluginChain> {
 public:
  // `changed` is called when slots() has new names or settings, which should be kept.
  explicit PluginChain(std::function<void()> changed) : tell_(std::move(changed)) {}

  // What is to be loaded from now on; what is there goes on playing. Never waits. `owner` is its name for the operator.
  void set(const std::string& owner, const std::vector<PluginSlot>& slots);
  // With the newest names and settings that are known.
  std::vector<PluginSlot> slots();
  // The place among the slots of those that are loaded.
  std::vector<size_t> loaded();
  // Why the plug-in in this slot is not there; empty when it is, or loads.
  std::string error(uint64_t slot);

  // Changes the sound in place, 16 bit, left and right in turn; waits 20 ms at most.
  void process(int16_t* samples, size_t frames);

  // Asks the plug-ins for their settings: slots() has them then, as far as they answer in time.
  void read_settings(std::chrono::milliseconds limit = std::chrono::seconds(20));
  // About the plug-in at this place among the slots.
  Result<PluginAnswer> ask(size_t place, PluginRequest request);

 private:
  using Clock = std::chrono::steady_clock;
  using ProgramPtr = std::shared_ptr<PluginProgram>;
  struct Slot {
    PluginSlot wanted;
    bool there = false;
    std::string error;  // it is left off
  };
  // What the running program was told last.
  struct Given {
    uint64_t id;
    uint32_t restored;
    bool bypass;
    bool operator==(const Given&) const = default;
  };

  struct Running {
    ProgramPtr program;
    std::vector<Given> given;
  };

  void work();
  void load_next(Running& running);
  PluginRequest next_request(const Running& running, std::vector<Given>& now);
  void stop(Running& running);
  Result<ProgramPtr> start_program();
  void note_end(const PluginProgram& program);
  bool fails_too_often(uint64_t plugin);
  void leave_off(uint64_t plugin, const std::string& error);
  std::pair<std::string, std::string> names(uint64_t plugin);
  void hear_news(const std::vector<PluginReport>& reports);
  void take(const std::vector<PluginReport>& reports);
  Slot* find(uint64_t id);

  const std::function<void()> tell_;
  Guarded<ProgramPtr> program_;  // once it has plug-ins
  std::mutex lock_;              // for all below
  std::condition_variable wake_;
  std::string owner_;
  std::vector<Slot> slots_;
  bool working_ = false, settled_ = true;
  uint64_t loading_ = 0;  // the new slot that the program works on
  std::deque<std::pair<Clock::time_point, uint64_t>> failures_;  // of the last minute, with the plug-in if it is known
};

}  // namespace zuno
