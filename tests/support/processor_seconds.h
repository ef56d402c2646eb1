#pragma once

#include <sys/resource.h>

// The time that this process has kept the processors so far; with RUSAGE_CHILDREN, the programs that it has waited for.
inline double processor_seconds(int who = RUSAGE_SELF) {
  rusage usage{};
  getrusage(who, &usage);
  const auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
  return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}
