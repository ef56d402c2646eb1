/*
 * Asks every listed window of one process to close: it walks the client list that the window
 * manager keeps on the root window, compares the process id each window states, and sends the
 * matching ones the WM_DELETE_WINDOW message that a close button causes.
 */
#include "presenter/dialogs.h"

#include <cstdlib>
#include <memory>

#include "presenter/stage.h"

namespace zuno {
namespace {

using Property = std::unique_ptr<xcb_get_property_reply_t, decltype(&std::free)>;

Property property(xcb_connection_t* connection, xcb_window_t window, const char* name, xcb_atom_t type) {
  // Counted in units of four bytes, so at most 4096 windows of the list are read.
  constexpr uint32_t most_words = 4096;
  return {xcb_get_property_reply(
              connection, xcb_get_property(connection, 0, window, atom(connection, name), type, 0, most_words), nullptr),
          std::free};
}

}  // namespace

void close_dialogs(xcb_connection_t* connection, pid_t process) {
  const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
  const Property windows = property(connection, root, "_NET_CLIENT_LIST", XCB_ATOM_WINDOW);
  if (!windows || windows->format != 32) return;
  const auto* first = static_cast<const xcb_window_t*>(xcb_get_property_value(windows.get()));
  for (const auto* window = first; window != first + windows->value_len; ++window) {
    const Property owner = property(connection, *window, "_NET_WM_PID", XCB_ATOM_CARDINAL);
    // A window that has gone meanwhile gives no reply, and one without the property has format 0;
    // both are passed over.
    if (!owner || owner->format != 32 || owner->value_len != 1) continue;
    if (*static_cast<const uint32_t*>(xcb_get_property_value(owner.get())) != static_cast<uint32_t>(process)) continue;
    xcb_client_message_event_t close{};
    close.response_type = XCB_CLIENT_MESSAGE;
    close.format = 32;
    close.window = *window;
    close.type = atom(connection, "WM_PROTOCOLS");
    close.data.data32[0] = atom(connection, "WM_DELETE_WINDOW");
    xcb_send_event(connection, 0, *window, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&close));
  }
  xcb_flush(connection);
}

}  // namespace zuno
