/*
 * Passes conversion jobs from any thread to the one that converts. send files a job under needed
 * or proxies, take hands out the needed ones first, and the converting thread watches stop() while
 * it works. A proxy that was pushed aside returns through put_back; set_state records how a job
 * goes. One mutex guards the queues, states and flags, and `changed_` wakes both take and close.
 */
#include "media/conversion_queue.h"

#include <algorithm>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"

namespace zuno {

std::optional<ConversionState> ConversionQueue::state(const std::string& path) const {
  std::lock_guard held(lock_);
  const auto found = states_.find(path);
  if (found == states_.end()) return {};
  return found->second;
}

void ConversionQueue::set_state(const std::string& path, std::optional<ConversionState> state) {
  std::lock_guard held(lock_);
  if (state) {
    states_[path] = std::move(*state);
  } else {
    states_.erase(path);
  }
}

ConversionState ConversionQueue::send(ConversionJob job, bool again) {
  std::lock_guard held(lock_);
  if (const auto known = states_.find(job.path); known != states_.end()) {
    // A known video is not queued twice; only a failed one gets past this, and only with `again`.
    if (known->second.kind != ConversionState::Failed || !again) return known->second;
  }
  states_[job.path] = {};
  if (!job.proxy && proxy_running_) stop_ = true;
  (job.proxy ? proxies_ : needed_).push_back(std::move(job));
  changed_.notify_all();
  return {};
}

void ConversionQueue::prefer(const std::string& path) {
  std::lock_guard held(lock_);
  const auto waiting = std::ranges::find(needed_, path, &ConversionJob::path);
  // Moves the job to the front and keeps the order of the others: with A, B, C waiting, preferring
  // C gives C, A, B.
  if (waiting != needed_.end()) std::rotate(needed_.begin(), waiting, waiting + 1);
}

void ConversionQueue::forget_failed() {
  std::lock_guard held(lock_);
  std::erase_if(states_, [](const auto& entry) { return entry.second.kind == ConversionState::Failed; });
}

std::optional<ConversionJob> ConversionQueue::take(const std::function<bool()>& hold_proxies) {
  std::unique_lock held(lock_);
  // Whoever asks for a job has finished the last one, so send need not stop anything now.
  proxy_running_ = false;
  const ConversionJob* told = nullptr;
  while (!closed_) {
    // A stop that was meant for the previous job must not end the next one.
    stop_ = false;
    if (!needed_.empty()) {
      ConversionJob job = std::move(needed_.front());
      needed_.pop_front();
      return job;
    }
    if (proxies_.empty()) {
      changed_.wait(held);
      continue;
    }
    const ConversionJob* next = &proxies_.front();
    // Copied, because the queue may change once the lock is released.
    const std::string name(path_file_name(next->path));
    held.unlock();  // the answer may need other locks
    const bool hold = hold_proxies && hold_proxies();
    if (hold && told != next) {
      log_message(LogLevel::Info, "zuno::video_conv",
                  trf("1080p proxy of '{}' waits until recording / streaming stops",
                      "Bản proxy 1080p của '{}' chờ tới khi dừng ghi hình / stream", name));
    }
    held.lock();
    if (hold) {
      told = next;
      // Asks again after five seconds, but a needed job or closing ends the wait at once.
      changed_.wait_for(held, std::chrono::seconds(5), [&] { return closed_ || !needed_.empty(); });
      continue;
    }
    // Either may have changed while the lock was released.
    if (!needed_.empty() || closed_) continue;
    ConversionJob job = std::move(proxies_.front());
    proxies_.pop_front();
    proxy_running_ = true;
    return job;
  }
  ended_ = true;
  changed_.notify_all();
  return {};
}

void ConversionQueue::put_back(ConversionJob job) {
  std::lock_guard held(lock_);
  states_[job.path] = {};
  proxies_.push_front(std::move(job));
}

bool ConversionQueue::close(std::chrono::milliseconds limit) {
  std::unique_lock held(lock_);
  closed_ = true;
  stop_ = true;
  changed_.notify_all();
  // With the default limit of zero this only tells whether the thread has ended already.
  return changed_.wait_for(held, limit, [&] { return ended_; });
}

ConversionQueue& conversion_queue() {
  static auto& queue = *new ConversionQueue;  // its thread outlives main
  return queue;
}

}  // namespace zuno
