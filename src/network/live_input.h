#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/channel.h"
#include "base/result.h"
#include "network/live_channel.h"

namespace zuno {

// Asks receivers to end. They look at it several times a second, wherever they wait.
class StopFlag {
 public:
  void set() { flag_->store(true); }
  bool is_set() const { return flag_->load(); }
  // Waits that long, or until the flag is set; true when it is.
  bool wait(std::chrono::milliseconds time) const;

 private:
  std::shared_ptr<std::atomic<bool>> flag_ = std::make_shared<std::atomic<bool>>(false);
};

// Tells the log why a connection ended, once for as long as it goes on ending for the same reason.
class EndingLog {
 public:
  explicit EndingLog(std::string target) : target_(std::move(target)) {}
  void note(const std::string& text);

 private:
  const std::string target_;
  std::string last_;
};

// A running receiver. Letting go of it asks its threads to end and waits for them, half a second at most as a rule. One
// that hangs in a library goes on alone, with all that it uses, and ends when it can.
class LiveInput {
 public:
  LiveInput() = default;
  LiveInput(LiveInput&&) = default;
  LiveInput& operator=(LiveInput&& other) noexcept;
  ~LiveInput() { end(); }

  const StopFlag& stop_flag() const { return stop_; }
  // Starts a thread of the receiver. When it can't be had, let go of the whole.
  Result<> run(std::string thread_name, std::function<void()> body);
  void request_stop() { stop_.set(); }

 private:
  void end();

  StopFlag stop_;
  struct Thread {
    std::thread thread;
    Receiver<int> ended;  // closed then
  };
  std::vector<Thread> threads_;
};

// Opens the receiver of an address, whatever its scheme, to write into the channel. May wait a moment. It goes on for as
// long as the input lives, over every break of the sender's.
Result<LiveInput> open_live_input(const LiveChannelPtr& channel, std::string_view address);

// Features enter the schemes that they can receive ("desk://"), during set-up; addresses are compared without regard to
// case.
using LiveInputOpener = std::function<Result<LiveInput>(const LiveChannelPtr& channel, const std::string& address)>;
void add_live_input_scheme(std::string scheme, LiveInputOpener opener);
// What is said of an address whose scheme nobody knows.
Error unknown_scheme_error();

}  // namespace zuno
