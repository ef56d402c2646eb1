/*
 * Opens and closes the HTTP and TCP ports of the remote control, checks its password and answers
 * the settings page. remote_set stores new settings first and then calls restart_remote_servers,
 * which reads them again, stops the old listeners and opens new ones. Restarts may overlap: each
 * takes a number from generation, and one that finds a higher number there gives up what it opened
 * and reports nothing. The page reads the outcome from servers.
 */
#include "remote/remote_servers.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "network/accept_clients.h"
#include "platform/secrets.h"
#include "platform/web_window.h"
#include "state/events.h"
#include "state/page_forms.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view target = "zuno::remote";

// The servers of the last restart. A restart begins by counting up: what an older one still opens is closed again.
struct Servers {
  std::vector<ListenerPtr> listeners;
  std::optional<std::string> error;  // none: off, or not open yet; empty: both run
};
Guarded<Servers> servers;
// Counted up only while servers is locked, so a comparison made under that lock holds until it is
// released. The accept loops compare without the lock.
std::atomic<uint64_t> generation{0};

using Serve = std::function<void(const ConnectionPtr& connection)>;

// False when a later restart has taken over.
bool keep_listener(const ListenerPtr& listener, uint64_t own) {
  auto all = servers.lock();
  // A listener added after a later restart had emptied the list would keep its port, with nobody
  // to stop it in time.
  if (generation != own) return false;
  all->listeners.push_back(listener);
  return true;
}

struct Server {
  std::string_view name;
  uint16_t port;
  Serve serve;
};

// Why it can't open; empty when it runs.
std::string open_server(const Server& server, uint64_t own) {
  auto listener = listen_tcp(remote_bind_address(), server.port, 1s);
  if (!listener) return fmt::format("{} {}: {}", server.name, server.port, listener.error().full());
  if (keep_listener(*listener, own)) {
    // The thread holds the listener itself, so emptying the list doesn't take it away in the
    // middle of an accept.
    start_detached("zuno-remote-port", [listener = *listener, own, serve = server.serve] {
      accept_clients(listener, "zuno-remote-client", [own] { return generation == own; }, serve);
    });
  }
  // Also empty when a later restart took over: that is no error, and restart_remote_servers
  // compares the generation before it stores a result.
  return "";
}

Json remote_state_for_page(App& app) {
  const Json config = remote_cfg_for_page(app.shared->settings.lock()->remote);
  const auto error = servers.lock()->error;
  return Json::Object{{"config", config},
                      {"passwordSet", config["passwordSet"]},
                      {"ip", lan_address()},
                      {"running", error && error->empty()},
                      {"error", error && !error->empty() ? Json(*error) : Json()}};
}

// A missing password keeps the stored one, an empty text removes it.
Result<CommandAnswer> remote_set(App& app, const CommandArgs& args) {
  Json given = args.raw("config");
  const std::string* typed = std::as_const(given)["password"].as_text();
  const std::optional<std::string> password = typed ? std::optional(*typed) : std::nullopt;
  // A password that is missing or no text becomes empty for the decoding; the stored one replaces
  // it below.
  if (!password && given.is_object()) given["password"] = "";
  auto config =
      TRY(CommandArgs("remote_set", {Json::Object{{"config", std::move(given)}}, {}}).get<RemoteCfg>("config"));
  if (password && !password->empty()) {
    config.password = seal_secret(*password);
    // Storing nothing would open the show to everyone.
    if (config.password.empty()) {
      return fail(tr("The password could not be stored - the old one still applies",
                     "Không lưu được mật khẩu - mật khẩu cũ vẫn còn hiệu lực"));
    }
  }
  // Lower ports are raised, not refused: 80 becomes 1024.
  config.http_port = std::max<uint16_t>(config.http_port, 1024);
  config.tcp_port = std::max<uint16_t>(config.tcp_port, 1024);
  {
    // The old password is read and the settings are written under one lock, so no other change
    // falls in between. The block ends before the calls below, which lock the settings again.
    auto settings = app.shared->settings.lock();
    if (!password) config.password = settings->remote.password;
    settings->remote = std::move(config);
  }
  app.shared->save_settings();
  restart_remote_servers(app);
  return remote_state_for_page(app);
}

