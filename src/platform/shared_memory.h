#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>

#include "base/file_descriptor.h"
#include "base/result.h"

namespace zuno {

// Memory that this program shares with a companion (platform/process.h), which gets it as an open file.
class SharedMemory {
 public:
  static Result<SharedMemory> create(size_t size);  // zeros
  static Result<SharedMemory> open(FileDescriptor file, size_t size);

  int file() const { return file_.get(); }
  template <class T>
  T& as() const {
    return *static_cast<T*>(data_.get());
  }

 private:
  struct Unmap {
    size_t size;
    void operator()(void* data) const;
  };
  SharedMemory(FileDescriptor file, void* data, size_t size) : file_(std::move(file)), data_(data, {size}) {}
  FileDescriptor file_;
  std::unique_ptr<void, Unmap> data_;
};

// How two programs wait for each other within microseconds: one waits while a number in shared memory is `old`, the other
// changes it and wakes. False when it is still `old` after `limit`; without a limit it waits for ever.
bool wait_for_change(const std::atomic<uint32_t>& number, uint32_t old, std::chrono::microseconds limit = {});
void wake_waiting(const std::atomic<uint32_t>& number);

}  // namespace zuno
