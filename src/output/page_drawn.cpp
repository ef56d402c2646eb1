#include "output/page_drawn.h"

#include <fmt/format.h>

#include <algorithm>
#include <string_view>
#include <thread>

#include "base/worker_pool.h"
#include "platform/screen_capture.h"
#include "platform/web_window.h"

namespace zuno {

namespace {
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr std::string_view mark_colour = "#030901";

bool is_marked(const PixelView& picture) {
  if (picture.width < 4 || picture.height < 4) return false;
  const uint8_t* pixel = picture.pixels + picture.pitch * static_cast<size_t>(picture.height - 2) + 4 * static_cast<size_t>(picture.width - 2);
  return pixel[0] == 0x01 && pixel[1] == 0x09 && pixel[2] == 0x03;
}

bool is_black(const PixelView& picture) {
  for (int32_t y = 0; y < picture.height; y += std::max(1, picture.height / 90)) {
    const uint8_t* row = picture.pixels + picture.pitch * static_cast<size_t>(y);
    for (int32_t x = 0; x < picture.width; x += std::max(1, picture.width / 160)) {
      const uint8_t* pixel = row + 4 * static_cast<size_t>(x);
      if (pixel[0] || pixel[1] || pixel[2]) return false;
    }
  }
  return true;
}

// The page knows when it has drawn itself at the window's size: two animation frames later, and once it no longer says that
// it is empty. Its window has that picture some frames after that, which the mark tells.
void ask_for_mark(const std::string& label, int32_t width) {
  run_script(label, fmt::format("window.__zunoDrawn=0;(function f(n){{requestAnimationFrame(()=>{{if(window.__zunoDrawn<0)return;"
                                "if(Math.abs(innerWidth*devicePixelRatio-{})>2||window.__zunoEmpty?.())return f(2);if(n)return f(n-1);"
                                "const m=window.__zunoMark=document.createElement('div');m.style.cssText='all:initial;position:fixed;right:0;"
                                "bottom:0;width:4px;height:4px;z-index:2147483647;background:{}';document.documentElement.append(m);"
                                "window.__zunoDrawn=1}})}})(2)", width, mark_colour));
}

// Whether the window shows the mark, or no longer does, before `end`.
bool is_mark_seen(const std::string& label, bool there, Clock::time_point end) {
  const WindowId window = native_window(label);
  auto grabber = open_pixel_grabber();
  while (grabber && Clock::now() < end) {
    auto picture = (*grabber)->grab_window(window);
    if (!picture) return false;
    if (is_marked(*picture) == there) return true;
    std::this_thread::sleep_for(4ms);
  }
  return false;
}

bool wait_for_mark(const std::string& label, Clock::time_point end, std::chrono::milliseconds mark_limit) {
  for (bool drawn = false; !drawn; std::this_thread::sleep_for(5ms)) {
    if (Clock::now() >= end) return false;
    const auto answer = evaluate_script(label, "window.__zunoDrawn||0", 200ms);
    drawn = answer && answer->number_or(0) == 1;
  }
  return is_mark_seen(label, true, std::min(end, Clock::now() + mark_limit));
}
}  // namespace

bool wait_until_page_drawn(const std::string& label, int32_t width, std::chrono::milliseconds limit,
                           std::chrono::milliseconds mark_limit) {
  ask_for_mark(label, width);
  const bool drawn = wait_for_mark(label, Clock::now() + limit, mark_limit);
  // A page that was too late must not set its mark afterwards.
  run_script(label, drawn ? "window.__zunoMark&&__zunoMark.remove()" : "window.__zunoDrawn=-1;window.__zunoMark&&__zunoMark.remove()");
  if (drawn) is_mark_seen(label, false, Clock::now() + 100ms);
  return drawn;
}

void show_page_after_crash(const std::string& label) {
  if (!keeps_last_picture(label)) return;
  run_blocking([label] {
    // The browser draws no more than a few frames ahead of the window.
    run_script(label, "window.__zunoFrames=10;(function f(){--window.__zunoFrames>0&&requestAnimationFrame(f)})()");
    for (const auto end = Clock::now() + 3s; Clock::now() < end; std::this_thread::sleep_for(10ms)) {
      const auto left = evaluate_script(label, "window.__zunoFrames", 200ms);
      if (left && left->number_or(1) == 0) break;
    }
    show_new_picture(label);
  });
}

void wait_until_page_seen(const std::string& label, std::chrono::milliseconds limit) {
  const auto end = Clock::now() + limit;
  auto grabber = open_pixel_grabber();
  while (grabber && Clock::now() < end) {
    const WindowId window = native_window(label);  // the toolkit may replace it at the page's first picture
    auto picture = (*grabber)->grab_window(window);
    if (picture ? !is_black(*picture) : native_window(label) == window) return;
    std::this_thread::sleep_for(20ms);
  }
}

}  // namespace zuno
