#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "calls/call_feed.h"
#include "calls/return_picture.h"
#include "model/call_source.h"
#include "network/websocket.h"
#include "platform/window_tools.h"

namespace zuno {

// One call, from its invitation until nobody needs it any more: its page, in a window that no monitor shows, and what
// passes between that page and the program. Any thread may use it.
class GuestCall : public std::enable_shared_from_this<GuestCall> {
 public:
  // `changed` is called when a guest comes or goes; it must not wait.
  GuestCall(App& app, const CallSource& source, std::function<void()> changed);

  // Opens the window with the page at this address; waits for it.
  Result<> open_page(const std::string& address);
  // Has the page tell the guest that the call has ended; waits for it.
  void say_goodbye();
  // Says goodbye and closes the window, and with it all that belongs to the call.
  void end();
  // The window that the screens mirror; 0 while its page is being loaded: then the last picture stays.
  WindowId picture_window() const;
  // A TAKE of what still stands in Preview begins the call a moment before a screen has it on air.
  bool is_new() const { return Clock::now() - begun_ < std::chrono::seconds(10); }
  // Somebody has come, even if the connection is interrupted.
  bool has_guest() const { return has_guest_; }
  bool has_key(std::string_view key) const { return key == source_.key; }

  // Keeps the page's connection until it ends. The newest one is the page's: a page that has crashed leaves one behind.
  void serve_page(std::unique_ptr<WebSocket> page);
  // A screen shows the guest, or may at any moment: only then the whole picture is worth its price.
  void set_seen(bool seen);
  // Gives the guest the Program of this screen as long as there is a guest. May wait.
  void look_after_return_picture(uint64_t screen);

 private:
  using Clock = std::chrono::steady_clock;
  using Page = std::shared_ptr<WebSocket>;

  void take_state(const std::string& state);
  void take_message(const WebSocket::Message& message);
  void take_picture_size(std::string_view text);
  void fit_page();
  void become_visible(bool visible);
  void send_show_sound(const Page& page, const std::atomic<bool>& ended);
  bool is_current(const Page& page) { return page_.copy() == page; }

  App& app_;
  const Clock::time_point begun_ = Clock::now();
  const CallSource source_;
  const std::function<void()> changed_;
  const std::string window_;  // its label
  const CallFeedPtr feed_;
  ReturnPicture picture_;
  Guarded<Page> page_;
  Guarded<Size> page_size_;
  std::atomic<bool> is_visible_{false}, changes_shape_{false}, had_picture_{false}, is_seen_{false}, has_guest_{false}, is_connected_{false};
  std::atomic<Clock::time_point> last_guest_{Clock::time_point()};
};
using GuestCallPtr = std::shared_ptr<GuestCall>;

}  // namespace zuno
