#include "engine/requests.h"

#include "base/log.h"
#include "base/text.h"

namespace zuno {
namespace {

using std::chrono::steady_clock;

constexpr std::chrono::seconds query_limit{15};
constexpr std::chrono::seconds stop_limit{10};

std::optional<uint64_t> channel_of(const EngineRequest& request) {
  return std::visit(
      [](const auto& named) -> std::optional<uint64_t> {
        if constexpr (requires { named.ch; }) {
          return named.ch;
        } else {
          return {};
        }
      },
      request);
}

}  // namespace

SendResult EngineHandle::post(EngineRequest request) {
  std::optional<uint64_t> ch = channel_of(request);
  std::optional<uint64_t> window = ch ? window_of_channel_(*ch) : std::nullopt;
  return requests_.send({std::move(request), window, steady_clock::now()});
}

void EngineHandle::send(EngineRequest request) {
  board_->pending.fetch_add(1);
  if (post(std::move(request)) == SendResult::Sent) return;
  board_->pending.fetch_sub(1);
  log_error("zuno::worker", "{}", tr("Engine thread has stopped", "Thread engine đã dừng"));
}

void EngineHandle::poll() {
  board_->bell.ring();
  if (!board_->poll_queued.exchange(true)) post(request::Poll{});
}

std::optional<ChannelSnapshot> EngineHandle::query(uint64_t ch) {
  auto deadline = steady_clock::now() + query_limit;
  auto [slot, answer] = make_channel<std::optional<ChannelSnapshot>>();
  send(request::Query{std::move(slot), ch});
  auto received = answer.receive_until(deadline);
  return received ? std::move(*received) : std::nullopt;
}

void EngineHandle::stop() {
  auto deadline = steady_clock::now() + stop_limit;
  auto [slot, answer] = make_channel<Done>();
  send(request::Stop{std::move(slot)});
  answer.receive_until(deadline);
}

}  // namespace zuno
