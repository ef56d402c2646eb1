#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/geometry.h"
#include "base/json.h"
#include "base/result.h"
#include "platform/window_tools.h"

namespace zuno {

// Native windows that each show one web page, found by their labels ("main", "program-0"). Unless a line says
// otherwise, any thread may call these; nothing but create_web_window, set_web_window_frame and evaluate_script waits,
// and those never wait on the UI thread.
struct WebWindowOptions {
  std::string label;
  std::string page;  // one of our own pages ("program.html"), or an address with a scheme ("about:blank")
  std::string title;
  std::optional<Rect> rect;  // inner area in physical screen pixels
  std::optional<Size> size;  // without a rect: inner size at 96 dots per inch; the window manager finds the place
  std::optional<Rect> monitor;  // without a rect: the one to open on; otherwise the primary one
  std::optional<Size> minimum_size;
  bool visible = true;
  bool maximized = false;
  bool resizable = true;
  bool frame = true;         // false: no decorations, and the window manager leaves its place alone
  bool always_on_top = false;
  bool focusable = true;     // false: never takes the focus, no taskbar entry
  bool transparent = false;
  // Of a page that comes over HTTP but is one of ours: nothing white before it has drawn, and camera and microphone
  // without a question.
  bool trusted = false;
  // A window without a frame keeps its last picture while its page has crashed and is loaded again. Set: until
  // show_new_picture says that the page has drawn. Else until a second after it has loaded.
  bool tells_when_drawn = false;
};

// Creates the window; its page loads afterwards. A label that exists already is an error.
Result<> create_web_window(const WebWindowOptions& options);
bool has_web_window(std::string_view label);
void destroy_web_window(std::string_view label);  // without asking the close handler

WindowId native_window(std::string_view label);  // 0 without that window

void show_web_window(std::string_view label);
void hide_web_window(std::string_view label);
void set_web_window_title(std::string_view label, std::string_view title);
void set_web_window_rect(std::string_view label, Rect inner);
// Moves the window to that monitor; a maximized one fills it.
void move_web_window_to(std::string_view label, Rect monitor);
// Gives the window a frame, or takes it away (see WebWindowOptions), in its new place. It stays the same native window.
void set_web_window_frame(std::string_view label, bool frame, Rect inner);
std::optional<Rect> web_window_rect(std::string_view label);  // inner area in physical screen pixels
void set_web_window_focusable(std::string_view label, bool focusable);

// See WebWindowOptions::tells_when_drawn.
bool keeps_last_picture(std::string_view label);
void show_new_picture(std::string_view label);

// Page control.
void navigate(std::string_view label, std::string_view address);
void load_html(std::string_view label, std::string_view html);
void go_back(std::string_view label);
void go_forward(std::string_view label);
void reload_page(std::string_view label);
void set_page_muted(std::string_view label, bool muted);
void set_page_zoom(std::string_view label, double factor);  // 0.25 to 5
std::string page_address(std::string_view label);

// Hands a script to the page and returns; false without that window.
bool run_script(std::string_view label, std::string_view script);
// Runs a script in the page's main world and waits for its value; none after `limit` or without that window.
std::optional<Json> evaluate_script(std::string_view label, std::string_view script,
                                    std::chrono::milliseconds limit = std::chrono::milliseconds(2000));

// Real key presses and mouse events, also for a window that never had the focus. Page coordinates.
void press_key(std::string_view label, std::string_view key);  // "ArrowRight", "Escape", "a"
enum class MouseEvent { Move, Press, Release };
void send_mouse(std::string_view label, MouseEvent event, double x, double y, bool held);

// What happens to windows; handlers run on the UI thread and must not wait.
struct NavigationEnd {
  std::string label;
  std::string address;
  bool ok = false;
  bool cancelled = false;  // replaced by another navigation: neither logged nor shown
  int status = 0;
};
struct WebWindowEvents {
  std::function<bool(const std::string& label)> close_requested;  // true lets the window close
  std::function<void(const std::string& label)> focus_gained;
  std::function<void(const std::string& label)> moved_or_resized;
  std::function<void(const NavigationEnd&)> navigation_ended;
};
void set_web_window_events(WebWindowEvents events);

// Puts a task on the UI thread and returns; false once the event loop has ended.
bool run_on_ui(std::function<void()> task);
bool on_ui_thread();

// Content that exists only in memory and is served to pages under "zupage:" and a key (rendered PDF pages).
struct PageContent {
  std::string mime;
  std::shared_ptr<const std::vector<uint8_t>> bytes;
};
void set_page_content_source(std::function<std::optional<PageContent>(std::string_view key)> source);

// One of our own page files as it stands, for those who serve it to other computers.
std::optional<std::string> read_page_file(std::string_view name);

// Ports of this program that obey whoever reaches them: web pages on air or in Preview may not. Only a page that comes
// from such a port itself, or an address that the operator has entered, is let through.
void guard_ports_from_web_pages(std::vector<uint16_t> ports);

}  // namespace zuno
