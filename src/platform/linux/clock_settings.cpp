#include "platform/clock_settings.h"

#include <sys/timerfd.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>
#include <limits>

#include "base/file_descriptor.h"
#include "base/thread.h"

namespace zuno {
namespace {

using namespace std::chrono;

constexpr milliseconds smallest_move{100};  // as much may pass between two looks at a busy machine's clocks

nanoseconds now(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return seconds(time.tv_sec) + nanoseconds(time.tv_nsec);
}

// Stays the same until the clock is set: both count on while the computer sleeps.
milliseconds start_of_computer() { return duration_cast<milliseconds>(now(CLOCK_REALTIME) - now(CLOCK_BOOTTIME)); }

void watch_clock(const std::function<void(milliseconds)>& callback) {
  const FileDescriptor timer(timerfd_create(CLOCK_REALTIME, TFD_CLOEXEC));
  itimerspec never{};
  never.it_value.tv_sec = std::numeric_limits<time_t>::max();
  milliseconds known = start_of_computer();
  do {
    // In this order: a clock that is set from here on ends the reading below.
    timerfd_settime(timer.get(), TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET, &never, nullptr);
    if (const milliseconds moved = start_of_computer() - known; abs(moved) >= smallest_move) {
      known += moved;
      callback(moved);
    }
    uint64_t expired;
    if (read(timer.get(), &expired, sizeof expired) >= 0) return;
  } while (errno == ECANCELED || errno == EINTR);
}

}  // namespace

void on_clock_set(std::function<void(milliseconds)> callback) {
  start_detached("zuno-clock", [callback = std::move(callback)] { watch_clock(callback); });
}

}  // namespace zuno
