/*
 * Asks the desktop's ScreenCast portal over D-Bus for one monitor or window and returns a PipeWire
 * connection to it. ask_portal() opens a private bus connection and sends CreateSession,
 * SelectSources and Start in that order, each through request(), which blocks until the matching
 * signal comes. The session handle from the first step goes into the later ones, and the
 * connection travels on in the answer, since the session depends on it. A failing step returns
 * early and so drops the connection.
 */
#include "platform/linux/screen_portal.h"

#include <gio/gio.h>
#include <gio/gunixfdlist.h>

#include <algorithm>
#include <chrono>
#include <optional>

#include "base/log.h"

namespace zuno {

namespace {

constexpr const char* desktop = "org.freedesktop.portal.Desktop";
constexpr const char* desktop_path = "/org/freedesktop/portal/desktop";
constexpr const char* screen_cast = "org.freedesktop.portal.ScreenCast";

using Variant = std::unique_ptr<GVariant, decltype([](GVariant* value) { g_variant_unref(value); })>;
template <class T>
using Answered = std::expected<T, PortalRefusal>;

// Takes over the error and frees it, so callers must not touch it afterwards.
std::unexpected<PortalRefusal> missing(GError* error) {
  g_dbus_error_strip_remote_error(error);
  log_info("zuno::screens", "The desktop does not share its screens: {}", error->message);
  g_error_free(error);
  return std::unexpected(PortalRefusal::Missing);
}

// Not the connection that GLib shares within a program, whose loss ends the program. When ours closes, the desktop ends what
// belonged to it.
Answered<std::shared_ptr<GDBusConnection>> connect() {
  GError* error = nullptr;
  char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, &error);
  if (!address) return missing(error);
  // As a message bus connection it says Hello to the bus, which assigns the unique name that
  // request() builds its paths from.
  const int flags = G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT | G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION;
  GDBusConnection* bus = g_dbus_connection_new_for_address_sync(address, GDBusConnectionFlags(flags), nullptr, nullptr, &error);
  g_free(address);
  if (!bus) return missing(error);
  return std::shared_ptr<GDBusConnection>(bus, [](GDBusConnection* open) {
    g_dbus_connection_close_sync(open, nullptr, nullptr);
    g_object_unref(open);
  });
}

struct Response {
  uint32_t code = 0;
  GVariant* results = nullptr;
  bool can_come = true;  // the service that will answer still runs
};

// The desktop answers with a signal, once its user has decided. The arguments name the method as their handle_token: so we
// know the signal's path, and listen before we ask. After `patience` the question is taken back.
Answered<Variant> request(GDBusConnection* bus, const std::string& method, GVariant* arguments,
                          std::optional<std::chrono::milliseconds> patience = {}) {
  // The unique name ":1.42" loses its colon and becomes "1_42", so Start is answered at
  // "/org/freedesktop/portal/desktop/request/1_42/Start".
  std::string sender = g_dbus_connection_get_unique_name(bus) + 1;
  std::ranges::replace(sender, '.', '_');
  const std::string path = std::string(desktop_path) + "/request/" + sender + "/" + method;
  const auto on_response = [](auto*, auto*, auto*, auto*, auto*, GVariant* values, void* data) {
    auto* response = static_cast<Response*>(data);
    // Just the first answer counts. The "@a{sv}" hands over a reference, which `results` below
    // releases.
    if (!response->results) g_variant_get(values, "(u@a{sv})", &response->code, &response->results);
  };

  // GLib delivers signals to the context that was the thread's default at subscription. With one
  // of our own, the callbacks run inside the iteration below, on this thread, so `response` needs
  // no lock.
  GMainContext* context = g_main_context_new();
  g_main_context_push_thread_default(context);
  Response response;
  const guint listener = g_dbus_connection_signal_subscribe(bus, desktop, "org.freedesktop.portal.Request", "Response",
                                                            path.c_str(), nullptr, G_DBUS_SIGNAL_FLAGS_NONE, on_response,
                                                            &response, nullptr);
  const auto on_service_change = [](auto*, auto*, auto*, auto*, auto*, GVariant*, void* data) {
    static_cast<Response*>(data)->can_come = false;
  };
  GError* error = nullptr;
  const Variant called(g_dbus_connection_call_sync(bus, desktop, desktop_path, screen_cast, method.c_str(), arguments, nullptr,
                                                   G_DBUS_CALL_FLAGS_NONE, -1, nullptr, &error));
  // Watched only after the call, because the call itself may start the service, and that change of
  // owner would look like its loss.
  const guint watch = g_dbus_connection_signal_subscribe(bus, "org.freedesktop.DBus", "org.freedesktop.DBus", "NameOwnerChanged",
                                                         nullptr, desktop, G_DBUS_SIGNAL_FLAGS_NONE, on_service_change, &response,
                                                         nullptr);
  // The iteration blocks until something happens. This tick wakes it ten times a second, so that
  // the deadline and a closed connection get noticed.
  GSource* clock = g_timeout_source_new(100);
  g_source_set_callback(clock, [](void*) -> gboolean { return G_SOURCE_CONTINUE; }, nullptr, nullptr);
  g_source_attach(clock, context);
  const auto end = std::chrono::steady_clock::now() + patience.value_or(std::chrono::hours(24 * 365));
  const auto waits = [&] { return called && !response.results && response.can_come && !g_dbus_connection_is_closed(bus); };
  while (waits() && std::chrono::steady_clock::now() < end) g_main_context_iteration(context, true);
  // Still waiting here means that time ran out, so the dialog is withdrawn. The reply doesn't
  // matter.
  if (waits()) {
    g_dbus_connection_call_sync(bus, desktop, path.c_str(), "org.freedesktop.portal.Request", "Close", nullptr, nullptr,
                                G_DBUS_CALL_FLAGS_NONE, 1000, nullptr, nullptr);
  }
  g_source_destroy(clock);
  g_source_unref(clock);
  g_dbus_connection_signal_unsubscribe(bus, watch);
  g_dbus_connection_signal_unsubscribe(bus, listener);
  g_main_context_pop_thread_default(context);
  g_main_context_unref(context);
  Variant results(response.results);
  // A failed call means Missing. No results, whether from timeout, a lost service or a closed bus,
  // count as Ended, like codes above 1; code 1 is the user's no, and 0 brings the results.
  if (!called) return missing(error);
  if (!results || response.code > 1) return std::unexpected(PortalRefusal::Ended);
  if (response.code == 1) return std::unexpected(PortalRefusal::Refused);
  return results;
}

}  // namespace

