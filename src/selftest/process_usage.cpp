/*
 * Reads from /proc what this program and the processes below it take of the machine. Both the
 * usage sample and MachineTime start from the same list of processes, gathered anew each time.
 * MachineTime keeps the counters from its construction, and its figures are the differences
 * between them and a new reading. Processes may end while they are being read; what can't be read
 * then counts as zero.
 */
#include "selftest/process_usage.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "platform/process.h"

namespace zuno {

namespace fs = std::filesystem;

namespace {

std::string text_of(const fs::path& file) {
  std::ifstream in(file);
  return {std::istreambuf_iterator<char>(in), {}};
}

ProcessUsage usage_of(int process) {
  const fs::path folder = "/proc/" + std::to_string(process);
  ProcessUsage usage;
  std::istringstream memory(text_of(folder / "smaps_rollup"));
  for (std::string line; std::getline(memory, line);) {
    std::istringstream words(line);
    std::string name;
    double kb = 0;
    words >> name >> kb;
    // Several lines begin with this and are added up: 2048 kB and 1024 kB give 3 MB.
    if (name.starts_with("Private_")) usage.private_mb += kb / 1024;
    if (name == "Rss:") usage.resident_mb = kb / 1024;
  }
  const std::string stat = text_of(folder / "stat");
  // The program's name stands in brackets and may itself hold blanks and brackets, so the fields
  // are counted from the last closing one.
  if (const size_t after_name = stat.rfind(')'); after_name != std::string::npos) {
    std::istringstream rest(stat.substr(after_name + 1));
    const std::vector<std::string> words{std::istream_iterator<std::string>(rest), {}};
    // Counted from 0 after the name: 11 and 12 are the processor time in user and system mode, in
    // clock ticks, and 17 is the number of threads. With 100 ticks a second, 250 and 50 give 3 s.
    const auto number = [&](size_t field) { return field < words.size() ? std::atof(words[field].c_str()) : 0; };
    usage.cpu_seconds = (number(11) + number(12)) / double(sysconf(_SC_CLK_TCK));
    usage.threads = uint32_t(number(17));
  }
  std::error_code ignored;
  for (fs::directory_iterator entry(folder / "fd", ignored), end; !ignored && entry != end; entry.increment(ignored))
    ++usage.handles;
  return usage;
}

// This program first, then all that it has started, at every depth.
std::vector<int> own_processes() {
  std::multimap<int, int> children;
  std::error_code ignored;
  for (fs::directory_iterator entry("/proc", ignored), end; !ignored && entry != end; entry.increment(ignored)) {
    const std::string name = entry->path().filename().string();
    int process = 0;
    // Names that don't begin with a number, such as "self", are no processes and fail here.
    if (std::from_chars(name.data(), name.data() + name.size(), process).ec == std::errc())
      children.emplace(parent_process(process), process);
  }
  std::vector<int> found{getpid()};
  // The list grows while it is walked, hence an index: push_back may move the elements. If 10
  // started 11 and 12, and 11 started 13, the result is 10, 11, 12, 13.
  for (size_t i = 0; i < found.size(); ++i) {
    for (auto [at, end] = children.equal_range(found[i]); at != end; ++at) found.push_back(at->second);
  }
  return found;
}

}  // namespace

ProgramUsage sample_process_usage() {
  ProgramUsage usage;
  usage.own = usage_of(getpid());
  usage.display = sample_display_usage();
  const std::vector<int> found = own_processes();
  // Entry 0 is this program, which is already counted as its own.
  for (size_t i = 1; i < found.size(); ++i) {
    const ProcessUsage child = usage_of(found[i]);
    usage.children.private_mb += child.private_mb;
    usage.children.resident_mb += child.resident_mb;
    usage.children.cpu_seconds += child.cpu_seconds;
    usage.children.handles += child.handles;
    usage.children.threads += child.threads;
    ++usage.child_count;
  }
  return usage;
}

std::map<int, MachineTime::Thread> MachineTime::read() {
  std::map<int, Thread> threads;
  for (const int process : own_processes()) {
    std::error_code ignored;
    const fs::path folder = fmt::format("/proc/{}/task", process);
    for (fs::directory_iterator entry(folder, ignored), end; !ignored && entry != end; entry.increment(ignored)) {
      // Thread numbers are unique in the whole system, so the threads of all processes fit into
      // one map.
      Thread& thread = threads[std::atoi(entry->path().filename().c_str())];
      // The first two numbers are nanoseconds spent running and nanoseconds spent waiting for a
      // processor.
      std::istringstream(text_of(entry->path() / "schedstat")) >> thread.ran >> thread.waited;
      thread.ran /= 1e9;
      thread.waited /= 1e9;
    }
  }
  return threads;
}

MachineTime::Processors MachineTime::read_processors() {
  // The first line sums up all processors. Time spent waiting for a disk counts as idle here,
  // because the processor was free.
  std::istringstream line(text_of("/proc/stat"));
  std::string name;
  double user = 0, nice = 0, system = 0, idle = 0, disk = 0, interrupts = 0, soft = 0;
  line >> name >> user >> nice >> system >> idle >> disk >> interrupts >> soft;
  return {idle + disk, user + nice + system + idle + disk + interrupts + soft};
}

double MachineTime::idle() const {
  const Processors now = read_processors();
  // At least one tick is assumed, which avoids a division by zero right after construction. 300
  // idle ticks out of 1000 give 0.3.
  return (now.idle - processors_.idle) / std::max(now.all - processors_.all, 1.0);
}

std::chrono::duration<double> MachineTime::longest_wait() const {
  double longest = 0;
  for (const auto& [id, now] : read()) {
    const auto before = before_.find(id);
    // A thread that has started since then has no earlier figure, so all its waiting counts.
    longest = std::max(longest, now.waited - (before == before_.end() ? 0 : before->second.waited));
  }
  return std::chrono::duration<double>(longest);
}

double MachineTime::waiting() const {
  Thread sum;
  // Threads that have ended are missing from the new reading and drop out of both sums. 2 s of
  // running and 0.5 s of waiting give 0.25.
  for (const auto& [id, now] : read()) {
    const auto before = before_.find(id);
    sum.ran += now.ran - (before == before_.end() ? 0 : before->second.ran);
    sum.waited += now.waited - (before == before_.end() ? 0 : before->second.waited);
  }
  return sum.ran > 0 ? sum.waited / sum.ran : 0;
}

}  // namespace zuno
