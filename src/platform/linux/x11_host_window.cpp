/*
 * Keeps host windows that take in the windows of other programs, each host on a thread and an X
 * connection of its own. create_host_window starts the thread, waits for the window and files the
 * sender of its task channel under the window's id. The other calls look up that sender, post a
 * task and wait a limited time, so a hung host cannot block them for ever. Closing a host removes
 * the sender; the thread then ends its loop, moves the children out and disconnects.
 */
#include <xcb/xcb.h>

#include <algorithm>
#include <functional>
#include <map>
#include <mutex>

#include "base/channel.h"
#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/linux/x11_display.h"
#include "platform/linux/x11_window_list.h"
#include "platform/window_tools.h"

namespace zuno {

using x11::Display;

namespace {
// X positions are signed 16-bit numbers, so -32000 is still in range and far from any usual
// screen.
constexpr Rect parked{-32000, -32000, 1280, 720};

using HostTask = std::function<void(const Display&, xcb_window_t host)>;

struct Hosts {
  // Guards the map alone. Tasks are posted and awaited without it, so one slow host does not hold
  // up the calls for others.
  std::mutex lock;
  std::map<WindowId, Sender<HostTask>> tasks;  // the thread of each host ends when its sender goes
};
Hosts& hosts() {
  static Hosts& all = *new Hosts;  // outlives the threads
  return all;
}

Result<xcb_window_t> make_window(const Display& display, const std::string& title) {
  xcb_connection_t* connection = display.connection();
  xcb_window_t window = xcb_generate_id(connection);
  // The server reads the values in the order of the mask's bits: background first, then
  // override-redirect, which keeps the window manager away from the host.
  const uint32_t values[] = {display.screen().black_pixel, 1};
  auto created = xcb_create_window_checked(
      connection, XCB_COPY_FROM_PARENT, window, display.root(), parked.x, parked.y, parked.w, parked.h, 0,
      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values);
  // Waits for the server's verdict, so the id is handed out only for a window that exists.
  if (xcb_generic_error_t* error = xcb_request_check(connection, created)) {
    int code = error->error_code;
    std::free(error);
    return fail(fmt::format("failed to create host window: X error {}", code));
  }
  const x11::Atoms& atoms = display.atoms();
  auto size = static_cast<uint32_t>(title.size());
  xcb_change_property(connection, XCB_PROP_MODE_REPLACE, window, atoms.net_wm_name, atoms.utf8_string, 8, size, title.data());
  xcb_change_property(connection, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, size, title.data());
  // WM_CLASS is two strings, each with its closing zero: 8 + 1 + 8 + 1 = 18 bytes. The length is
  // spelled out because the view would otherwise stop at the first zero.
  constexpr std::string_view names("ZunoHost\0ZunoHost", 18);
  xcb_change_property(connection, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING, 8, names.size(), names.data());
  // process_of_window reads this property.
  auto process = static_cast<uint32_t>(getpid());
  xcb_change_property(connection, XCB_PROP_MODE_REPLACE, window, atoms.net_wm_pid, XCB_ATOM_CARDINAL, 32, 1, &process);
  display.flush();
  return window;
}

// Returns a copy, so the lock is held only for the search. It is empty for a host that is unknown
// or already closed.
Sender<HostTask> tasks_of(WindowId host) {
  std::lock_guard held(hosts().lock);
  auto found = hosts().tasks.find(host);
  return found != hosts().tasks.end() ? found->second : Sender<HostTask>();
}

void resize_child(const Display& display, xcb_window_t child, int32_t w, int32_t h) {
  // The server refuses a width or height of 0, hence at least 1. The last value takes the border
  // away.
  const uint32_t values[] = {0, 0, static_cast<uint32_t>(std::max(w, 1)), static_cast<uint32_t>(std::max(h, 1)), 0};
  xcb_configure_window(display.connection(), child,
                       XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT |
                           XCB_CONFIG_WINDOW_BORDER_WIDTH, values);
}

// Has to come before a move to another parent: the server maps a visible window again after the
// move, and without this flag the window manager could step in and manage it.
void leave_window_manager(const Display& display, xcb_window_t window) {
  uint32_t unmanaged = 1;
  xcb_change_window_attributes(display.connection(), window, XCB_CW_OVERRIDE_REDIRECT, &unmanaged);
}

// Moves the children out to the root window, off the screen, instead of unmapping them.
// XCB_WINDOW_NONE as the exception moves all of them.
void park_children(const Display& display, xcb_window_t host, xcb_window_t except) {
  for (xcb_window_t child : x11::children_of(display, host)) {
    if (child == except) continue;
    leave_window_manager(display, child);
    xcb_reparent_window(display.connection(), child, display.root(), parked.x, parked.y);
    const uint32_t size[] = {static_cast<uint32_t>(parked.w), static_cast<uint32_t>(parked.h)};
    xcb_configure_window(display.connection(), child, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
  }
}

// Makes the host's present look its background, so that the picture stays when the child leaves.
// The next successful embed puts black back.
void freeze(const Display& display, xcb_window_t host) {
  xcb_connection_t* connection = display.connection();
  auto geometry = x11::reply(display, xcb_get_geometry_reply, xcb_get_geometry(connection, host));
  if (!geometry) return;
  const xcb_pixmap_t picture = xcb_generate_id(connection);
  const xcb_gcontext_t context = xcb_generate_id(connection);
  // Including the inferiors copies the child's pixels too, not just the host's own. The 0 turns
  // off the exposure events that a copy would otherwise send to this connection.
  const uint32_t with_children[] = {XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS, 0};
  xcb_create_pixmap(connection, geometry->depth, picture, host, geometry->width, geometry->height);
  xcb_create_gc(connection, context, host, XCB_GC_SUBWINDOW_MODE | XCB_GC_GRAPHICS_EXPOSURES, with_children);
  xcb_copy_area(connection, host, picture, context, 0, 0, 0, 0, geometry->width, geometry->height);
  // The server paints it wherever no child does.
  xcb_change_window_attributes(connection, host, XCB_CW_BACK_PIXMAP, &picture);
  xcb_free_gc(connection, context);
  // The server keeps the pixmap's content for as long as it is the window's background; only the
  // name is given up here.
  xcb_free_pixmap(connection, picture);
  display.finish();
}

Result<> embed(const Display& display, xcb_window_t host, xcb_window_t window) {
  xcb_connection_t* connection = display.connection();
  auto geometry = x11::reply(display, xcb_get_geometry_reply, xcb_get_geometry(connection, host));
  if (!geometry) return fail("host window has no position");

  leave_window_manager(display, window);
  // The server destroys the host when its connection closes. A window in the save-set is then
  // moved out to a surviving parent instead of being destroyed with it.
  xcb_change_save_set(connection, XCB_SET_MODE_INSERT, window);
  // Checked, because the window may have gone in the meantime. The present child and the
  // background are still untouched at this point.
  auto moved = xcb_reparent_window_checked(connection, window, host, 0, 0);
  if (xcb_generic_error_t* error = xcb_request_check(connection, moved)) {
    int code = error->error_code;
    std::free(error);
    return fail(fmt::format("SetParent: X error {}", code));
  }
  // Two sizes, so that a program that only draws on a change does draw.
  resize_child(display, window, geometry->width + 1, geometry->height + 1);
  // In a host of 1280 x 720 the child first gets 1281 x 721, then its true size.
  resize_child(display, window, geometry->width, geometry->height);
  xcb_map_window(connection, window);
  xcb_change_window_attributes(connection, host, XCB_CW_BACK_PIXEL, &display.screen().black_pixel);
  park_children(display, host, window);  // only now: a window that cannot be had does not cost the present one
  display.finish();
  return {};
}

// Sends one answer to `created` on every path, then works off the tasks one at a time in the order
// they came.
void run_host(const std::string& title, const ReplySlot<Result<WindowId>>& created, const Receiver<HostTask>& tasks) {
  auto display = Display::open();
  if (!display) {
    created.send(fail("failed to create host window: no display"));
    return;
  }
  auto window = make_window(*display, title);
  if (!window) {
    created.send(std::unexpected(window.error()));
    return;
  }
  created.send(WindowId{*window});
  while (auto task = tasks.receive()) (*task)(*display, *window);
  // Closing the connection destroys the host, and what is still in it would come up on the screen.
  park_children(*display, *window, XCB_WINDOW_NONE);
  // The moves must have reached the server before the connection closes at the end of this
  // function.
  display->finish();
}
}  // namespace

Result<HostWindow> create_host_window(const std::string& title) {
  auto created = make_channel<Result<WindowId>>();
  auto tasks = make_channel<HostTask>();
  auto body = [title, slot = std::move(created.sender), receiver = std::move(tasks.receiver)]() mutable {
    // Moved into the call, so that it goes when run_host ends and not only with the body.
    auto answer = std::move(slot);
    run_host(title, answer, receiver);
  };
  if (!start_detached("zuno-ppt-host", std::move(body))) return fail("failed to create host window: no thread");
  auto window = created.receiver.receive();
  if (!window) return fail("failed to create host window");
  // On an error this returns before anything is put into the map.
  WindowId id = TRY(std::move(*window));
  std::lock_guard held(hosts().lock);
  hosts().tasks.emplace(id, std::move(tasks.sender));
  return HostWindow{id};
}

// Does not wait for the window to disappear. A call that still holds a copy of the sender puts off
// the thread's end until it is done.
void close_host_window(WindowId host) {
  std::lock_guard held(hosts().lock);
  hosts().tasks.erase(host);
}

void request_host_placement(WindowId host, Rect rect, Placement placement, WindowId reference) {
  Sender<HostTask> tasks = tasks_of(host);
  if (!tasks) return;
  auto done = make_channel<bool>();
  // Everything is captured by value, since the task may run after this call has given up waiting.
  // The children follow the host's new size in the same task.
  tasks.send([=, slot = std::move(done.sender)](const Display& display, xcb_window_t window) {
    place_window(window, rect, placement, reference);
    for (xcb_window_t child : x11::children_of(display, window)) resize_child(display, child, rect.w, rect.h);
    display.finish();
    slot.send(true);
  });
  // Only a wait that ran out is reported; a host that closed meanwhile passes in silence.
  if (done.receiver.receive_for(std::chrono::milliseconds(250)).state == ReceiveState::TimedOut) {
    log_warn("zuno_ppt::host", "{}", tr("Host window is busy (PowerPoint hung?) - placement will apply later",
                                        "Cửa sổ host đang bận (PowerPoint treo?) - đặt vị trí sẽ áp dụng sau"));
  }
}

void freeze_host_window(WindowId host) {
  Sender<HostTask> tasks = tasks_of(host);
  if (!tasks) return;
  auto done = make_channel<bool>();
  tasks.send([slot = std::move(done.sender)](const Display& display, xcb_window_t window) {
    freeze(display, window);
    slot.send(true);
  });
  // The wait lets the caller go on with the picture in place, but for no more than 250 ms; the
  // outcome is not reported.
  done.receiver.receive_for(std::chrono::milliseconds(250));
}

Result<> embed_in_host_window(WindowId host, WindowId window) {
  Sender<HostTask> tasks = tasks_of(host);
  if (!tasks) return fail("host window has no position");
  auto done = make_channel<Result<>>();
  // On the host's own connection: the child is then in its save-set and outlives it.
  tasks.send([=, slot = std::move(done.sender)](const Display& display, xcb_window_t own) {
    slot.send(embed(display, own, static_cast<xcb_window_t>(window)));
  });
  // No answer in two seconds counts as a failure for the caller, but the task is not taken back
  // from the queue.
  auto answer = done.receiver.receive_for(std::chrono::seconds(2));
  return answer ? std::move(*answer) : fail("host window has no position");
}

}  // namespace zuno
