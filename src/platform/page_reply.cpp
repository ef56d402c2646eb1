/*
 * Carries one outcome of a call to the page. Copies of a reply share one state, whose flag lets a
 * single answer through.
 */
#include <atomic>

#include "platform/page_bridge.h"

namespace zuno {

struct PageReply::State {
  std::string command;
  Send send;
  std::atomic<bool> answered{false};

  void answer(bool ok, std::string text, std::vector<uint8_t> bytes, bool is_bytes) {
    // Test and set are one step, so of two threads answering together only one sends.
    if (!answered.exchange(true)) send(ok, std::move(text), std::move(bytes), is_bytes);
  }
  // After an answer this does nothing.
  ~State() { answer(false, "Command " + command + " failed", {}, false); }
};

PageReply::PageReply(std::string command, Send send)
    : state_(std::make_shared<State>(std::move(command), std::move(send))) {}

void PageReply::json(std::string text) const { state_->answer(true, std::move(text), {}, false); }
void PageReply::bytes(std::vector<uint8_t> data) const { state_->answer(true, {}, std::move(data), true); }
void PageReply::error(std::string text) const { state_->answer(false, std::move(text), {}, false); }

}  // namespace zuno