// Runs through the whole of a without stopping at the first difference, so the time doesn't tell
// how many characters were right. b is repeated when it is shorter: "abab" against "ab" differs
// nowhere in the loop, and only the comparison of sizes makes it false. An empty b must not reach
// the modulo.
bool equal_in_constant_time(std::string_view a, std::string_view b) {
  unsigned difference = a.size() == b.size() ? 0 : 1;
  for (size_t i = 0; i < a.size(); ++i) {
    difference |= static_cast<unsigned char>(a[i]) ^ static_cast<unsigned char>(b.empty() ? 0 : b[i % b.size()]);
  }
  return difference == 0;
}

}  // namespace

std::string remote_bind_address() {
  const char* address = std::getenv("ZUNO_REMOTE_BIND");
  // Without the variable the ports listen on all IPv4 interfaces.
  return address ? address : "0.0.0.0";
}

bool comes_from_this_computer(const Connection& connection) {
  const SocketAddress caller = connection.peer();
  // A program here may also call by the computer's own network address; then both ends of the
  // connection have the same host.
  return caller.is_this_computer() || caller.host() == connection.local().host();
}

PasswordAnswer check_remote_password(App& app, std::optional<std::string_view> given) {
  const std::string stored = app.shared->settings.lock()->remote.password;
  // Comes first: without a stored password any given one is ignored.
  if (stored.empty()) return PasswordAnswer::NotNeeded;
  if (is_secret_lost(stored)) {
    static std::atomic<bool> told{false};
    // exchange lets one thread alone write the message, once per run of the program, however many
    // callers are turned away.
    if (!told.exchange(true)) {
      log_error(target, "{}",
                tr("The remote password cannot be read on this computer: nobody is let in. Set it again.",
                   "Không đọc được mật khẩu điều khiển từ xa trên máy này: từ chối mọi kết nối. Hãy đặt lại."));
    }
    return PasswordAnswer::Wrong;
  }
  // No password given counts as a wrong one.
  return given && equal_in_constant_time(*given, unseal_secret(stored)) ? PasswordAnswer::Right : PasswordAnswer::Wrong;
}

void restart_remote_servers(App& app) {
  uint64_t own = 0;
  std::vector<ListenerPtr> old;
  {
    auto all = servers.lock();
    own = ++generation;  // in here, or an older restart could close what a later one has opened
    old.swap(all->listeners);
    all->error.reset();
  }
  // Stopped outside the lock, and before the new ones open, which may want the same ports.
  for (const ListenerPtr& listener : old) listener->stop();
  old.clear();  // the accept loops let go of the rest, and the ports are free
  const RemoteCfg config = app.shared->settings.lock()->remote;
  guard_ports_from_web_pages(config.enabled ? std::vector{config.http_port, config.tcp_port} : std::vector<uint16_t>());
  const auto tell_console = [] { emit_event("main", "remote", "null"); };
  // The error stays unset here, which the page shows as not running and without a reason.
  if (!config.enabled) return tell_console();

  const Server wanted[] = {
      {"HTTP", config.http_port, [&app](const ConnectionPtr& connection) { serve_http_connection(app, connection); }},
      {"TCP", config.tcp_port, [&app, own](const ConnectionPtr& connection) {
         serve_tcp_api_connection(app, connection, [own] { return generation == own; });
       }}};
  std::string errors;
  for (const Server& server : wanted) {
    const std::string error = open_server(server, own);
    // A port that fails doesn't keep the other from opening; two reasons are joined by a comma.
    if (!error.empty()) errors += (errors.empty() ? "" : ", ") + error;
  }
  {
    auto all = servers.lock();
    if (generation != own) return;
    // An empty text is stored too: it marks that both ports run.
    all->error = errors;
  }
  tell_console();
  if (!errors.empty()) return log_warn(target, "Remote control: cannot open {}", errors);
  log_info(target, "{}", trf("Remote control on: HTTP {} (Web Controller / Tazu API), TCP {}",
                             "Bật điều khiển từ xa: HTTP {} (Web Controller / API Tazu), TCP {}", config.http_port,
                             config.tcp_port));
}

void add_remote_commands(App& app) {
  const auto add = command_adder(app);
  add("remote_get", [](App& app, const CommandArgs&) -> Result<CommandAnswer> { return remote_state_for_page(app); });
  // Opening the ports may take seconds; of two settings the last one stays.
  add("remote_set", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    // The arguments are copied into the Rest because it outlives this call.
    return Rest{[&app, args] { return remote_set(app, args); }, "remote"};
  });
}

}  // namespace zuno
