/*
 * A thread of its own puts numbered questions to the UI thread and reads the last answered number
 * from a shared atomic. While the two differ, the silence grows, and where_it_stands supplies the
 * stack for the log. The thread ends when run_on_ui takes no more questions.
 */
#include "shell/ui_watch.h"

#include <fmt/ranges.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "base/log.h"
#include "base/thread.h"
#include "platform/thread_stacks.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;  // a corrected wall clock is no hang
using namespace std::chrono_literals;

constexpr size_t most_lines = 40;

std::string where_it_stands(int thread) {
  auto addresses = sample_thread(thread);
  if (!addresses) return "(stack unavailable: " + addresses.error().full() + ")";
  if (addresses->size() > most_lines) addresses->resize(most_lines);
  std::vector<std::string> lines;
  for (const CodePlace& place : symbolise(*addresses)) lines.push_back(describe(place));
  return lines.empty() ? "(stack unavailable: )" : fmt::format("{}", fmt::join(lines, "\n  "));
}

void watch(int thread) {
  // Static, because a question still queued may run after watch has returned.
  static std::atomic<uint64_t> answered = 0;  // the last question that the UI thread has answered
  uint64_t asked = 0;
  Clock::time_point since;
  bool reported = false;
  for (;; std::this_thread::sleep_for(500ms)) {
    if (answered == asked) {
      since = Clock::now();
      reported = false;
      if (!run_on_ui([question = ++asked] { answered = question; })) return;
      continue;
    }
    const auto silent = Clock::now() - since;
    const bool first = silent >= 3s && !reported;
    // The 600 ms are wider than the sleep, so a pass does not easily step over them.
    const bool again = silent >= 15s && silent < 15600ms && reported;
    if (answered == 0 || !(first || again)) continue;
    log_warn("zuno::uihang", "UI thread not responding for {:.1f} s - stack:\n  {}",
             std::chrono::duration<double>(silent).count(), where_it_stands(thread));
    reported = true;
  }
}

}  // namespace

void start_ui_watch() {
  // gettid runs in the capture, on the calling thread; in the body it would name the watcher.
  start_detached("zuno-uiwatch", [thread = gettid()] { watch(thread); });
}

}  // namespace zuno
