#pragma once

#include <xcb/xcb.h>

#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace zuno::x11 {

struct Atoms {
  xcb_atom_t net_wm_pid, net_wm_name, utf8_string, wm_state, wm_protocols, net_wm_ping, net_wm_state,
      net_wm_state_hidden, net_wm_desktop, net_current_desktop, net_active_window, net_wm_window_type, type_desktop,
      type_dock, type_utility, type_toolbar, bypass_compositor, compositor_selection, window_manager;
};

// One connection to the X server of DISPLAY. Its calls are thread-safe; errors of single requests come back as
// missing replies and are never fatal.
class Display {
 public:
  // Null without a server.
  static std::shared_ptr<Display> open();
  ~Display();
  Display(const Display&) = delete;
  Display& operator=(const Display&) = delete;

  xcb_connection_t* connection() const { return connection_; }
  xcb_window_t root() const { return screen_->root; }
  const xcb_screen_t& screen() const { return *screen_; }
  const Atoms& atoms() const { return atoms_; }
  bool is_broken() const { return xcb_connection_has_error(connection_) != 0; }
  void flush() const { xcb_flush(connection_); }
  // Returns when the server has done all that was asked before: others see it from then on.
  void finish() const { std::free(xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr)); }

 private:
  Display(xcb_connection_t* connection, xcb_screen_t* screen) : connection_(connection), screen_(screen) {}
  xcb_connection_t* connection_;
  xcb_screen_t* screen_;
  Atoms atoms_{};
};

// The connection that the window tools share; opened anew when the server went away. Null without a server.
std::shared_ptr<Display> shared_display();

template <class Reply>
struct FreeReply {
  void operator()(Reply* reply) const { std::free(reply); }
};
template <class Reply>
using ReplyPtr = std::unique_ptr<Reply, FreeReply<Reply>>;

// The answer to a request; null when it failed.
//   auto geometry = reply(display, xcb_get_geometry_reply, xcb_get_geometry(connection, window));
template <class Reply, class Cookie>
ReplyPtr<Reply> reply(const Display& display, Reply* (*get)(xcb_connection_t*, Cookie, xcb_generic_error_t**),
                      std::type_identity_t<Cookie> cookie) {
  xcb_generic_error_t* error = nullptr;
  ReplyPtr<Reply> answer(get(display.connection(), cookie, &error));
  std::free(error);
  return answer;
}

// Property values; empty when the window has none of that kind.
std::vector<uint32_t> property_numbers(const Display& display, xcb_window_t window, xcb_atom_t property);
std::string property_text(const Display& display, xcb_window_t window, xcb_atom_t property);

}  // namespace zuno::x11
