/*
 * Memory that several programs can map at once, passed on as a file descriptor, and a way to sleep
 * until a number changes. create makes and sizes the descriptor and leaves the mapping to open,
 * which also serves a descriptor that already exists.
 */
#include "platform/shared_memory.h"

#include <linux/futex.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <climits>

namespace zuno {

void SharedMemory::Unmap::operator()(void* data) const { munmap(data, size); }

Result<SharedMemory> SharedMemory::create(size_t size) {
  FileDescriptor file(memfd_create("zuno", MFD_CLOEXEC));
  // A new memfd is empty, and touching a mapping beyond the file's end kills the program with
  // SIGBUS.
  if (!file || ftruncate(file.get(), static_cast<off_t>(size)) != 0) return std::unexpected(system_error(errno));
  return open(std::move(file), size);
}

Result<SharedMemory> SharedMemory::open(FileDescriptor file, size_t size) {
  void* data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0);
  if (data == MAP_FAILED) return std::unexpected(system_error(errno));
  return SharedMemory(std::move(file), data, size);
}

// The standard library's own waiting works within one program only.
static long futex(const std::atomic<uint32_t>& number, int operation, uint32_t value, const timespec* limit) {
  // No FUTEX_PRIVATE_FLAG in the operations, so that waiter and waker may be different programs.
  return syscall(SYS_futex, &number, operation, value, limit, nullptr, 0);
}

bool wait_for_change(const std::atomic<uint32_t>& number, uint32_t old, std::chrono::microseconds limit) {
  using Clock = std::chrono::steady_clock;
  const auto end = Clock::now() + limit;
  while (number.load(std::memory_order_acquire) == old) {
    if (limit == std::chrono::microseconds::zero()) {
      // The kernel sleeps only if the number still equals `old`, so a change just before is not
      // missed. Early wake-ups go round the loop. A limit of zero waits without end.
      futex(number, FUTEX_WAIT, old, nullptr);
      continue;
    }
    const auto left = std::chrono::duration_cast<std::chrono::nanoseconds>(end - Clock::now()).count();
    if (left <= 0) return false;
    const timespec time{left / 1'000'000'000, left % 1'000'000'000};
    futex(number, FUTEX_WAIT, old, &time);
  }
  return true;
}

// Change the number first: whoever wakes to the old value sleeps again.
void wake_waiting(const std::atomic<uint32_t>& number) { futex(number, FUTEX_WAKE, INT_MAX, nullptr); }

}  // namespace zuno
