#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "base/guarded.h"
#include "base/log.h"
#include "state/events.h"

namespace zuno {

// What the program logs and sends to its pages during a test. Threads of an earlier test may still have something to
// say, so the recorder is put in place once and stays.
struct Recorder {
  struct Line {
    LogLevel level;
    std::string text;
  };
  struct Event {
    std::string window, event, json;
  };
  Guarded<std::vector<Line>> lines;
  Guarded<std::vector<Event>> events;

  bool logged(std::string_view part) {
    auto all = lines.lock();
    return std::ranges::any_of(*all, [&](const Line& line) { return line.text.find(part) != std::string::npos; });
  }
  std::vector<std::string> complaints() {
    std::vector<std::string> texts;
    for (const Line& line : *lines.lock()) {
      if (line.level != LogLevel::Info) texts.push_back(line.text);
    }
    return texts;
  }
  void clear() {
    lines.lock()->clear();
    events.lock()->clear();
  }
};

inline Recorder& recorder() {
  static Recorder* only = [] {
    auto* made = new Recorder;
    set_log_sink([made](LogLevel level, std::string_view, std::string_view text) {
      made->lines.lock()->push_back({level, std::string(text)});
    });
    set_event_sink([made](std::string window, std::string event, auto json) {
      made->events.lock()->push_back({std::move(window), std::move(event), std::move(json)});
    });
    return made;
  }();
  return *only;
}

}  // namespace zuno
