#pragma once

#include <mutex>

namespace zuno {

// A value behind its own mutex. Copy what you need, let the guard go, then talk to anyone: no guard is held
// while waiting, emitting, logging, moving a window or writing a file.
template <class T>
class Guarded {
 public:
  Guarded() = default;
  explicit Guarded(T value) : value_(std::move(value)) {}

  class Guard {
   public:
    explicit Guard(Guarded& owner) : held_(owner.lock_), value_(&owner.value_) {}
    T* operator->() const { return value_; }
    T& operator*() const { return *value_; }
    // Lets go before the end of the scope.
    void release() {
      value_ = nullptr;
      held_.unlock();
    }

   private:
    std::unique_lock<std::mutex> held_;
    T* value_;
  };

  Guard lock() { return Guard(*this); }
  T copy() {
    std::lock_guard held(lock_);
    return value_;
  }

 private:
  std::mutex lock_;
  T value_{};
};

}  // namespace zuno
