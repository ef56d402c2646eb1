/*
 * Opens an X11 window over its own xcb connection, so that code under test meets it as a foreign
 * window. The constructor connects, creates the window with its properties, maps it and waits for
 * the server. The methods that change it later use the same connection and also end in sync(), so
 * their effect is in place when they return. DISPLAY must name a running server before
 * construction, as the connection is used unchecked.
 */
#pragma once

#include <unistd.h>
#include <xcb/xcb.h>

#include <string>

#include "base/geometry.h"
#include "platform/window_tools.h"

namespace zuno {

// A plain coloured window of another program (a connection of its own), shown at once. No window manager.
class TestWindow {
 public:
  struct Look {
    uint32_t color = 0xffffff;
    std::string title, name;  // name: its class
    int process = getpid();
    // Decides override-redirect: false sets it to 1, which keeps a window manager from handling
    // the window.
    bool managed = false;
    bool transparent = false;  // the colour's top byte is its opacity
  };

  explicit TestWindow(Rect rect) : TestWindow(rect, Look()) {}
  TestWindow(Rect rect, const Look& look) : connection_(xcb_connect(nullptr, nullptr)) {
    const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data;
    window_ = xcb_generate_id(connection_);
    uint8_t depth = XCB_COPY_FROM_PARENT;
    xcb_visualid_t visual = XCB_COPY_FROM_PARENT;
    xcb_colormap_t colours = screen->default_colormap;
    // A window whose depth differs from its parent's needs a visual of that depth and a colormap
    // made for that visual. The explicit border pixel below is needed too, or the server refuses
    // the window with a match error.
    if (look.transparent) {
      depth = 32;
      visual = visual_with_opacity(screen);
      colours = xcb_generate_id(connection_);
      xcb_create_colormap(connection_, XCB_COLORMAP_ALLOC_NONE, colours, screen->root, visual);
    }
    // The server reads these in the order of the mask's bits, lowest first: background, border,
    // override-redirect, colormap. A new attribute has to go in at the place of its bit.
    const uint32_t values[] = {look.color, 0, look.managed ? 0u : 1u, colours};
    xcb_create_window(connection_, depth, window_, screen->root, static_cast<int16_t>(rect.x),
                      static_cast<int16_t>(rect.y), static_cast<uint16_t>(rect.w), static_cast<uint16_t>(rect.h), 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, visual,
                      XCB_CW_BACK_PIXEL | XCB_CW_BORDER_PIXEL | XCB_CW_OVERRIDE_REDIRECT | XCB_CW_COLORMAP, values);
    set(XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, look.title.size(), look.title.data());
    // WM_CLASS holds two strings, instance and class, each ended by a zero byte. The name "Cam"
    // serves as both and gives 8 bytes.
    std::string both = look.name + '\0' + look.name + '\0';
    set(XCB_ATOM_WM_CLASS, XCB_ATOM_STRING, 8, both.size(), both.data());
    // Format 32 makes xcb read a 32-bit item from this address, hence the variable of exactly that
    // width.
    auto process = static_cast<uint32_t>(look.process);
    set(atom("_NET_WM_PID"), XCB_ATOM_CARDINAL, 32, 1, &process);
    xcb_map_window(connection_, window_);
    sync();
  }
  // Closing the connection makes the server destroy the window and whatever else was created over
  // it.
  ~TestWindow() { xcb_disconnect(connection_); }
  TestWindow(const TestWindow&) = delete;
  TestWindow& operator=(const TestWindow&) = delete;

  WindowId id() const { return window_; }
  // To the rest of the desktop this program now is a compositing manager.
  void pose_as_compositor() {
    // Owning this selection is how a compositing manager for screen 0 announces itself. It lasts
    // as long as the connection, unless another client takes it.
    xcb_set_selection_owner(connection_, window_, atom("_NET_WM_CM_S0"), XCB_CURRENT_TIME);
    sync();
  }

  // Each of these returns once the server has done it.
  void fill(Rect area, uint32_t color) {
    // The drawing context is needed for this one request and is freed at once; the server handles
    // requests in order, so the rectangle is painted first.
    xcb_gcontext_t pen = xcb_generate_id(connection_);
    xcb_create_gc(connection_, pen, window_, XCB_GC_FOREGROUND, &color);
    xcb_rectangle_t rectangle{static_cast<int16_t>(area.x), static_cast<int16_t>(area.y), static_cast<uint16_t>(area.w),
                              static_cast<uint16_t>(area.h)};
    xcb_poly_fill_rectangle(connection_, window_, pen, 1, &rectangle);
    xcb_free_gc(connection_, pen);
    sync();
  }
  void resize(Size size) {
    const uint32_t values[] = {static_cast<uint32_t>(size.w), static_cast<uint32_t>(size.h)};
    xcb_configure_window(connection_, window_, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, values);
    sync();
  }
  void unmap() {
    xcb_unmap_window(connection_, window_);
    sync();
  }
  // As window managers do that keep minimised windows mapped.
  void mark_minimised() {
    // WM_STATE holds two items, the state and the icon's window; 3 is the iconic state. The window
    // itself stays mapped.
    const uint32_t iconic[] = {3, XCB_WINDOW_NONE};
    set(atom("WM_STATE"), atom("WM_STATE"), 32, 2, iconic);
    sync();
  }

 private:
  void set(xcb_atom_t property, xcb_atom_t type, uint8_t format, size_t count, const void* data) {
    xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, window_, property, type, format, static_cast<uint32_t>(count), data);
  }
  // Asks the server for the atom's number and waits for it. The 0 makes the server create a name
  // it does not know yet.
  xcb_atom_t atom(const std::string& name) {
    auto* answer = xcb_intern_atom_reply(connection_, xcb_intern_atom(connection_, 0, static_cast<uint16_t>(name.size()), name.data()), nullptr);
    xcb_atom_t value = answer->atom;
    free(answer);
    return value;
  }
  static xcb_visualid_t visual_with_opacity(const xcb_screen_t* screen) {
    for (auto depth = xcb_screen_allowed_depths_iterator(screen); depth.rem > 0; xcb_depth_next(&depth)) {
      if (depth.data->depth == 32 && xcb_depth_visuals_length(depth.data) > 0) return xcb_depth_visuals(depth.data)->visual_id;
    }
    return XCB_COPY_FROM_PARENT;
  }
  // Requests are buffered and carried out in order. Waiting for the reply to this harmless
  // question sends them off and proves that the earlier ones were processed.
  void sync() { free(xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr)); }

  xcb_connection_t* connection_;
  xcb_window_t window_;
};

}  // namespace zuno
