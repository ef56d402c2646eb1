#pragma once

#include <chrono>
#include <cstdint>
#include <map>

#include "platform/display_usage.h"

namespace zuno {

// What the program takes of the machine. The browser's helper processes, and whatever else it started, count as its
// children, at every depth.
struct ProcessUsage {
  double private_mb = 0;  // memory of its own
  double resident_mb = 0;
  double cpu_seconds = 0;
  uint32_t handles = 0;  // open descriptors
  uint32_t threads = 0;
};
struct ProgramUsage {
  ProcessUsage own, children;
  uint32_t child_count = 0;
  DisplayUsage display;
};

// Reads the system's process table; a process that ends meanwhile is left out.
ProgramUsage sample_process_usage();

// Whether the machine has had time for the program since this was made. A figure of speed that was missed while it had
// none says nothing about the program: see Step::check_speed. A wrong picture is never excused by it, only a late one.
class MachineTime {
 public:
  MachineTime() : processors_(read_processors()), before_(read()) {}
  // How long our threads have waited for a processor, for each second that they ran.
  double waiting() const;
  // Threads that wake together wait for each other on an idle machine, too: only where no processor was free, others
  // have kept us waiting.
  bool was_short() const { return idle() < 0.2 && waiting() > 0.2; }
  // How long the one that had to wait most has waited: what takes that much longer than it should is not our delay.
  std::chrono::duration<double> longest_wait() const;

 private:
  struct Thread {
    double ran = 0, waited = 0;  // seconds
  };
  struct Processors {
    double idle = 0, all = 0;
  };
  static std::map<int, Thread> read();
  static Processors read_processors();
  double idle() const;  // the part of the processors' time in which they had nothing to do
  Processors processors_;
  std::map<int, Thread> before_;
};

}  // namespace zuno
