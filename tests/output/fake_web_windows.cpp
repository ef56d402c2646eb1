/*
 * Stands in for real web pages in tests: a web window here is a plain coloured native window with
 * a list of visited addresses and a mute flag. The functions find it by label in one shared
 * registry, under that registry's lock. Navigating records the address and reports the load from a
 * queued task, while scripts do no more than paint or wipe a small mark in the window's corner.
 * Zoom, history, keys and moving have no effect.
 */
#include "support/fake_web_windows.h"

#include "base/worker_pool.h"

namespace zuno {

// Allocated once and never destroyed, so threads still running at exit can go on using it.
FakeWebWindows& fake_web_windows() {
  static FakeWebWindows& windows = *new FakeWebWindows;
  return windows;
}

// Runs `body` with the window of that label, if there is one.
template <class Body>
static bool with_window(std::string_view label, Body body) {
  // Held while `body` runs, so the window cannot be destroyed under it.
  std::lock_guard held(fake_web_windows().lock);
  auto found = fake_web_windows().all.find(label);
  if (found == fake_web_windows().all.end()) return false;
  body(found->second);
  return true;
}

Result<> create_web_window(const WebWindowOptions& options) {
  // The test for "canvapvw" has to come before "canva", its own prefix, or both kinds would get
  // 0x008080.
  TestWindow::Look look;
  look.title = options.label;
  // A colour for each kind of window, so that a photograph tells which of them is seen.
  look.color = options.label.starts_with("program") ? 0x800000 : options.label.starts_with("overlay") ? 0x008000
             : options.label.starts_with("curtain") ? 0x000080 : options.label.starts_with("canvapvw") ? 0x808000
             : options.label.starts_with("canva") ? 0x008080 : 0x808080;
  look.transparent = options.transparent;
  if (look.transparent) look.color |= 0xff000000;
  auto window = std::make_unique<TestWindow>(options.rect.value_or(Rect{0, 0, 640, 360}), look);
  std::lock_guard held(fake_web_windows().lock);
  // A label already in use is refused, and the window just made goes away with its unique_ptr.
  if (fake_web_windows().all.contains(options.label)) return fail("exists");
  fake_web_windows().all[options.label] = {std::move(window), look.color};
  return {};
}
bool has_web_window(std::string_view label) {
  return with_window(label, [](FakeWebWindow&) {});
}
void destroy_web_window(std::string_view label) {
  std::lock_guard held(fake_web_windows().lock);
  auto found = fake_web_windows().all.find(label);
  if (found != fake_web_windows().all.end()) fake_web_windows().all.erase(found);
}
WindowId native_window(std::string_view label) {
  WindowId id = 0;
  with_window(label, [&](FakeWebWindow& window) { id = window.window->id(); });
  return id;
}
void navigate(std::string_view label, std::string_view address) {
  with_window(label, [&](FakeWebWindow& window) { window.visited.emplace_back(address); });
  // Queued after the lock is released. The task owns a copy of the label, since the view may not
  // last until it runs.
  if (address != "about:blank") run_task([label = std::string(label)] { fake_web_windows().page_loaded(label); });
}
std::string page_address(std::string_view label) {
  std::string address;
  with_window(label, [&](FakeWebWindow& window) { address = window.visited.empty() ? "" : window.visited.back(); });
  return address;
}
void set_page_muted(std::string_view label, bool muted) {
  with_window(label, [&](FakeWebWindow& window) { window.muted = muted; });
}
bool keeps_last_picture(std::string_view) { return false; }
void show_new_picture(std::string_view) {}
void set_page_zoom(std::string_view, double) {}
void move_web_window_to(std::string_view, Rect) {}
void set_web_window_focusable(std::string_view, bool) {}
// Runs the task on the calling thread, so it is finished on return.
bool run_on_ui(std::function<void()> task) {
  task();
  return true;
}
void go_back(std::string_view) {}
void go_forward(std::string_view) {}
void reload_page(std::string_view) {}
void press_key(std::string_view, std::string_view) {}

static void fill_corner(FakeWebWindow& window, uint32_t color) {
  // Taken from the present size, so the mark follows a resize: at 640x360 it starts at 636, 356.
  const Rect place = get_window_rect(window.window->id()).value_or(Rect{});
  window.window->fill({place.w - 4, place.h - 4, 4, 4}, color);
}
bool run_script(std::string_view label, std::string_view script) {
  // Called before the lock is taken, so a test's hook may itself use the fake windows.
  fake_web_windows().script_runs(script);
  const bool ends = script.find("Mark.remove()") != std::string_view::npos;
  return with_window(label, [&](FakeWebWindow& window) { if (ends) fill_corner(window, window.color); });
}
// Every page has drawn itself in its window's size, and shows the mark that tells so.
std::optional<Json> evaluate_script(std::string_view label, std::string_view, std::chrono::milliseconds) {
  // The answer is 1 whatever the script asks, even when no window has that label.
  with_window(label, [](FakeWebWindow& window) { fill_corner(window, 0xff030901); });
  return Json(1);
}

}  // namespace zuno
