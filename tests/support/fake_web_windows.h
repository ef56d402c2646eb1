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
  uint32_t color = 0;
  std::vector<std::string> visited;  // navigated to, in order
  bool muted = false;
};

struct FakeWebWindows {
  std::mutex lock;
  std::map<std::string, FakeWebWindow, std::less<>> all;
  std::function<void(const std::string& label)> loaded;
  std::function<void(std::string_view script)> script_asked;

  // Who is told, on another thread, that a page has loaded a little after navigate.
  void on_loaded(std::function<void(const std::string& label)> listener) {
    std::lock_guard held(lock);
    loaded = std::move(listener);
  }
  void page_loaded(const std::string& label) {
    std::unique_lock held(lock);
    auto listener = loaded;
    held.unlock();
    if (listener) listener(label);
  }
  // Who is told of each script before run_script returns.
  void on_script(std::function<void(std::string_view script)> listener) {
    std::lock_guard held(lock);
    script_asked = std::move(listener);
  }
  void script_runs(std::string_view script) {
    std::unique_lock held(lock);
    auto listener = script_asked;
    held.unlock();
    if (listener) listener(script);
  }
  void close_all() {
    std::lock_guard held(lock);
    all.clear();
  }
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
