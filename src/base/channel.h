#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>

namespace zuno {

// A queue between threads: any number of senders, any number of receivers, copies of the handles count.
// It is closed once every sender is gone (what is queued is still delivered) or every receiver is gone.
enum class SendResult { Sent, Full, Closed };
enum class ReceiveState { Item, TimedOut, Closed };

template <class T>
struct Received {
  ReceiveState state;
  std::optional<T> item;
  explicit operator bool() const { return state == ReceiveState::Item; }
  T& operator*() { return *item; }
  T* operator->() { return &*item; }
};

namespace detail {
template <class T>
struct ChannelState {
  std::mutex lock;
  std::condition_variable changed;
  std::deque<T> items;
  size_t limit = 0;  // 0 = no bound
  size_t senders = 0;
  size_t receivers = 0;
};

// Counts the handles of one side and wakes the other when the last one goes.
template <class T, size_t ChannelState<T>::*Count>
class ChannelEnd {
 public:
  ChannelEnd() = default;
  explicit ChannelEnd(std::shared_ptr<ChannelState<T>> state) : state_(std::move(state)) { join(); }
  ChannelEnd(const ChannelEnd& other) : state_(other.state_) { join(); }
  ChannelEnd(ChannelEnd&& other) noexcept : state_(std::move(other.state_)) { other.state_.reset(); }
  ChannelEnd& operator=(ChannelEnd other) noexcept {
    std::swap(state_, other.state_);
    return *this;
  }
  ~ChannelEnd() { close(); }

  // Gives this handle up.
  void close() {
    if (!state_) return;
    std::deque<T> orphans;  // destroyed outside the lock: an item may own anything
    {
      std::lock_guard guard(state_->lock);
      if (--(state_.get()->*Count) == 0 && state_->receivers == 0) orphans.swap(state_->items);
      state_->changed.notify_all();
    }
    state_.reset();
  }
  explicit operator bool() const { return state_ != nullptr; }

 protected:
  std::shared_ptr<ChannelState<T>> state_;

 private:
  void join() {
    if (!state_) return;
    std::lock_guard guard(state_->lock);
    ++(state_.get()->*Count);
  }
};
}  // namespace detail

template <class T>
class Sender : public detail::ChannelEnd<T, &detail::ChannelState<T>::senders> {
 public:
  using detail::ChannelEnd<T, &detail::ChannelState<T>::senders>::ChannelEnd;

  // Never waits. On Full and Closed the item is dropped.
  SendResult send(T item) const {
    if (!this->state_) return SendResult::Closed;
    std::lock_guard guard(this->state_->lock);
    if (this->state_->receivers == 0) return SendResult::Closed;
    if (this->state_->limit != 0 && this->state_->items.size() >= this->state_->limit) return SendResult::Full;
    this->state_->items.push_back(std::move(item));
    this->state_->changed.notify_one();
    return SendResult::Sent;
  }
};

template <class T>
class Receiver : public detail::ChannelEnd<T, &detail::ChannelState<T>::receivers> {
 public:
  using Clock = std::chrono::steady_clock;
  using detail::ChannelEnd<T, &detail::ChannelState<T>::receivers>::ChannelEnd;

  Received<T> receive_until(Clock::time_point deadline) const {
    if (!this->state_) return {ReceiveState::Closed, {}};
    std::unique_lock guard(this->state_->lock);
    auto ready = [&] { return !this->state_->items.empty() || this->state_->senders == 0; };
    if (deadline == Clock::time_point::max()) {
      this->state_->changed.wait(guard, ready);
    } else if (!this->state_->changed.wait_until(guard, deadline, ready)) {
      return {ReceiveState::TimedOut, {}};
    }
    if (this->state_->items.empty()) return {ReceiveState::Closed, {}};
    Received<T> received{ReceiveState::Item, {}};
    received.item.emplace(std::move(this->state_->items.front()));
    this->state_->items.pop_front();
    return received;
  }
  Received<T> receive_for(Clock::duration time) const { return receive_until(Clock::now() + time); }
  Received<T> receive() const { return receive_until(Clock::time_point::max()); }
  // What is queued now, or TimedOut / Closed.
  Received<T> try_receive() const { return receive_until(Clock::now()); }
};

template <class T>
struct Channel {
  Sender<T> sender;
  Receiver<T> receiver;
};

// `limit` 0 = no bound.
template <class T>
Channel<T> make_channel(size_t limit = 0) {
  auto state = std::make_shared<detail::ChannelState<T>>();
  state->limit = limit;
  return {Sender<T>(state), Receiver<T>(state)};
}

// A reply slot is answered at most once; the waiting side sees the answer, or at once that the slot was
// dropped unanswered.
template <class T>
using ReplySlot = Sender<T>;

}  // namespace zuno
