#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>
#include <xcb/composite.h>
#include <xcb/res.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <mutex>

#include "base/strings.h"
#include "platform/linux/x11_display.h"
#include "platform/linux/x11_window_list.h"
#include "platform/window_tools.h"

namespace zuno {

using x11::Display;

static xcb_window_t xid(WindowId window) { return static_cast<xcb_window_t>(window); }

namespace x11 {

xcb_window_t top_level_of(const Display& display, xcb_window_t window) {
  while (window != XCB_WINDOW_NONE) {
    auto tree = reply(display, xcb_query_tree_reply, xcb_query_tree(display.connection(), window));
    if (!tree) return XCB_WINDOW_NONE;
    if (tree->parent == display.root()) return window;
    window = tree->parent;
  }
  return XCB_WINDOW_NONE;
}

std::vector<xcb_window_t> children_of(const Display& display, xcb_window_t parent) {
  auto tree = reply(display, xcb_query_tree_reply, xcb_query_tree(display.connection(), parent));
  if (!tree) return {};
  const xcb_window_t* first = xcb_query_tree_children(tree.get());
  std::vector<xcb_window_t> children(first, first + xcb_query_tree_children_length(tree.get()));
  std::ranges::reverse(children);
  return children;
}

std::vector<TopWindow> visible_top_windows(const Display& display) {
  xcb_connection_t* connection = display.connection();
  std::vector<xcb_window_t> windows = children_of(display, display.root());
  std::vector<xcb_get_window_attributes_cookie_t> attributes;
  std::vector<xcb_get_geometry_cookie_t> geometries;
  for (xcb_window_t window : windows) {
    attributes.push_back(xcb_get_window_attributes(connection, window));
    geometries.push_back(xcb_get_geometry(connection, window));
  }
  std::vector<TopWindow> visible;
  for (size_t i = 0; i < windows.size(); ++i) {
    auto attribute = reply(display, xcb_get_window_attributes_reply, attributes[i]);
    auto geometry = reply(display, xcb_get_geometry_reply, geometries[i]);
    if (!attribute || !geometry || attribute->map_state != XCB_MAP_STATE_VIEWABLE ||
        attribute->_class == XCB_WINDOW_CLASS_INPUT_ONLY) {
      continue;
    }
    int32_t border = 2 * geometry->border_width;
    visible.push_back({windows[i], {geometry->x, geometry->y, geometry->width + border, geometry->height + border},
                       attribute->override_redirect != 0});
  }
  return visible;
}

xcb_window_t client_in(const Display& display, xcb_window_t frame) {
  // A window manager puts a client's window into a frame of its own, at most a few levels deep.
  std::vector<xcb_window_t> level{frame};
  for (int depth = 0; depth < 4 && !level.empty(); ++depth) {
    std::vector<xcb_window_t> next;
    for (xcb_window_t window : level) {
      if (!property_numbers(display, window, display.atoms().wm_state).empty()) return window;
      std::ranges::copy(children_of(display, window), std::back_inserter(next));
    }
    level = std::move(next);
  }
  return frame;
}

std::optional<int> process_of(const Display& display, xcb_window_t window) {
  auto process = property_numbers(display, window, display.atoms().net_wm_pid);
  if (process.empty()) return std::nullopt;
  return static_cast<int>(process.front());
}

std::string title_of(const Display& display, xcb_window_t window) {
  std::string title = property_text(display, window, display.atoms().net_wm_name);
  return title.empty() ? property_text(display, window, XCB_ATOM_WM_NAME) : title;
}

std::vector<std::string> classes_of(const Display& display, xcb_window_t window) {
  // Instance and class, each ended by a zero.
  std::string both = property_text(display, window, XCB_ATOM_WM_CLASS);
  std::vector<std::string> classes;
  for (size_t begin = 0; begin < both.size();) {
    size_t end = std::min(both.find('\0', begin), both.size());
    classes.push_back(both.substr(begin, end - begin));
    begin = end + 1;
  }
  return classes;
}

}  // namespace x11

static x11::ReplyPtr<xcb_get_window_attributes_reply_t> attributes_of(const Display& display, WindowId window) {
  return x11::reply(display, xcb_get_window_attributes_reply, xcb_get_window_attributes(display.connection(), xid(window)));
}

// GNOME draws windows without a manager in the order in which they appeared, and looks at the real one only while one
// of them lies beneath a managed window. So an empty one of ours does.
static void make_stacking_seen(const std::shared_ptr<Display>& display) {
  static std::mutex lock;
  static std::shared_ptr<Display>& made_on = *new std::shared_ptr<Display>;
  static xcb_window_t lowest;
  std::lock_guard held(lock);
  xcb_connection_t* connection = display->connection();
  if (std::exchange(made_on, display) != display) {
    lowest = xcb_generate_id(connection);
    const uint32_t unmanaged = 1;
    xcb_create_window(connection, XCB_COPY_FROM_PARENT, lowest, display->root(), -32000, -32000, 1, 1, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_OVERRIDE_REDIRECT, &unmanaged);
    xcb_map_window(connection, lowest);
  }
  const uint32_t below = XCB_STACK_MODE_BELOW;
  xcb_configure_window(connection, lowest, XCB_CONFIG_WINDOW_STACK_MODE, &below);
}

void place_window(WindowId window, Rect rect, Placement placement, WindowId reference) {
  auto display = x11::shared_display();
  if (!display || !window) return;
  xcb_connection_t* connection = display->connection();

  std::vector<uint32_t> values{std::bit_cast<uint32_t>(rect.x), std::bit_cast<uint32_t>(rect.y),
                               static_cast<uint32_t>(std::max(rect.w, 1)), static_cast<uint32_t>(std::max(rect.h, 1))};
  uint16_t mask = XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT;
  if (placement != Placement::MoveOnly) {
    // Only siblings can be stacked against each other, and a managed window stands in a frame.
    xcb_window_t sibling = XCB_WINDOW_NONE;
    if (placement != Placement::Topmost && reference) sibling = x11::top_level_of(*display, xid(reference));
    if (sibling == xid(window)) return;
    if (sibling != XCB_WINDOW_NONE) {
      mask |= XCB_CONFIG_WINDOW_SIBLING;
      values.push_back(sibling);
    }
    mask |= XCB_CONFIG_WINDOW_STACK_MODE;
    values.push_back(placement == Placement::BelowOther && sibling ? XCB_STACK_MODE_BELOW : XCB_STACK_MODE_ABOVE);
  }
  xcb_configure_window(connection, xid(window), mask, values.data());
  if (placement != Placement::MoveOnly) {
    xcb_map_window(connection, xid(window));
    make_stacking_seen(display);
  }
  display->finish();
}

void hide_window(WindowId window) {
  auto display = x11::shared_display();
  if (!display || !window) return;
  xcb_unmap_window(display->connection(), xid(window));
  display->finish();
}

static void set_focus(const Display& display, WindowId window) {
  xcb_set_input_focus(display.connection(), XCB_INPUT_FOCUS_POINTER_ROOT, xid(window), XCB_CURRENT_TIME);
}

void give_keyboard(WindowId window) {
  auto display = x11::shared_display();
  if (!display || !window) return;
  const auto attributes = attributes_of(*display, window);
  if (!attributes || !attributes->override_redirect) return;
  set_focus(*display, window);
  display->flush();
}

void bring_to_front(WindowId window) {
  auto display = x11::shared_display();
  if (!display || !window) return;
  xcb_connection_t* connection = display->connection();
  auto attributes = attributes_of(*display, window);
  if (!attributes) return;
  if (attributes->override_redirect) {  // no window manager looks after it
    uint32_t above = XCB_STACK_MODE_ABOVE;
    xcb_configure_window(connection, xid(window), XCB_CONFIG_WINDOW_STACK_MODE, &above);
    set_focus(*display, window);
  } else {
    xcb_client_message_event_t request{};
    request.response_type = XCB_CLIENT_MESSAGE;
    request.format = 32;
    request.window = xid(window);
    request.type = display->atoms().net_active_window;
    request.data.data32[0] = 2;  // asked by the user, not by the program itself
    xcb_send_event(connection, 0, display->root(),
                   XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                   reinterpret_cast<const char*>(&request));
  }
  display->flush();
}

void keep_window_painting(WindowId window) {
  auto display = x11::shared_display();
  if (!display || !window) return;
  // A redirected window has a pixmap of its own, which the server keeps whole wherever the window lies.
  xcb_composite_redirect_window(display->connection(), xid(window), XCB_COMPOSITE_REDIRECT_AUTOMATIC);
  // Compositors take full-screen windows out of their hands otherwise, and overlays above them turn black.
  uint32_t keep_compositing = 2;
  xcb_change_property(display->connection(), XCB_PROP_MODE_REPLACE, xid(window), display->atoms().bypass_compositor,
                      XCB_ATOM_CARDINAL, 32, 1, &keep_compositing);
  display->flush();
}

void repaint_window(WindowId window) {
  auto display = x11::shared_display();
  const auto rect = get_window_rect(window);
  if (!display || !rect) return;
  xcb_expose_event_t event{};
  event.response_type = XCB_EXPOSE;
  event.window = xid(window);
  event.width = static_cast<uint16_t>(rect->w);
  event.height = static_cast<uint16_t>(rect->h);
  xcb_send_event(display->connection(), 0, xid(window), XCB_EVENT_MASK_EXPOSURE, reinterpret_cast<const char*>(&event));
  display->flush();
}

bool window_exists(WindowId window) {
  auto display = x11::shared_display();
  return display && window && attributes_of(*display, window);
}

// Some window managers keep minimised windows, and those of other workspaces, mapped for their previews.
static bool is_kept_for_previews(const Display& display, xcb_window_t window) {
  const x11::Atoms& atoms = display.atoms();
  auto number = [&](xcb_window_t of, xcb_atom_t property) {
    auto values = x11::property_numbers(display, of, property);
    return values.empty() ? std::nullopt : std::optional(values.front());
  };
  constexpr uint32_t iconic = 3, every_workspace = UINT32_MAX;
  if (number(window, atoms.wm_state) == iconic) return true;
  // KDE marks only minimised ones so. Elsewhere each monitor may show a workspace of its own, beside the current one.
  const auto manager = number(display.root(), atoms.window_manager);
  if (!manager || x11::title_of(display, *manager) != "KWin") return false;
  const auto workspace = number(window, atoms.net_wm_desktop);
  return workspace && workspace != every_workspace && workspace != number(display.root(), atoms.net_current_desktop);
}

bool is_window_shown(WindowId window) {
  auto display = x11::shared_display();
  if (!display || !window) return false;
  auto attributes = attributes_of(*display, window);
  if (!attributes || attributes->map_state != XCB_MAP_STATE_VIEWABLE) return false;
  if (is_kept_for_previews(*display, xid(window))) return false;
  auto rect = get_window_rect(window);
  auto screen = get_window_rect(display->root());
  return rect && screen && rect->overlaps(*screen);
}

std::optional<Rect> get_window_rect(WindowId window) {
  auto display = x11::shared_display();
  if (!display || !window) return std::nullopt;
  auto size = xcb_get_geometry(display->connection(), xid(window));
  auto place = xcb_translate_coordinates(display->connection(), xid(window), display->root(), 0, 0);
  auto geometry = x11::reply(*display, xcb_get_geometry_reply, size);
  auto origin = x11::reply(*display, xcb_translate_coordinates_reply, place);
  if (!geometry || !origin) return std::nullopt;
  return Rect{origin->dst_x, origin->dst_y, geometry->width, geometry->height};
}

WindowId get_child_window(WindowId window) {
  auto display = x11::shared_display();
  if (!display || !window) return 0;
  auto children = x11::children_of(*display, xid(window));
  return children.empty() ? 0 : children.front();
}

std::vector<std::optional<uint32_t>> list_top_windows(const std::vector<WindowId>& windows) {
  std::vector<std::optional<uint32_t>> places(windows.size());
  auto display = x11::shared_display();
  if (!display) return places;
  auto stack = x11::children_of(*display, display->root());
  for (size_t i = 0; i < windows.size(); ++i) {
    auto place = std::ranges::find(stack, xid(windows[i]));
    if (place == stack.end()) place = std::ranges::find(stack, x11::top_level_of(*display, xid(windows[i])));
    if (place != stack.end()) places[i] = static_cast<uint32_t>(place - stack.begin());
  }
  return places;
}

// The process that made the window, whatever the window says of itself; 0 for those of the server.
static uint32_t maker_of(const Display& display, xcb_window_t window) {
  const xcb_res_client_id_spec_t wanted{window, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
  auto found = x11::reply(display, xcb_res_query_client_ids_reply, xcb_res_query_client_ids(display.connection(), 1, &wanted));
  if (!found) return 0;
  const auto first = xcb_res_query_client_ids_ids_iterator(found.get());
  return first.rem && first.data->length >= 4 ? *xcb_res_client_id_value_value(first.data) : 0;
}

std::vector<WindowId> list_popups_over(WindowId window) {
  auto display = x11::shared_display();
  const auto rect = get_window_rect(window);
  if (!display || !rect || !xcb_get_extension_data(display->connection(), &xcb_res_id)->present) return {};
  std::vector<WindowId> popups;
  for (const x11::TopWindow& top : x11::visible_top_windows(*display)) {
    if (top.window == xid(window)) return popups;
    if (!top.unmanaged || !top.rect.overlaps(*rect)) continue;
    const bool is_frame = !x11::property_numbers(*display, x11::client_in(*display, top.window), display->atoms().wm_state).empty();
    const uint32_t maker = is_frame ? 0 : maker_of(*display, top.window);
    if (maker != 0 && maker != static_cast<uint32_t>(getpid())) popups.push_back(top.window);
  }
  return {};
}

bool wait_for_window_change(std::chrono::milliseconds limit) {
  static std::shared_ptr<Display> display;  // of its own: its events are for this function alone
  if (!display || display->is_broken()) {
    display = Display::open();
    if (display) {
      uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
      xcb_change_window_attributes(display->connection(), display->root(), XCB_CW_EVENT_MASK, &events);
      display->finish();
      return true;  // nobody knows what happened before
    }
  }
  if (!display) {
    poll(nullptr, 0, static_cast<int>(limit.count()));
    return false;
  }
  auto take_events = [] {
    bool any = false;
    while (xcb_generic_event_t* event = xcb_poll_for_event(display->connection())) {
      any = true;
      std::free(event);
    }
    return any;
  };
  if (take_events()) return true;
  pollfd wait{xcb_get_file_descriptor(display->connection()), POLLIN, 0};
  return poll(&wait, 1, static_cast<int>(limit.count())) > 0 && take_events();
}

std::optional<int> get_window_process(WindowId window) {
  auto display = x11::shared_display();
  return display ? x11::process_of(*display, static_cast<xcb_window_t>(window)) : std::nullopt;
}

std::vector<CapturableWindow> list_capturable_windows() {
  std::vector<CapturableWindow> found;
  auto display = x11::shared_display();
  if (!display) return found;
  const x11::Atoms& atoms = display->atoms();
  auto contains = [](const std::vector<uint32_t>& values, xcb_atom_t atom) { return std::ranges::find(values, atom) != values.end(); };
  for (const x11::TopWindow& top : x11::visible_top_windows(*display)) {
    if (top.rect.w < 120 || top.rect.h < 80) continue;
    xcb_window_t client = x11::client_in(*display, top.window);
    if (client == top.window && top.unmanaged) continue;  // menus, hints, the windows of outputs
    if (contains(x11::property_numbers(*display, client, atoms.net_wm_state), atoms.net_wm_state_hidden)) continue;
    auto types = x11::property_numbers(*display, client, atoms.net_wm_window_type);
    if (contains(types, atoms.type_desktop) || contains(types, atoms.type_dock) || contains(types, atoms.type_utility) ||
        contains(types, atoms.type_toolbar)) {
      continue;
    }
    std::string title(trimmed(x11::title_of(*display, client)));
    if (!title.empty()) found.push_back({client, std::move(title)});
  }
  return found;
}

WindowId find_window(const WindowSearch& search) {
  auto display = x11::shared_display();
  if (!display) return 0;
  for (const x11::TopWindow& top : x11::visible_top_windows(*display)) {
    xcb_window_t client = x11::client_in(*display, top.window);
    if (search.process && x11::process_of(*display, client) != search.process) continue;
    auto classes = x11::classes_of(*display, client);
    if (std::ranges::find_first_of(classes, search.classes) == classes.end()) continue;
    if (lower_case(x11::title_of(*display, client)).contains(search.title_part)) return client;
  }
  return 0;
}

std::string describe_windows_in_rect(Rect area) {
  std::string lines;
  auto display = x11::shared_display();
  if (!display) return lines;
  for (const x11::TopWindow& top : x11::visible_top_windows(*display)) {
    if (!top.rect.overlaps(area)) continue;
    xcb_window_t client = x11::client_in(*display, top.window);
    auto classes = x11::classes_of(*display, client);
    lines += fmt::format("0x{:x}{} [{}] '{}' Rect {{ x: {}, y: {}, w: {}, h: {} }}\n", client, top.unmanaged ? " TOP" : "",
                         classes.empty() ? "" : classes.back(), x11::title_of(*display, client), top.rect.x, top.rect.y,
                         top.rect.w, top.rect.h);
  }
  return lines;
}

bool has_compositing_manager() {
  static std::atomic<bool> runs = false;  // stays as it was when there is nobody to ask: the whole desktop has ended
  auto display = x11::shared_display();
  if (!display) return runs;
  auto reply = x11::reply(*display, xcb_get_selection_owner_reply,
                          xcb_get_selection_owner(display->connection(), display->atoms().compositor_selection));
  if (!reply) return runs;
  const xcb_window_t owner = reply->owner;

  // One that comes while we run announces itself well before it draws.
  constexpr std::chrono::seconds time_to_begin(3);
  static std::mutex lock;
  static std::shared_ptr<Display>& seen_on = *new std::shared_ptr<Display>;
  static xcb_window_t seen = XCB_WINDOW_NONE;
  static std::chrono::steady_clock::time_point since;
  std::lock_guard held(lock);
  const auto now = std::chrono::steady_clock::now();
  if (std::exchange(seen_on, display) != display) {
    seen = owner;
    since = {};
  } else if (std::exchange(seen, owner) != owner) {
    since = now;
  }
  return runs = owner != XCB_WINDOW_NONE && now - since >= time_to_begin;
}

}  // namespace zuno