std::expected<PortalAnswer, PortalRefusal> ask_portal(const PortalQuestion& question) {
  const auto bus = TRY(connect());
  const Variant created = TRY(request(bus.get(), "CreateSession", g_variant_new_parsed(
      "({'handle_token': <'CreateSession'>, 'session_handle_token': <'zuno'>},)")));
  // "%o" below accepts nothing but a valid object path, and "/" is one, should the handle be
  // absent. The text found belongs to `created`, which has to outlive `session`.
  const char* session = "/";
  g_variant_lookup(created.get(), "session_handle", "&s", &session);

  const uint32_t kind = question.kind == SharedSource::Kind::Window ? 2 : 1;
  std::string choice = "(%o, {'handle_token': <'SelectSources'>, 'types': <%u>, 'persist_mode': <uint32 2>";
  choice += question.token.empty() ? "})" : ", 'restore_token': <%s>})";
  // Without a token the format has no "%s", and the last argument stays unread.
  TRY(request(bus.get(), "SelectSources", g_variant_new_parsed(choice.c_str(), session, kind, question.token.c_str())));
  const Variant started = TRY(request(bus.get(), "Start", g_variant_new_parsed(
      "(%o, %s, {'handle_token': <'Start'>})", session, question.parent_window.c_str()), question.patience));

  PortalAnswer answer{.session = bus};
  const char* token = "";
  g_variant_lookup(started.get(), "restore_token", "&s", &token);
  answer.token = token;
  const Variant streams(g_variant_lookup_value(started.get(), "streams", G_VARIANT_TYPE("a(ua{sv})")));
  // Start may succeed and still bring no stream; that counts as a refusal.
  if (!streams || g_variant_n_children(streams.get()) == 0) return std::unexpected(PortalRefusal::Refused);
  GVariant* about = nullptr;
  g_variant_get_child(streams.get(), 0, "(u@a{sv})", &answer.node, &about);
  // Position and size are optional: a lookup that finds nothing leaves `place` as it was.
  g_variant_lookup(about, "position", "(ii)", &answer.place.x, &answer.place.y);
  g_variant_lookup(about, "size", "(ii)", &answer.place.w, &answer.place.h);
  g_variant_unref(about);

  GError* error = nullptr;
  GUnixFDList* files = nullptr;
  const Variant opened(g_dbus_connection_call_with_unix_fd_list_sync(
      bus.get(), desktop, desktop_path, screen_cast, "OpenPipeWireRemote", g_variant_new_parsed("(%o, @a{sv} {})", session),
      G_VARIANT_TYPE("(h)"), G_DBUS_CALL_FLAGS_NONE, -1, nullptr, &files, nullptr, &error));
  if (!opened) return missing(error);
  // This duplicates the descriptor. The list closes its own copy when released, and the caller has
  // to close the one in the answer.
  answer.pipewire = g_unix_fd_list_get(files, 0, nullptr);
  g_object_unref(files);
  return answer;
}

}  // namespace zuno
