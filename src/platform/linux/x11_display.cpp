/*
 * Opens connections to the X server, looks up the atoms once for each, and reads window properties
 * over them. Display::open hands out a connection only when its screen and atoms are ready, and
 * shared_display keeps one of them for all callers. Both property readers go through the same
 * request and turn a failed one into an empty value.
 */
#include "platform/linux/x11_display.h"

#include <array>
#include <mutex>

#include "base/strings.h"

namespace zuno::x11 {

static Atoms intern_atoms(const Display& display, int screen_number) {
  // The selection has the screen's number in its name: screen 0 gives _NET_WM_CM_S0.
  std::string compositor = "_NET_WM_CM_S" + std::to_string(screen_number);
  Atoms atoms{};
  const std::array<std::pair<xcb_atom_t*, std::string_view>, 19> wanted{{
      {&atoms.net_wm_pid, "_NET_WM_PID"},
      {&atoms.net_wm_name, "_NET_WM_NAME"},
      {&atoms.utf8_string, "UTF8_STRING"},
      {&atoms.wm_state, "WM_STATE"},
      {&atoms.wm_protocols, "WM_PROTOCOLS"},
      {&atoms.net_wm_ping, "_NET_WM_PING"},
      {&atoms.net_wm_state, "_NET_WM_STATE"},
      {&atoms.net_wm_state_hidden, "_NET_WM_STATE_HIDDEN"},
      {&atoms.net_wm_desktop, "_NET_WM_DESKTOP"},
      {&atoms.net_current_desktop, "_NET_CURRENT_DESKTOP"},
      {&atoms.net_active_window, "_NET_ACTIVE_WINDOW"},
      {&atoms.net_wm_window_type, "_NET_WM_WINDOW_TYPE"},
      {&atoms.type_desktop, "_NET_WM_WINDOW_TYPE_DESKTOP"},
      {&atoms.type_dock, "_NET_WM_WINDOW_TYPE_DOCK"},
      {&atoms.type_utility, "_NET_WM_WINDOW_TYPE_UTILITY"},
      {&atoms.type_toolbar, "_NET_WM_WINDOW_TYPE_TOOLBAR"},
      {&atoms.bypass_compositor, "_NET_WM_BYPASS_COMPOSITOR"},
      {&atoms.compositor_selection, compositor},
      {&atoms.window_manager, "_NET_SUPPORTING_WM_CHECK"},
  }};
  // All requests go out before the first reply is awaited, so 19 names cost about one round trip
  // instead of 19. Cookie i belongs to name i.
  std::array<xcb_intern_atom_cookie_t, wanted.size()> cookies;
  for (size_t i = 0; i < wanted.size(); ++i) {
    auto name = wanted[i].second;
    cookies[i] = xcb_intern_atom(display.connection(), 0, static_cast<uint16_t>(name.size()), name.data());
  }
  for (size_t i = 0; i < wanted.size(); ++i) {
    auto atom = reply(display, xcb_intern_atom_reply, cookies[i]);
    *wanted[i].first = atom ? atom->atom : static_cast<xcb_atom_t>(XCB_ATOM_NONE);
  }
  return atoms;
}

// The library that finds the key to the server keeps the file's name in a place that all threads share.
static xcb_connection_t* connect_alone(int& screen_number) {
  static std::mutex& lock = *new std::mutex;
  std::lock_guard held(lock);
  return xcb_connect(nullptr, &screen_number);
}

std::shared_ptr<Display> Display::open() {
  int screen_number = 0;
  xcb_connection_t* connection = connect_alone(screen_number);
  // xcb_connect returns an object even when it fails, and that one has to be disconnected too.
  if (xcb_connection_has_error(connection)) {
    xcb_disconnect(connection);
    return nullptr;
  }
  auto screens = xcb_setup_roots_iterator(xcb_get_setup(connection));
  // A DISPLAY of ":0.1" gives screen number 1, and so one step from the first screen.
  for (int i = 0; i < screen_number; ++i) xcb_screen_next(&screens);
  std::shared_ptr<Display> display(new Display(connection, screens.data));
  display->atoms_ = intern_atoms(*display, screen_number);
  return display;
}

Display::~Display() { xcb_disconnect(connection_); }

// Whoever still holds a broken connection keeps it until they let go; only later callers get the
// new one. When opening fails, the next call tries again.
std::shared_ptr<Display> shared_display() {
  static std::mutex lock;
  static std::shared_ptr<Display>& display = *new std::shared_ptr<Display>;  // outlives every thread
  std::lock_guard held(lock);
  if (!display || display->is_broken()) display = Display::open();
  return display;
}

// Reads at most 1024 * 4 = 4096 bytes; what is longer comes back cut.
static ReplyPtr<xcb_get_property_reply_t> property(const Display& display, xcb_window_t window, xcb_atom_t name) {
  constexpr uint32_t longest = 1024;  // of 32 bits
  return reply(display, xcb_get_property_reply,
               xcb_get_property(display.connection(), 0, window, name, XCB_GET_PROPERTY_TYPE_ANY, 0, longest));
}

std::vector<uint32_t> property_numbers(const Display& display, xcb_window_t window, xcb_atom_t name) {
  auto value = property(display, window, name);
  // A property that the window does not have comes back with format 0, and so ends here as well.
  if (!value || value->format != 32) return {};
  auto* first = static_cast<const uint32_t*>(xcb_get_property_value(value.get()));
  // value_len counts items of the given format, not bytes.
  return {first, first + value->value_len};
}

std::string property_text(const Display& display, xcb_window_t window, xcb_atom_t name) {
  auto value = property(display, window, name);
  if (!value || value->format != 8) return {};
  auto* text = static_cast<const char*>(xcb_get_property_value(value.get()));
  // The value has no closing zero, so the length must come from the reply.
  return valid_utf8(std::string_view(text, value->value_len));
}

}  // namespace zuno::x11
