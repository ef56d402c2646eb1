#include "platform/keep_awake.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <chrono>
#include <optional>

#include "base/text.h"
#include "platform/linux/x11_display.h"

namespace zuno {

// As a key press would.
static void reset_idle_time() {
  auto display = x11::shared_display();
  if (!display) return;
  xcb_force_screen_saver(display->connection(), XCB_SCREEN_SAVER_RESET);
  display->flush();
}

// Wayland desktops, and whoever sends the computer to sleep, count for themselves and ask no X server. What they have
// promised ends with the program.
static void tell_desktop(bool wanted) {
  static std::optional<uint> promise;
  static std::chrono::steady_clock::time_point next_try;
  if (wanted == promise.has_value() || std::chrono::steady_clock::now() < next_try) return;
  auto call = QDBusMessage::createMethodCall("org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver",
                                             "org.freedesktop.ScreenSaver", wanted ? "Inhibit" : "UnInhibit");
  if (wanted) call << "Zuno" << QString::fromUtf8(tr("A show is running", "Chương trình đang diễn ra"));
  else call << *promise;
  const QDBusMessage answer = QDBusConnection::sessionBus().call(call);
  promise.reset();
  if (!wanted) return;
  if (answer.type() == QDBusMessage::ReplyMessage) promise = answer.arguments().value(0).toUInt();
  else next_try = std::chrono::steady_clock::now() + std::chrono::seconds(30);  // not every desktop knows this
}

void keep_awake(bool wanted) {
  if (wanted) reset_idle_time();
  tell_desktop(wanted);
}

}  // namespace zuno
