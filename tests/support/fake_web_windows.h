#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/web_window.h"
#include "support/test_window.h"

namespace zuno {

// Stands in for the browser's windows: real windows of one colour each, and a note of what was asked of them. The test
// program that has fake_web_windows.cpp among its sources has no browser in it.
struct FakeWebWindow {
  std::unique_ptr<TestWindow> window;
  std::vector<std::string> visited;  // navigated to, in order
  bool muted = false;
};

struct FakeWebWindows {
  std::mutex lock;
  std::map<std::string, FakeWebWindow, std::less<>> all;
  // A page has loaded; called on another thread a little after navigate.
  std::function<void(const std::string& label)> loaded;

  std::string page(std::string_view label) {
    std::lock_guard held(lock);
    auto found = all.find(label);
    return found == all.end() || found->second.visited.empty() ? "" : found->second.visited.back();
  }
  size_t visits(std::string_view label) {
    std::lock_guard held(lock);
    return all.find(label)->second.visited.size();
  }
  bool muted(std::string_view label) {
    std::lock_guard held(lock);
    return all.find(label)->second.muted;
  }
};
FakeWebWindows& fake_web_windows();

}  // namespace zuno
