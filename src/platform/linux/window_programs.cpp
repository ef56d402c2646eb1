/*
 * Kills a process by its number, finds the process behind an X window, and asks a window whether
 * its program still answers. The process number that process_of_window reads from the window is
 * the kind that kill_process takes. The lookup goes over the shared connection, while
 * is_window_responsive opens one of its own, since it selects events and reads them.
 */
#include <fmt/format.h>
#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <chrono>

#include "base/file_descriptor.h"
#include "platform/linux/x11_display.h"
#include "platform/window_tools.h"

namespace zuno {

Result<> kill_process(int process) {
  // A handle instead of the number: the number may belong to another process by the time it is used.
  const FileDescriptor handle(static_cast<int>(syscall(SYS_pidfd_open, process, 0)));
  if (!handle) return fail(fmt::format("OpenProcess {}: {}", process, system_error(errno).text));
  Result<> result;
  if (syscall(SYS_pidfd_send_signal, handle.get(), SIGKILL, nullptr, 0) != 0) {
    result = fail(fmt::format("TerminateProcess {}: {}", process, system_error(errno).text));
  }
  pollfd ended{handle.get(), POLLIN, 0};
  // The handle turns readable when the process ends, so this waits up to five seconds for that.
  // The outcome is not looked at: success means that the signal was sent.
  poll(&ended, 1, 5000);
  return result;
}

// Gives 0 without a window, a server, the property or a running process.
int process_of_window(WindowId window) {
  const auto display = window ? x11::shared_display() : nullptr;
  if (!display) return 0;
  const auto process = x11::property_numbers(*display, static_cast<xcb_window_t>(window), display->atoms().net_wm_pid);
  // The window may outlive the process that drew in it.
  const bool runs = !process.empty() && (kill(static_cast<pid_t>(process.front()), 0) == 0 || errno == EPERM);
  return runs ? static_cast<int>(process.front()) : 0;
}

bool is_window_responsive(WindowId window) {
  using Clock = std::chrono::steady_clock;
  if (!window) return false;
  auto id = static_cast<xcb_window_t>(window);
  auto display = x11::Display::open();  // of its own: the answer comes as an event of the root window
  if (!display) return false;
  xcb_connection_t* connection = display->connection();
  // A missing reply means that the window is gone.
  if (!x11::reply(*display, xcb_get_window_attributes_reply, xcb_get_window_attributes(connection, id))) return false;
  bool answers_pings = false;
  for (uint32_t protocol : x11::property_numbers(*display, id, display->atoms().wm_protocols)) {
    answers_pings |= protocol == display->atoms().net_wm_ping;
  }
  if (!answers_pings) return true;  // nothing to ask it by

  // The program sends the ping back to the root window, and the server passes it on to clients
  // that selected this mask there.
  uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
  xcb_change_window_attributes(connection, display->root(), XCB_CW_EVENT_MASK, &events);
  xcb_client_message_event_t ping{};
  ping.response_type = XCB_CLIENT_MESSAGE;
  ping.format = 32;
  ping.window = id;
  ping.type = display->atoms().wm_protocols;
  ping.data.data32[0] = display->atoms().net_wm_ping;
  ping.data.data32[1] = XCB_CURRENT_TIME;
  ping.data.data32[2] = id;
  xcb_send_event(connection, 0, id, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&ping));
  // Without this the ping could stay in the buffer while poll waits.
  display->flush();

  for (auto deadline = Clock::now() + std::chrono::milliseconds(300); Clock::now() < deadline;) {
    while (xcb_generic_event_t* event = xcb_poll_for_event(connection)) {
      auto* answer = reinterpret_cast<xcb_client_message_event_t*>(event);
      // The mask strips the bit that marks sent events: 161 & 0x7f is 33, a client message. The
      // window in data32[2] tells this answer from those of other windows.
      bool is_answer = (event->response_type & 0x7f) == XCB_CLIENT_MESSAGE && answer->type == ping.type &&
                       answer->data.data32[0] == ping.data.data32[0] && answer->data.data32[2] == id;
      std::free(event);
      if (is_answer) return true;
    }
    auto left = std::chrono::duration_cast<std::chrono::milliseconds>(deadline - Clock::now());
    pollfd wait{xcb_get_file_descriptor(connection), POLLIN, 0};
    if (poll(&wait, 1, static_cast<int>(std::max<int64_t>(left.count(), 0))) <= 0) break;
  }
  return false;
}

}  // namespace zuno
