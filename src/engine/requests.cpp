/*
 * Gives other threads their way to the engine and compares published states. send counts a request
 * as pending before it queues it, while poll keeps at most one uncounted Poll waiting. query and
 * stop send a reply slot along and wait for the answer until a deadline.
 */
#include "engine/requests.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"

namespace zuno {
namespace {

using std::chrono::steady_clock;

constexpr std::chrono::seconds stop_limit{10};

CuePtr program_of(const EngineSnapshot& state, ScreenId window) {
  auto channel = std::ranges::find(state.channels, window, &ChannelSnapshot::window);
  return channel != state.channels.end() && channel->program ? channel->program->cue : nullptr;
}

}  // namespace

std::vector<ProgramChange> program_changes(const EngineSnapshot& before, const EngineSnapshot& now) {
  std::vector<ProgramChange> changes;
  auto compare = [&](ScreenId window) {
    ProgramChange change{window, program_of(before, window), program_of(now, window)};
    // Two cues are compared by id, so an edited cue that keeps its id is no change. If either side
    // is null, they are the same only when both are.
    const bool same = change.before && change.now ? change.before->id == change.now->id : change.before == change.now;
    if (!same) changes.push_back(std::move(change));
  };
  for (const ChannelSnapshot& channel : now.channels) compare(channel.window);
  for (const ChannelSnapshot& channel : before.channels) {
    // Channels that still exist were compared above; taking them again would list their change
    // twice.
    const bool removed = std::ranges::find(now.channels, channel.window, &ChannelSnapshot::window) == now.channels.end();
    if (removed) compare(channel.window);
  }
  return changes;
}

Error not_ready_in_time() {
  return Error(trf("not ready after {} s", "chưa sẵn sàng sau {} giây", take_limit.count()));
}

SendResult EngineHandle::post(EngineRequest request) {
  return requests_.send({std::move(request), steady_clock::now()});
}

void EngineHandle::send(EngineRequest request) {
  // Counted before posting, since the engine might otherwise finish the request and subtract it
  // first.
  board_->pending.fetch_add(1);
  if (post(std::move(request)) == SendResult::Sent) return;
  board_->pending.fetch_sub(1);
  log_error("zuno::worker", "{}", tr("Engine thread has stopped", "Thread engine đã dừng"));
}

void EngineHandle::poll() {
  // Rings even when a Poll is already queued, because the engine may be waiting on the bell in the
  // middle of a request.
  board_->bell.ring();
  if (!board_->poll_queued.exchange(true)) post(request::Poll{});
}

std::optional<ChannelSnapshot> EngineHandle::query(ScreenId screen, std::chrono::milliseconds limit) {
  auto deadline = steady_clock::now() + limit;
  auto [slot, answer] = make_channel<std::optional<ChannelSnapshot>>();
  send(request::Query{std::move(slot), screen});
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
